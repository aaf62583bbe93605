// Drives that fail and come back, and the spares that take their place.
#include <gmock/gmock.h>

#include <numeric>

#include "tests/system/fixtures/random_load.h"
#include "tests/system/fixtures/stored_copy.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class DriveFailureTest : public UnitTest {
 protected:
  explicit DriveFailureTest(const disk_options& model = {})
      : UnitTest(server_with_disks(5, 4096, model)) {
    start();
  }

  void create_with_exchange(const unit_layout& layout, uint8_t number = 0) {
    std::vector<uint8_t> configuration = configuration_buffer(layout);
    configuration[26] |= 1;
    ASSERT_TRUE(unit(number).configure(configuration).good()) << log_tail();
  }

  // Until the next rebuild of that drive has ended.
  void wait_for_rebuild(unsigned drive) {
    const std::string line = "Ending rebuild U00 D00" + std::to_string(drive);
    const auto limit = now() + 2min;
    for (std::string log; log.find(line) == log.npos; log += controller->new_log()) {
      ASSERT_LT(now(), limit) << log_tail();
      sleep_for(100ms);
    }
    wait_for(unit_state::ok);
  }

  void predict_failure(unsigned drive) {
    // As its monitoring log would: the count of predicted failures comes back with the drive.
    buffer record(256);
    ASSERT_TRUE(
        controller->read_management(BMIC_MON_PERF, record, {uint8_t(drive), 0, 0x80}).good());
    ASSERT_TRUE(
        controller->read_management(BMIC_MON_PERF, record, {uint8_t(drive), 0, 0x02}).good());
    record.data()[208] = 1;
    command set = management_command(0xF3, 0, record, true);
    set.cdb[2] = uint8_t(drive);
    ASSERT_TRUE(controller->run(set).good());
    ASSERT_TRUE(
        controller->read_management(BMIC_MON_PERF, record, {uint8_t(drive), 0, 0x88}).good());
    restart();
    ASSERT_TRUE(
        controller->wait_for_log("ALERT: Predictive fail device: D00" + std::to_string(drive)));
  }

  // Disk 3 has taken the place of disk 0 in unit 0, and still has to get the data from there. Unit
  // 1 goes on using disk 0, with the blocks before.
  void exchange_member_shared_with(const unit_layout& neighbour) {
    create(neighbour, 1);
    controller->cli("set drive_cfg_flags 0x80");
    create_with_exchange({.members = {0}, .spares = {3}, .blocks = 1024, .first_block = 1024});
    write(0, 1024);
    write(0, 1024, 2, 1);
    controller->cli("set more_cfg_flags 4");  // rebuilds wait for the host's word
    predict_failure(0);
    wait_for(unit_state::needs_rebuild);
  }
};

TEST_F(DriveFailureTest, ASpareStandsInUnderLoadAndStaysOverARestart) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .strip = 16});
  write(0, 4096);
  const pending_reply load =
      controller->begin(unit().write_command(0, buffer(pattern(0, 1024, 2))));
  server.drive(1).unplug();
  EXPECT_TRUE(controller->await(load).good());
  wait_for_rebuild(3);
  EXPECT_THAT(controller->cli("ris show_gsm"), HasSubstr("D003 is spare for D001"));
  EXPECT_FALSE(StoredCopy(server.drive(3)).of_idle_spare());

  restart();
  server.drive(2).unplug();
  wait_for(unit_state::degraded);
  EXPECT_TRUE(holds(0, 1024, 2));
  EXPECT_TRUE(holds(1024, 3072));
}

TEST_F(DriveFailureTest, AFailedUnitKeepsAMemberThatItsNeighbourExchangesForASpare) {
  create_with_exchange(
      {.level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .blocks = 1024});
  create_with_exchange({.level = raid_level::raid1,
                        .members = {0, 1},
                        .spares = {3},
                        .blocks = 1024,
                        .first_block = 1024},
                       1);
  write(0, 1024);
  server.drive(2).unplug();
  server.drive(0).unplug();
  ASSERT_TRUE(controller->wait_for_log("Ending rebuild U01 D003 status=0x0")) << log_tail();
  server.drive(2).plug();
  server.drive(0).plug();
  sleep_for(20s);
  ASSERT_TRUE(unit().accept_media().good());
  EXPECT_TRUE(holds(0, 1024));
}

TEST_F(DriveFailureTest, TheSpareIsFreeAgainOnceANewMemberIsRebuilt) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}});
  write(0, 1024);
  server.drive(1).unplug();
  wait_for_rebuild(3);
  server.drive(1).replace();
  wait_for_rebuild(1);
  EXPECT_THAT(controller->cli("ris show_gsm"), HasSubstr("No spares assigned"));
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));

  write(0, 1024, 2);
  server.drive(0).unplug();
  wait_for_rebuild(3);
  EXPECT_THAT(controller->cli("ris show_gsm"), HasSubstr("D003 is spare for D000"));
  EXPECT_TRUE(xor_is_zero({1, 3}, 0, 1024)) << "the spare's old data was taken for good";
}

