// The copies of the configuration on the drives: what a save writes, and what power cuts leave.
#include <gmock/gmock.h>

#include <random>

#include "tests/system/fixtures/disk_monitor.h"
#include "tests/system/fixtures/stored_copy.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

constexpr uint8_t BKGND_DISABLE = 0x98, BKGND_ENABLE = 0x99;
constexpr uint32_t monitoring_delay_at = 4096 + 122;

class SaveTest : public UnitTest {
 protected:
  using UnitTest::UnitTest;

  // The simplest command that saves: it sets the delay between monitoring passes.
  static command saving_command(uint8_t mark) {
    return management_command(0x62, 0, buffer(std::vector<uint8_t>{mark, 0x10}), true);
  }
  void save(uint8_t mark = 1) { ASSERT_TRUE(controller->run(saving_command(mark)).good()); }

  drive_rule on_copy_writes(unsigned drive, rule_action action, copy_at place = copy_at::first) {
    return {.opcodes = ata_writes,
            .first = block_of(server.drive(drive), place) + 8,
            .count = 1,
            .times = always,
            .action = action};
  }

  // A save of which the drive gets nothing from that copy on, while the others get all.
  void cut_save(unsigned drive, copy_at place) {
    server.drive(drive).add_rule(on_copy_writes(drive, rule_action::hold, place));
    controller->begin(saving_command(2));
    sleep_for(1s);
    ASSERT_EQ(server.drive(drive).held(), 1u);
    controller->cut_power();
    server.drive(drive).clear_rules();
  }

  void spoil(unsigned drive, copy_at place) {
    StoredCopy copy(server.drive(drive), place);
    copy.bytes[100'000] ^= 1;
    copy.store(server.drive(drive), place);
  }

  // Its writes of copies, and its flushes.
  static std::string story_of(disk& drive) {
    std::string story;
    for (const received_command& each : drive.trace()) {
      if (each.opcode == ata_flush_cache) story += "flush ";
      if (!std::ranges::count(ata_writes, each.opcode)) continue;
      story += each.lba == block_of(drive) ? "first " : "second ";
    }
    return story;
  }

  void expect_two_good_copies(unsigned drive) {
    const StoredCopy first(server.drive(drive));
    EXPECT_TRUE(first.intact()) << "drive " << drive;
    EXPECT_TRUE(first.bytes == StoredCopy(server.drive(drive), copy_at::second).bytes);
  }
};

class BigDiskSaveTest : public SaveTest {
 protected:
  static server_options four_known_disks() {
    server_options options =
        server_with_disks(4, 4'194'304 - reserved_blocks, {.model = "SIMDISK"});
    for (unsigned i = 0; i < 4; i++) {
      options.disks[i].serial_number = "SIM0000000000000000" + std::to_string(i + 1);
    }
    return options;
  }
  BigDiskSaveTest() : SaveTest(four_known_disks()) {}
};

TEST_F(BigDiskSaveTest, MembersGetTwoCopiesAndAnIdleSpareOnlyAHeaderThatCounts) {
  start();
  EXPECT_THAT(controller->cli("ris show_all"), HasSubstr("RIS is not present"));
  EXPECT_EQ(server.drive(0).received(ata_write_dma) + server.drive(0).received(ata_write_queued),
            0u);
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  sleep_for(2s);

  ASSERT_EQ(block_of(server.drive(0)), 0x3F0800u);
  const std::pair<uint64_t, uint64_t> identities[] = {{0x41ddf838071792ef, 0x32c68430bbba91e6},
                                                      {0x04ffcd069e94a022, 0xb76e4374e008d3cd}};
  for (const unsigned drive : {0, 1}) {
    expect_two_good_copies(drive);
    const StoredCopy copy(server.drive(drive));
    EXPECT_EQ(copy.get(drive_index_at, 2), drive);
    EXPECT_EQ(copy.get(2, 2), 52u);
    EXPECT_EQ(copy.get_big(16, 2), 280u);
    EXPECT_EQ(copy.get_big(24, 4), 210320u);
    EXPECT_EQ(std::pair(copy.get_big(36, 8), copy.get_big(44, 8)), identities[drive]);
    EXPECT_EQ(copy.text(53280, 8), "TS-DRVID");
    EXPECT_EQ(copy.get(identity_count_at, 4), 3u) << "identities";
    EXPECT_EQ(copy.text(53344 + 16 * (drive + 1), 16), copy.text(36, 16));
  }
  EXPECT_TRUE(StoredCopy(server.drive(0)).text(52, 696268) ==
              StoredCopy(server.drive(1)).text(52, 696268));

  const StoredCopy spare(server.drive(2));
  EXPECT_TRUE(spare.intact());
  EXPECT_TRUE(spare.of_idle_spare());
  EXPECT_EQ(spare.get_big(24, 4), 4096u);
  EXPECT_TRUE(StoredCopy(server.drive(3)).blank());
  EXPECT_THAT(controller->cli("test has_ris all"),
              HasSubstr("D001  | yes\nD002  | yes\nD003  |  no\n"));

  server.drive(0).trace();
  save();
  std::vector<std::pair<uint64_t, uint32_t>> writes;
  for (const received_command& each : server.drive(0).trace()) {
    if (std::ranges::count(ata_writes, each.opcode)) writes.emplace_back(each.lba, each.count);
  }
  EXPECT_THAT(writes, testing::ElementsAre(std::pair(0x3F0800, 1360), std::pair(0x3F0D50, 1360)));
}

// The jolt makes its link flicker, while the pulled disk's loss is being saved.
TEST_F(SaveTest, ADiskBesideAPulledOneStays) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  write(0, 512);
  for (const auto pause : {0ms, 5ms, 50ms}) {
    server.drive(0).unplug();
    sleep_for(pause);
    server.drive(1).flicker(300ms);
    sleep_for(20s);
    EXPECT_EQ(unit().state(), unit_state::degraded);
    EXPECT_TRUE(holds(0, 512));
    server.drive(0).plug();
    wait_for(unit_state::ok);
  }
}

