// How drives are found, set up and shown, and what happens when they are pulled and plugged.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <ranges>

#include "src/event/event_log.h"
#include "tests/support/occurrences.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/stored_copy.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

using bytes = std::vector<uint8_t>;

// Leaves 16384 blocks, or 8 MiB, for data behind the reserved ones.
constexpr uint64_t small_disk = (reserved_blocks + 16384) * 512;

// Changes nothing but the disks of the usual server; their order in the list gives them their
// numbers, from D000 on.
server_options server_with(std::vector<disk_options> disks) {
  server_options options = simulated_server();
  options.disks = std::move(disks);
  return options;
}

class DriveTest : public UnitTest {
 protected:
  using UnitTest::UnitTest;

  // As the disk itself tells: word 85 of its IDENTIFY data, fetched past the controller.
  bool caches_writes(uint8_t drive) {
    const buffer data(512);
    // An ATA PASS-THROUGH (16) command: it asks for one block, byte 6, and carries the ATA command
    // in byte 14.
    const bytes identify = {0x85, 0x08, 0x0E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, ata_identify_device,
                            0};
    const uint8_t data_in = 0x80;
    EXPECT_TRUE(
        controller->run({.lun = drive_lun(drive), .cdb = identify, .data = data, .type = data_in})
            .good());
    // A word has two bytes, the low one first, so word 85 begins at byte 170. Bit 5 of it is set
    // while the write cache is enabled.
    return data.data()[2 * 85] & 0x20;
  }

  // Returns the reply unchecked, since some tests expect the flush to fail.
  reply flush() { return controller->write_management(BMIC_FLUSH_CACHE, bytes(32)); }

  // Waits for the next event of hot plug.
  event_record next_hot_plug_event() {
    // Events of other classes are read and dropped on the way. After eight of them the test is
    // marked as failed and goes on with an empty record.
    for (int i = 0; i < 8; i++) {
      const buffer data(512);
      controller->run({.cdb = {0x26, 0, 0, 15, 0, 0, 0xD0, 2, 0, 0}, .data = data});
      event_record event;
      // Copied rather than cast, so the buffer needs no particular alignment.
      std::memcpy(&event, data.data(), sizeof event);
      if (event.event_class == 1) return event;
    }
    ADD_FAILURE() << "no such event\n" << log_tail();
    return {};
  }
};

// The disks stand in the order of D000 to D007. One block beyond the reserved ones is enough for
// D000 to be used, while D001 has none left and is failed as too small. D005 has eight blocks of
// 512 bytes in a physical one and an alignment of 1, so its first aligned block is 8 - 1 = 7, the
// number in the log.
class OddDrivesTest : public DriveTest {
 protected:
  OddDrivesTest()
      : DriveTest(server_with({
            {.size = (reserved_blocks + 1) * 512},
            {.size = reserved_blocks * 512},
            {.size = small_disk, .security_word = 0x0003},
            {.size = small_disk, .locked = true},
            {.size = small_disk, .block_size = 4096, .physical_block_size = 4096},
            {.size = small_disk, .physical_block_size = 4096, .alignment = 1},
            {.size = small_disk, .zones = zone_model::host_aware},
            {.size = 3 * MiB * MiB, .solid_state = true, .physical_block_size = 4096},
        })) {}
};

