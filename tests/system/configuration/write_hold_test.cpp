// An acknowledged write never rests on a fact that a power cut would make the drives forget.
#include <gmock/gmock.h>

#include <functional>

#include "tests/system/fixtures/stored_copy.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint8_t BKGND_DISABLE = 0x98, BKGND_ENABLE = 0x99;
constexpr uint64_t last_zone = 16384 - 8;  // the eighth

// Through the request path, and through the bypass.
class WriteHoldTest : public UnitTest, public testing::WithParamInterface<bool> {
 protected:
  WriteHoldTest() {
    start();
    create({.level = raid_level::raid1, .members = {0, 1}, .cached = GetParam()});
    write(0, 8);
    sleep_for(2s);
    pause_background();
  }

  // So that nothing but the hold itself brings the save about.
  void pause_background() {
    ASSERT_TRUE(controller->run(management_command(BKGND_DISABLE, 0)).good());
  }

  void stall_saves(rule_action action = rule_action::hold, unsigned drive = 0) {
    server.drive(drive).add_rule({.opcodes = ata_writes,
                                  .first = block_of(server.drive(drive)),
                                  .count = 1,
                                  .times = always,
                                  .action = action});
  }

  void begin_write(uint64_t block) {
    answer.reset();
    controller->submit(unit().write_command(block, buffer(pattern(block, 8, 2))),
                       [this](const reply& given) { answer = given; });
    sleep_for(1s);
  }

  std::optional<reply> answer;
};
INSTANTIATE_TEST_SUITE_P(Cached, WriteHoldTest, testing::Bool());

TEST_P(WriteHoldTest, AFlushIsGoodOnlyWhenTheLossOfAMembersCacheIsSaved) {
  controller->cli("set drive_cfg_flags 1");
  server.drive(0).at_power_loss(unflushed::lost);
  write(0, 8, 2);
  server.drive(0).unplug();
  wait_for(unit_state::degraded);
  // SYNCHRONIZE CACHE in one run, FLUSH_CACHE in the other.
  const reply answer = GetParam() ? unit().synchronize()
                                  : controller->write_management(BMIC_FLUSH_CACHE, {0, 0, 0, 0});
  EXPECT_TRUE(answer.good());
  controller->cut_power();
  server.drive(0).plug();
  start();
  wait_for(unit_state::ok);
  EXPECT_EQ(server.drive(0).dump(block{0}, 8), pattern(0, 8, 2));
}

TEST_P(WriteHoldTest, AWriteThatSkipsAPulledMemberWaitsUntilTheFailureIsSaved) {
  stall_saves();
  server.drive(1).unplug();
  sleep_for(2s);
  begin_write(0);
  EXPECT_FALSE(answer) << "acknowledged while the drives call both members good";

  server.drive(0).clear_rules();
  sleep_for(1s);
  ASSERT_TRUE(answer && answer->good()) << log_tail();

  controller->cut_power();
  server.drive(1).plug();
  start();
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 8)) << "the member came back with stale data";
  EXPECT_TRUE(holds(0, 8, 2));
}

TEST_P(WriteHoldTest, AMemberMissingAtTheStartIsSavedAsFailedBeforeAnyWriteCounts) {
  controller->cut_power();
  server.drive(1).unplug();
  start();
  write(0, 8, 2);
  controller->cut_power();
  EXPECT_EQ(StoredCopy(server.drive(0)).get(drive_state_at(0, 1)), 1u);

  server.drive(1).plug();
  start();
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 8));
  EXPECT_TRUE(holds(0, 8, 2));
}

