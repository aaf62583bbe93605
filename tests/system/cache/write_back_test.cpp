// Posted writes, their flush, and what a power cut leaves of them, on a board with a cache module.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <numeric>

#include "tests/support/occurrences.h"
#include "tests/system/fixtures/disk_monitor.h"
#include "tests/system/fixtures/module_fixture.h"
#include "tests/system/fixtures/stored_copy.h"

using namespace host;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}};
const unit_layout parity = {.level = raid_level::raid5, .members = {0, 1, 2, 3}, .strip = 64};
constexpr uint64_t parity_row = 3 * 64;

class WriteBackTest : public ModuleTest {
 protected:
  explicit WriteBackTest(const module_options& chosen = {}, unsigned disks = 4)
      : ModuleTest(chosen, server_with_disks(disks, 32768)) {}

  // The drives then get nothing but what the test causes.
  void start_quietly(const unit_layout& layout) {
    start_with(layout);
    controller->run(management_command(BMIC_BKGND_DISABLE, 0));
    sleep_for(1s);  // the FLUSH task begins its long sleep
    commands_to(layout.members);
  }

  void flush() {
    ASSERT_TRUE(controller->write_management(BMIC_FLUSH_CACHE, std::vector<uint8_t>(32)).good())
        << log_tail();
  }

  void expect_clean_cache() {
    EXPECT_THAT(controller->cli("show cache_table"), HasSubstr("tbl/usage/DQ  = 0 vs 0 vs 0\n"));
    EXPECT_THAT(controller->cli("show cache_check"), HasSubstr("integrity... OK"));
  }

  // "R4+28" is a read of 28 blocks from block 4 on.
  std::vector<std::string> commands_of(unsigned drive) {
    std::vector<std::string> found;
    for (const received_command& command : server.drive(drive).trace()) {
      const bool reads = std::ranges::count(ata_reads, command.opcode);
      if (command.lba >= 4096 || !(reads || std::ranges::count(ata_writes, command.opcode)))
        continue;
      found.push_back((reads ? "R" : "W") + std::to_string(command.lba) + "+" +
                      std::to_string(command.count));
    }
    return found;
  }

  bool is_on_mirror(uint64_t first, uint64_t count, uint64_t number = 1) {
    return server.drive(0).dump(block{first}, count) == pattern(first, count, number) &&
           xor_is_zero(mirror.members, first, count);
  }

  void hold_writes(const drive_set& drives, uint64_t first, uint64_t count) {
    for (const unsigned drive : drives) {
      server.drive(drive).add_rule(
          {.opcodes = ata_writes, .first = first, .count = count, .action = rule_action::hold});
    }
  }
  void release(const drive_set& drives) {
    for (const unsigned drive : drives) server.drive(drive).release();
  }

  // Leaves blocks 0 to 7 of a mirror in a line that is stuck, because the drives fail its writes.
  void make_line_stuck() {
    start_quietly(mirror);
    make_first_line_stuck();
  }
  void make_first_line_stuck() {
    controller->cli("set global diags_options 0x100");  // no drive is failed, so the unit stays
    for (const unsigned drive : mirror.members) {
      server.drive(drive).add_rule({.opcodes = ata_writes, .count = 32, .times = always});
    }
    write(0, 8);
    ASSERT_TRUE(controller->wait_for_log("flush request failed")) << log_tail();
  }

  // Leaves one dirty line in the module, and the stack without power.
  void cut_power_within_completion() {
    start_quietly(mirror);
    const buffer data(pattern(40, 8));
    bool acknowledged = false;
    controller->submit(unit().write_command(40, data), [&](const reply& answer) {
      acknowledged = answer.good();
      server.kernel().cut_power_at_call(1);
    });
    sleep_for(100ms);
    ASSERT_TRUE(acknowledged);
    ASSERT_FALSE(server.kernel().powered());
    controller->cut_power();
    ASSERT_FALSE(is_on_mirror(40, 8));
  }
};

class LargeModuleTest : public WriteBackTest {
 protected:
  LargeModuleTest() : WriteBackTest({.mib = 64}) {}
};

TEST_F(LargeModuleTest, AWriteIsPostedAndReachesTheDrivesByItself) {
  start_quietly(mirror);
  EXPECT_THAT(controller->log(), HasSubstr("PASSED: Cache Mem Test"));
  EXPECT_THAT(controller->log(), HasSubstr("Configuring cache: Write=64 MiB, Read=64 MiB"));
  write(100, 8);
  EXPECT_TRUE(holds(100, 8));
  EXPECT_EQ(commands_to(mirror.members), command_counts{});

  sleep_for(15s);
  EXPECT_TRUE(is_on_mirror(100, 8));
  expect_clean_cache();
}