TEST_F(OddDrivesTest, EachIsUsedHeldOrFailed) {
  start();
  EXPECT_THAT(controller->log(), AllOf(ContainsRegex("Fail device: D001 .* reason code 0x1A"),
                                       HasSubstr("D002 ATA Security Enabled. \n"),
                                       HasSubstr("D003 unsupported - ATA locked. \n"),
                                       HasSubstr("D005 physical block alignment 0x00000007 != 0")));
  // The eight lines are one string, so their order and the lack of anything between them are
  // checked too.
  EXPECT_THAT(
      controller->cli("drive show_type"),
      HasSubstr(
          "D000, Type:SATA, Present:Drive,   Block:512, Min Man:no, Zoned-B: no, Config: no\n"
          "D001, Type:SATA, Present:Not,     Block:512, Min Man:no, Zoned-B: no, Config: no\n"
          "D002, Type:SATA, Present:Non-Disk,Block:512, Min Man:yes,Zoned-B: no, Config: no\n"
          "D003, Type:SATA, Present:Non-Disk,Block:512, Min Man:yes,Zoned-B: no, Config: no\n"
          "D004, Type:SATA, Present:Non-Disk,Block:4kn, Min Man:yes,Zoned-B: no, Config: no\n"
          "D005, Type:SATA, Present:Non-Disk,Block:512, Min Man:no, Zoned-B: no, Config: no\n"
          "D006, Type:SATA, Present:Non-Disk,Block:512, Min Man:yes,Zoned-B:yes,Config: no\n"
          "D007, Type:SATA, Present:Drive,   Block:512, Min Man:no, Zoned-B: no, Config: no\n"));
  EXPECT_THAT(controller->cli("show devices"),
              AllOf(HasSubstr("D001* p0|0x1,DRIVE TOO SMALL     ,"), HasSubstr(",LBS=4096,"),
                    HasSubstr("SATA ZBHA,"), HasSubstr(",PBS=4KiB,"),
                    HasSubstr("SATA Devices =    8. HDDs=  2. SSDs=  1")));
  // The size in the name counts in powers of ten: 3 times 2 to the 40th is 3298534883328 bytes,
  // thus 3298GB.
  EXPECT_THAT(controller->cli("drive show_drive_params 7"), HasSubstr("MS_SSD_SATA___3298GB_00K_"));
  EXPECT_FALSE(unit().create({.members = {2}}).good());
  // Cuts off the refusal of D002, so that the message below must come from the attempt with D004.
  controller->new_log();
  EXPECT_FALSE(unit().create({.members = {4}}).good());
  EXPECT_THAT(controller->new_log(),
              HasSubstr("mismatch in logical sector size of data drive! (D004)"));
}

// Disk 0 has no world wide name, so its key is made of its model and serial number. The other two
// differ only in their revision, so a mark on just one of them must come from that.
class NamelessDriveTest : public DriveTest {
 protected:
  NamelessDriveTest()
      : DriveTest(server_with({{.size = 1953525168ull * 512,
                                .model = "SIMDISK 1TB 0001",
                                .serial_number = "            SN000001",
                                .world_wide_name = false},
                               {.model = "VH2000QB", .revision = "KRB1"},
                               {.model = "VH2000QB", .revision = "KRB2"}})) {}
};

TEST_F(NamelessDriveTest, IsKnownByItsKeyNameAndOldFirmwareIsPointedOut) {
  start();
  // The 12 blanks before the serial number are dropped, and 12 underscores behind it fill the
  // field to 20 characters again. The size of 1000204886016 bytes appears as 1000GB.
  EXPECT_THAT(controller->cli("drive show_drive_params 0"),
              AllOf(HasSubstr("MS_HDD_SATA___1000GB_07K_SIMDISK 1TB 0001_SN000001____________"),
                    HasSubstr("MS_SIMDISK 1TB 0001_SN000001____________"),
                    HasSubstr("21 A1 8C 49 28 B5 0B A3 11 D0 61 D4 4E A0 26 34")));
  EXPECT_THAT(controller->cli("show devices"),
              AllOf(HasSubstr(",KRB1    **\n"), HasSubstr(",KRB2    \n"),
                    HasSubstr("** 1 DEVICE(S) NEED")));

  create({.members = {0}, .blocks = 4096});
  const bytes identity = {0xCC, 0xCA, 0x6C, 0x86, 0xF1, 0x3D, 0x5A, 0xF8,
                          0x17, 0xB7, 0x3A, 0x2B, 0xE9, 0x0D, 0x35, 0x54};
  const StoredCopy copy(server.drive(0));
  // The 16 bytes from 36 to 51, read from the stored copy on the disk and not asked of the
  // controller.
  EXPECT_EQ(bytes(&copy.bytes[36], &copy.bytes[52]), identity) << "in the header of its copy";
}

TEST_F(DriveTest, ADriveThatDoesNotAnswerAtTheStartCostsOnlyItself) {
  // Set before the start, so the disk never gets identified. The disks on both sides of it are
  // checked, as the search has to go on past it.
  server.drive(1).add_rule({.opcodes = {ata_identify_device}, .times = always});
  start();
  EXPECT_THAT(controller->cli("drive show_type"),
              AllOf(HasSubstr("D000, Type:SATA, Present:Drive,"),
                    HasSubstr("D001, Type:SATA, Present:Not,"),
                    HasSubstr("D002, Type:SATA, Present:Drive,")));
}

