// Messages, resets, rescans and injected faults, most of them under checked reads and writes.
#include <gmock/gmock.h>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/fixtures/random_load.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Messages and management commands are sent to a simulated controller, and the answers are checked
// along with what became of the units and their data. Where a unit has to survive, the test hands
// its disturbance to under_load, which puts random reads and writes before and after it and
// compares the blocks at the end. The other tests arrange silent disks, pending commands or power
// cuts by hand. They share the fixture's server, controller and unit(), and start() comes before
// the first command.
constexpr uint64_t unit_blocks = 4096;

// The entries are {offset, width, value}, laid over 56 zero bytes. injection(0x2840, 0x1) thus
// puts 0x2840 into the four bytes at 12 and the drive mask 1, which is drive 0, into the two bytes
// at 20. A block left all zero, bytes(56), is what the tests send to end an injection.
bytes injection(uint32_t error_types, uint16_t drives = 0, uint32_t fail_types = 0) {
  return with(bytes(56),
              {{0, 4, 1}, {4, 4, 5}, {8, 4, fail_types}, {12, 4, error_types}, {20, 2, drives}});
}

class MessageTest : public ConfigTest {
 protected:
  // The size is in blocks. Three of the four disks are enough for the RAID 5 layouts, which leaves
  // drive 3 free for a second unit.
  MessageTest() : ConfigTest(server_with_disks(4, 16384)) {}

  uint16_t status_of(const command& sent) { return controller->run(sent).command_status; }
  // The units are whole afterwards, and every block is what it was.
  template <class Disturbance>
  void under_load(Disturbance disturb) {
    const struct {
      unit_layout layout;
    } cases[] = {{{.level = raid_level::raid1, .members = {0, 1}}},
                 {{.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16}},
                 {{.level = raid_level::raid1, .members = {0, 1}, .cached = false}}};
    for (const auto& each : cases) {
      SCOPED_TRACE(name_of(each.layout.level) + (each.layout.cached ? "" : ", with the bypass"));
      start();
      create(each.layout);
      RandomLoad load({.blocks = unit_blocks});
      // A failed ASSERT only returns from under_load, not from the test that called it. The
      // callers do nothing afterwards, so it still ends them.
      ASSERT_TRUE(load.fill(*controller));
      for (unsigned round = 0; round < 3; round++) {
        // The load comes back with commands still outstanding, and the bus reset test depends on
        // that: the disturbance has to hit a unit at work.
        ASSERT_TRUE(load.run(*controller, 100));
        disturb();
        ASSERT_TRUE(load.run(*controller, 100));
      }
      EXPECT_TRUE(load.verify(*controller));
      EXPECT_EQ(unit().state(), unit_state::ok);
      EXPECT_THAT(controller->log(), Not(HasSubstr("FAILED")));
      // The unit has to go before the next round of the loop, which creates another layout in its
      // place.
      EXPECT_TRUE(unit().remove().good());
    }
  }
};

TEST_F(MessageTest, UnitsOutliveABusResetAndEarlierCommandsEndBeforeItsAnswer) {
  under_load([&] {
    // Without this check the zero below would prove nothing, because there might have been no
    // command for the reset to end.
    EXPECT_NE(controller->commands_in_flight(), 0u);
    EXPECT_EQ(status_of(reset_bus()), 0);
    EXPECT_EQ(controller->commands_in_flight(), 0u);
  });
}

// The host may take their memory back then, also that of commands which nothing else waits for.
TEST_F(MessageTest, ABusResetEndsTheResetOfAUnitAndWhatWaitsForASilentDisk) {
  start();
  create({.members = {0}});
  // With disk 0 silent, the read waits for the disk, and the reset of the unit and the new
  // configuration are begun while it does.
  server.drive(0).add_rule({.times = always, .action = rule_action::hold});
  const pending_reply read = controller->begin(unit().read_command(0, buffer(4096)));
  const pending_reply reset = controller->begin(reset_unit(0));
  const pending_reply made = controller->begin(management_command(
      BMIC_SET_CONFIG, 1, buffer(configuration_buffer({.members = {1}, .blocks = 2048})), true));
  sleep_for(1s);
  server.drive(0).clear_rules();
  // The count starts at a value that no test run reaches, so a callback that never ran can't pass
  // for one that found zero. It is taken inside the callback, at the moment of the answer: after
  // an await, stragglers could have ended in the meantime and the test would miss them.
  uint32_t left = UINT32_MAX;
  controller->submit(reset_bus(), [&](const reply&) { left = controller->commands_in_flight(); });
  EXPECT_TRUE(controller->await(read).good());
  EXPECT_TRUE(controller->await(reset).good());
  EXPECT_FALSE(controller->await(made).good());
  sleep_for(20s);
  EXPECT_EQ(left, 0u);
}