TEST_F(DriveFailureTest, ASecondSpareFollowsOneThatFailsInService) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3, 4}});
  write(0, 1024);
  server.drive(1).unplug();
  wait_for_rebuild(3);
  server.drive(3).unplug();
  wait_for_rebuild(4);
  EXPECT_THAT(controller->cli("ris show_gsm"), HasSubstr("D004 is spare for D001"));
  EXPECT_TRUE(xor_is_zero({0, 4}, 0, 1024));
}

TEST_F(DriveFailureTest, AFailedUnitNeitherTakesNorUsesTheSpareOfItsNeighbour) {
  create({.level = raid_level::raid5,
          .members = {0, 1, 2},
          .spares = {3},
          .strip = 16,
          .blocks = 2048});
  create({.level = raid_level::raid0,
          .members = {0, 1, 2},
          .strip = 16,
          .blocks = 3072,
          .first_block = 2048},
         1);
  write(0, 2048);
  write(0, 1024, 1, 1);
  server.drive(1).unplug();
  wait_for_rebuild(3);
  EXPECT_EQ(unit(1).state(), unit_state::failed);

  restart();
  EXPECT_EQ(unit(1).state(), unit_state::failed);
  server.drive(2).unplug();
  wait_for(unit_state::degraded);
  EXPECT_TRUE(holds(0, 2048));
}

TEST_F(DriveFailureTest, ASpareServesAllUnitsThatShareItsMemberUntilNoneNeedsIt) {
  const unit_layout mirror = {
      .level = raid_level::raid1, .members = {0, 1}, .spares = {3, 4}, .blocks = 2048};
  create(mirror);
  create({.level = raid_level::raid5,
          .members = {0, 1, 2},
          .spares = {3, 4},
          .blocks = 4096,
          .first_block = 2048},
         1);
  write(0, 2048);
  write(0, 4096, 2, 1);
  for (const unsigned drive : {0, 1}) {
    server.drive(drive).unplug();
    sleep_for(1min);
  }
  for (const unsigned drive : {0, 1}) server.drive(drive).replace();
  sleep_for(2min);
  EXPECT_THAT(controller->cli("ris show_gsm"), HasSubstr("No spares assigned"));
  EXPECT_TRUE(holds(0, 2048));
  EXPECT_TRUE(holds(0, 4096, 2, 1));
}

TEST_F(DriveFailureTest, ASpareIsFreeWhenTheLastUnitThatNeedsItFailsOrIsDeleted) {
  for (const bool fails : {false, true}) {
    SCOPED_TRACE(fails);
    restart();  // unit 0 is rebuilt first
    create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}, .blocks = 1024});
    create({.level = raid_level::raid5,
            .members = {0, 1, 2, 4},
            .spares = {3},
            .blocks = 3072,
            .first_block = 1024},
           1);
    write(0, 1024);
    write(0, 3072, 1, 1);
    server.drive(1).unplug();
    sleep_for(20s);
    server.drive(1).delay(200ms);
    server.drive(1).replace();
    wait_for_rebuild(1);
    ASSERT_NE(unit(1).state(), unit_state::ok);
    if (fails) {
      for (const unsigned drive : {2, 4}) server.drive(drive).unplug();
      sleep_for(5s);
      EXPECT_EQ(unit(1).state(), unit_state::failed);
    } else {
      ASSERT_TRUE(unit(1).remove().good());
    }
    EXPECT_THAT(controller->cli("ris show_gsm"), HasSubstr("No spares assigned"));
    server.drive(1).delay(0s);
  }
}

TEST_F(DriveFailureTest, ADegradedUnitUsesASpareAsSoonAsItGetsOne) {
  unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024};
  for (const bool restarts : {false, true}) {
    SCOPED_TRACE(restarts);
    mirror.spares.clear();
    create(mirror);
    write(0, 1024);
    server.drive(1).unplug();
    wait_for(unit_state::degraded);
    if (restarts) restart();
    mirror.spares = {3};
    std::vector<uint8_t> configuration = configuration_buffer(mirror);
    configuration[57] |= 0x04;  // absent drives are accepted
    ASSERT_TRUE(unit().configure(configuration).good()) << log_tail();
    wait_for_rebuild(3);
    EXPECT_TRUE(xor_is_zero({0, 3}, 0, 1024));
    ASSERT_TRUE(unit().remove().good());
    server.drive(1).plug();
    sleep_for(15s);
  }
}

