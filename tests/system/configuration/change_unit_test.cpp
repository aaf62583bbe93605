// Units are labelled, renumbered, split, joined and brought back from failure.
#include <numeric>
#include <random>

#include "tests/system/fixtures/config_fixture.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

// The reorder buffer is indexed by the new number, and each entry holds the old number of the unit
// that goes there. The labels and the data patterns carry the original number, so a mismatch shows
// which of the two failed to move along.
TEST_F(ConfigTest, UnitsChangeTheirNumbersWithTheirDataAndLabels) {
  start();
  for (uint8_t number = 0; number < 3; number++) {
    create({.members = {number}}, number);
    write(0, 8, 10 + number, number);
    ASSERT_TRUE(send(BMIC_LABEL_UNIT, with(bytes(68), {{0, 4, 100u + number}, {4, 1, 'a'}}), number)
                    .good());
  }
  bytes order(40);
  std::iota(order.begin(), order.begin() + 32, 0);
  // Entry 1 is set to 0 while entry 0 is still 0, so unit 0 would be moved twice and unit 1 would
  // be dropped. Such a list has to be refused as a whole, with an invalid field in the parameters
  // (ASC 0x26).
  const reply twice = send(BMIC_REORDER_UNITS, with(order, {{1, 1, 0}}));
  EXPECT_EQ(twice.command_status, 1);
  EXPECT_EQ(twice.asc(), 0x26);

  // 0 goes to 13, 1 to 0, 2 to 1; then, by the extended list, 0 and 1 change places.
  ASSERT_TRUE(send(BMIC_REORDER_UNITS, with(order, {{0, 3, 0x0D0201}, {13, 1, 0}})).good());
  // The longer buffer has room for the second list. Bytes 32 and 34 give its offset, 40, and its
  // length, 2. Its entries are two bytes wide, so 40 + 2 * 2 = 44. They read 1, 0, and the first
  // 32 entries still say that nothing moves.
  order.resize(44);
  ASSERT_TRUE(send(BMIC_REORDER_UNITS, with(order, {{32, 2, 40}, {34, 2, 2}, {40, 2, 1}})).good());
  restart_after_power_cut();
  // Old unit 1 goes to 0 and then back to 1, old unit 2 goes to 1 and then to 0, and old unit 0
  // stays at 13. Reading this after a power cut shows that the numbers were stored on the disks.
  for (const auto& [now, before] : {std::pair<uint8_t, unsigned>{13, 0}, {1, 1}, {0, 2}}) {
    EXPECT_TRUE(holds(0, 8, 10 + before, now));
    // The label starts at byte 26 of the identity. Its first four bytes are the number, and the
    // fifth is the letter, hence the shift by 32 bits.
    EXPECT_EQ(number_in(ask(BMIC_ID_UNIT, 118, now), 26, 6), uint64_t{'a'} << 32 | (100 + before));
  }
  // In the first reorder entry 2 was 13, a number without a unit, so nothing has taken the place
  // of old unit 2.
  EXPECT_EQ(unit(2).state(), unit_state::unused);
}

