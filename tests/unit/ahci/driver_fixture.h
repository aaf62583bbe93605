// The AHCI driver between a simulated controller and a stack that only notes what it is told.
#pragma once

#include <deque>
#include <map>

#include "host/driver/command.h"
#include "host/hardware/ahci_controller.h"
#include "host/hardware/disk.h"
#include "src/hw/board/board_id.h"
#include "src/pal/device_table.h"
#include "src/pal/pal_root.h"
#include "src/resource/preq.h"
#include "src/resource/request_status.h"
#include "tests/support/pool_fixture.h"

using bytes = std::vector<uint8_t>;

struct test_request {
  preq_struct physical;
  std::optional<host::buffer> data;
  bytes chained_list;
  std::atomic<unsigned> completions;

  // "good", "under-run 195", "error 0E", or with sense data "3:11:00".
  std::string result() const;
  bytes sense(size_t count) const { return {sense_bytes(physical), sense_bytes(physical) + count}; }
  bytes answer(size_t count) const { return data->bytes(count); }
};

// A CDB of 10 or 16 bytes, as the opcode says.
bytes block_cdb(uint8_t opcode, uint64_t lba, uint32_t blocks);
bytes numbered_blocks(uint64_t first, uint64_t count);

class DriverTest : public PoolTest {
 protected:
  explicit DriverTest(const host::machine_options& options = simulated());
  ~DriverTest() override;

  host::disk& add_disk(unsigned port, const host::disk_options& options = {});
  const std::vector<std::unique_ptr<host::disk>>& disks() const { return disks_; }
  // Sets the driver up for the controller, which is made if there is none yet.
  void set_up();
  // Also scans, and asks each disk who it is, as discovery does.
  void start();
  // The stack empties its device table first.
  void rescan();
  host::ahci_controller& controller(const host::ahci_options& options = {.board_id = board_amd});

  // With one element for all of `data`.
  test_request& make(uint16_t drive, bytes cdb, const bytes& data = {});
  static void set_list(test_request& request, const std::vector<scatter_gather_element>& list);
  test_request& submit(test_request& request);
  test_request& submit(uint16_t drive, bytes cdb, size_t length = 0) {
    return submit(make(drive, std::move(cdb), bytes(length)));
  }
  test_request& await(test_request& request);
  test_request& run(test_request& request) { return await(submit(request)); }
  test_request& run(uint16_t drive, bytes cdb, size_t length = 0) {
    return await(submit(drive, std::move(cdb), length));
  }
  std::string identify(uint16_t drive) { return run(drive, {0x12, 0, 0, 0, 60}, 60).result(); }
  // Reads a few blocks.
  bool works(uint16_t drive) { return run(drive, block_cdb(0x28, 0, 1), 512).result() == "good"; }

  // The up-calls since the last call, but those that complete requests: "added 0", "removed 0"...
  std::vector<std::string> news();

  PAL_ROOT adapter{};
  std::map<uint16_t, uint64_t> local_handles;  // by drive
  std::function<void(test_request&)> on_completion;
  std::function<void()> on_link_report;
  uint32_t refused_handles = 0;  // so many more times the stack has no memory for one

 private:
  void fill_up_calls();
  void note(const std::string& what, uint64_t stack_handle);

  static DriverTest* current_;
  std::unique_ptr<host::ahci_controller> controller_;
  std::vector<std::unique_ptr<host::disk>> disks_;
  std::vector<PAL_DEVICE_INFO> devices_;  // by drive; only a rescan takes one out
  host_adapter_context context_{};
  PAL_ROOT root_{};
  std::deque<test_request> requests_;
  std::mutex guard_;
  std::vector<std::string> news_;
  host::signal completed_;
};