TEST_F(DriveFailureTest, ASpareAtWorkAlsoServesAUnitThatGetsItLater) {
  unit_layout second = {
      .level = raid_level::raid1, .members = {0, 1}, .blocks = 1024, .first_block = 1024};
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}, .blocks = 1024});
  create(second, 1);
  write(0, 1024, 1, 1);
  server.drive(1).unplug();
  wait_for_rebuild(3);
  EXPECT_EQ(unit(1).status().failed, 0b10u) << "the neighbour's spare is no drive of this unit";
  second.spares = {3};
  second.accepts_absent_drives = true;
  create(second, 1);
  sleep_for(10s);
  EXPECT_TRUE(xor_is_zero({0, 3}, 1024, 1024)) << log_tail();
}

TEST_F(DriveFailureTest, AUnitThatGetsASpareAtWorkIsWholeOnceTheOthersGiveItBack) {
  unit_layout whole = {.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = 1024};
  create(whole);
  create({.level = raid_level::raid1,
          .members = {2, 4},
          .spares = {3},
          .blocks = 1024,
          .first_block = 1024},
         1);
  write(0, 1024, 1, 1);
  server.drive(2).unplug();
  ASSERT_TRUE(controller->wait_for_log("Ending rebuild U01 D003"));
  controller.reset();
  server.drive(2).replace();
  server.drive(2).delay(200ms);
  start();
  ASSERT_TRUE(controller->wait_for_log("Starting rebuild U01 D002"));
  whole.spares = {3};
  create(whole);
  ASSERT_EQ(unit(1).state(), unit_state::rebuilding);
  wait_for(unit_state::ok, 1);
  sleep_for(5s);
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(DriveFailureTest, ASpareIsFreeOnceItsUnitIsDeleted) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}, .blocks = 1024});
  create({.level = raid_level::raid1, .members = {2, 4}, .spares = {3}, .blocks = 1024}, 1);
  write(0, 1024, 1, 1);
  server.drive(1).unplug();
  wait_for_rebuild(3);
  ASSERT_TRUE(unit().remove().good());
  server.drive(4).unplug();
  sleep_for(10s);
  EXPECT_TRUE(xor_is_zero({2, 3}, 0, 1024)) << log_tail();
}

TEST_F(DriveFailureTest, ASpareCantLeaveTheListOfAUnitThatItServes) {
  unit_layout layout = {
      .level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .blocks = 2048};
  create(layout);
  layout.first_block = 2048;
  create(layout, 1);
  write(0, 2048, 1, 1);
  server.drive(0).unplug();
  wait_for_rebuild(3);
  sleep_for(20s);
  server.drive(1).unplug();
  wait_for(unit_state::degraded, 1);

  layout.spares = {};
  layout.accepts_absent_drives = true;
  EXPECT_FALSE(unit(1).configure(configuration_buffer(layout)).good());
  ASSERT_TRUE(unit().remove().good());
  sleep_for(30s);
  EXPECT_TRUE(holds(0, 2048, 1, 1)) << log_tail();
}

TEST_F(DriveFailureTest, NeitherAStopNorASleepWaitsForASpareThatIsToBePutIn) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}});
  write(0, 1024);
  server.drive(1).delay(10ms);
  server.drive(0).unplug();
  EXPECT_TRUE(controller->stop());
  start();
  wait_for_rebuild(3);

  server.drive(1).delay(0s);
  server.drive(0).replace();
  wait_for_rebuild(0);
  server.drive(1).delay(10ms);
  server.drive(0).unplug();
  ASSERT_TRUE(controller->await(announce(sleep)).good());
  sleep_for(1min);
  resume();
  wait_for_rebuild(3);
  EXPECT_TRUE(xor_is_zero({1, 3}, 0, 1024));
}

TEST_F(DriveFailureTest, TheBackgroundGoesOnAfterAFlushThatNamesAnEvent) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 1024);
  constexpr uint8_t no_action = 0, sleep_action = 2, event = 1;
  for (const uint8_t action : {no_action, sleep_action}) {
    SCOPED_TRACE(int{action});
    ASSERT_TRUE(controller->write_management(BMIC_FLUSH_CACHE, {0, action, 0, event}).good());
    if (action) {
      sleep_for(1min);
      resume();
    }
    server.drive(0).replace();
    wait_for_rebuild(0);
  }
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));
}