TEST_F(ConfigTest, AHostThatHasAUnitMountedLearnsThatItsNumberMeansAnotherOne) {
  start();
  for (uint8_t number = 0; number < 3; number++) {
    create({.members = {number}, .blocks = 1024}, number);
    write(0, 8, 10 + number, number);
  }
  restart();
  controller->cli("set global ua_support 1");
  // Returns whether the write went through. The one error that is let pass is ASC 0x28, the unit
  // attention for a medium that may have changed. The pattern, 20 + number, occurs nowhere else in
  // the test, so a refused write that reached the disk all the same would show up in the later
  // reads.
  const auto takes_write = [this](uint8_t number) {
    const reply answer =
        controller->run(unit(number).write_command(0, buffer(pattern(0, 8, 20 + number))));
    EXPECT_TRUE(answer.good() || answer.asc() == 0x28) << answer.text();
    return answer.good();
  };
  // Reads events one at a time until one comes with a zero at byte 4, which ends the list, and
  // returns their texts one per line. What has been read is not expected again, so a call before a
  // change drops the older events.
  const auto events = [this] {
    std::string texts;
    while (true) {
      const buffer event(512);
      controller->run({.cdb = {0x26, 0, 0, 0, 0, 0x01, 0xD0, 2, 0, 0}, .data = event});
      if (event.data()[4] == 0) return texts;
      texts += reinterpret_cast<const char*>(event.data() + 0x4A);
      texts += '\n';
    }
  };
  events();
  bytes order(40);
  std::iota(order.begin(), order.begin() + 32, 0);
  ASSERT_TRUE(send(BMIC_REORDER_UNITS, with(order, {{0, 2, 0x0001}})).good());
  EXPECT_EQ(events(),
            "State change, logical drive 0, new state=OK\n"
            "State change, logical drive 1, new state=OK\n");
  // Units 0 and 1 have changed places, so a host that still writes by the old number would hit the
  // wrong data. The first write to each is refused for that reason. Unit 2 kept its number and
  // takes its write at once.
  EXPECT_FALSE(takes_write(0));
  EXPECT_FALSE(takes_write(1));
  EXPECT_TRUE(takes_write(2));
  EXPECT_TRUE(holds(0, 8, 11, 0));
  EXPECT_TRUE(holds(0, 8, 10, 1));

  const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024};
  // Unit 0 absorbs unit 1 but takes over its number. Number 1 showed pattern 10 before and shows
  // 11 now, so its host has to be told again.
  ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, mirror_request(mirror, join | take_number, 1)).good());
  EXPECT_FALSE(takes_write(1));
  EXPECT_TRUE(holds(0, 8, 11, 1));
}

TEST_F(ConfigTest, WritesUnderWayReachTheUnitThatTheyWereSentToWhenItIsRenumbered) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024, .cached = false});
  create({.level = raid_level::raid1, .members = {2, 3}, .blocks = 1024, .cached = false}, 1);
  for (const uint8_t number : {0, 1}) write(0, 1024, 10 + number, number);
  sleep_for(60s);
  // All are on the bypass, which has to hand some of them back.
  server.drive(0).delay(50ms);
  // The rule covers 64 writes of drive 0, while 1024 / 8 = 128 are sent, so some fail on their
  // fast path and others do not. Together with the delay this leaves writes unfinished when the
  // numbers change.
  server.drive(0).add_rule({.opcodes = ata_writes, .count = 64});
  std::vector<pending_reply> writes;
  for (uint64_t block = 0; block < 1024; block += 8) {
    writes.push_back(controller->begin(unit().write_command(block, buffer(pattern(block, 8, 20)))));
  }
  bytes order(40);
  std::iota(order.begin(), order.begin() + 32, 0);
  ASSERT_TRUE(send(BMIC_REORDER_UNITS, with(order, {{0, 2, 0x0001}})).good());
  for (const pending_reply& write : writes) EXPECT_TRUE(controller->await(write).good());
  EXPECT_TRUE(logged("Bypass Failed!"));
  // The writes were sent to unit 0, which is now number 1. A write that was retried by number
  // instead of by unit would put pattern 20 into the other mirror, which has to keep its 11.
  EXPECT_TRUE(holds(0, 1024, 20, 1));
  EXPECT_TRUE(holds(0, 1024, 11, 0));
}

TEST_F(ConfigTest, AUnitThatWaitsForItsRebuildIsFoundUnderItsNewNumber) {
  start();
  // Both mirrors lie on the same two disks, one behind the other, so the new disk has to be
  // rebuilt for each of them. Unit 5 is seen rebuilding first, and unit 6 is the one that is
  // renumbered while it waits.
  unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 8192};
  create(mirror, 5);
  mirror.first_block = 8192;
  create(mirror, 6);
  server.drive(1).replace();
  server.drive(1).delay(100ms);
  wait_for(unit_state::rebuilding, 5);
  server.drive(1).add_rule({.opcodes = {ata_flush_cache}, .action = rule_action::hold});
  server.drive(1).delay({});
  sleep_for(5s);
  bytes order(40);
  std::iota(order.begin(), order.begin() + 32, 0);
  // Only begun here, because drive 1 holds back its cache flushes until the release below. Waiting
  // for the answer first could leave both sides stuck. Entry 0 is 6, so the waiting unit becomes
  // unit 0.
  const pending_reply renumbered = controller->begin(
      management_command(BMIC_REORDER_UNITS, 0, buffer(with(order, {{0, 1, 6}, {6, 1, 0}}))));
  sleep_for(1s);
  server.drive(1).release();
  ASSERT_TRUE(controller->await(renumbered).good());
  wait_for(unit_state::ok, 5);
  wait_for(unit_state::ok, 0);
}