TEST_P(WriteHoldTest, TheFirstWriteToAZoneIsAcknowledgedOnlyOnceTheZoneIsSavedAsWritten) {
  const auto saved_as_unwritten = [this] {
    return (StoredCopy(server.drive(0)).get(unwritten_zones_at(0), 2) & 0x80) != 0;
  };
  stall_saves();
  begin_write(last_zone);
  EXPECT_EQ(answer.has_value(), !saved_as_unwritten());
  // The bypass gives up the record of zones as a whole, at its first write.
  EXPECT_TRUE(saved_as_unwritten() || !GetParam());

  server.drive(0).clear_rules();
  sleep_for(1s);
  ASSERT_TRUE(answer && answer->good()) << log_tail();
  EXPECT_FALSE(saved_as_unwritten());

  stall_saves();
  begin_write(last_zone);
  EXPECT_TRUE(answer) << "a write to known ground waits for no save";
  server.drive(0).clear_rules();
}

TEST_P(WriteHoldTest, ARepairedBlockTakesWritesWithoutASave) {
  ASSERT_TRUE(controller->run(management_command(BKGND_ENABLE, 0)).good());
  create({.level = raid_level::raid0, .members = {2}}, 1);
  sleep_for(1s);
  stall_saves(rule_action::hold, 2);
  const pending_reply other = controller->begin(unit(1).write_command(0, buffer(pattern(0, 8))));
  sleep_for(1s);
  begin_write(8);
  ASSERT_TRUE(answer) << "only the other unit is held so far";

  for (const unsigned drive : {0, 1}) {
    server.drive(drive).make_unreadable(block{drive});
    EXPECT_TRUE(holds(0, 8));
  }
  begin_write(0);
  ASSERT_TRUE(answer && answer->good()) << log_tail();
  server.drive(2).clear_rules();
  EXPECT_TRUE(controller->await(other).good());
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 8, 2));
}

TEST_P(WriteHoldTest, AWaitingWriteFailsWhenNoDriveTakesTheSave) {
  stall_saves(rule_action::fail);
  server.drive(1).unplug();
  begin_write(0);
  sleep_for(2s);
  ASSERT_TRUE(answer) << log_tail();
  EXPECT_FALSE(answer->good());
  EXPECT_EQ(unit().state(), unit_state::degraded);
  server.drive(0).clear_rules();
  write(0, 8, 3);
}

// It has the news that it is the last one, since a write was good after that.
TEST_P(WriteHoldTest, AMirrorsLastDiskTakesWritesAfterAStartThoughItsImageHasABadSector) {
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  write(0, 8, 2);
  stall_saves(rule_action::fail);
  restart();
  write(0, 8, 3);
  sleep_for(1min);
  write(0, 8, 4);
  server.drive(0).clear_rules();
}

// As when a shelf loses its power. The disks will come back under an image that calls both good.
TEST_P(WriteHoldTest, AWriteFailsWhenNoDriveIsLeftToTellThatTheOtherCopyMissedIt) {
  ASSERT_TRUE(controller->run(management_command(BKGND_ENABLE, 0)).good());
  create({.members = {2}}, 1);
  // The host is slow to take this answer, and the write's waits behind it.
  server.drive(2).make_unreadable(block{4096});
  controller->submit(unit(1).read_command(4096, buffer(unit_block_size)),
                     [](const reply&) { sleep_for(30s); });
  sleep_for(1s);
  server.drive(1).add_rule({.opcodes = ata_writes, .action = rule_action::hold});
  begin_write(0);
  EXPECT_TRUE(server.drive(0).dump(block{0}, 8) == pattern(0, 8, 2));

  for (const unsigned drive : {0, 2}) stall_saves(rule_action::hold, drive);
  server.drive(1).unplug();
  sleep_for(2s);
  for (const unsigned drive : {0, 2}) server.drive(drive).unplug();
  sleep_for(60s);
  ASSERT_TRUE(answer) << log_tail();
  EXPECT_FALSE(answer->good());
}

struct loss_in_flush {
  const char* name;
  std::function<void(disk&)> happens;
};