TEST_F(DriveFailureTest, ASpareThatWasReadyForOneOfTwoUnitsIsFreedByTheMembersReturn) {
  for (const bool exchanges : {false, true}) {
    SCOPED_TRACE(exchanges ? "the other exchanges spares" : "both use a substitute");
    unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024};
    create(mirror, 1);
    write(0, 1024, 1, 1);
    mirror.spares = {3};
    mirror.first_block = 1024;
    create(mirror);
    write(0, 1024);
    server.drive(1).unplug();
    ASSERT_TRUE(controller->wait_for_log("Ending rebuild U00 D003"));
    server.drive(3).add_rule(
        {.opcodes = ata_writes, .first = 1000, .count = 1, .action = rule_action::hold});
    mirror.first_block = 0;
    mirror.exchanges_spares = exchanges;
    mirror.accepts_absent_drives = true;
    create(mirror, 1);
    sleep_for(5s);
    ASSERT_EQ(server.drive(3).held(), 1u);
    controller->cut_power();
    server.drive(3).clear_rules();
    server.drive(1).plug();
    start();
    sleep_for(1min);
    for (const uint8_t number : {0, 1}) {
      EXPECT_EQ(unit(number).state(), unit_state::ok);
      EXPECT_EQ(unit(number).status().substitutes, 0u);
      ASSERT_TRUE(unit(number).remove().good());
    }
  }
}

// The one map of substitutes names the other unit's spare for the lost member.
TEST_F(DriveFailureTest, AWriteThatWaitsWhileItsMemberIsExchangedReadsNoOtherUnitsSpare) {
  unit_layout layout = {.level = raid_level::raid5, .members = {2, 3, 4}, .strip = 16};
  layout.blocks = 1024;
  layout.spares = {1};
  create_with_exchange(layout);
  write(0, 1024);
  layout.first_block = 1024;
  layout.spares = {0};
  create(layout, 1);
  // The second write waits for the first one's row. It makes parity from the strip on drive 2.
  server.drive(3).add_rule({.opcodes = ata_writes, .count = 1, .action = rule_action::hold});
  const pending_reply first = controller->begin(unit().write_command(16, buffer(pattern(16, 1))));
  sleep_for(10ms);
  const pending_reply second =
      controller->begin(unit().write_command(16, buffer(pattern(16, 16, 2))));
  sleep_for(10ms);
  server.drive(2).unplug();
  ASSERT_TRUE(controller->wait_for_log("[S=D000]")) << log_tail();
  server.drive(3).clear_rules();
  server.drive(3).release();
  EXPECT_TRUE(controller->await(first).good());
  EXPECT_TRUE(controller->await(second).good());
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, 16));
  EXPECT_TRUE(holds(16, 16, 2));
}

// The write needs the rest of its row for the parity, which is then made block by block.
TEST_F(DriveFailureTest, AWriteBesideALostBlockIsKeptThoughAMemberIsExchangedMeanwhile) {
  for (const unsigned pulled : {0, 3}) {
    SCOPED_TRACE(pulled == 0 ? "one that the write goes to" : "the one with the parity");
    create_with_exchange(
        {.level = raid_level::raid5, .members = {0, 1, 2, 3}, .spares = {4}, .strip = 16});
    write(0, 48);
    server.drive(2).add_rule({.opcodes = ata_reads, .count = 16, .action = rule_action::hold});
    const pending_reply reply =
        controller->begin(unit().write_command(8, buffer(pattern(8, 28, 2))));
    while (server.drive(2).held() == 0) sleep_for(10ms);
    server.drive(2).make_unreadable(block{5});
    server.drive(pulled).unplug();
    while (unit().layout()->members[pulled] != 4) sleep_for(10ms);
    server.drive(2).clear_rules();
    server.drive(2).release();
    EXPECT_TRUE(controller->await(reply).good());
    EXPECT_TRUE(holds(8, 28, 2));
    EXPECT_TRUE(holds(0, 5));
    EXPECT_TRUE(holds(38, 10));
    wait_for_rebuild(4);
    ASSERT_TRUE(unit().remove().good());
    server.drive(pulled).replace();
    sleep_for(20s);
  }
}

// Solid-state disks are rebuilt in small steps.
class SolidStateFailureTest : public DriveFailureTest {
 protected:
  SolidStateFailureTest() : DriveFailureTest({.solid_state = true}) {}
};

// The second write waits for the first one, and that for the ERROR task, which has the reads to
// deal with. Meanwhile the rebuild comes to the second one's first blocks.
TEST_F(SolidStateFailureTest, AWriteThatWaitsWhileItsMemberIsExchangedReachesTheNewMember) {
  create_with_exchange({.level = raid_level::raid1, .members = {0, 1}, .spares = {4}});
  write(0, 4096);
  controller->cli("set diags_options 0x1000000");  // reads go to drive 1
  server.drive(1).delay(20ms);
  server.drive(0).unplug();
  const buffer data(512);
  std::vector<pending_reply> reads;
  for (uint64_t at = 1000; at < 4000; at += 50) {
    server.drive(1).make_unreadable(block{at});
    reads.push_back(controller->begin(unit().read_command(at, data)));
  }
  sleep_for(1s);
  server.drive(1).add_rule(
      {.opcodes = ata_writes, .first = 260, .count = 1, .times = 3, .error = error_uncorrectable});
  const pending_reply first = controller->begin(unit().write_command(260, buffer(pattern(260, 8))));
  const pending_reply second =
      controller->begin(unit().write_command(250, buffer(pattern(250, 16, 2))));
  EXPECT_TRUE(controller->await(first).good());
  EXPECT_TRUE(controller->await(second).good());
  for (const pending_reply& read : reads) controller->await(read);
  EXPECT_EQ(server.drive(1).dump(block{250}, 10), pattern(250, 10, 2));
  wait_for_rebuild(4);
  EXPECT_EQ(server.drive(4).dump(block{250}, 10), pattern(250, 10, 2));
}