TEST_F(LargeModuleTest, ThePowerMayFailAsSoonAsTheCacheOrALargerModuleIsThere) {
  constexpr uint64_t count = 2048;  // 1 MiB
  start();
  create(mirror);
  for (const auto& [mib, writes] : std::map<uint32_t, uint64_t>{{8, 4}, {64, 12}}) {
    stop();
    module.offer(mib);
    hold_writes(mirror.members, 32768, reserved_blocks);  // nor has the image been saved yet
    load();
    ASSERT_TRUE(controller->start());
    for (uint64_t i = 0; i < writes; i++) write(i * count, count, mib);
    controller->cut_power();
    for (const unsigned drive : mirror.members) server.drive(drive).clear_rules();
    start();
    EXPECT_TRUE(holds(0, writes * count, mib)) << mib;
  }
}

TEST_F(LargeModuleTest, AModuleThatHasGrownGivesBackAllThatItHeld) {
  constexpr uint64_t blocks = 512;
  module.offer(8);
  start_quietly(mirror);
  hold_writes(mirror.members, 0, blocks);
  write(0, blocks);
  controller->cut_power();
  for (const unsigned drive : mirror.members) server.drive(drive).clear_rules();
  module.offer(64);
  start();
  EXPECT_TRUE(holds(0, blocks));
}

TEST_F(LargeModuleTest, AUnitWaitsForTheMissingPartOfTheModuleThatHoldsItsData) {
  const auto start_with_module_of = [this](uint32_t mib) {
    controller->cut_power();
    module.offer(mib);
    start();
  };
  start_quietly(mirror);
  write(0, 8);
  start_with_module_of(8);
  EXPECT_EQ(unit().state(), unit_state::not_available);
  create({.level = raid_level::raid0, .members = {2}}, 1);
  EXPECT_EQ(unit().state(), unit_state::not_available);
  start_with_module_of(64);
  EXPECT_TRUE(holds(0, 8));

  write(0, 8, 2);
  start_with_module_of(8);
  ASSERT_TRUE(controller->run(management_command(BMIC_BYPASS_UNIT_STATE, 0, {}, true)).good());
  write(0, 4, 3);
  start_with_module_of(64);
  EXPECT_TRUE(holds(0, 4, 3)) << "what the operator had given up came back";
}

class WideUnitTest : public WriteBackTest {
 protected:
  WideUnitTest() : WriteBackTest({.mib = 64}, 5) {}
};

TEST_F(WideUnitTest, AStreamOfLargeWritesGoesPastTheCache) {
  constexpr uint64_t strip = 128, begin = 8192, count = 256, writes = 160;
  const unit_layout layout = {.level = raid_level::raid0, .members = {0, 1, 2, 3, 4}};
  start_quietly(layout);
  write(begin + 80 * count, 8, 2);
  // The host is busy, too: only then does it gain nothing from posted writes.
  for (const unsigned drive : layout.members) server.drive(drive).delay(1s);
  std::vector<pending_reply> reads;
  for (uint64_t i = 0; i < 40; i++) {
    reads.push_back(controller->begin(unit().read_command(i * strip, buffer(unit_block_size))));
  }
  std::vector<pending_reply> stream;
  for (uint64_t i = 0; i < writes; i++) {
    command next =
        unit().write_command(begin + i * count, buffer(pattern(begin + i * count, count)));
    stream.push_back(controller->begin(next));
  }
  for (const pending_reply& each : stream) ASSERT_TRUE(controller->await(each).good());
  EXPECT_GT(commands_to(layout.members, 32768).writes, 0u) << "all of them were posted";
  for (const unsigned drive : layout.members) server.drive(drive).delay(0s);
  for (const pending_reply& each : reads) EXPECT_TRUE(controller->await(each).good());
  EXPECT_TRUE(holds(begin, writes * count));
  flush();
  restart();
  EXPECT_TRUE(holds(begin, writes * count));
}

TEST_F(WriteBackTest, AScanOfAMirrorDoesNotReportWhatTheCacheHasYetToWrite) {
  expect_wrong_redundancy();
  constexpr uint8_t SENSE_SURFACE = 0x70;
  const auto surface = [this](size_t offset, size_t width) {
    buffer report(4210);
    EXPECT_TRUE(controller->read_management(SENSE_SURFACE, report).good());
    uint32_t value = 0;
    while (width-- > 0) value = value << 8 | report.data()[offset + width];
    return value;
  };
  const auto status = [&] { return surface(1458, 2); };
  const auto passes = [&] { return surface(1842, 4); };
  const auto await_passes = [&](uint32_t wanted) {
    for (int i = 0; i < 600 && passes() < wanted; i++) sleep_for(1s);
    ASSERT_GE(passes(), wanted) << log_tail();
  };
  start_with(mirror);
  write(100, 8);
  flush();
  await_passes(1);
  make_first_line_stuck();
  server.drive(1).overwrite(block{0}, pattern(0, 8, 9));
  controller->cli("set continuous_scan 1");
  await_passes(passes() + 2);
  EXPECT_EQ(status() & 0x03, 0x01u) << "initialised, and consistent";
  server.drive(1).overwrite(block{200}, pattern(200, 8, 9));
  await_passes(passes() + 2);
  EXPECT_EQ(status() & 0x03, 0x03u);

  for (const unsigned drive : mirror.members) server.drive(drive).clear_rules();
  write(0, 8, 2);
  flush();
  EXPECT_TRUE(is_on_mirror(0, 8, 2));
}