TEST_F(ConfigTest, AHalfThatGetsItsDataBackFromASpareIsFoundUnderItsNewNumber) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}, .blocks = 16384}, 5);
  write(0, 2048, 1, 5);
  server.drive(0).unplug();
  sleep_for(60s);  // the spare is rebuilt
  // The delay keeps the copy from the spare to the new disk 0 going long enough for the split to
  // fall into the middle of it.
  server.drive(0).delay(400ms);
  server.drive(0).replace();
  wait_for(unit_state::rebuilding, 5);
  // Unit 5 keeps disk 1, so the half that goes to number 3 is the one whose disk is still being
  // filled from the spare. That work has to go on under the new number and reach its end there.
  const unit_layout kept = {.members = {1}, .blocks = 16384};
  ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, mirror_request(kept, split, 3), 5).good()) << log_tail();
  ASSERT_EQ(unit(3).state(), unit_state::rebuilding);
  server.drive(0).delay({});
  wait_for(unit_state::ok, 3);
}

// Until the new disk is taken in, the removal of the other one waits, and with it all host I/O.
void pull_disk_while_another_is_taken_in(Server& server) {
  // Drives 2 and 3 belong to no unit of the caller, so its data is not at stake. The pauses
  // matter: the removal has to come while drive 2 is still being taken in, and the caller has to
  // send its command before that is over.
  server.drive(2).replace();
  sleep_for(3s);
  server.drive(3).unplug();
  sleep_for(2s);
}

TEST_F(ConfigTest, APowerCutDoesNotUndoWhatWasDoneWhileADiskWasLeaving) {
  start();
  create({.members = {0}});
  write(0, 8);
  const buffer label(68);
  const bytes settings = with(ask(BMIC_SENSE_CTLR_PARAMS, 334), {{14, 1, 3}});  // slower rebuilds
  bytes order(40);
  std::iota(order.begin(), order.begin() + 32, 0);
  // The order counts: the changes before the last one address unit 0 where they need a unit, and
  // the last one turns unit 0 into unit 1. That is why the final check reads unit 1. The SCSI
  // variant of the label uses MAINTENANCE OUT, with the 68 bytes of the label as its length.
  const std::pair<const char*, command> changes[] = {
      {"units evaluated", management_command(BMIC_BYPASS_UNIT_STATE, 1, {}, true)},
      {"a label", management_command(BMIC_LABEL_UNIT, 0, label, true)},
      {"a label by SCSI", {unit_lun(0), {0xA4, 6, 0, 0, 0, 0, 0, 0, 0, 68, 0, 0}, label}},
      {"settings", management_command(BMIC_SET_CTLR_PARAMS, 0, buffer(settings), true)},
      {"the cache", management_command(BMIC_SET_CACHE, 0, buffer(bytes(32)), true)},
      {"surface scans", management_command(BMIC_SET_SURFACE_ANALYSIS_CONFIG, 0, buffer(512), true)},
      {"monitoring", management_command(BMIC_SET_MP_DELAY, 0, buffer(2), true)},
      {"a failed drive", management_command(BMIC_FAIL_DRIVE, 0, buffer(bytes{9}), true)},
      {"numbers", management_command(BMIC_REORDER_UNITS, 0,
                                     buffer(with(order, {{0, 1, 1}, {1, 1, 0}})), true)},
  };
  for (const auto& [what, change] : changes) {
    pull_disk_while_another_is_taken_in(server);
    // The copy on drive 0 counts its updates. The power is cut right after the answer, so a higher
    // count afterwards means that the change was on the disk, and not just in memory, when it was
    // acknowledged.
    const uint32_t saves = StoredCopy(server.drive(0)).update_count();
    const reply answer = controller->run(change);
    EXPECT_TRUE(answer.good()) << what << ": " << answer.text();
    controller->cut_power();
    EXPECT_GT(StoredCopy(server.drive(0)).update_count(), saves) << what;
    server.drive(3).plug();
    start();
  }
  EXPECT_TRUE(holds(0, 8, 1, 1));
}

