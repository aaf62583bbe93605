// A system test with disks, for tests of units and of the drives below them:
//
//   TEST_F(UnitTest, AMirrorSurvivesTheLossOfADisk) {
//     start();
//     create({.level = raid_level::raid1, .members = {0, 1}});
//     write(100, 8);
//     server.drive(0).unplug();
//     EXPECT_TRUE(holds(100, 8));
//   }
#pragma once

#include "host/driver/units.h"
#include "tests/system/controller_fixture.h"

// The stack keeps the last 32 MiB of every disk for itself.
constexpr uint64_t reserved_blocks = 65536;

// Disks like `model` with so many blocks for units.
host::server_options server_with_disks(unsigned count, uint64_t data_blocks = 16384,
                                       host::disk_options model = {},
                                       host::server_options options = simulated_server());

class UnitTest : public ControllerTest {
 protected:
  explicit UnitTest(const host::server_options& options = server_with_disks(4))
      : ControllerTest(options) {}

  host::Unit unit(uint8_t number = 0) { return {*controller, number}; }

  // These three fail the test when the controller refuses.
  void create(const host::unit_layout& layout, uint8_t number = 0);
  void write(uint64_t block, uint64_t count, uint64_t pattern = 1, uint8_t number = 0);
  void wait_for(host::unit_state state, uint8_t number = 0);

  // The blocks can be read, and hold that pattern.
  testing::AssertionResult holds(uint64_t block, uint64_t count, uint64_t pattern = 1,
                                 uint8_t number = 0);
  // The XOR of these disks is 0 in every block: right parity, or two equal copies.
  testing::AssertionResult xor_is_zero(const host::drive_set& disks, uint64_t block,
                                       uint64_t count);
};