TEST_F(WriteBackTest, TheModuleIsIdentifiedByItsEeproms) {
  module.nvram().overwrite(101, std::vector<uint8_t>{0x37, 0xC9});
  start();
  EXPECT_THAT(controller->log(), HasSubstr("DDR3 SPD: 8192 MiB (bus width=0x40, density=0x1000"));
  EXPECT_THAT(controller->log(), HasSubstr("   Registered Buffer              = TI rev A\n"));
  controller->cli("cache set_mram_test_status 3");
  EXPECT_THAT(controller->cli("cache set_mram_test_status 5"), HasSubstr("Usage"));
  EXPECT_THAT(controller->cli("cache show_nvram"),
              testing::ContainsRegex("charging_hours[ =]*0x37.*mram_test_status[ =]*0x03"));

  module.spd().overwrite(8, std::vector<uint8_t>{4});
  module.nvram().overwrite(102, std::vector<uint8_t>{0});
  restart();
  EXPECT_THAT(controller->log(), HasSubstr("Unknown DDR module memory Bus width in SPD 0x4"));
  EXPECT_THAT(controller->log(), HasSubstr("Failed retrieving SPD over i2C"));
  EXPECT_THAT(controller->log(), HasSubstr("Checksum Error - data zeroed out"));
  EXPECT_THAT(controller->cli("cache show_nvram"), Not(HasSubstr("0x37")));
}

TEST_F(WriteBackTest, AnAcknowledgedWriteSurvivesTwoPowerCuts) {
  ASSERT_NO_FATAL_FAILURE(cut_power_within_completion());
  hold_writes(mirror.members, 40, 8);
  start();
  EXPECT_THAT(controller->log(), HasSubstr("dirty cache found!"));
  EXPECT_THAT(controller->log(), HasSubstr("load_cache_status: 1 dirty lines found"));
  sleep_for(2s);
  EXPECT_EQ(server.drive(0).held(), 1u);
  EXPECT_TRUE(holds(40, 8));

  controller->cut_power();
  for (const unsigned drive : mirror.members) server.drive(drive).clear_rules();
  start();
  EXPECT_TRUE(controller->wait_for_log("Power-up-flush complete: Valid data found", 15s));
  EXPECT_TRUE(is_on_mirror(40, 8));

  restart_after_power_cut();
  EXPECT_THAT(controller->log(), Not(HasSubstr("dirty cache found!")));
}

// As those of a shelf do that gets its power later.
TEST_F(WriteBackTest, PostedDataWaitsForDisksThatComeAfterTheStart) {
  ASSERT_NO_FATAL_FAILURE(cut_power_within_completion());
  for (const unsigned drive : mirror.members) server.drive(drive).unplug();
  start();
  for (const unsigned drive : mirror.members) server.drive(drive).plug();
  ASSERT_TRUE(controller->wait_for_log("load_cache_status: 1 dirty lines found", 90s));
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(40, 8));
  EXPECT_TRUE(controller->wait_for_log("Power-up-flush complete: Valid data found", 15s));
  EXPECT_TRUE(is_on_mirror(40, 8));
}

TEST_F(WriteBackTest, DataOlderThanTheConfigurationIsDiscarded) {
  ASSERT_NO_FATAL_FAILURE(cut_power_within_completion());
  constexpr size_t update_count = 52;
  memset(&module.memory()[update_count], 0, 4);
  start();
  EXPECT_THAT(controller->log(), HasSubstr("dirty cache data obsolete!"));
  write(400, 8);
  restart_after_power_cut();
  EXPECT_THAT(controller->log(), HasSubstr("load_cache_status: 1 dirty lines found"));
  flush();
  EXPECT_TRUE(is_on_mirror(400, 8));
  EXPECT_FALSE(is_on_mirror(40, 8));
}

class BackupPowerTest : public WriteBackTest {
 protected:
  BackupPowerTest() : WriteBackTest({.power_source = true}) {}
};

TEST_F(BackupPowerTest, DataOfAnotherConfigurationIsKeptButNeverWritten) {
  ASSERT_NO_FATAL_FAILURE(cut_power_within_completion());
  constexpr size_t configuration_signature = 4;
  module.memory()[configuration_signature] ^= 1;
  start();
  EXPECT_THAT(controller->log(), HasSubstr("dirty cache does not match data for this controller!"));
  write(400, 8);
  EXPECT_TRUE(is_on_mirror(400, 8)) << "the write was posted";
  sleep_for(15s);
  EXPECT_FALSE(is_on_mirror(40, 8));

  controller->cut_power();
  module.memory()[configuration_signature] ^= 1;
  start();
  EXPECT_THAT(controller->log(), HasSubstr("dirty cache found!"));
}