TEST_F(ConfigTest, AChangeThatIsNotSavedWithinAMinuteIsReportedAndKept) {
  start();
  create({.members = {0}});
  controller->cli("set global driver_disabled 1");  // as while a removal is dealt with
  // The error does not mean that the label was dropped. It stays in memory and is written once the
  // driver is enabled again, which the restart proves: byte 4 of the label is byte 30 of the
  // identity.
  EXPECT_EQ(send(BMIC_LABEL_UNIT, with(bytes(68), {{4, 1, 'a'}})).asc(), 0x11);
  controller->cli("set global driver_disabled 0");
  sleep_for(60s);
  restart_after_power_cut();
  EXPECT_EQ(ask(BMIC_ID_UNIT, 118)[30], 'a');
}

TEST_F(ConfigTest, AMirrorSplitsIntoTwoUnitsThatCanBeJoinedAgain) {
  start();
  const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1, 2, 3}, .blocks = 2048};
  create(mirror);
  write(0, 2048);
  const auto keeping = [](const drive_set& drives) {
    return mirror_request({.members = drives, .blocks = 2048}, split, 1);
  };
  // In a mirror of four, members 0 and 2 hold one column, and 1 and 3 the other. A half needs one
  // disk of each.
  EXPECT_EQ(send(BMIC_SPLIT_RESYNC, keeping({0, 2})).asc(), 0x26)
      << "both are copies of one column";
  ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, keeping({1, 2})).good()) << log_tail();
  write(0, 512, 2, 1);
  restart_after_power_cut();
  // The members are listed by column and not in the order of the request or by drive number: drive
  // 2 has the first column and drive 1 the second.
  EXPECT_EQ(members_of(0), (drive_set{2, 1}));
  EXPECT_EQ(members_of(1), (drive_set{0, 3}));
  EXPECT_TRUE(holds(0, 2048));
  EXPECT_TRUE(holds(0, 512, 2, 1));
  EXPECT_TRUE(holds(512, 1536, 1, 1));
  const bytes identity = ask(BMIC_ID_UNIT, 118, 1);
  EXPECT_NE(part_of(ask(BMIC_ID_UNIT, 118), 102, 16), part_of(identity, 102, 16));

  constexpr size_t boot_unit = 156;
  // The settings name the boot unit by the 16-byte identifier at byte 102 of its identity. It is
  // set to unit 0 here, so that the join below, which changes that unit's identifier, has to
  // change this reference as well.
  bytes settings = ask(BMIC_SENSE_CTLR_PARAMS, 334);
  std::ranges::copy(part_of(ask(BMIC_ID_UNIT, 118), 102, 16), settings.begin() + boot_unit);
  ASSERT_TRUE(send(BMIC_SET_CTLR_PARAMS, settings).good());

  // The data of unit 0 goes on under the number and the name of unit 1.
  ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, mirror_request(mirror, join | take_identity | take_number, 1))
                  .good());
  wait_for(unit_state::ok, 1);
  EXPECT_EQ(part_of(ask(BMIC_SENSE_CTLR_PARAMS, 334), boot_unit, 16), part_of(identity, 102, 16))
      << "the server boots from the same data";
  // Disks 2 and 0 are the two copies of the first column, 2048 / 2 = 1024 blocks each. Disk 0 had
  // the changed data of unit 1, so their XOR is zero only after it has been overwritten from disk
  // 2.
  EXPECT_TRUE(xor_is_zero({2, 0}, 0, 1024));
  restart();
  EXPECT_EQ(unit(0).state(), unit_state::unused);
  EXPECT_EQ(members_of(1), (drive_set{2, 1, 0, 3}));
  EXPECT_EQ(part_of(ask(BMIC_ID_UNIT, 118, 1), 26, 92), part_of(identity, 26, 92));
  EXPECT_TRUE(holds(0, 2048, 1, 1));
}

TEST_F(ConfigTest, NeitherASplitNorAJoinGivesUpTheOnlyCopyOfAMirrorsData) {
  start();
  const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 16384};
  create(mirror);
  write(0, 2048);
  server.drive(1).replace();
  server.drive(1).delay(100ms);
  wait_for(unit_state::rebuilding);
  const auto half = [](unsigned drive) {
    return mirror_request({.members = {drive}, .blocks = 16384}, split, 1);
  };
  // Disk 1 is only partly rebuilt, so keeping that half would leave unit 0 without complete data.
  // Keeping disk 0 is allowed, and the half with disk 1 then starts out as a failed unit.
  EXPECT_EQ(send(BMIC_SPLIT_RESYNC, half(1)).asc(), 0x26);
  ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, half(0)).good()) << log_tail();
  server.drive(1).delay({});
  EXPECT_EQ(unit(1).state(), unit_state::failed);
  // The unit that gets the command gives its data to the joined mirror. Sent to the failed unit 1,
  // it would overwrite the one good copy on disk 0. The same join sent to unit 0 rebuilds disk 1
  // instead.
  EXPECT_EQ(send(BMIC_SPLIT_RESYNC, mirror_request(mirror, join, 0), 1).asc(), 0x26);
  EXPECT_TRUE(holds(0, 2048));
  ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, mirror_request(mirror, join, 1)).good()) << log_tail();
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 2048));
  EXPECT_TRUE(holds(0, 2048));
}