// The disk that is left can't tell the next start that the other one has missed the write.
TEST_F(SaveTest, NoWriteIsAcknowledgedWhileTheLossOfItsCopyCantBeSaved) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 8);
  sleep_for(5s);
  for (const copy_at place : {copy_at::first, copy_at::second}) {
    server.drive(1).add_rule(on_copy_writes(1, rule_action::fail, place));
  }
  server.drive(0).unplug();
  sleep_for(5s);
  EXPECT_FALSE(unit().write(0, pattern(0, 8, 2)).good());
  std::vector<uint8_t> found(8 * unit_block_size);
  EXPECT_TRUE(unit().read(0, found).good());
  EXPECT_EQ(unit().state(), unit_state::degraded);

  server.drive(1).clear_rules();
  write(0, 8, 3);
  controller->cut_power();
  server.drive(0).plug();
  start();
  EXPECT_TRUE(holds(0, 8, 3));
}

TEST_F(SaveTest, AChangeIsSavedThoughAnotherSaveWaitsForADiskForOverAMinute) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  sleep_for(5s);
  server.drive(2).hang();
  const pending_reply first_write = controller->begin(unit().write_command(0, buffer(512)));
  sleep_for(1s);
  const nanoseconds begun = now();
  save();
  EXPECT_GT(now() - begun, 1min);
  EXPECT_TRUE(controller->await(first_write).good());
}

TEST_F(SaveTest, AMemberThatRefusesTheImageIsFailedAndTheOthersLearnOfIt) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  server.drive(1).add_rule(on_copy_writes(1, rule_action::fail));
  controller->cli("set verbose_failure 1");
  save(7);

  EXPECT_THAT(controller->log(), HasSubstr("ALERT: Fail device: D001"));
  EXPECT_THAT(controller->log(),
              HasSubstr("Drive serial number .. : " + server.drive(1).serial_number()));
  const StoredCopy copy(server.drive(0));
  EXPECT_EQ(copy.get(monitoring_delay_at), 7u);
  EXPECT_EQ(copy.get(drive_state_at(0, 1)), 1u);
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

TEST_F(SaveTest, ADriveThatMissesSaveAfterSaveIsNeverTakenForAReplacement) {
  start();
  create({.level = raid_level::raid0, .members = {0, 1}});
  write(0, 512);
  for (const copy_at place : {copy_at::first, copy_at::first, copy_at::second, copy_at::first}) {
    cut_save(1, place);
    start();
    ASSERT_EQ(unit().state(), unit_state::ok) << log_tail();
    expect_two_good_copies(1);
    EXPECT_EQ(StoredCopy(server.drive(0)).update_count(),
              StoredCopy(server.drive(1)).update_count());
  }
  EXPECT_TRUE(holds(0, 512));
}

TEST_F(SaveTest, TheStartMendsASpoiltCopyBeforeTheOtherCanBeSpoiltToo) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  write(0, 512);
  for (const copy_at place : {copy_at::second, copy_at::first, copy_at::second}) {
    stop();
    for (const unsigned drive : {0, 1, 2}) spoil(drive, place);

    // The good copy must stay untouched until the other one is whole again.
    server.drive(0).trace();
    start();
    const std::vector<received_command> trace = server.drive(0).trace();
    const auto first_write = std::ranges::find_if(
        trace, [](const auto& each) { return std::ranges::count(ata_writes, each.opcode) != 0; });
    ASSERT_NE(first_write, trace.end());
    EXPECT_EQ(first_write->lba, block_of(server.drive(0), place));
    EXPECT_EQ(first_write->count, copy_sectors);
    ASSERT_EQ(unit().state(), unit_state::ok);
  }
  EXPECT_TRUE(holds(0, 512));
}