TEST_F(WriteBackTest, ANewUnitDoesNotInheritTheDataOfDrivesThatAreGone) {
  ASSERT_NO_FATAL_FAILURE(cut_power_within_completion());
  for (const unsigned drive : mirror.members) {
    server.drive(drive).overwrite(block{32768}, std::vector<uint8_t>(reserved_blocks * 512));
  }
  start();
  create(mirror);
  restart_after_power_cut();
  flush();
  EXPECT_FALSE(is_on_mirror(40, 8));
}

TEST_F(WriteBackTest, TheGapsOfALineAreReadAndItIsWrittenInOnePiece) {
  start();
  create(parity);
  write(0, parity_row);
  restart();
  controller->run(management_command(BMIC_BKGND_DISABLE, 0));
  commands_to(parity.members);
  write(0, 4, 2);
  write(10, 4, 3);
  flush();

  std::vector<std::string> data_drive;
  for (const unsigned drive : parity.members) {
    const std::vector<std::string> commands = commands_of(drive);
    if (server.drive(drive).dump(block{0}, 4) == pattern(0, 4, 2)) data_drive = commands;
  }
  EXPECT_THAT(data_drive, ElementsAre("R4+28", "W0+32"));
  EXPECT_TRUE(xor_is_zero(parity.members, 0, 64));
  restart();
  EXPECT_TRUE(holds(0, 4, 2) && holds(4, 6) && holds(10, 4, 3) && holds(14, parity_row - 14));
}

TEST_F(WriteBackTest, ALineWhoseGapsAreUnreadableIsWrittenRunByRun) {
  start_quietly({.level = raid_level::raid0, .members = {0}});
  server.drive(0).make_unreadable(block{16}, 8);
  write(0, 8);
  write(24, 8);
  flush();
  EXPECT_EQ(server.drive(0).dump(block{0}, 8), pattern(0, 8));
  EXPECT_EQ(server.drive(0).dump(block{24}, 8), pattern(24, 8));
  EXPECT_FALSE(server.drive(0).readable(block{16}, 8)) << "the gap was overwritten";
}

TEST_F(WriteBackTest, LinesAreGatheredIntoFullStripesAndCleanOnesFillIn) {
  start_quietly(parity);
  for (const uint64_t line : {3, 5, 1, 0, 4, 2}) write(line * 32, 32);
  flush();
  for (const unsigned drive : parity.members) EXPECT_THAT(commands_of(drive), ElementsAre("W0+64"));

  write(3 * 32 + 5, 2, 2);
  write(7, 2, 2);
  flush();
  for (const unsigned drive : parity.members) EXPECT_THAT(commands_of(drive), ElementsAre("W0+64"));
  EXPECT_TRUE(xor_is_zero(parity.members, 0, 64));
  expect_clean_cache();
}

TEST_F(WriteBackTest, BlocksWrittenAgainDuringTheirFlushStayDirty) {
  start_quietly(mirror);
  write(64, 8);
  hold_writes({1}, 64, 8);
  while (server.drive(1).held() == 0) sleep_for(100ms);
  write(66, 2, 2);
  server.drive(1).release();
  flush();
  EXPECT_TRUE(is_on_mirror(64, 2) && is_on_mirror(66, 2, 2) && is_on_mirror(68, 4));
}

TEST_F(WriteBackTest, WhenNoFlushSucceedsEveryWriteStillEnds) {
  start_quietly(parity);
  for (const unsigned drive : parity.members) {
    server.drive(drive).add_rule({.opcodes = ata_writes, .count = 32768, .times = always});
  }
  // More than the write region holds.
  const buffer data(pattern(0, 256));
  std::vector<pending_reply> writes;
  for (uint64_t i = 0; i < 100; i++) {
    writes.push_back(controller->begin(unit().write_command(i * 512, data)));
  }
  unsigned refused = 0;
  for (const pending_reply& pending : writes) {
    const reply answer = controller->await(pending);
    ASSERT_FALSE(answer.lost) << log_tail();
    refused += !answer.good();
  }
  EXPECT_GT(refused, 0u);
  EXPECT_EQ(unit().state(), unit_state::failed);
  EXPECT_FALSE(controller->run(unit().write_command(0, data)).lost);
  controller->cut_power();
}

TEST_F(WriteBackTest, FailedFlushesAreReportedFiveTimesAndTheirDataIsKept) {
  constexpr uint64_t rows = 7;
  start_quietly(parity);
  controller->cli("set global diags_options 0x100");  // no drive is failed, so the unit stays
  for (const unsigned drive : parity.members) {
    server.drive(drive).add_rule({.opcodes = ata_writes, .count = rows * 64, .times = always});
  }
  for (uint64_t row = 0; row < rows; row++) write(row * parity_row, 8);
  ASSERT_TRUE(controller->wait_for_log("(not displaying additional flush errors)")) << log_tail();
  sleep_for(15s);
  EXPECT_EQ(occurrences(controller->log(), "flush request failed, U00 LBA="), 5u);
  EXPECT_THAT(controller->cli("show cache_table"), HasSubstr("global/usage  = 7 vs 7\n"));

  for (const unsigned drive : parity.members) server.drive(drive).clear_rules();
  write(0, 8);  // a stuck line takes new data; the drain then tries the others again
  flush();
  expect_clean_cache();
  restart();
  for (uint64_t row = 0; row < rows; row++) EXPECT_TRUE(holds(row * parity_row, 8));
  EXPECT_TRUE(xor_is_zero(parity.members, 0, rows * 64));
}