TEST_F(DriveTest, WriteCachesFollowTheConfigurationThroughRestartsAndRescans) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_FALSE(caches_writes(0));
  controller->cli("set drive_cfg_flags 1");
  EXPECT_TRUE(caches_writes(0));

  stop();
  // Counted while the controller is stopped, so that the difference afterwards is what the next
  // start alone has sent.
  const uint64_t settings[] = {server.drive(0).received(ata_set_features),
                               server.drive(1).received(ata_set_features)};
  start();
  for (const uint8_t member : {0, 1}) {
    // Each member gets two commands in one start, first to turn the cache off and then on. The
    // exact count would also reveal a third.
    EXPECT_EQ(server.drive(member).received(ata_set_features), settings[member] + 2) << "off, on";
    EXPECT_TRUE(caches_writes(member));
  }
  EXPECT_FALSE(caches_writes(2)) << "it is in no unit";
  EXPECT_EQ(occurrences(controller->cli("show devices"), "WC=on"), 2u);

  // Disk 3 is in no unit. Its loss makes the controller look for devices again, and the members'
  // caches must stay on through that.
  ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
  server.drive(3).unplug();
  sleep_for(5s);
  ASSERT_TRUE(controller->run(release_hot_plug_events()).good());
  ASSERT_THAT(controller->log(), HasSubstr("Starting back-end device discovery"));
  EXPECT_TRUE(caches_writes(0));
}

TEST_F(DriveTest, AFlushFailsWhenADriveThatAUnitNeedsFailsIt) {
  start();
  create({.members = {0, 1}});
  controller->cli("set drive_cfg_flags 1");
  sleep_for(5s);  // a save would fail the disk
  server.drive(0).add_rule(
      {.opcodes = {ata_flush_cache}, .times = always, .error = error_uncorrectable});
  // Noted so as to show that the flush goes on to the second disk although the first has failed
  // it.
  const uint64_t flushes_of_the_other = server.drive(1).received(ata_flush_cache);
  const reply answer = flush();
  EXPECT_EQ(answer.command_status, 1);
  EXPECT_EQ(answer.sense_key(), 3);
  EXPECT_EQ(answer.asc(), 0x11);
  EXPECT_GT(server.drive(1).received(ata_flush_cache), flushes_of_the_other);
  server.drive(0).clear_rules();
  EXPECT_TRUE(flush().good());

  // The same rule without an error of its own: the drive aborts the command. That must count as a
  // failed flush too.
  server.drive(0).add_rule({.opcodes = {ata_flush_cache}, .times = always});
  EXPECT_FALSE(flush().good()) << "an abort is not a command that the drive lacks";
  // The first flush after the drive is failed still reports the loss, and the next one succeeds.
  // The order of the two expectations matters, since the loss is told only once.
  controller->cli("test fail_drive 0");
  EXPECT_FALSE(flush().good()) << "what the drive could not store is gone";
  EXPECT_TRUE(flush().good()) << "a drive that is out of service is not asked";
}

TEST_F(DriveTest, APluggedMemberSettlesAndIsRebuilt) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  server.drive(0).unplug();
  const event_record removal = next_hot_plug_event();
  // The unary plus turns the fields into plain integers, so the pairs have the same type as the
  // expected ones and print as numbers. Detail 0 is a removal and 1 an insertion.
  EXPECT_EQ(std::pair(+removal.subclass, +removal.detail), std::pair(0, 0));
  wait_for(unit_state::degraded);
  // Written while disk 0 is away, so its old contents are stale and only a rebuild can make the
  // halves equal again.
  write(0, 2048);

  server.drive(0).plug();
  const nanoseconds arrival = now();
  const event_record insertion = next_hot_plug_event();
  EXPECT_EQ(std::pair(+insertion.subclass, +insertion.detail), std::pair(0, 1));
  // The event is held back until the disk has settled, which takes at least ten seconds from the
  // plug.
  EXPECT_GE(now() - arrival, 10s);
  wait_for(unit_state::ok);
  const bytes kept = {1,    0,    0, 0, 1, 0, 0, 0,              // the event
                      0,    0,    0, 0, 1, 0, 0, 0, 0, 0, 0, 0,  // drive 0, a member, no spare
                      0x01, 0xFF, 0, 0};                         // bay 1, in no box
  const StoredCopy copy(server.drive(1));
  // The search yields an empty range if the bytes are nowhere in the copy, so they may stand at
  // any place in it.
  EXPECT_FALSE(std::ranges::search(copy.bytes, kept).empty());
  // Two equal halves of a mirror give zero when XORed, so this shows that the blocks written in
  // between have reached disk 0.
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 2048));
  EXPECT_THAT(controller->log(), HasSubstr("New Device: D000  p0|0x1 [??] 1I:00:001,SATA HDD,"));
}