// The spare of a mirror has the data of disk 0, which is lost. That half is now unit 1.
class SpareAfterSplitTest : public ConfigTest {
 protected:
  // A failed ASSERT in SetUp keeps the body of the test from running, so the tests below can rely
  // on the split. Afterwards unit 0 is disk 1 alone, and both units hold pattern 1.
  void SetUp() override {
    start();
    create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}, .blocks = 2048});
    write(0, 2048);
    server.drive(0).unplug();
    sleep_for(60s);  // the spare is rebuilt
    const unit_layout kept = {.members = {1}, .blocks = 2048};
    ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, mirror_request(kept, split, 1)).good()) << log_tail();
  }
};

// Unit 1 still lists disk 0 as its member, though its data is on disk 2. That link has to survive
// restarts. Unplugging the spare at the end shows that the data has really moved to the new disk.
TEST_F(SpareAfterSplitTest, ASpareThatHoldsALostMembersDataOutlivesTheSplitOfItsMirror) {
  ASSERT_EQ(members_of(1), drive_set{0});
  write(0, 512, 2, 1);
  for (int life = 0; life < 2; life++) {
    EXPECT_TRUE(holds(0, 2048)) << log_tail();
    EXPECT_TRUE(holds(0, 512, 2, 1)) << log_tail();
    EXPECT_TRUE(holds(512, 1536, 1, 1)) << log_tail();
    restart_after_power_cut();
  }
  server.drive(0).replace();
  sleep_for(60s);
  EXPECT_EQ(unit(1).status().substitutes, 0u) << "the new disk gets the data back" << log_tail();
  server.drive(2).unplug();
  sleep_for(10s);
  EXPECT_TRUE(holds(0, 512, 2, 1)) << log_tail();
}

TEST_F(SpareAfterSplitTest, ASpareThatHasGivenTheDataBackDoesntStandInOnceMoreWithOldData) {
  server.drive(0).replace();
  sleep_for(60s);
  ASSERT_EQ(unit(1).status().substitutes, 0u);
  // This write comes after the spare was released, so the spare still has pattern 1 in these
  // blocks. When disk 0 is replaced once more, failing is right: taking the spare back would
  // quietly return old data.
  write(0, 512, 2, 1);
  server.drive(0).replace();
  wait_for(unit_state::failed, 1);
  restart_after_power_cut();
  EXPECT_EQ(unit(1).state(), unit_state::failed) << log_tail();
}

TEST_F(SpareAfterSplitTest, ASpareAtWorkForADiskThatJoinsAMirrorIsRebuiltInItsPlace) {
  // The two halves have to differ, or the reads below could not tell them apart. The join keeps
  // pattern 1 from disk 1, while the spare has pattern 2 until it is rebuilt.
  write(0, 2048, 2, 1);
  const unit_layout joined = {
      .level = raid_level::raid1, .members = {0, 1}, .blocks = 2048, .accepts_absent_drives = true};
  ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, mirror_request(joined, join, 1)).good()) << log_tail();
  EXPECT_TRUE(holds(0, 2048)) << "read from the spare";
  wait_for(unit_state::ok);
  // Only the spare is left now, so this read shows that it was rebuilt with the data of disk 1.
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  EXPECT_TRUE(holds(0, 2048)) << log_tail();
}