// A write of more than 65 lines waits for dirty ones on the PARSE task, and so holds up all others.
TEST_F(WriteBackTest, AFlushThatIsWaitedForTakesItsNextStepAtOnce) {
  start_quietly({.level = raid_level::raid0, .members = {0}});
  controller->cli("set global diags_options 0x100");
  server.drive(0).delay(10ms);
  const buffer large(pattern(0, 66 * 32, 2));
  const auto time_of_large_write = [&] {
    const nanoseconds began = now();
    EXPECT_FALSE(controller->run(unit().write_command(0, large)).lost);
    return now() - began;
  };
  write(0, 4);
  write(10, 4);
  EXPECT_LT(time_of_large_write(), 5s) << "the write after the read of the gaps";

  write(0, 4);
  server.drive(0).add_rule({.opcodes = ata_writes, .count = 32, .times = always});
  EXPECT_LT(time_of_large_write(), 5s) << "the retries";
  controller->cut_power();
}

TEST_F(WriteBackTest, AStuckLineStillCountsWhileTheCacheIsDisabled) {
  ASSERT_NO_FATAL_FAILURE(make_line_stuck());
  controller->cli("cache set_disable_code 3");
  std::vector<uint8_t> data(unit_block_size);
  EXPECT_FALSE(unit().read(0, data).good()) << "the read went past the line";
  for (const unsigned drive : mirror.members) server.drive(drive).clear_rules();
  write(0, 4, 2);
  controller->cli("cache set_disable_code -2");
  EXPECT_TRUE(holds(0, 4, 2)) << "the line has outlived a later write";
  flush();
  EXPECT_TRUE(is_on_mirror(0, 4, 2) && is_on_mirror(4, 4));
}

TEST_F(WriteBackTest, PreservedDataStillCountsWhenTheCacheStartsDisabled) {
  start_quietly(mirror);
  write(0, 8);
  controller->cut_power();
  module.start_charging();
  hold_writes(mirror.members, 0, 8);
  start();
  ASSERT_THAT(controller->log(), HasSubstr("load_cache_status: 1 dirty lines found"));
  const buffer data(8 * unit_block_size);
  const pending_reply reading = controller->begin(unit().read_command(0, data));
  sleep_for(1s);
  release(mirror.members);
  ASSERT_TRUE(controller->await(reading).good());
  EXPECT_TRUE(data.bytes(data.size()) == pattern(0, 8)) << "the read went past the line";
  write(400, 8);
  EXPECT_TRUE(is_on_mirror(400, 8)) << "the cache is enabled";
}

TEST_F(WriteBackTest, PreservedDataOfAFailedUnitHoldsUpNoOtherUnit) {
  start_quietly({.level = raid_level::raid0, .members = {0}});
  create({.level = raid_level::raid1, .members = {1, 2}}, 1);
  hold_writes({0}, 0, 8);
  write(0, 8);
  controller->cut_power();
  server.drive(0).unplug();
  start();
  ASSERT_THAT(controller->log(), HasSubstr("load_cache_status: 1 dirty lines found"));
  ASSERT_EQ(unit().state(), unit_state::failed);
  server.drive(2).replace();
  wait_for(unit_state::degraded, 1);
  wait_for(unit_state::ok, 1);
}

// As when a shelf loses its power: the disks come back together.
TEST_F(WriteBackTest, FlushesKeepTheDataOfAFailedUnitForItsReturn) {
  start_quietly(mirror);
  create({.level = raid_level::raid0, .members = {2}}, 1);
  controller->cli("set drive_cfg_flags 1");  // or SYNCHRONIZE CACHE would leave the cache alone
  write(100, 8);
  for (const unsigned drive : mirror.members) server.drive(drive).unplug();
  wait_for(unit_state::failed);
  for (const uint8_t disable_flag : {0, 0, 1}) {
    EXPECT_FALSE(controller->write_management(BMIC_FLUSH_CACHE, {disable_flag, 0, 0, 0}).good());
    EXPECT_FALSE(unit(0).synchronize().good());
    EXPECT_TRUE(unit(1).synchronize().good());
  }
  sleep_for(1s);
  controller->cut_power();
  for (const unsigned drive : mirror.members) server.drive(drive).plug();
  start();
  EXPECT_EQ(unit().state(), unit_state::ok);
  EXPECT_TRUE(holds(100, 8));
}