TEST_F(MessageTest, UnitsOutliveALunReset) {
  under_load([&] { EXPECT_EQ(status_of(reset_unit(0)), 0); });
}

TEST_F(MessageTest, UnitsOutliveAScan) {
  under_load([&] { EXPECT_EQ(status_of(scan_for_devices()), 0); });
}

TEST_F(MessageTest, UnitsOutliveTheIdentificationOfTheirDrives) {
  under_load([&] {
    const bytes every_device = {1, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF};
    EXPECT_TRUE(send(BMIC_PERFORM_DEVICE_MANAGEMENT, every_device).good());
  });
}

TEST_F(MessageTest, UnitsOutliveInjectedResets) {
  under_load([&] {
    EXPECT_TRUE(send(BMIC_INJECT_FAULTS, injection(0x2)).good());
    sleep_for(12s);
    // The injection goes on until this zero block ends it, so it must be sent before the load is
    // resumed and verified.
    EXPECT_TRUE(send(BMIC_INJECT_FAULTS, bytes(56)).good());
  });
}

TEST_F(MessageTest, AMemberThatWasReplacedIsFailedByItsIdentification) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, unit_blocks);
  // The rule comes after the unit was created and written, so the member is accepted first and
  // differs only when it is identified again.
  server.drive(1).add_rule({.opcodes = {ata_identify_device}, .times = always});
  EXPECT_TRUE(send(BMIC_PERFORM_DEVICE_MANAGEMENT, {1, 0, 0, 0, 1, 0, 0, 0}).good());
  EXPECT_EQ(unit().state(), unit_state::degraded);
  EXPECT_TRUE(holds(0, unit_blocks));
}

TEST_F(MessageTest, WhatCannotBeDoneIsAnsweredSo) {
  start();
  create({.members = {0}});
  constexpr uint16_t invalid = 4, unabortable = 12, abort_failed = 9;
  const lun_address drive = drive_lun(1);
  const struct {
    const char* what;
    command sent;
    uint16_t status;
  } cases[] = {
      {"a no-op", message(3, 0), 0},
      {"an unknown opcode", message(9, 0), invalid},
      {"CLEAR ACA", message(0, 2, drive), invalid},
      {"the reset of a disk that belongs to the arrays", message(1, 3, drive), invalid},
      {"the scan of a bus", message(2, 1), invalid},
      {"a reset of an absent unit", message(1, 4, unit_lun(70)), 1},
      {"an abort of nothing", message(0, 0, drive), invalid},
      {"an abort of no known task",
       [&] {
         command sent = message(0, 0, drive);
         sent.cdb[4] = 0x77;
         return sent;
       }(),
       0},
      {"an abort of an idle drive's tasks", abort_task_set(1), 0},
      {"an abort of tasks on a path that the drive doesn't have",
       message(0, 1, {0, 0, 0, 0, 0, 0x83, 1, 1}), invalid},
  };
  // The table runs while no read is held, which the two aborts that expect 0 need. The held read
  // further down must therefore stay behind it.
  for (const auto& [what, sent, status] : cases) EXPECT_EQ(status_of(sent), status) << what;

  // A command that the drive works on can't be taken back, and the host must not think so.
  server.drive(1).add_rule({.opcodes = ata_reads, .action = rule_action::hold});
  // This is a READ(10) of one block at block 8, which matches the buffer of 512 bytes. It goes to
  // the drive itself, not to a unit.
  const pending_reply read = controller->begin(
      {.lun = drive, .cdb = {0x28, 0, 0, 0, 0, 8, 0, 0, 1, 0}, .data = buffer(512)});
  sleep_for(100ms);
  EXPECT_EQ(status_of(abort_task_set(1)), abort_failed);
  uint16_t abort_status = 0;
  // The test doesn't know the tag of its read, so it tries 4, 8 and so on up to 60. A tag that no
  // command has is answered with 0, as in the table above, and the loop goes on; the first other
  // status must come from the read.
  for (uint8_t tag = 4; tag < 64 && abort_status == 0; tag += 4) {
    command sent = message(0, 0, drive);
    sent.cdb[4] = tag;
    abort_status = status_of(sent);
  }
  EXPECT_EQ(abort_status, unabortable);
  // The read has to end well once the drive answers, which shows that the refused aborts left it
  // alone.
  server.drive(1).release();
  EXPECT_TRUE(controller->await(read).good());
}