// The spare stays at work beside the new member as long as the other unit needs it. Then the member
// goes on alone.
TEST_F(SolidStateFailureTest, AUnitGrowsBesideASpareThatOnlyAnotherUnitNeeds) {
  constexpr uint64_t area = 2048, old_size = 512;
  server.drive(3).overwrite(block{area}, pattern(area, area, 3));  // it was used elsewhere
  unit_layout layout = {
      .level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .strip = 16};
  layout.blocks = 2 * area;
  create(layout, 1);
  write(0, 2 * area, 1, 1);
  layout.first_block = area;
  layout.blocks = old_size;
  create(layout);
  write(0, old_size);
  server.drive(2).unplug();
  ASSERT_TRUE(controller->wait_for_log("Ending rebuild U01 D003"));
  server.drive(2).delay(50ms);
  server.drive(2).replace();
  wait_for_rebuild(2);

  layout.blocks = 2 * old_size;
  create(layout);
  ASSERT_EQ(unit().status().substitutes, 0b1000u);
  write(old_size, 1);
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, area + old_size / 2, 1));
  server.drive(2).delay(0s);
}

TEST_F(DriveFailureTest, ReadsOfAPulledSpareAreRightWhileTheirRowsAreWritten) {
  constexpr uint64_t strip = 16, three_rows = 6 * strip, area = 4 * three_rows;
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .spares = {4}, .strip = strip});
  write(0, 20 * area);
  server.drive(0).unplug();
  wait_for_rebuild(4);
  for (uint64_t round = 0; round < 20; round++) {
    // The spare's strip of a row is read, and its neighbour written.
    std::vector<buffer> data;
    std::vector<pending_reply> reads, writes;
    for (uint64_t block = round * area; block < (round + 1) * area; block += three_rows) {
      data.emplace_back(strip * unit_block_size);
      reads.push_back(controller->begin(unit().read_command(block, data.back())));
      writes.push_back(controller->begin(
          unit().write_command(block + strip, buffer(pattern(block + strip, strip, 2)))));
    }
    sleep_for(1us * (round * 5));
    server.drive(4).unplug();
    for (size_t i = 0; i < reads.size(); i++) {
      ASSERT_TRUE(controller->await(reads[i]).good());
      ASSERT_TRUE(controller->await(writes[i]).good());
      ASSERT_TRUE(data[i].bytes(data[i].size()) == pattern(round * area + i * three_rows, strip));
    }
    sleep_for(5s);
    server.drive(4).plug();
    wait_for_rebuild(4);
  }
}

TEST_F(DriveFailureTest, InExchangeModeTheSpareBecomesTheMember) {
  create_with_exchange({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}});
  write(0, 1024);
  controller->cli("test fail_drive 0");
  wait_for_rebuild(3);
  EXPECT_THAT(unit().layout()->members, ElementsAre(3, 1));
  EXPECT_THAT(unit().layout()->spares, ElementsAre(0));
  EXPECT_TRUE(xor_is_zero({1, 3}, 0, 1024));
}

TEST_F(DriveFailureTest, AHostThatHasMissedTheExchangeBringsNoOldMemberBack) {
  unit_layout layout = {
      .level = raid_level::raid1, .members = {0, 1}, .spares = {3}, .blocks = 1024};
  create_with_exchange(layout);
  write(0, 1024);
  server.drive(0).unplug();
  wait_for_rebuild(3);
  write(0, 1024, 2);
  server.drive(0).plug();
  sleep_for(20s);
  layout.blocks = 2048;
  create_with_exchange(layout);
  EXPECT_THAT(unit().layout()->members, ElementsAre(3, 1));
  EXPECT_THAT(unit().layout()->spares, ElementsAre(0));
  server.drive(1).unplug();
  EXPECT_TRUE(holds(0, 1024, 2));
}