TEST_F(WriteBackTest, ChangesOfTheConfigurationKeepTheDataOfAFailedUnit) {
  start_quietly({.level = raid_level::raid0, .members = {0}});
  create({.level = raid_level::raid0, .members = {1}}, 1);
  write(100, 8);
  server.drive(0).unplug();
  wait_for(unit_state::failed);
  create({.level = raid_level::raid0, .members = {2}}, 2);
  std::vector<uint8_t> order(40);
  std::iota(order.begin(), order.begin() + 32, 0);
  std::swap(order[0], order[1]);
  EXPECT_FALSE(controller->write_management(BMIC_REORDER_UNITS, order).good());
  EXPECT_FALSE(controller->write_management(BMIC_SET_CACHE, std::vector<uint8_t>(32)).good());

  controller->cut_power();
  server.drive(0).plug();
  start();
  EXPECT_TRUE(holds(100, 8));
}

// RAID 0 has no stripe locks that would keep the flush's read behind the write.
TEST_F(WriteBackTest, AFlushDoesNotUndoAWriteThatBeganBeforeTheCacheWasEnabled) {
  start_quietly({.level = raid_level::raid0, .members = {0}});
  disk& drive = server.drive(0);
  controller->cli("cache set_disable_code 3");
  hold_writes({0}, 4, 6);
  const buffer data(pattern(4, 6, 2));
  const pending_reply early = controller->begin(unit().write_command(4, data));
  while (drive.held() == 0) sleep_for(10ms);
  controller->cli("cache set_disable_code -2");
  write(0, 4);
  write(10, 4);
  // The held write lands after any read of the gap between these two, and before their flush.
  drive.delay(1s);
  while (std::ranges::none_of(commands_of(0), [](auto& each) { return each.starts_with("W0+"); })) {
    sleep_for(100ms);
  }
  drive.delay(0s);
  drive.release();
  ASSERT_TRUE(controller->await(early).good());
  flush();
  EXPECT_TRUE(holds(0, 4) && holds(10, 4));
  EXPECT_TRUE(holds(4, 6, 2));
}

TEST_F(WriteBackTest, AUnitThatIsMadeWhileALineIsStuckGetsItsFlushes) {
  ASSERT_NO_FATAL_FAILURE(make_line_stuck());
  create({.level = raid_level::raid0, .members = {2}}, 1);
  write(0, 8, 2, 1);
  sleep_for(15s);
  EXPECT_TRUE(server.drive(2).dump(block{0}, 8) == pattern(0, 8, 2));
  controller->cut_power();
}

TEST_F(WriteBackTest, SynchronizedWritesNeverMoveOnIntoAVolatileDriveCache) {
  start_quietly(mirror);
  write(0, 8, 9);
  flush();  // the first write into a zone waits for the image
  write(0, 8);
  ASSERT_TRUE(unit().synchronize().good());
  EXPECT_FALSE(is_on_mirror(0, 8)) << "without drive caches the module is safe enough";

  const auto cut_power_before_next_flush = [this] {
    for (const unsigned drive : mirror.members) {
      server.drive(drive).add_rule({.opcodes = {ata_flush_cache}, .action = rule_action::hold});
      server.drive(drive).at_power_loss(unflushed::lost);
    }
    sleep_for(12s);
    controller->cut_power();
    for (const unsigned drive : mirror.members) server.drive(drive).clear_rules();
    start();
  };
  controller->cli("set drive_cfg_flags 1");
  cut_power_before_next_flush();
  EXPECT_TRUE(holds(0, 8));

  controller->run(management_command(BMIC_BKGND_DISABLE, 0));  // its saves flush the drives
  write(0, 8, 2);
  ASSERT_TRUE(unit().synchronize().good());
  cut_power_before_next_flush();
  EXPECT_TRUE(holds(0, 8, 2));
}

TEST_F(WriteBackTest, FlushedDataIsOnADiskBeforeAToolTurnsItsCacheOn) {
  start_quietly(mirror);
  write(0, 8);
  ASSERT_TRUE(unit().synchronize().good());
  ASSERT_FALSE(is_on_mirror(0, 8));
  server.drive(0).trace();
  ASSERT_TRUE(controller->run(turn_cache_on(0)).good());
  EXPECT_TRUE(is_on_mirror(0, 8));
  EXPECT_EQ(server.drive(0).trace().back().opcode, ata_set_features);
}

// Each command is answered once, or the fixture complains.
TEST_F(WriteBackTest, AMemoryErrorSendsItsCommandToTheDrivesOrFailsAUnitWithDirtyData) {
  start_quietly(mirror);
  const auto enable_again = [&] {
    EXPECT_THAT(controller->cli("show cache"), testing::ContainsRegex("disable_code[ =]*0x0011"));
    ASSERT_TRUE(controller->write_management(BMIC_SET_CACHE, std::vector<uint8_t>(32)).good());
  };
  write(0, 8);
  flush();
  controller->cli("cache memory_error");
  commands_to(mirror.members);
  EXPECT_TRUE(holds(0, 8));
  EXPECT_EQ(commands_to(mirror.members), command_counts{.reads = 1});

  enable_again();
  controller->cli("cache memory_error");
  write(0, 8, 2);
  EXPECT_TRUE(is_on_mirror(0, 8, 2));

  enable_again();
  write(64, 8);
  controller->cli("cache memory_error");
  std::vector<uint8_t> data(8 * unit_block_size);
  EXPECT_FALSE(unit().read(64, data).good());
  restart_after_power_cut();
  EXPECT_EQ(unit().state(), unit_state::failed);
  EXPECT_FALSE(is_on_mirror(64, 8)) << "damaged data was written";
}