TEST_F(SaveTest, HostileCopiesWithARightChecksumAreRefusedOrMended) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 64);
  stop();
  const StoredCopy originals[] = {StoredCopy(server.drive(0)), StoredCopy(server.drive(1))};
  const struct {
    const char* field;
    uint32_t offset;
    unsigned width;
    uint64_t value;
    bool serves;
  } patches[] = {
      {"bmic_index", 0, 2, 5000, false},
      {"valid_length", 24, 4, 16 << 24, false},
      {"fault_tolerance_mode", unit_at(0) + level_in_unit, 1, 1, false},
      {"physical_drive_count", unit_at(0) + drive_count_in_unit, 1, 200, false},
      {"primary_drive_count", unit_at(0) + primary_count_in_unit, 1, 0, false},
      {"global_spare_map", substitute_at(0), 2, 9000, true},
      {"event index", 8226, 2, 60000, true},
  };
  for (const auto& patch : patches) {
    for (const unsigned drive : {0, 1}) {
      originals[drive].store(server.drive(drive), copy_at::first);
      patch_copies(server.drive(drive),
                   [&](StoredCopy& copy) { copy.set(patch.offset, patch.width, patch.value); });
    }
    start();
    controller->cli("test fail_drive 1");  // evaluates the unit, and logs events
    std::vector<uint8_t> data(512);
    EXPECT_EQ(unit().read(0, data).good(), patch.serves) << patch.field;
    EXPECT_TRUE(!patch.serves || holds(0, 64)) << patch.field;
    controller->cut_power();
  }
}

TEST_F(SaveTest, ADriveThatFailsDuringASearchForDrivesIsSavedAfterItAndNotOnUserData) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  write(0, 12288);
  // The plug is missed while the background is off, so that its return starts a search.
  command pause = management_command(BKGND_DISABLE, 0);
  pause.cdb[5] = 1;  // and no hot plug
  ASSERT_TRUE(controller->run(pause).good());
  server.drive(1).unplug();
  sleep_for(2s);
  ASSERT_TRUE(controller->run(management_command(BKGND_ENABLE, 0)).good());
  ASSERT_TRUE(controller->wait_for_log("Starting back-end device discovery"));
  wait_for(unit_state::degraded);
  write(12288, 8);

  EXPECT_EQ(StoredCopy(server.drive(2)).get(drive_state_at(0, 1)), 1u);
  EXPECT_TRUE(holds(0, 12288));
}

// With and without the drives' caches. The cuts also hit the repairs of the following starts.
class CutSaveTest : public SaveTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(Caches, CutSaveTest, testing::Bool());

TEST_P(CutSaveTest, NoRunOfPowerCutsCostsAUnit) {
  start();
  create({.level = raid_level::raid0, .members = {0, 1, 2}});
  write(0, 512);
  if (GetParam()) controller->cli("set drive_cfg_flags 1");
  for (const unsigned drive : {0, 1, 2}) server.drive(drive).at_power_loss(unflushed::scattered);

  std::mt19937 random(static_cast<uint32_t>(server.kernel().options().seed));
  unsigned uneven = 0;
  for (uint8_t round = 0; round < 8 || (!uneven && round < 60); round++) {
    const auto before = now();
    save(round);
    const auto duration = now() - before;
    controller->begin(saving_command(100));
    sleep_for(duration * (random() % 100) / 100);
    controller->cut_power();

    const StoredCopy some(server.drive(0));
    uneven += !some.intact() || some.bytes != StoredCopy(server.drive(0), copy_at::second).bytes ||
              some.update_count() != StoredCopy(server.drive(2)).update_count();
    start();
    ASSERT_EQ(unit().state(), unit_state::ok) << "round " << +round << '\n' << log_tail();
    const uint64_t mark = StoredCopy(server.drive(1)).get(monitoring_delay_at);
    ASSERT_TRUE(mark == round || mark == 100) << "a save that was acknowledged is gone";
  }
  EXPECT_GT(uneven, 0u) << "no cut fell into a write";
  EXPECT_TRUE(holds(0, 512));
}

// What a disk refuses may land in part. A RAID 0 keeps the disk all the same.
TEST_F(SaveTest, TheOnlyGoodCopyIsNotTouchedWhileTheDiskRefusesTheOther) {
  start();
  create({.members = {0, 1}});
  server.drive(1).add_rule(on_copy_writes(1, rule_action::fail, copy_at::second));
  save(1);
  const StoredCopy kept(server.drive(1));
  for (const uint8_t life : {0, 1}) {
    save(2 + life);
    EXPECT_TRUE(StoredCopy(server.drive(1)).bytes == kept.bytes) << "life " << +life;
    controller->cut_power();
    spoil(1, copy_at::second);
    start();
    EXPECT_EQ(unit().state(), unit_state::ok);
  }
  server.drive(1).clear_rules();
  save(4);
  expect_two_good_copies(1);
}