// It takes its cache with it, but the redundancy has what was in there.
TEST_F(UnitTest, AFlushIsGoodThoughAMemberIsLostMeanwhile) {
  const unit_layout layouts[] = {{.level = raid_level::raid1, .members = {0, 1}},
                                 {.level = raid_level::raid5, .members = {0, 1, 2}}};
  const loss_in_flush losses[] = {
      {"pulled", [](disk& lost) { lost.unplug(); }},
      {"hangs", [](disk& lost) { lost.hang(); }},
      {"fails it",
       [](disk& lost) {
         lost.clear_rules();
         lost.add_rule(
             {.opcodes = {ata_flush_cache}, .times = always, .error = error_uncorrectable});
       }},
  };
  const command flush_everything =
      management_command(BMIC_FLUSH_CACHE, 0, buffer(std::vector<uint8_t>(4)), true);
  start();
  uint64_t version = 1;
  for (const unit_layout& layout : layouts) {
    create(layout);
    controller->cli("set drive_cfg_flags 1");
    wait_for(unit_state::ok);
    for (size_t run = 0; run < 2 * std::size(losses); run++) {
      const loss_in_flush& loss = losses[run / 2];
      const bool everything = run % 2;
      SCOPED_TRACE(testing::Message() << layout.members.size() << " members, one " << loss.name
                                      << (everything ? ", all units are flushed" : ""));
      version++;
      disk& lost = server.drive(0);
      for (const unsigned drive : layout.members) {
        server.drive(drive).at_power_loss(unflushed::lost);
      }
      write(0, 512, version);
      lost.add_rule({.opcodes = {ata_flush_cache}, .times = always, .action = rule_action::hold});
      const uint64_t flushes = lost.received(ata_flush_cache);
      const pending_reply answer =
          controller->begin(everything ? flush_everything : unit().synchronize_command());
      sleep_for(100ms);
      EXPECT_GT(lost.received(ata_flush_cache), flushes);
      loss.happens(lost);
      EXPECT_TRUE(controller->await(answer).good()) << log_tail();
      controller->cut_power();

      lost.clear_rules();
      lost.wake();
      if (!lost.plugged()) lost.plug();
      start();
      EXPECT_TRUE(holds(0, 512, version));
      wait_for(unit_state::ok);
      EXPECT_TRUE(xor_is_zero(layout.members, 0, 128)) << "it came back with stale data";
    }
    ASSERT_TRUE(unit().remove().good());
  }
}

TEST_F(UnitTest, AFlushIsGoodThoughAMemberIsExchangedMeanwhile) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  controller->cli("set drive_cfg_flags 1");
  wait_for(unit_state::ok);
  write(0, 512);
  for (const unsigned drive : {0, 2})
    server.drive(drive).add_rule({.opcodes = {ata_flush_cache}, .action = rule_action::hold});
  const pending_reply answer = controller->begin(unit().synchronize_command());
  sleep_for(10ms);
  server.drive(0).replace();
  wait_for(unit_state::needs_rebuild);
  server.drive(2).release();
  EXPECT_TRUE(controller->await(answer).good()) << log_tail();
}

TEST_F(UnitTest, AFlushFailsWhenTheUnitNeedsTheDiskThatFailsIt) {
  start();
  create({.level = raid_level::raid0, .members = {0, 1}});
  controller->cli("set drive_cfg_flags 1");
  sleep_for(5s);  // a save would fail the disk
  server.drive(0).add_rule(
      {.opcodes = {ata_flush_cache}, .times = always, .error = error_uncorrectable});
  EXPECT_FALSE(unit().synchronize().good());
  EXPECT_FALSE(controller->write_management(BMIC_FLUSH_CACHE, {0, 0, 0, 0}).good());
  EXPECT_EQ(unit().state(), unit_state::ok);
  server.drive(0).clear_rules();
  EXPECT_TRUE(unit().synchronize().good());
}