TEST_F(DriveFailureTest, AStripeWithoutRedundancyMovesOffAMemberThatPredictsItsFailure) {
  for (const bool exchange : {false, true}) {
    SCOPED_TRACE(exchange ? "by exchange" : "by substitution");
    const unsigned ailing = exchange ? 0 : 1;
    const unsigned spare = exchange ? 4 : 3;
    unit_layout layout = {.level = raid_level::raid0, .members = {ailing, 2}};
    create(layout);
    controller->cli("set drive_cfg_flags 0x80");
    layout.spares = {spare};
    exchange ? create_with_exchange(layout) : create(layout);
    write(0, 2048);

    predict_failure(ailing);
    wait_for_rebuild(spare);
    server.drive(ailing).unplug();
    sleep_for(2s);
    EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
    EXPECT_TRUE(holds(0, 2048));
    ASSERT_TRUE(unit().remove().good());
  }
}

class WholeSectorFailureTest : public DriveFailureTest {
 protected:
  WholeSectorFailureTest()
      : DriveFailureTest({.physical_block_size = 4096, .refuses_partial_repair = true}) {}
};

// Nobody else has the blocks beside the lost one.
TEST_F(WholeSectorFailureTest, AStripeKeepsAnAilingMemberWhoseSpareRefusesWhatIsLeftOfASector) {
  unit_layout layout = {.members = {1}, .blocks = 1024};
  create(layout);
  controller->cli("set drive_cfg_flags 0x80");
  layout.spares = {3};
  create(layout);
  write(0, 1024);
  controller->cli("test mark_ure 1 3eb");  // 1003
  server.drive(3).add_rule({.opcodes = ata_writes,
                            .first = 1000,
                            .count = 1,
                            .times = always,
                            .error = error_uncorrectable});
  predict_failure(1);
  sleep_for(1min);
  EXPECT_TRUE(holds(0, 1003)) << log_tail();
}

// After a power cut parity may be wrong, and a block that is computed from it, too.
TEST_F(DriveFailureTest, ASpareCopiesAnAilingMemberAndNeedsNoParity) {
  expect_wrong_redundancy();
  const unit_layout layout = {
      .level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .strip = 16};
  create(layout);
  controller->cli("set drive_cfg_flags 0x80");
  write(0, 2048);
  server.drive(2).overwrite(block{0}, pattern(0, 16, 9));
  predict_failure(1);
  wait_for_rebuild(3);
  server.drive(1).replace();
  wait_for_rebuild(1);
  EXPECT_TRUE(holds(0, 2048)) << log_tail();
}

TEST_F(DriveFailureTest, AStripeDoesNotMindTheNewSpareOfTheMirrorBesideIt) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}, .blocks = 1024});
  controller->cli("set drive_cfg_flags 0x80");
  create({.members = {0, 1}, .first_block = 1024}, 1);
  write(0, 1024, 1, 1);
  predict_failure(0);
  wait_for_rebuild(3);
  stop();
  server.drive(3).replace();
  start();
  wait_for_rebuild(3);
  EXPECT_EQ(unit(1).state(), unit_state::ok) << log_tail();
  EXPECT_TRUE(holds(0, 1024, 1, 1));

  server.drive(0).replace();
  sleep_for(15s);
  EXPECT_TRUE(unit(1).accept_media().good()) << "it needn't wait for the mirror\n" << log_tail();
}

TEST_F(DriveFailureTest, AnAcceptIsForOneUnitThoughOthersShareItsDisksAndSpare) {
  for (const uint8_t number : {0, 1}) {
    create({.level = raid_level::raid5,
            .members = {0, 1, 2},
            .spares = {3},
            .blocks = 1024,
            .first_block = number * 1024u},
           number);
  }
  controller->cli("set drive_cfg_flags 0x80");
  server.drive(2).unplug();
  sleep_for(1min);
  server.drive(0).unplug();
  server.drive(1).unplug();
  sleep_for(20s);
  server.drive(0).replace();
  server.drive(1).plug();
  server.drive(2).set_health({.failing = true});
  server.drive(2).plug();
  sleep_for(1min);
  ASSERT_TRUE(unit(0).accept_media().good()) << log_tail();
  sleep_for(10s);
  EXPECT_EQ(unit(1).state(), unit_state::failed) << log_tail();
}

// Drive 0 of a stripe without redundancy is being copied to drive 3, in the small steps of
// solid-state disks.
class MovingMemberTest : public DriveFailureTest {
 protected:
  MovingMemberTest() : DriveFailureTest({.solid_state = true}) {}
  // Returns when the copy waits for its write of block 512.
  void SetUp() override {
    unit_layout layout = {.members = {0, 1}, .strip = 16, .cached = false};
    create(layout);
    controller->cli("set drive_cfg_flags 0x88");
    controller->cli("set rebuild_priority 1");
    layout.spares = {3};
    create(layout);
    ASSERT_TRUE(load.fill(*controller));
    hold_write(3, 512);
    predict_failure(0);
    wait_for_held_copy();
  }

  void wait_for_held_copy() {
    for (int i = 0; i < 6000 && !server.drive(3).held(); i++) sleep_for(10ms);
    ASSERT_EQ(server.drive(3).held(), 1u) << log_tail();
  }