TEST_F(DriveTest, AStopWaitsForADriveThatSettles) {
  start();
  server.drive(3).replace();
  ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hotplug D003"));
  // Nothing is expected after this: the test is that the stop comes to an end while D003 still
  // settles.
  stop();
}

TEST_F(DriveTest, UnfitReplacementsAreFailed) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 64);
  // The first is 1 MiB too small. The last is eight times as large with blocks eight times as
  // long, so it has as many blocks as the others and is refused for their size and not for their
  // number.
  const std::pair<disk_options, const char*> unfit[] = {
      {{.size = small_disk - MiB}, "reason code 0x12"},
      {{.size = small_disk, .security_word = 0x0003}, "reason code 0x21"},
      {{.size = 8 * small_disk, .block_size = 4096, .physical_block_size = 4096},
       "reason code 0x21"},
  };
  for (const auto& [disk, reason] : unfit) {
    controller->new_log();
    server.drive(0).replace(disk);
    // Longer than the ten seconds a plugged disk settles, so the verdict has been logged by then.
    sleep_for(16s);
    EXPECT_THAT(controller->new_log(), HasSubstr(reason));
    EXPECT_EQ(unit().state(), unit_state::degraded);
  }
  // Served by disk 1 alone, which must have come through all three attempts untouched.
  EXPECT_TRUE(holds(0, 64));
}

TEST_F(DriveTest, ADriveThatIsPulledWhileItSettlesCanBePluggedAgain) {
  server.drive(3).unplug();
  start();
  server.drive(3).plug();
  // Six seconds are less than the time a disk settles, so the pull comes before the disk is taken
  // into use.
  sleep_for(6s);
  server.drive(3).unplug();
  // Long enough for the interrupted arrival to run out; it must not bring up a disk that is gone.
  sleep_for(90s);
  EXPECT_THAT(controller->cli("drive show_type"), Not(HasSubstr("D003, Type:SATA, Present:Drive")));
  server.drive(3).plug();
  sleep_for(20s);
  create({.members = {3}});
  write(0, 8);
}

TEST_F(DriveTest, OverheatingIsToldOnceAndRemembered) {
  start();
  // The disk gives a limit of 0, and the answer below shows 60C in its place. 72 is above that, so
  // the disk counts as over heated.
  server.drive(0).set_health(
      {.temperature = 72, .highest_temperature = 75, .temperature_limit = 0});
  EXPECT_THAT(controller->cli("drive temp_check 0"),
              HasSubstr("(temp=72C, limit=60C, max=75C): Over heated\n"));
  EXPECT_THAT(controller->cli("drive temp_check 0"), Not(HasSubstr("Over heated")));
  server.drive(0).set_health({.temperature = 40, .highest_temperature = 75});
  // Disk 1 is cool now but has been at 65, above the limit of 60, so it gets a remark of its own
  // although it was never found hot.
  server.drive(1).set_health({.temperature = 40, .highest_temperature = 65});
  EXPECT_THAT(controller->cli("drive temp_check all"),
              AllOf(HasSubstr("max=75C): No longer over heated\n"),
                    HasSubstr("Temperature once reached 65C\n")));
  // The columns are the present temperature, the limit and the highest one. D000 keeps its star
  // and remark after cooling down, while D002 never went above 40 and has neither.
  EXPECT_THAT(controller->cli("drive show_temp"),
              AllOf(ContainsRegex("\\*D000  040     060       075     [0-9]+  Previously Over\n"),
                    ContainsRegex(" D002  030     060       040     [0-9]+  \n")));
}