TEST_F(MessageTest, AResetKeepsEveryAcknowledgedWrite) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  controller->cli("set drive_cfg_flags 1");  // the drives' caches are on
  // What a drive has only in its cache is gone after the power cut, so the final comparison fails
  // if the reset leaves acknowledged writes unflushed.
  for (const unsigned drive : {0, 1}) server.drive(drive).at_power_loss(unflushed::lost);
  RandomLoad load({.blocks = unit_blocks});
  ASSERT_TRUE(load.fill(*controller));
  ASSERT_TRUE(load.run(*controller, 200));
  // This command is begun before the reset and awaited after it, so the reset must not leave it
  // without an answer.
  const pending_reply event =
      controller->begin({.cdb = {0x26, 0, 0, 60, 0, 0, 0xD0, 2, 0, 0}, .data = buffer(512)});
  EXPECT_TRUE(order(BMIC_RESET_CONTROLLER).good());
  EXPECT_TRUE(controller->await(event).good());
  ASSERT_TRUE(load.drain(*controller));
  controller->cut_power();
  start();
  EXPECT_TRUE(load.verify(*controller));
}

TEST_F(MessageTest, FaultsAreInjectedUntilSomebodyEndsThem) {
  start();
  EXPECT_TRUE(send(BMIC_INJECT_FAULTS, injection(0x2840, 0x1)).good());
  sleep_for(12s);
  EXPECT_TRUE(send(BMIC_INJECT_FAULTS, bytes(56)).good());
  EXPECT_TRUE(logged("FAILED: PAL_API ClearTaskSet D000 (inject_fault)\n"));
  EXPECT_FALSE(controller->locked_up()) << "what the adapter can't do is no defect";
  // The first call discards what was logged so far. The second one then returns only the 20
  // seconds after the end of the injection.
  controller->new_log();
  sleep_for(20s);
  EXPECT_THAT(controller->new_log(), Not(HasSubstr("inject_fault")));

  expect_lockup();
  send(BMIC_INJECT_FAULTS, injection(0, 0, 2));
  EXPECT_TRUE(controller->wait_for_log("LOCKUP_FAULT_INJECTION"));
  controller->cut_power();
}

TEST_F(MessageTest, ABlockThatIsMadeUnreadable) {
  start();
  const auto mark = [&](const bytes& parameters) { return send(BMIC_MARK_BAD_SECTOR, parameters); };
  // Byte 0 is the drive and the eight bytes from 4 on are the block number, lowest byte first. The
  // number counts blocks of the disk, as the check of block 5 on drive 0 shows.
  const bytes fifth_block_of_drive_0 = {0, 255, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0};
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16});
  write(0, unit_blocks);
  EXPECT_TRUE(mark(fifth_block_of_drive_0).good());
  EXPECT_FALSE(server.drive(0).readable(block{5}));
  restart();
  EXPECT_TRUE(holds(0, unit_blocks)) << "parity gives it back";

  // This unit has no redundancy, so the marked block is lost until the host writes it again. The
  // last argument of write() and holds() selects unit 1.
  create({.members = {3}, .cached = false}, 1);
  write(0, 64, 1, 1);
  EXPECT_TRUE(mark({3, 255, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0}).good());
  EXPECT_FALSE(holds(5, 1, 1, 1));
  write(5, 1, 1, 1);
  EXPECT_TRUE(holds(0, 64, 1, 1));

  for (const bytes& refused : {bytes{9, 1, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0},        // no such drive
                               bytes{0, 250, 0x2C, 1, 5, 0, 0, 0, 0, 0, 0, 0},   // past its end
                               bytes{0, 1, 0, 0, 0, 0, 0, 0x7F, 0, 0, 0, 0}}) {  // no such block
    EXPECT_EQ(mark(refused).asc(), 0x26) << testing::PrintToString(refused);
  }
}