  void hold_write(unsigned drive, uint64_t block) {
    server.drive(drive).add_rule(
        {.opcodes = ata_writes, .first = block, .count = 1, .action = rule_action::hold});
  }

  RandomLoad load{{.blocks = 6144, .longest = 100, .depth = 8, .read_percent = 10}};
};

TEST_F(MovingMemberTest, TheCopyWaitsForAWriteThatHasReachedOnlyTheSpare) {
  // The first write after a start has the image saved, and a save would wait for the slow write.
  write(6144, 8);
  sleep_for(100ms);
  server.drive(3).release();
  hold_write(3, 3071);
  wait_for_held_copy();

  hold_write(0, 3072);
  const pending_reply slow =
      controller->begin(unit().write_command(6144, buffer(pattern(6144, 8, 2))));
  sleep_for(100ms);
  ASSERT_EQ(server.drive(0).held(), 1u);
  server.drive(3).release();
  sleep_for(100ms);
  EXPECT_EQ(unit().status().blocks_left, 1024u);
  server.drive(0).release();
  EXPECT_TRUE(controller->await(slow).good());
  wait_for_rebuild(3);
  EXPECT_EQ(server.drive(3).dump(block{3072}, 8), pattern(6144, 8, 2));
}

TEST_F(MovingMemberTest, TheSpareEndsUpWithEveryWrite) {
  for (const unsigned drive : {0, 1, 3}) server.drive(drive).delay(5ms);
  server.drive(3).release();
  unsigned rounds = 0;
  for (; unit().state() != unit_state::ok && rounds < 500; rounds++) {
    ASSERT_TRUE(load.run(*controller, 20)) << log_tail();
  }
  EXPECT_GT(rounds, 2u) << "the copy met no load";
  ASSERT_EQ(unit().state(), unit_state::ok) << log_tail();
  server.drive(0).unplug();
  EXPECT_TRUE(load.verify(*controller)) << log_tail();
}

// The prediction is known again only after the drive has been asked. Until then, the idle spare has
// the unit evaluated.
TEST_F(MovingMemberTest, TheCopyGoesOnAfterARestart) {
  server.drive(3).delay(200ms);
  server.drive(3).release();
  create({.members = {0, 1}, .spares = {3, 4}, .strip = 16, .cached = false});
  ASSERT_EQ(unit().state(), unit_state::rebuilding);
  server.drive(3).delay(0ns);
  restart();
  EXPECT_TRUE(load.verify(*controller)) << log_tail();
  wait_for_rebuild(3);
  server.drive(0).unplug();
  EXPECT_TRUE(load.verify(*controller)) << log_tail();
}

TEST_F(MovingMemberTest, LosingTheSpareCostsNoCommand) {
  for (const unsigned drive : {0, 1, 3}) server.drive(drive).delay(5ms);
  server.drive(3).release();
  ASSERT_TRUE(load.run(*controller, 20)) << log_tail();
  ASSERT_NE(unit().state(), unit_state::ok);
  server.drive(3).unplug();
  ASSERT_TRUE(load.run(*controller, 100)) << log_tail();
  EXPECT_TRUE(load.verify(*controller)) << log_tail();
  wait_for(unit_state::ok);
}

TEST_F(DriveFailureTest, AnExchangedMemberThatServesAnotherUnitDoesNotBecomeASpare) {
  exchange_member_shared_with({.members = {0}, .blocks = 1024});
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 1024));
  EXPECT_TRUE(holds(0, 1024, 2, 1));

  // Nor does the new member have the data.
  pull(0, unit_state::failed);
  EXPECT_THAT(controller->log(), HasSubstr("U00 has failed. It needs the disk back that was D000"));
  server.drive(0).plug();
  sleep_for(20s);
  restart();
  EXPECT_FALSE(unit(1).create({.members = {0}, .blocks = 2048}).good()) << "it grew over the data";
  EXPECT_TRUE(unit().accept_media().good());
  EXPECT_TRUE(holds(0, 1024));
}

// The disk was away when the new unit was made. An image in which both have these blocks would be
// dropped by the next start.
TEST_F(DriveFailureTest, AFailedUnitTakesNoDataFromBlocksThatANewUnitHasThereByNow) {
  const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024};
  exchange_member_shared_with(mirror);
  pull(0, unit_state::failed);
  restart();
  unit_layout added = mirror;
  added.first_block = 1024;
  added.accepts_absent_drives = true;
  create(added, 2);
  write(0, 1024, 3, 2);
  controller.reset();
  server.drive(0).plug();
  start();
  EXPECT_TRUE(unit().accept_media().good());
  restart();
  EXPECT_TRUE(holds(0, 1024, 2, 1));
  EXPECT_TRUE(holds(0, 1024, 3, 2));
}