// A disk tells of a block that it can't write once, and its next flush is good without it.
TEST_F(UnitTest, NoSecondTryHidesThatAFlushHasLostABlock) {
  const unit_layout layouts[] = {{.level = raid_level::raid0, .members = {0, 1}},
                                 {.level = raid_level::raid1, .members = {0, 1}},
                                 {.level = raid_level::raid5, .members = {0, 1, 2}}};
  start();
  for (const unit_layout& layout : layouts) {
    for (const bool in_save : {false, true}) {
      SCOPED_TRACE(testing::Message() << layout.members.size() << " members, "
                                      << (in_save ? "in a save" : "by the host's flush"));
      create(layout);
      controller->cli("set drive_cfg_flags 1");
      wait_for(unit_state::ok);
      sleep_for(5s);
      write(0, 512, 1);
      ASSERT_TRUE(unit().synchronize().good());
      write(0, 512, 2);
      disk& worn = server.drive(0);
      worn.add_rule({.opcodes = {ata_flush_cache}, .error = error_uncorrectable});
      if (in_save) controller->cli("set rebuild_priority 9");

      const bool redundant = layout.level != raid_level::raid0;
      EXPECT_EQ(unit().synchronize().good(), redundant) << log_tail();
      EXPECT_EQ(unit().state(), redundant ? unit_state::degraded : unit_state::ok) << log_tail();
      EXPECT_EQ(holds(0, 512, 2), redundant);
      EXPECT_TRUE(unit().synchronize().good());
      ASSERT_TRUE(unit().remove().good());
      worn.replace();
      sleep_for(30s);
    }
  }
}

// A RAID 5's first disk has new data in its cache, and loses a block of that in the next flush.
class LostBlockTest : public UnitTest {
 protected:
  LostBlockTest() { start(); }

  void create_and_write(bool cached) {
    create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 128, .cached = cached});
    controller->cli("set drive_cfg_flags 1");
    sleep_for(5s);
    write(0, 1024, 1);
    ASSERT_TRUE(unit().synchronize().good());
    write(0, 8, 2);
  }
  // The task that gives disks up waits for the second one, until that is released.
  pending_reply keep_error_task_busy() {
    constexpr uint64_t bad = 300, bad_in_unit = 556;
    busy.make_unreadable(block{bad});
    busy.add_rule({.opcodes = ata_writes, .first = bad, .count = 1, .action = rule_action::hold});
    const pending_reply repaired = begin_read(bad_in_unit, repaired_block);
    sleep_for(1s);
    EXPECT_EQ(busy.held(), 1u);
    return repaired;
  }
  pending_reply begin_read(uint64_t block, const buffer& data) {
    return controller->begin(unit().read_command(block, data));
  }
  pending_reply begin_flush() {
    worn.add_rule({.opcodes = {ata_flush_cache}, .error = error_uncorrectable});
    const pending_reply flushed = controller->begin(unit().synchronize_command());
    sleep_for(1s);
    return flushed;
  }
  void expect_new_data(const pending_reply& read, uint64_t block, const buffer& data) {
    EXPECT_TRUE(controller->await(read).good());
    EXPECT_EQ(data.bytes(unit_block_size), pattern(block, 1, 2));
  }
  void remove_unit() {
    ASSERT_TRUE(unit().remove().good());
    worn.replace();
    sleep_for(30s);
  }

  disk &worn = server.drive(0), &busy = server.drive(1);
  const buffer repaired_block{unit_block_size};
};

TEST_F(LostBlockTest, NothingIsReadFromTheDiskUntilItIsGivenUp) {
  for (const bool cached : {false, true}) {
    SCOPED_TRACE(cached ? "with a cache" : "without a cache");
    create_and_write(cached);
    const pending_reply repaired = keep_error_task_busy();
    // This one waits for the task, too, and comes before the flush.
    const buffer refused_block(unit_block_size), lost_block(unit_block_size);
    worn.add_rule({.opcodes = ata_reads, .times = always});
    const pending_reply refused = begin_read(0, refused_block);
    sleep_for(1s);
    worn.clear_rules();

    const pending_reply flushed = begin_flush();
    const pending_reply read = begin_read(0, lost_block);
    sleep_for(1s);
    busy.release();
    EXPECT_TRUE(controller->await(repaired).good());
    EXPECT_TRUE(controller->await(flushed).good());
    expect_new_data(refused, 0, refused_block);
    expect_new_data(read, 0, lost_block);
    EXPECT_TRUE(holds(0, 8, 2));
    remove_unit();
  }
}

