// Drives whose set-up is disturbed: commands fail, the plug comes out, others fail meanwhile.
#include <gmock/gmock.h>

#include <string>

#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint64_t small_disk = (reserved_blocks + 16384) * 512;

class DriveSetupTest : public UnitTest {
 protected:
  // Nearly every question of the set-up becomes an IDENTIFY DEVICE. Puts a new disk into bay 3 that
  // answers `answered` of them and fails the next `failures`. False: there weren't that many.
  bool plug_stumbling(const disk_options& options, unsigned answered, unsigned failures) {
    disk& drive = server.drive(3);
    drive.clear_rules();
    drive.replace(options);
    drive.delay(20ms);
    sleep_for(11s);
    const uint64_t before = drive.received(ata_identify_device);
    const nanoseconds limit = now() + 5s;
    while (drive.received(ata_identify_device) <= before + answered) {
      if (now() > limit) return false;
      sleep_for(10ms);
    }
    drive.add_rule({.opcodes = {ata_identify_device}, .times = failures});
    drive.delay(0ms);
    sleep_for(5s);
    return true;
  }

  bool is_in_service(char drive) {
    const std::string row = std::string("D00") + drive + ", Type:SATA, Present:Drive";
    return controller->cli("drive show_type").find(row) != std::string::npos;
  }
};

TEST_F(DriveSetupTest, NoFailedQuestionPutsADiskOfTheWrongKindIntoService) {
  constexpr unsigned all_tries_of_a_question = 2;
  start();
  const disk_options unusable[] = {
      {.size = 8 * small_disk, .block_size = 4096, .physical_block_size = 4096},
      {.size = small_disk, .zones = zone_model::host_managed},
  };
  for (const disk_options& disk : unusable) {
    unsigned answered = 0;
    for (; plug_stumbling(disk, answered, all_tries_of_a_question); answered++) {
      EXPECT_FALSE(is_in_service('3')) << disk.block_size << ", after " << answered;
    }
    EXPECT_GT(answered, 8u);
  }
}

// Its motor then starts once more, and takes longer than any command waits.
TEST_F(DriveSetupTest, ABadContactDuringItsSetUpCostsNoDisk) {
  start();
  disk& drive = server.drive(3);
  for (unsigned answered = 0; answered < 8; answered++) {
    drive.replace({.size = small_disk, .pace = {.spin_up = 19s}});
    drive.delay(20ms);
    const uint64_t before = drive.received(ata_identify_device);
    while (drive.received(ata_identify_device) <= before + answered) sleep_for(10ms);
    drive.lose_contact(200ms);
    drive.delay(0ms);
    sleep_for(60s);
    EXPECT_TRUE(is_in_service('3')) << "after " << answered << log_tail();
  }
}

// The flush fails while the stack recovers a read from the disk beside it, and is looked at only
// when the new disk is there.
TEST_F(DriveSetupTest, ANewDiskIsNotToBlameForTheFlushInWhichItsPredecessorWasPulled) {
  start();
  create({.members = {0, 3}});
  controller->cli("set drive_cfg_flags 1");
  write(0, 8);
  disk &sick = server.drive(0), &pulled = server.drive(3);
  sick.add_rule({.opcodes = ata_reads, .times = always});
  sick.delay(1s);
  const uint64_t failures = sick.rules_applied();
  const pending_reply read = controller->begin(unit().read_command(0, buffer(8 * 512)));
  constexpr unsigned failures_before_recovery = 3;
  while (sick.rules_applied() <= failures + failures_before_recovery) sleep_for(10ms);

  pulled.add_rule({.opcodes = {ata_flush_cache}, .action = rule_action::hold});
  const pending_reply flush = controller->begin(unit().synchronize_command());
  sleep_for(10ms);
  ASSERT_EQ(pulled.held(), 1u);
  pulled.replace({.size = small_disk, .pace = {.spin_up = 22s}});
  ASSERT_TRUE(controller->wait_for_log("hotplug D003"));
  sick.clear_rules();
  sick.delay(0s);
  controller->await(read);
  const nanoseconds before = now();
  EXPECT_FALSE(controller->await(flush).good());
  EXPECT_LT((now() - before) / 1s, 5) << "it has waited for the new disk";
  sleep_for(60s);
  EXPECT_TRUE(is_in_service('3')) << log_tail();
}

TEST_F(DriveSetupTest, AWriteCacheThatCouldNotBeReadIsFlushed) {
  start();
  disk& drive = server.drive(3);
  unsigned left_on = 0;
  for (unsigned answered = 0;; answered++) {
    const uint64_t settings = drive.received(ata_set_features);
    if (!plug_stumbling({.size = small_disk}, answered, always)) break;
    if (!is_in_service('3') || drive.received(ata_set_features) != settings) continue;
    left_on++;
    create({.members = {3}});
    write(0, 8);
    const uint64_t flushes = drive.received(ata_flush_cache);
    EXPECT_TRUE(unit().synchronize().good());
    EXPECT_GT(drive.received(ata_flush_cache), flushes) << "after " << answered;
    ASSERT_TRUE(unit().remove().good());
  }
  EXPECT_GT(left_on, 0u);
}

// From a removal on, the host's requests wait for the task that is busy with the arrival.
TEST_F(DriveSetupTest, ADiskThatIsPulledWhileItSettlesDoesNotStallTheUnits) {
  server.drive(3).unplug();
  start();
  create({.members = {0}});
  server.drive(3).plug();
  sleep_for(4s);
  server.drive(3).unplug();
  sleep_for(2s);
  const nanoseconds before = now();
  write(0, 8);
  EXPECT_LT((now() - before) / 1s, 10);
}

TEST_F(DriveSetupTest, ASpareStepsInAlthoughAnotherDriveFailsDuringItsSetUp) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  write(0, 256);
  server.drive(2).unplug();
  sleep_for(5s);
  server.drive(0).unplug();
  wait_for(unit_state::degraded);

  server.drive(2).add_rule({.opcodes = ata_reads, .action = rule_action::hold});
  server.drive(2).plug();
  sleep_for(13s);
  ASSERT_EQ(server.drive(2).held(), 1u) << "the search for a configuration";
  controller->cli("test fail_drive 3");
  server.drive(2).release();
  ASSERT_TRUE(unit().wait_for(unit_state::ok, 1min));
  EXPECT_TRUE(xor_is_zero({1, 2}, 0, 256));
}

TEST_F(DriveSetupTest, ASecuredDiskCannotBeForcedIntoAUnitAndIsForgottenWhenPulled) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  const disk_options secured = {.size = small_disk, .security_word = 0x0003};
  server.drive(0).replace(secured);
  server.drive(3).replace(secured);
  sleep_for(16s);
  controller->cli("test unfail_drive 0");
  sleep_for(10s);
  EXPECT_EQ(unit().state(), unit_state::degraded);

  server.drive(3).unplug();
  sleep_for(5s);
  controller->new_log();
  sleep_for(200s);
  EXPECT_THAT(controller->new_log(), Not(HasSubstr("Failed to read temperature")));
}

}  // namespace
