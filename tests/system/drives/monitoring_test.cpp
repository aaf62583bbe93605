// The drives' monitoring data, as a tool reads and sets it.
#include <gmock/gmock.h>

#include "src/base/byte_order.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/stored_copy.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

using bytes = std::vector<uint8_t>;

// Management commands read, set and save per-drive counters, and the tests then check which of
// them survive power cuts, moved disks, rescans and damaged logs. The fixture starts the
// controller in its constructor, so a test that needs another start cuts the power first. send()
// carries data to the controller, while ask() fetches it and record() narrows that to one copy of
// one drive's record. give_history() builds on all three to plant known counts, which later tests
// look for in the drive's log or in the record after a restart.
constexpr uint8_t MON_PERF = 0xA0, MP_PARAM_CTL = 0xA4, DRV_ERRLOG = 0xA6, SET_MP_VALUES = 0xF3;
constexpr uint8_t lifetime = 0, current = 1;
// Byte offsets into the record as the commands deliver it. Counters there have their low byte
// first, so the tests that index a single byte work with values below 256.
constexpr uint32_t service_time_at = 68, hard_read_errors_at = 80, timeouts_at = 152;
constexpr block log_block{16384 + 0x6200};

class MonitoringTest : public UnitTest {
 protected:
  MonitoringTest() { start(); }

  // The given bytes go to CDB bytes 2 onwards: the drive first, then the copy. A shorter list
  // leaves the remaining bytes as management_command() set them.
  reply send(uint8_t code, bytes cdb_2_to_5, const bytes& data) {
    command sent = management_command(code, 0, buffer(data), true);
    std::ranges::copy(cdb_2_to_5, sent.cdb.begin() + 2);
    return controller->run(sent);
  }
  // A refused command is noted with EXPECT, because ASSERT can't be used in a function that
  // returns a value. The test then goes on with whatever the buffer holds.
  bytes ask(uint8_t code, bytes cdb_2_to_5, size_t length = 256) {
    buffer data(length);
    const reply answer = controller->read_management(code, data, cdb_2_to_5);
    EXPECT_TRUE(answer.good()) << answer.text();
    return data.bytes(length);
  }
  bytes record(uint8_t drive, uint8_t copy) { return ask(MON_PERF, {drive, copy, 0x02}); }

  // The drive's record gets its serial number and these counts, and is written to its log.
  void give_history(uint8_t drive, uint8_t minutes, uint8_t timeouts) {
    ask(MON_PERF, {drive, 0, 0x80});
    // The whole record is read, changed in two bytes and sent back, so its other fields keep their
    // values.
    bytes history = record(drive, lifetime);
    history[service_time_at] = minutes;
    history[timeouts_at] = timeouts;
    ASSERT_TRUE(send(SET_MP_VALUES, {drive, lifetime}, history).good());
    ask(MON_PERF, {drive, 0, 0x88});
  }
};

TEST_F(MonitoringTest, TheLogOnADriveHasItsFixedLayout) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  // The CDB is written out by hand here: drive 0 in byte 2, the copy in byte 3, the action 0x80 in
  // byte 4 and the code in byte 6.
  ASSERT_TRUE(controller->run({.cdb = {0x26, 0, 0, 1, 0x80, 0, MON_PERF, 0, 0, 0}}).good());
  const bytes log = server.drive(0).dump(log_block, 48);
  EXPECT_EQ(std::string(&log[4], &log[12]), "SMS RAE ");
  EXPECT_THAT(bytes(&log[12], &log[20]), ElementsAre(0, 115, 0, 48, 0, 0, 0, 1));
  std::string serial_number = server.drive(0).serial_number();
  // The field is 20 bytes wide, so a shorter serial number is filled up with spaces.
  serial_number.resize(20, ' ');
  EXPECT_EQ(std::string(&log[20], &log[40]), serial_number);
  EXPECT_THAT(bytes(&log[136], &log[140]), Each(0xFF)) << "a counter that isn't maintained";
  // Each checksum covers the bytes right behind it. The first spans 4 to 23315 (4 + 23312 =
  // 23316), the second lies at 23316 and spans 23320 to 24023.
  EXPECT_EQ(from_bytes<be32>(&log[0]), crc32_of(&log[4], 23312));
  EXPECT_EQ(from_bytes<be32>(&log[23316]), crc32_of(&log[23320], 704));
  EXPECT_THAT(server.drive(1).dump(log_block, 48), Each(0)) << "only the one member is written";

  give_history(0, 50, 3);
  const bytes entry = server.drive(0).dump(log_block);
  // In the log the drive's entry begins at byte 20 and is big-endian. Service time has the same
  // offset, 68, as in the record, but timeouts are a 16-bit field at 124 instead of 152.
  EXPECT_EQ(from_bytes<be32>(&entry[20 + 68]), 50u);
  EXPECT_EQ(from_bytes<be16>(&entry[20 + 124]), 3u);
}