// The new member gets another unit. If disk 0 stood in there, too, that would write over unit 1.
TEST_F(DriveFailureTest, AnExchangedMemberStandsInForNoUnitThatWouldOverwriteItsOthers) {
  exchange_member_shared_with({.members = {0}, .blocks = 1024});
  EXPECT_FALSE(unit(2).create({.members = {3}, .blocks = 1024}).good()) << "disk 0 still stands in";
  pull(0, unit_state::failed);
  restart();
  create({.members = {3}, .blocks = 1024}, 2);
  controller.reset();
  server.drive(0).plug();
  start();
  EXPECT_TRUE(unit().accept_media().good());
  write(0, 1024, 3, 2);
  restart();
  EXPECT_TRUE(holds(0, 1024, 2, 1));
  EXPECT_TRUE(holds(0, 1024, 3, 2));
}

TEST_F(DriveFailureTest, ARetiredDriveDoesNotTakeItsUnitBackAfterTheSignatureHasChanged) {
  create({.members = {0}, .blocks = 1024});
  controller->cli("set drive_cfg_flags 0x80");
  create({.members = {0}, .spares = {3}, .blocks = 1024});
  write(0, 1024);
  predict_failure(0);
  wait_for_rebuild(3);
  write(0, 1024, 2);
  std::vector<uint8_t> with_other_signature = configuration_buffer({.members = {1}});
  with_other_signature[0] ^= 1;
  ASSERT_TRUE(unit(1).configure(with_other_signature).good());
  restart();
  EXPECT_EQ(unit().status().substitutes, 0b1000u);
  EXPECT_TRUE(holds(0, 1024, 2)) << log_tail();
}

TEST_F(DriveFailureTest, AFailedDriveKeepsARecordOfItAndCanBeBroughtBack) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_THAT(controller->cli("test fail_drive 1"), HasSubstr("reason code 0x39"));
  EXPECT_EQ(StoredCopy(server.drive(0)).get(failure_reason_at(1)), 57u);
  write(0, 1024);

  // The page lies in pieces of 252 bytes, each behind a header of 4.
  const std::vector<uint8_t> log = server.drive(1).dump(block{4096 + 0x6250}, 8);
  std::vector<uint8_t> page;
  for (auto piece = log.begin() + 8; page.size() < 2140; piece += 256)
    page.insert(page.end(), piece, piece + 252);
  EXPECT_EQ(log[0], 0x0F);
  EXPECT_EQ(page[82], 57);
  EXPECT_EQ(std::accumulate(page.begin(), page.end(), 0) % 256, 0);

  EXPECT_THAT(controller->cli("test unfail_drive 0"), HasSubstr("Not a valid device to unfail"));
  EXPECT_THAT(controller->cli("test unfail_drive 1"), HasSubstr("Finished adding D001."));
  wait_for_rebuild(1);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));

  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  EXPECT_THAT(controller->cli("test unfail_drive 1"), HasSubstr("Not a valid device to unfail"));
  EXPECT_THAT(controller->cli("test fail_drive 40"), HasSubstr("Fail device: Invalid drive D040"));
  EXPECT_THAT(controller->cli("test fail_drive 4 0"), HasSubstr("reason code 0x7F"));
}

TEST_F(DriveFailureTest, AStaleCopyIsNotReadWhileItsDiskIsTakenInAgain) {
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024, .cached = false});
  write(0, 1024);
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  write(0, 1024, 2);
  // Its set-up takes a while, and beside the busy copy it looks the better choice.
  for (const unsigned drive : {0, 1}) server.drive(drive).delay(200ms);
  server.drive(1).plug();
  sleep_for(10s);
  for (const auto end = now() + 1min; unit().state() == unit_state::degraded && now() < end;) {
    std::vector<std::pair<buffer, pending_reply>> reads;
    for (uint64_t first = 0; first < 1024; first += 128) {
      const buffer data(512);
      reads.emplace_back(data, controller->begin(unit().read_command(first, data)));
    }
    for (uint64_t first = 0; const auto& [data, read] : reads) {
      ASSERT_TRUE(controller->await(read).good());
      ASSERT_TRUE(data.bytes(512) == pattern(first, 1, 2)) << "block " << first;
      first += 128;
    }
  }
  for (const unsigned drive : {0, 1}) server.drive(drive).delay(0s);
  wait_for(unit_state::ok);
}

TEST_F(DriveFailureTest, AForcedRebuildWritesTheMemberAnew) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 1024);
  server.drive(1).overwrite(block{100}, pattern(0, 8, 9));
  controller->new_log();
  const std::string output = controller->cli("test force_rebuild 1");
  EXPECT_THAT(output, HasSubstr("vol=NEEDS_REBUILD"));
  wait_for_rebuild(1);
  server.drive(0).unplug();
  EXPECT_TRUE(holds(0, 1024));
}

}  // namespace
