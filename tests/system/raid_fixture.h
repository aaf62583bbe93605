// What the tests of the RAID levels and of the rebuild share.
#pragma once

#include "tests/system/random_load.h"
#include "tests/system/unit_fixture.h"

class RaidFixture : public UnitTest {
 protected:
  using UnitTest::UnitTest;

  // For a unit on blank drives, whose parity is right as it is. It takes a restart.
  void declare_parity_initialised();

  struct command_counts {
    unsigned reads = 0;
    unsigned writes = 0;
    bool operator==(const command_counts&) const = default;
    friend void PrintTo(const command_counts& counts, std::ostream* out) {
      *out << counts.reads << " reads, " << counts.writes << " writes";
    }
  };
  // What the drives got for blocks below `end` since the last call.
  command_counts commands_to(const host::drive_set& drives, uint64_t end = 4096);
  // Returns when the unit has noticed.
  void pull(unsigned drive, host::unit_state state = host::unit_state::degraded);
};
