// Host commands without the tasks behind them: the test takes each step itself.
#pragma once

#include <gmock/gmock.h>

#include <vector>

#include "src/resource/lreq.h"
#include "src/tasks/intake/command_list.h"
#include "tests/support/machine_fixture.h"
#include "tests/support/sense.h"

using bytes = std::vector<uint8_t>;

class HostPathTest : public MachineTest {
 protected:
  // A host command with its memory. The command list has room for 600 elements.
  struct sent {
    CommandList_struct* list;
    uint8_t error[64];
    bytes data;
    error_information answer() const;
    bytes sense_data() const;
  };

  explicit HostPathTest(const host::machine_options& options = simulated());
  ~HostPathTest() override;

  // Makes a command to the controller with one element for all of its data.
  sent& make(const bytes& cdb, size_t data_length = 0);
  static void set_elements(sent& command, const std::vector<scatter_gather_element>& elements,
                           uint16_t total);
  // Submits the command and turns it into a request; null when it is refused.
  lreq_struct* accept(sent& command);

  // Tags in the order in which the host got its commands back, with bit 1 where errors were
  // written.
  std::vector<uint32_t> completed;

 private:
  void* segment_;
  std::vector<std::unique_ptr<sent>> sent_;
};