TEST_F(ConfigTest, AThreeWayMirrorFromElsewhereIsNotServedButCanBeSplit) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  write(0, 1024);
  stop();
  // Builds the third copy by hand: the data of disk 0 goes to disk 2, and the stored configuration
  // is changed to three members and three copies. Members are two bytes wide, so offset 4 is the
  // third one. The result goes to both places on each of the three disks, so that they agree at
  // the start.
  server.drive(2).overwrite(block{0}, server.drive(0).dump(block{0}, 1024));
  StoredCopy copy(server.drive(0));
  copy.set(unit_at(0) + drive_count_in_unit, 1, 3);
  copy.set(unit_at(0) + level_in_unit, 1, 6);
  copy.set(unit_at(0) + members_in_unit + 4, 2, 2);
  copy.set(unit_at(0) + copies_in_unit, 1, 3);
  copy.set(drive_state_at(0, 2), 1, 0);
  copy.seal();
  for (const unsigned drive : {0, 1, 2}) {
    copy.set(0, 2, drive);
    for (const copy_at place : {copy_at::first, copy_at::second})
      copy.store(server.drive(drive), place);
  }
  start();
  EXPECT_EQ(ask(BMIC_SENSE_UNIT_STATUS, 1240)[0], 27) << log_tail();
  EXPECT_EQ(part_of(ask(BMIC_SENSE_MIRROR_PAIRS, 588), 0, 8), (bytes{0, 0, 0, 0, 0, 0, 3, 0}));

  const unit_layout two_copies = {.level = raid_level::raid1, .members = {0, 2}, .blocks = 1024};
  // Keeping two of the three copies makes an ordinary mirror that can be served. The copy left
  // over, disk 1, becomes unit 4 with the same data.
  ASSERT_TRUE(send(BMIC_SPLIT_RESYNC, mirror_request(two_copies, split, 4)).good()) << log_tail();
  EXPECT_EQ(members_of(0), (drive_set{0, 2}));
  EXPECT_EQ(members_of(4), drive_set{1});
  EXPECT_TRUE(holds(0, 1024));
  EXPECT_TRUE(holds(0, 1024, 1, 4));
}

TEST_F(ConfigTest, AUnitThatLostItsDataServesAgainOnlyWhenTheUserSaysSo) {
  start();
  create({.members = {0, 1}});
  write(0, 256);
  // There is nothing to accept on a unit that works, so the request is refused as invalid (ASC
  // 0x24).
  EXPECT_EQ(unit().accept_media().asc(), 0x24);
  for (const bool by_bypass : {false, true}) {
    stop();
    server.drive(1).replace();
    restart();
    ASSERT_EQ(unit().state(), unit_state::failed) << log_tail();
    // The second restart makes sure that the failure was stored. A start that took the new disk
    // for a known one would bring the unit back with half of its data gone.
    restart();
    ASSERT_EQ(unit().state(), unit_state::failed) << log_tail();
    EXPECT_TRUE(unit().status().media_exchanged);
    EXPECT_TRUE((by_bypass ? order(BMIC_BYPASS_UNIT_STATE) : unit().accept_media()).good());
    EXPECT_EQ(unit().state(), unit_state::ok);
    restart_after_power_cut();
    EXPECT_TRUE(holds(0, 128)) << "the first strip is on the drive that stayed";
  }
}

// Its disks hold the data of another moment, or none.
TEST_F(ConfigTest, AFailedUnitWaitsForTheUserWhateverElseHeChanges) {
  start();
  for (const raid_level level : {raid_level::raid0, raid_level::raid1}) {
    SCOPED_TRACE(name_of(level));
    create({.level = level, .members = {0, 1}});
    write(0, 2048);
    server.drive(0).unplug();
    // A RAID 0 fails with its first disk. The mirror has to lose both, and pattern 2 is written in
    // between, so disk 0 comes back with older data than disk 1 had.
    if (level == raid_level::raid1) {
      wait_for(unit_state::degraded);
      write(0, 2048, 2);
      server.drive(1).unplug();
    }
    wait_for(unit_state::failed);
    server.drive(0).plug();
    sleep_for(30s);

    // The same layout is sent again, with leave to lack drives and, for the mirror, a spare.
    // Neither may bring the unit back or start a rebuild. Pattern 1 is expected for both levels
    // after the accept, as disk 1 with the newer half of the mirror is still out.
    unit_layout layout = *unit().layout();
    layout.accepts_absent_drives = true;
    if (level == raid_level::raid1) layout.spares = {2};
    create(layout);
    sleep_for(60s);
    EXPECT_EQ(unit().state(), unit_state::failed);
    restart();
    EXPECT_EQ(unit().state(), unit_state::failed);
    EXPECT_TRUE(unit().accept_media().good());
    EXPECT_TRUE(holds(0, 2048));
    ASSERT_TRUE(unit().remove().good());
    server.drive(1).plug();
    sleep_for(30s);
  }
}