TEST_F(MonitoringTest, ADriveThatCantStoreItsLogStaysInService) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  // The rule is limited to the 48 blocks of the log, so writes elsewhere on the disk are not
  // affected.
  server.drive(0).add_rule(
      {.opcodes = ata_writes, .first = log_block.number, .count = 48, .times = always});
  ask(MON_PERF, {0, 0, 0x88});
  sleep_for(1min);
  // Shows that the log write really met the rule; otherwise the unit's good state would prove
  // nothing.
  EXPECT_GT(server.drive(0).rules_applied(), 0u);
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(MonitoringTest, TwoDrivesThatChangePlacesKeepTheirCounters) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  give_history(0, 50, 3);
  give_history(1, 70, 5);
  controller->cut_power();
  // Bay 0 has to be empty before the other disk can move in.
  server.drive(0).unplug();
  server.drive(1).move_to(server.bay(0), 0s);
  server.drive(0).move_to(server.bay(1), 0s);
  start();
  // server.drive() keeps naming the same disk wherever it sits, but record() goes by position.
  // Position 0 now holds the former drive 1, hence 5 timeouts and 70 minutes.
  EXPECT_EQ(record(0, lifetime)[timeouts_at], 5);
  EXPECT_EQ(record(0, lifetime)[service_time_at], 70);
  EXPECT_EQ(record(1, lifetime)[timeouts_at], 3);
  EXPECT_EQ(record(1, lifetime)[service_time_at], 50);
}

TEST_F(MonitoringTest, ALifetimeRecordFollowsItsDriveAndASpoiltLogIsIgnored) {
  give_history(0, 50, 3);
  controller->cut_power();
  server.drive(3).unplug();
  server.drive(0).move_to(server.bay(3), 0s);
  start();
  EXPECT_EQ(record(3, lifetime)[timeouts_at], 3);
  // give_history() set the lifetime copy only, so nothing is expected in the current one.
  EXPECT_EQ(record(3, current)[timeouts_at], 0);

  controller->cut_power();
  bytes spoilt = server.drive(0).dump(log_block);
  // Byte 300 lies within the first checksum's range and outside the two planted counters. One
  // flipped bit there must make the controller drop the entire log, so that the count below is 0
  // and not 3.
  spoilt[300] ^= 1;
  server.drive(0).overwrite(log_block, spoilt);
  start();
  EXPECT_EQ(record(3, lifetime)[timeouts_at], 0);
  EXPECT_THAT(controller->log(), Not(HasSubstr("Fail device")));
}

TEST_F(MonitoringTest, ARescanFindsTheCountersAgain) {
  give_history(0, 50, 3);
  ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
  // Pulling a disk during the hold gives the release a reason to rescan; the log line below
  // confirms that it did.
  server.drive(3).unplug();
  sleep_for(5s);
  ASSERT_TRUE(controller->run(release_hot_plug_events()).good());
  ASSERT_THAT(controller->log(), HasSubstr("Starting back-end device discovery"));
  EXPECT_EQ(record(0, lifetime)[timeouts_at], 3);
}

TEST_F(MonitoringTest, ADriveThatComesBackHasItsHistoryAndANewOneHasNone) {
  give_history(1, 50, 3);
  server.drive(1).lose_contact(5s);
  sleep_for(30s);
  EXPECT_EQ(record(1, lifetime)[timeouts_at], 3);
  // The bay stays the same but the disk is new, so the count must not be carried over from the
  // bay.
  server.drive(1).replace();
  sleep_for(30s);
  EXPECT_EQ(record(1, lifetime)[timeouts_at], 0);
}