TEST_F(LostBlockTest, NoReadCountsThatTheDiskHadAlready) {
  for (const bool direct : {false, true}) {
    SCOPED_TRACE(direct ? "on the bypass" : "on the ordinary way");
    controller->cli(direct ? "swraid bypass enable" : "swraid bypass disable");
    create_and_write(false);
    worn.add_rule({.opcodes = {ata_flush_cache}, .action = rule_action::hold});
    const pending_reply flushed = begin_flush();
    std::vector<buffer> blocks;
    std::vector<pending_reply> reads;
    for (uint64_t block = 0; block < 8; block++) {
      blocks.emplace_back(unit_block_size);
      reads.push_back(begin_read(block, blocks.back()));
    }
    sleep_for(1s);
    worn.release();
    EXPECT_TRUE(controller->await(flushed).good());
    for (uint64_t block = 0; block < 8; block++)
      expect_new_data(reads[block], block, blocks[block]);
    remove_unit();
  }
}

TEST_F(LostBlockTest, TheFlushFailsIfTheDiskIsNeededByNow) {
  create_and_write(false);
  const pending_reply repaired = keep_error_task_busy();
  const pending_reply flushed = begin_flush();
  server.drive(2).unplug();
  sleep_for(5s);
  busy.release();
  controller->await(repaired);
  EXPECT_FALSE(controller->await(flushed).good()) << log_tail();
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

// The RAID 0 keeps the disk, so the mirror keeps a stale copy.
TEST_F(UnitTest, AFlushOfAMirrorFailsWhenADiskThatItMustKeepHasLostABlock) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 4096});
  create({.level = raid_level::raid0, .members = {0, 1}, .blocks = 4096, .first_block = 8192}, 1);
  controller->cli("set drive_cfg_flags 1");
  sleep_for(5s);
  write(0, 512);
  server.drive(0).add_rule({.opcodes = {ata_flush_cache}, .error = error_uncorrectable});
  for (const uint8_t number : {0, 1}) {
    EXPECT_FALSE(unit(number).synchronize().good());
    EXPECT_TRUE(unit(number).synchronize().good());
    EXPECT_EQ(unit(number).state(), unit_state::ok);
  }
}

// Nobody was told of it yet: only a flush can do that.
TEST_F(UnitTest, TheNextFlushOfAllUnitsFailsOnceWhenAFailedUnitHasLostItsCache) {
  const auto flush = [&] { return controller->write_management(BMIC_FLUSH_CACHE, {0, 0, 0, 0}); };
  start();
  for (const bool pulled : {false, true}) {
    SCOPED_TRACE(pulled ? "a member is pulled" : "a member fails the flush before a save");
    create({.level = raid_level::raid0, .members = {0, 1}});
    controller->cli("set drive_cfg_flags 1");
    sleep_for(5s);
    write(0, 8);
    if (pulled) {
      server.drive(1).unplug();
    } else {
      server.drive(1).add_rule(
          {.opcodes = {ata_flush_cache}, .times = always, .error = error_uncorrectable});
      controller->cli("set rebuild_priority 9");
    }
    wait_for(unit_state::failed);
    server.drive(1).clear_rules();
    EXPECT_FALSE(flush().good());
    EXPECT_TRUE(flush().good()) << "it has been told";
    ASSERT_TRUE(unit().remove().good());
    server.drive(1).replace();
    sleep_for(30s);
  }
}

TEST_F(UnitTest, AFlushOfAllUnitsIsGoodThoughAnIdleSpareFailsIt) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  controller->cli("set drive_cfg_flags 1");
  server.drive(2).add_rule(
      {.opcodes = {ata_flush_cache}, .times = always, .error = error_uncorrectable});
  const uint64_t flushes = server.drive(2).received(ata_flush_cache);
  EXPECT_TRUE(controller->write_management(BMIC_FLUSH_CACHE, {0, 0, 0, 0}).good());
  EXPECT_GT(server.drive(2).received(ata_flush_cache), flushes);
}

}  // namespace