TEST_F(WriteBackTest, FailedBackupPowerDrainsTheCacheAndLeavesItTheReadRegion) {
  start_quietly(mirror);
  write(0, 8);
  controller->cli("cache set_disable_code 22");
  EXPECT_TRUE(holds(0, 8));
  ASSERT_TRUE(controller->wait_for_log("Configuring cache: Write=0 MiB, Read=64 MiB", 15s));
  EXPECT_TRUE(is_on_mirror(0, 8));
  controller->cli("cache set_disable_code -2");
  write(0, 4096, 2);
  write(0, 8, 3);
  EXPECT_TRUE(is_on_mirror(0, 8, 3)) << "the write was posted";
  for (uint64_t block = 64; block < 1024; block += 64) EXPECT_TRUE(holds(block, 64, 2));
  commands_to(mirror.members);
  EXPECT_TRUE(holds(960, 64, 2));
  EXPECT_EQ(commands_to(mirror.members), command_counts{});
}

TEST_F(WriteBackTest, WithItsBackupPowerTheCacheGetsItsWriteRegionBack) {
  start_quietly(mirror);
  write(0, 8);
  controller->cli("cache set_disable_code 22");
  ASSERT_TRUE(controller->wait_for_log("Configuring cache: Write=0 MiB", 15s));
  restart();
  write(0, 8);
  EXPECT_TRUE(is_on_mirror(0, 8)) << "the write was posted";

  stop();
  module.restore_backup_power();
  start();
  controller->run(management_command(BMIC_BKGND_DISABLE, 0));
  write(0, 8, 2);
  EXPECT_FALSE(is_on_mirror(0, 8, 2)) << "the write went through";
  flush();
  EXPECT_TRUE(is_on_mirror(0, 8, 2));
}

// Random commands against a shadow copy of more blocks than the write region holds. The power fails
// within them, or within the flush that follows the start.
class PowerCutTest : public WriteBackTest {
 protected:
  static constexpr uint64_t blocks = 24576;

  void run_through_power_cuts(const unit_layout& layout, uint64_t blocks_per_drive) {
    unsigned lives_with_data = 0;
    for (int round = 0; round < 4; round++) {
      ASSERT_NO_FATAL_FAILURE(run_commands(350));
      server.kernel().cut_power_at_call(1 + random_() % 20000);
      while (server.kernel().powered()) ASSERT_NO_FATAL_FAILURE(run_commands(1));
      controller->cut_power();
      while (!in_flight_.empty()) ASSERT_NO_FATAL_FAILURE(finish_oldest());
      start();
      lives_with_data += controller->log().find("dirty cache found!") != std::string::npos;
      if (round % 2) {
        sleep_for(std::chrono::microseconds(random_() % 120000));
        restart_after_power_cut();
      }
      ASSERT_NO_FATAL_FAILURE(settle_open_writes());
    }
    EXPECT_GT(lives_with_data, 0u);
    ASSERT_NO_FATAL_FAILURE(run_commands(200));
    while (!in_flight_.empty()) ASSERT_NO_FATAL_FAILURE(finish_oldest());
    flush();
    expect_clean_cache();
    EXPECT_TRUE(xor_is_zero(layout.members, 0, blocks_per_drive));
    restart();
    std::vector<uint8_t> data(shadow_.size());
    ASSERT_TRUE(unit().read(0, data).good());
    expect_as_shadow(0, data);
  }

 private:
  struct access {
    uint64_t block;
    uint64_t count;
    bool reads;
    buffer data;
    pending_reply reply;
  };

  uint8_t* shadow_at(uint64_t block) { return &shadow_[block * unit_block_size]; }

  void expect_as_shadow(uint64_t block, std::span<const uint8_t> data) {
    for (size_t at = 0; at < data.size(); at += unit_block_size, block++) {
      ASSERT_EQ(memcmp(&data[at], shadow_at(block), unit_block_size), 0) << "block " << block;
    }
  }

  // Half of them crowd into a few lines, and some go on where the last one ended.
  void run_commands(unsigned commands) {
    for (; commands > 0; commands--) {
      const uint64_t count = 1 + random_() % (random_() % 2 ? 200 : 8);
      uint64_t block = random_() % (random_() % 2 ? blocks - count : 512);
      if (random_() % 4 == 0 && last_end_ + count <= blocks) block = last_end_;
      last_end_ = block + count;
      const auto overlaps = [&](const access& other) {
        return block < other.block + other.count && other.block < block + count;
      };
      while (in_flight_.size() >= 16 || std::ranges::any_of(in_flight_, overlaps)) {
        ASSERT_NO_FATAL_FAILURE(finish_oldest());
      }
      if (!server.kernel().powered()) return;
      const bool reads = random_() % 4 == 0;
      const buffer data =
          reads ? buffer(count * unit_block_size) : buffer(pattern(block, count, ++writes_));
      const command request =
          reads ? unit().read_command(block, data) : unit().write_command(block, data);
      in_flight_.push_back({block, count, reads, data, controller->begin(request)});
    }
  }