TEST_F(MonitoringTest, ADiskKeepsItsHistoryWhenAllLogsAreSavedWhileItIsTakenIn) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  give_history(3, 50, 3);
  controller->cut_power();
  server.drive(3).unplug();
  start();  // now only the disk itself knows its history
  server.drive(1).unplug();
  sleep_for(10s);
  // Holding the reads of the log stops the disk's arrival at the point where its history has not
  // been loaded yet. Saving all logs at that moment must not replace the history on the disk with
  // an empty one.
  server.drive(3).add_rule(
      {.opcodes = ata_reads, .first = log_block.number, .count = 48, .action = rule_action::hold});
  server.drive(3).move_to(server.bay(1), 0s);
  while (server.drive(3).held() == 0) sleep_for(10ms);
  ask(MON_PERF, {0, 0, 0x08});
  server.drive(3).release();
  sleep_for(30s);
  EXPECT_EQ(record(1, lifetime)[timeouts_at], 3);
}

TEST_F(MonitoringTest, AnErrorIsCountedInBothCopiesUpToOneBelowNotAvailable) {
  create({.level = raid_level::raid0, .members = {0}});
  bytes full = record(0, lifetime);
  // Low byte first, this is 0xFFFFFFFE. One more would give 0xFFFFFFFF, the value for "not
  // available", so the lifetime counter has to stay where it is while the current one still
  // counts.
  std::ranges::copy(bytes{0xFE, 0xFF, 0xFF, 0xFF}, &full[hard_read_errors_at]);
  ASSERT_TRUE(send(SET_MP_VALUES, {0, lifetime}, full).good());
  server.drive(0).make_unreadable(block{64});
  EXPECT_FALSE(holds(64, 1));

  EXPECT_EQ(record(0, lifetime), full);
  EXPECT_GT(record(0, current)[hard_read_errors_at], 0);
  EXPECT_GT(ask(DRV_ERRLOG, {0}, 1292)[4], 0);
  EXPECT_THAT(controller->cli("show monitor_data 0"), HasSubstr("read_errors_hard"));

  // Action 0x04 clears the current copy and 0x80 the error log; the lifetime record must come
  // through both unchanged.
  ask(MON_PERF, {0, current, 0x04});
  ask(DRV_ERRLOG, {0, 0, 0x80});
  EXPECT_EQ(record(0, current)[hard_read_errors_at], 0);
  EXPECT_EQ(record(0, lifetime), full);
  EXPECT_EQ(ask(DRV_ERRLOG, {0}, 1292)[4], 0);
}

TEST_F(MonitoringTest, TheErrorLogNamesTheUnreadableBlockAlsoAfterARestart) {
  constexpr uint8_t read_10 = 0x28;
  give_history(0, 50, 0);
  ask(DRV_ERRLOG, {0, 0, 0x80});  // it has refused to count its defects
  create({.level = raid_level::raid0, .members = {0}});
  server.drive(0).make_unreadable(block{0x1234});
  EXPECT_FALSE(holds(0x1230, 8));
  const bytes errors = ask(DRV_ERRLOG, {0}, 1292);
  // With 8 bytes in front and 64 entries of 20 bytes, the entries end at 8 + 64 * 20 = 1288, where
  // the minutes of service are read below.
  EXPECT_THAT(bytes(&errors[0], &errors[3]), ElementsAre(20, 64, 0));
  // The sense data is stored as key 3, qualifier 0, code 0x11, whereas the command line prints it
  // as 03:11:00. Block 0x1234 and minute 50 follow, low byte first.
  EXPECT_THAT(bytes(&errors[8], &errors[24]),
              ElementsAre(1, read_10, 2, 4, 3, 0, 0x11, 1, 0x34, 0x12, 0, 0, 50, 0, 0, 0));
  EXPECT_EQ(from_bytes<le32>(&errors[1288]), 50u) << "minutes of service";
  EXPECT_THAT(controller->cli("drive show_errlog 0"),
              HasSubstr("*       50  01  28 02 04  03:11:00 01 00001234 0000\n"));

  // The log is saved before the power goes, since the comparison afterwards needs the entry from
  // the disk.
  ask(MON_PERF, {0, 0, 0x88});
  restart_after_power_cut();
  const bytes again = ask(DRV_ERRLOG, {0}, 1292);
  EXPECT_EQ(bytes(&again[8], &again[28]), bytes(&errors[8], &errors[28]));
}