TEST_F(ConfigTest, AnAcceptIsRefusedIfADiskWithTheNewestDataDiesMeanwhile) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  pull(1);
  write(0, 2048, 2);
  pull(0, unit_state::failed);
  server.drive(0).plug();
  server.drive(1).plug();
  ASSERT_TRUE(controller->wait_for_log("Its newest data is all there.")) << log_tail();
  // Disk 0 alone has pattern 2. It stops answering after it was found, and an accept that went on
  // regardless would serve the older data of disk 1.
  server.drive(0).hang();
  EXPECT_FALSE(unit().accept_media().good()) << log_tail();
  stop();
  server.drive(0).wake();
  restart();
  // The unit may come back by itself or still wait for the user. Either is fine, as long as
  // pattern 2 is what it serves.
  if (unit().state() == unit_state::failed) {
    EXPECT_TRUE(unit().accept_media().good()) << log_tail();
  }
  EXPECT_TRUE(holds(0, 2048, 2));
}

TEST_F(ConfigTest, AMirrorServesItsOlderHalfIfTheUserSaysSo) {
  for (const bool by_debug_line : {false, true}) {
    start();
    create({.level = raid_level::raid1, .members = {0, 1}});
    write(0, 2048);
    pull(1);
    write(0, 2048, 2);
    pull(0, unit_state::failed);
    // Just the disk that missed the second write returns, so pattern 1 is the right answer here.
    // The user gives up pattern 2 by accepting.
    server.drive(1).plug();
    sleep_for(20s);
    if (by_debug_line) {
      controller->cli("bmic accept_media unit=0");
    } else {
      EXPECT_TRUE(unit().accept_media().good()) << log_tail();
    }
    EXPECT_TRUE(holds(0, 2048)) << log_tail();
    ASSERT_TRUE(unit().remove().good());
    stop();
    server.drive(0).plug();
  }
}

TEST_F(ConfigTest, ARevivedRaid5CanReadWhatItAcknowledges) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  write(0, 1024);
  server.drive(0).unplug();
  wait_for(unit_state::degraded);
  stop();
  server.drive(2).replace();
  sleep_for(3s);
  start();
  for (int i = 0; i < 2; i++) {  // the first ends the wrong replacement
    EXPECT_TRUE(order(BMIC_BYPASS_UNIT_STATE).good());
    sleep_for(20s);
  }
  EXPECT_EQ(unit().state(), unit_state::degraded);
  // Writes at steps of 128 blocks spread over several strips, so that they meet the absent disk in
  // different roles. With one disk missing, a block meant for it can only be read back through the
  // parity.
  for (uint64_t block = 0; block < 768; block += 128) {
    write(block, 8, 9);
    EXPECT_TRUE(holds(block, 8, 9)) << block;
  }
}

TEST_F(ConfigTest, OnlyDrivesThatAreOutOfServiceCanBeFailedByCommand) {
  start();
  EXPECT_TRUE(order(BMIC_BYPASS_UNIT_STATE).good()) << "there is no configuration yet";
  create({.level = raid_level::raid1, .members = {0, 1}});
  // Disk 1 is a working member, and failing it would cost the mirror a copy. The same command is
  // accepted further down, once the disk is absent, and its reason is then found in the copy on
  // disk 0.
  EXPECT_EQ(send(BMIC_FAIL_DRIVE, {1}).asc(), 0x26);
  EXPECT_EQ(send(BMIC_FAIL_DRIVE, {32}).asc(), 0x26);
  EXPECT_EQ(unit().state(), unit_state::ok);
  stop();
  server.drive(1).unplug();
  start();
  EXPECT_TRUE(send(BMIC_FAIL_DRIVE, {1}).good());
  EXPECT_EQ(StoredCopy(server.drive(0)).get(failure_reason_at(1)), 4u);
  server.drive(1).plug();
  sleep_for(6s);
  EXPECT_EQ(send(BMIC_FAIL_DRIVE, {1}).asc(), 0x26) << "the disk is being taken in";
  wait_for(unit_state::ok);
}