TEST_F(DriveTest, APredictedFailureIsNoticedWithTheTemperature) {
  start();
  server.drive(2).set_health({.failing = true});
  // No command asks for the health as such: the check of the temperatures is what has to notice
  // that disk 2 is failing.
  controller->cli("drive temp_check all");
  sleep_for(1s);
  EXPECT_THAT(controller->cli("drive led"),
              AllOf(HasSubstr("D001 is not predictively failed\n"),
                    HasSubstr("D002 is predictively failed and un-configured, so light LED\n")));
}

TEST_F(DriveTest, BlinkingIsReportedUntilItsTimeIsOver) {
  start();
  const auto sense = [&] {
    buffer data(308);
    EXPECT_TRUE(controller->read_management(BMIC_SENSE_BLINKING, data).good());
    return data.bytes(308);
  };
  bytes request(276);
  // 30 tenths are three seconds, and byte 8 stands for disk 0.
  request[0] = 30;
  request[8] = 1;
  ASSERT_TRUE(controller->write_management(BMIC_BLINK_DRIVE_LEDS, request).good());
  bytes reply = sense();
  EXPECT_EQ(reply[0], 30);
  // The numbers have their low byte first: 0x0114 is 276, where the map of disks begins, 0x20 its
  // 32 bytes, and 0x0134 the 308 bytes of the whole reply. The last two bytes, at 276 and 277, are
  // the map's entries for disks 0 and 1.
  EXPECT_EQ(bytes(&reply[264], &reply[278]),
            (bytes{0x14, 1, 0x20, 0, 0x34, 1, 0, 0, 0x14, 1, 0, 0, 1, 0}));

  // The newer form: a map of two drives behind the fixed part.
  request.insert(request.end(), {0, 1});
  // Tells that the map begins at 0x0114 = 276 and is two bytes long. Byte 8 still names disk 0
  // from the older form, but the reply below shows disk 1 alone, so the map has precedence.
  request[264] = 0x14, request[265] = 1, request[266] = 2;
  ASSERT_TRUE(controller->write_management(BMIC_BLINK_DRIVE_LEDS, request).good());
  reply = sense();
  EXPECT_EQ(bytes(&reply[8], &reply[10]), (bytes{0, 1}));
  // One second more than the 30 tenths of the request.
  sleep_for(4s);
  reply = sense();
  EXPECT_EQ(reply[0], 0);
  EXPECT_EQ(reply[277], 1) << "which disk it was stays known";
}

TEST_F(DriveTest, DebugCommandsShowAndRefuse) {
  start();
  // The lines run in this order on one controller. A number above the highest, like 33 or 40, is
  // answered as invalid, while 5 is a valid number without a disk and is answered as not present.
  const std::pair<const char*, const char*> dialogue[] = {
      {"ctrlr show_mode supported=1",
       "  Controller Mode=RAID\n  Connector Modes:\n   C00 (1I)=  RAID\n      Allowed=   RAID,\n"},
      {"ctrlr set_connector all 3",
       "3 is not a valid connector mode\n  Connector Modes Options:\n  0) RAID\n"},
      {"ctrlr set_connector 0 1", "Controller Mode=RAID\n"},
      {"ctrlr set_connector 9 0", "C09 is not physically present"},
      {"drive clear_errlog abc", "Not a valid drive number"},
      {"drive clear_errlog 40", "Not a valid drive number"},
      {"drive clear_errlog 0", "Done\n"},
      {"drive show_errlog_all", "Drive Error Log, D003\n  Errors logged    = "},
      {"drive show_drive_params 33", "Invalid drive specified D033 (MAX D032)"},
      {"drive show_phy_rates",
       "D000, Phy Rate: 6GB/s, Rate Limited: no,          Type:SATA, Max Rate:"},
      {"drive is_attached all", "D003  | yes\n"},
      {"drive is_attached 5", "D005 is not present"},
      {"show dev_paths", "D001 SATA  01|00 0x00000000\n * p0 hops=01, handle=0x"},
      {"show dev_path_detail 2", "1I -> D002 SATA\n"},
  };
  for (const auto& [line, answer] : dialogue)
    EXPECT_THAT(controller->cli(line), HasSubstr(answer)) << line;
}

}  // namespace