TEST_F(MonitoringTest, TheHostSetsOnlyItsOwnBitsOfAControlWord) {
  ASSERT_TRUE(send(MP_PARAM_CTL, {0, 0, 0, 1}, bytes(128, 0x87)).good());
  const bytes words = ask(MP_PARAM_CTL, {0}, 128);
  const auto word = [&](size_t i) { return words[2 * i] | words[2 * i + 1] << 8; };
  // The host sent 0x8787 for every word. Here 0x0505 of it was not taken over; in word 19 the bit
  // 0x0800 is set although the host never sent it.
  EXPECT_EQ(word(14), 0x8282) << "spin-up time";
  EXPECT_EQ(word(19), 0x8A84) << "a counter that isn't maintained stays so";
  EXPECT_THAT(bytes(words.begin() + 88, words.end()), Each(0));
}

TEST_F(MonitoringTest, TheDelayBetweenPassesIsPartOfTheConfiguration) {
  create({.level = raid_level::raid0, .members = {0}});
  // Low byte first, this is 0x012C, or 300; the status must return the same two bytes after the
  // power cut.
  ASSERT_TRUE(controller->write_management(BMIC_SET_MP_DELAY, {0x2C, 0x01}).good());
  restart_after_power_cut();
  const bytes status = ask(0x72, {}, 8);
  EXPECT_THAT(bytes(&status[4], &status[6]), ElementsAre(0x2C, 0x01));
}

TEST_F(MonitoringTest, RefusesWhatItCannotDoAndStaysFreeForTheNextCommand) {
  // Drive 9 is a valid number without a disk and mostly gives 0x3A, but action 0x80 on it gives
  // 0x24. Drive 40 is out of range, which is 0x24 for one command and 0x25 for another.
  const struct {
    uint8_t code;
    bytes cdb_2_to_5;
    uint8_t asc;
  } refusals[] = {
      {MON_PERF, {40, current, 0x02}, 0x24},
      {MON_PERF, {0, 2, 0x02}, 0x24},
      {MON_PERF, {0, current, 0}, 0x24},
      {MON_PERF, {0, lifetime, 0x04}, 0x24},
      {MON_PERF, {9, 0, 0x80}, 0x24},
      {MON_PERF, {9, current, 0x03}, 0x3A},
      {MP_PARAM_CTL, {0, 0, 0, 2}, 0x24},
      {MP_PARAM_CTL, {9}, 0x3A},
      {DRV_ERRLOG, {40}, 0x25},
      {DRV_ERRLOG, {9}, 0x3A},
  };
  for (const auto& refusal : refusals) {
    buffer data(1292);
    const reply answer = controller->read_management(refusal.code, data, refusal.cdb_2_to_5);
    SCOPED_TRACE(testing::PrintToString(refusal.cdb_2_to_5));
    const bool absent = refusal.asc == 0x3A;
    EXPECT_EQ(answer.command_status, absent ? 1 : 4);
    // Stops here on short sense data, because the range below would run past its end.
    ASSERT_GE(answer.sense.size(), 14u);
    EXPECT_THAT(
        bytes(answer.sense.begin(), answer.sense.begin() + 14),
        ElementsAre(0x70, 0, 5, 0, 0, 0, 0, 10, 0, 0, 0, 0, refusal.asc, absent ? 0x80 : 0));
    // An ordinary command follows each refusal. If the refused one had left something occupied,
    // this one would be late or fail.
    const nanoseconds asked = now();
    record(0, current);
    EXPECT_LT(now() - asked, 10ms);
  }
  EXPECT_EQ(send(SET_MP_VALUES, {0, current}, bytes(100, 1)).asc(), 0x43);
  EXPECT_EQ(record(0, current)[timeouts_at], 0);
}

}  // namespace