  void finish_oldest() {
    const access oldest = in_flight_.front();
    in_flight_.pop_front();
    const reply answer = controller->await(oldest.reply);
    if (answer.lost && !server.kernel().powered()) {
      if (!oldest.reads) open_writes_.push_back(oldest);
      return;
    }
    ASSERT_TRUE(answer.good()) << answer.text() << '\n' << log_tail();
    if (oldest.reads)
      return expect_as_shadow(oldest.block, {oldest.data.data(), oldest.data.size()});
    memcpy(shadow_at(oldest.block), oldest.data.data(), oldest.data.size());
  }

  // Each block of a write that was never answered is the old one or the new one.
  void settle_open_writes() {
    for (const access& open : std::exchange(open_writes_, {})) {
      std::vector<uint8_t> data(open.data.size());
      ASSERT_TRUE(unit().read(open.block, data).good());
      for (size_t at = 0; at < data.size(); at += unit_block_size) {
        if (memcmp(&data[at], open.data.data() + at, unit_block_size) != 0) continue;
        memcpy(shadow_at(open.block) + at, &data[at], unit_block_size);
      }
    }
  }

  std::mt19937_64 random_{simulated().seed};
  std::vector<uint8_t> shadow_ = std::vector<uint8_t>(blocks * unit_block_size);
  std::deque<access> in_flight_;
  std::vector<access> open_writes_;
  uint64_t writes_ = 0;
  uint64_t last_end_ = 0;
};

TEST_F(PowerCutTest, AMirrorKeepsEveryAcknowledgedWrite) {
  start_with(mirror);
  run_through_power_cuts(mirror, blocks);
}

TEST_F(PowerCutTest, AParityUnitKeepsEveryAcknowledgedWriteAndItsParity) {
  start_with(parity);
  declare_parity_initialised();
  run_through_power_cuts(parity, blocks / 3);
}

// By itself the cache soon leaves this mode when writes crowd as they do here.
TEST_F(PowerCutTest, DrivesThatAlwaysWriteStraightFromTheLinesKeepTheirParity) {
  constexpr uint32_t cache_options = 4608 + 15;
  constexpr uint8_t always_partial_write_mode = 0x40;
  start_with(parity);
  controller.reset();
  for (const unsigned member : parity.members) {
    patch_copies(server.drive(member),
                 [](StoredCopy& copy) { copy.set(cache_options, 1, always_partial_write_mode); });
  }
  start();
  declare_parity_initialised();
  run_through_power_cuts(parity, blocks / 3);
}

// No cuts: here the cache is overrun, by writes that go past it too, and then loses a member.
TEST_F(WriteBackTest, AParityUnitUnderPressureLosesAMemberAndNoData) {
  start_with(parity);
  RandomLoad load({.blocks = 40000, .longest = 2200, .depth = 32});
  ASSERT_TRUE(load.fill(*controller));
  ASSERT_TRUE(load.run(*controller, 120)) << log_tail();
  pull(2);
  ASSERT_TRUE(load.run(*controller, 120)) << log_tail();
  ASSERT_TRUE(load.drain(*controller)) << log_tail();
  EXPECT_THAT(controller->cli("show cache"),
              testing::ContainsRegex("retry_wait_total *\\[ *0*3\\][ =]*0x0*[1-9A-F]"))
      << "no write had to wait for room";
  restart();
  EXPECT_TRUE(load.verify(*controller));
}

class WriteBackWithSpareTest : public WriteBackTest {
 protected:
  WriteBackWithSpareTest() : WriteBackTest({}, 5) {}
};

TEST_F(WriteBackWithSpareTest, ASpareBecomesTheMemberOfAUnitThatTheCacheIsWriting) {
  unit_layout layout = parity;
  layout.blocks = 3072;
  layout.spares = {4};
  layout.exchanges_spares = true;
  start_with(layout);
  RandomLoad load({.blocks = 3072, .longest = 16, .depth = 8, .read_percent = 0});
  ASSERT_TRUE(load.fill(*controller));
  for (const unsigned drive : {2, 4, 2, 4}) {
    server.drive(drive).unplug();
    while (occurrences(controller->new_log(), "Starting rebuild U00") == 0) {
      ASSERT_TRUE(load.run(*controller, 8)) << log_tail();
      sleep_for(10ms);
    }
    server.drive(drive).plug();
    wait_for(unit_state::ok);
  }
  EXPECT_TRUE(load.verify(*controller));
}

}  // namespace