TEST_F(MessageTest, InjectedMediaErrorsOfOneDiskCostNoData) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16});
  // One disk's worth of the three holds parity, so each member carries blocks / 2 of the unit:
  // that is the range checked on the disks below.
  const uint64_t blocks = unit().layout()->blocks;
  write(0, blocks);
  constexpr uint16_t disk_1 = 1 << 1;
  EXPECT_TRUE(send(BMIC_INJECT_FAULTS, injection(0x100, disk_1)).good());
  sleep_for(2min);
  EXPECT_TRUE(send(BMIC_INJECT_FAULTS, bytes(56)).good());
  // An error may have landed in the data or in the reserved blocks behind them, so it is enough
  // that one of the two ranges is unreadable.
  EXPECT_FALSE(server.drive(1).readable(block{0}, blocks / 2) &&
               server.drive(1).readable(block{blocks / 2}, reserved_blocks));
  for (const unsigned drive : {0, 2}) {
    EXPECT_TRUE(server.drive(drive).readable(block{0}, blocks / 2 + reserved_blocks));
  }
  EXPECT_TRUE(holds(0, blocks));
  write(0, blocks, 2);  // the parity, too: no read meets an error there
  // Only the data range is checked, because the host's write doesn't reach the reserved blocks.
  EXPECT_TRUE(server.drive(1).readable(block{0}, blocks / 2)) << log_tail();
}

class LargeDiskTest : public ConfigTest {
 protected:
  // 6 << 30 blocks of 512 bytes are 3 TiB, enough for block numbers that don't fit in 32 bits.
  LargeDiskTest() : ConfigTest(server_with_disks(2, 6ull << 30)) {}
};

TEST_F(LargeDiskTest, ABlockAbove2TiBIsMadeUnreadableAndRepaired) {
  // This is 5368709120, above the 4294967296 blocks that make 2 TiB. Cut to 32 bits it would
  // become 1073741824, which is also a valid block of the disk.
  constexpr uint64_t far = 5ull << 30;
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(far, 8);
  const bytes sixth = with(bytes(12), {{1, 1, 255}, {4, 8, far + 5}});
  constexpr uint8_t long_block_number = 1;
  ASSERT_TRUE(
      controller
          ->run({.cdb = {0x27, 0, long_block_number, 0, 0, 0, BMIC_MARK_BAD_SECTOR, 0, 12, 0},
                 .data = buffer(sixth)})
          .good())
      << log_tail();
  EXPECT_FALSE(server.drive(0).readable(block{far + 5}));
  // Block 1073741829 is where a number cut to 32 bits would have hit, and it must be untouched.
  EXPECT_TRUE(server.drive(0).readable(block{static_cast<uint32_t>(far + 5)}));
  // A mirror can answer a read from either disk. Repeating it gives the bad copy on drive 0 a
  // chance to be met, and so to be repaired from the other one.
  for (int i = 0; i < 4; i++) EXPECT_TRUE(holds(far, 8));
  EXPECT_TRUE(server.drive(0).readable(block{far + 5})) << log_tail();
  EXPECT_EQ(server.drive(0).dump(block{far}, 8), pattern(far, 8));
}

TEST_F(MessageTest, DiagnosticOptionsOutliveARestartInPart) {
  start();
  EXPECT_TRUE(send(BMIC_SET_DIAGS_OPTIONS, {0x10, 0, 0, 4}).good());
  EXPECT_EQ(ask(BMIC_SENSE_DIAGS_OPTIONS, 4), (bytes{0x10, 0, 0, 4}));
  restart();
  // The first byte is back to zero after the restart, while the last one has been kept.
  EXPECT_EQ(ask(BMIC_SENSE_DIAGS_OPTIONS, 4), (bytes{0, 0, 0, 4}));
}

}  // namespace