TEST_F(SaveTest, ADriveWithItsCacheOnIsFlushedBeforeBetweenAndAfterTheCopies) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  controller->cli("set drive_cfg_flags 1");
  sleep_for(2s);
  server.drive(0).trace();
  save();
  EXPECT_EQ(story_of(server.drive(0)), "flush first flush second flush ");
}

TEST_F(SaveTest, ACacheThatAToolTurnsOnDuringASaveIsFlushedToo) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_TRUE(controller->run(turn_cache_on(1)).good());
  server.drive(1).add_rule({.opcodes = {ata_flush_cache}, .action = rule_action::hold});
  controller->cli("set rebuild_priority 3", 1s);
  server.drive(0).trace();
  EXPECT_TRUE(controller->run(turn_cache_on(0)).good());
  server.drive(1).release();
  sleep_for(1s);
  EXPECT_THAT(story_of(server.drive(0)), StartsWith("first flush second flush "));
}

TEST_F(SaveTest, NoImageVouchesForDataThatADriveCouldNotFlush) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  controller->cli("set drive_cfg_flags 1");
  sleep_for(2s);
  const uint32_t before = StoredCopy(server.drive(0)).update_count();
  server.drive(1).add_rule({.opcodes = {ata_flush_cache}, .times = always});
  save();

  const StoredCopy copy(server.drive(0));
  EXPECT_EQ(copy.get(drive_state_at(0, 1)), 1u);
  EXPECT_EQ(copy.update_count(), before + 1) << "an image that calls the drive good was written";
}

TEST_F(SaveTest, SettingsFromTheDebugCommandLineSurviveARestart) {
  start();
  EXPECT_THAT(controller->cli("set rebuild_priority 9"), Not(HasSubstr("rebuild_priority=")));
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}});
  EXPECT_THAT(controller->cli("set rebuild_priority 0x141"), HasSubstr("   rebuild_priority=65\n"));
  EXPECT_THAT(controller->cli("set more_cfg_flags"),
              HasSubstr("   Usage: set more_cfg_flags <#>\n"));
  EXPECT_THAT(controller->cli("set bios_flags 70 1"), HasSubstr("Invalid volume number, 70"));
  for (const char* line : {"expand_priority 7", "cache_cfg_flags 0x80",
                           "more_cache_cfg_flags 0x2000", "misc_cfg_flags 8", "more_cfg_flags 4",
                           "drive_cfg_flags 0x20", "bios_flags 0 1", "fls_setting 2"}) {
    controller->cli(std::string("set ") + line);
  }
  restart_after_power_cut();

  const std::string listing = controller->cli("show ris");
  for (const char* line :
       {"ccf=0x80 mccf=0x00002000 mscf=0x08 mocf=0x00000004 dcf=0x20\n", "xp=7 rp=65 ",
        "Array A Unit U00: RAID 1\n  U00 from 2 drives: D000 D001\n",
        "spare status = 0x21; spare drives: D003\n", "strip=128(64KiB) vol=OK dd=1", " bd=0x1 ",
        "lunaddr=40000000 00000000\n"}) {
    EXPECT_THAT(listing, HasSubstr(line));
  }
  EXPECT_EQ(StoredCopy(server.drive(1)).get(elevator_setting_at, 2), 2u) << "elevator setting";
}

TEST_F(SaveTest, TheDebugCommandLineListsTheImageAndTheCopyOfADrive) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  controller->cli("test fail_drive 1");
  const std::pair<const char*, const char*> listings[] = {
      {"ris show_all", "D000  D001[F]\n"},
      {"ris show_structure", "ris->array.logical[U000]:\n"},
      {"ris show_surface_info", "ris->array.logical[U000].cfg.surface:\n"},
      {"ris show_gsm", "No spares assigned\n"},
      {"ris show_header", "KRTS_RIS"},
      {"ris read 0 all", "ris->array.logical[U000]:\n"},
      {"ris read 1", "D001 is not a valid drive\n"},
      {"ris read 3 all", "= 0x0020"},
      {"ris driveid show", "offset[2]"},
      {"ris driveid clear", "DriveID RIS was cleared!\n"},
      {"ris driveid show_ids", "drive[3]"},
      {"show events", "C-S-D=0x04-0x00-0x00\n"},
  };
  for (const auto& [line, expected] : listings) {
    EXPECT_THAT(controller->cli(line), HasSubstr(expected)) << line;
  }
  EXPECT_EQ(StoredCopy(server.drive(0)).get(identity_count_at, 4), 1u)
      << "the present member got a new slot";
}

}  // namespace