TEST_F(ConfigTest, AUnitThatGrowsDuringARebuildIsRebuiltToItsNewEnd) {
  start();
  unit_layout layout = {.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = 16384};
  create(layout);
  write(0, 16384);
  // The unit takes 16384 / 2 = 8192 blocks of each disk, so this puts pattern 9 right behind its
  // end on disk 1. After the growth those blocks belong to the unit. A rebuild that stopped at the
  // old end would leave them, and the XOR over 16384 blocks would not be zero.
  server.drive(1).overwrite(block{8192}, pattern(0, 8192, 9));
  server.drive(1).delay(std::chrono::milliseconds(100));
  controller->cli("test force_rebuild 1");
  wait_for(unit_state::rebuilding);
  layout.blocks = 32768;
  create(layout);
  // Makes sure that the growth came in the middle of the rebuild. Otherwise the test would pass
  // without having tried anything.
  ASSERT_NE(unit().status().rebuilding, 0u);
  write(32768 - 100, 8, 2);
  server.drive(1).delay({});
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, 0, 16384));
  EXPECT_TRUE(holds(0, 16384));
  EXPECT_TRUE(holds(32768 - 100, 8, 2));
}

TEST_F(ConfigTest, WhateverRunOfChangesIsAcceptedIsThereAfterARestart) {
  start();
  // The seed is that of the simulated server, so a run that fails can be repeated with the same
  // changes.
  std::mt19937 random(static_cast<uint32_t>(server.kernel().options().seed));
  constexpr uint8_t units = 4;
  const auto some_drives = [&] {
    drive_set drives;
    for (unsigned drive = 0; drive < 4; drive++) {
      if (random() % 2) drives.push_back(drive);
    }
    return drives;
  };
  // Sends one random change and returns its reply. Many are nonsense, such as an empty set of
  // drives or a unit joined with itself, and may be refused. Units without members, and one in 16
  // of the others, get a new layout, so that there is something to split and join.
  const auto change = [&]() -> reply {
    const auto number = static_cast<uint8_t>(random() % units);
    const auto other = static_cast<uint8_t>(random() % units);
    const buffer_field signature = {0, 4, 1 + random() % 3};
    unit_layout layout = unit(number).layout().value_or(unit_layout{});
    if (layout.members.empty() || random() % 16 == 0) {
      constexpr raid_level levels[] = {raid_level::raid0, raid_level::raid1, raid_level::raid5};
      layout = {.level = levels[random() % 3],
                .members = some_drives(),
                .blocks = 1024,
                .first_block = 1024 * (random() % 3)};
      return send(BMIC_SET_CONFIG, with(configuration_buffer(layout), {signature}), number);
    }
    switch (random() % 8) {
      case 0: {
        bytes order(40);
        std::iota(order.begin(), order.begin() + 32, 0);
        std::swap(order[number], order[other]);
        return send(BMIC_REORDER_UNITS, order);
      }
      case 1:
        layout.spares = some_drives();
        return send(BMIC_SET_CONFIG, with(configuration_buffer(layout), {signature}), number);
      case 2:
      case 3:
      case 4:
        layout.level = raid_level::raid0;
        // Keeps the first half of the members. Of a single member nothing is left, as 1 / 2 is 0.
        layout.members.resize(layout.members.size() / 2);
        return send(BMIC_SPLIT_RESYNC, with(mirror_request(layout, split, other), {signature}),
                    number);
      default:
        layout.level = raid_level::raid1;
        for (const unsigned drive : members_of(other)) layout.members.push_back(drive);
        // The mask 12 adds either, both or neither of two further option bits to the join.
        return send(BMIC_SPLIT_RESYNC,
                    with(mirror_request(layout, join | (random() & 12), other), {signature}),
                    number);
    }
  };
  const auto describe = [&] {
    std::vector<bytes> all;
    for (uint8_t number = 0; number < units; number++) {
      all.push_back(ask(BMIC_ID_UNIT, 118, number));
      all.push_back(part_of(ask(BMIC_SENSE_CONFIG, 372, number), 308, 64));
    }
    return all;
  };
  for (int round = 0; round < 6; round++) {
    // Only accepted changes count, so each round goes on until five have been made, however many
    // are refused in between.
    for (int accepted = 0; accepted < 5;) accepted += change().good();
    const std::vector<bytes> before = describe();
    restart_after_power_cut();
    ASSERT_EQ(describe(), before) << "round " << round << '\n' << log_tail();
  }
}

}  // namespace
