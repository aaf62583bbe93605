// Firmware that a tool stores on the drives, and its flash at the next start.
#include <gmock/gmock.h>

#include "tests/system/fixtures/firmware_request.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace firmware;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

disk_options model(int number) {
  return {.size = (reserved_blocks + 16384) * 512,
          .model = "SIMDISK MODEL 0" + std::to_string(number),
          .revision = "A001",
          .takes_any_firmware = true};
}

// "good", or the sense key and code.
std::string outcome(const reply& answer) {
  char text[8];
  snprintf(text, sizeof text, "%X/%02X", answer.sense_key(), answer.asc());
  return answer.good() ? "good" : text;
}

class DriveFirmwareTest : public UnitTest {
 protected:
  DriveFirmwareTest() : UnitTest(server_with_disks(4, 16384, model(1))) {}

  reply send(uint8_t code, unsigned drive, buffer data, size_t length, unsigned number = 0,
             unsigned count = 0) {
    const auto low = [](size_t value) { return static_cast<uint8_t>(value); };
    const uint8_t opcode =
        code == BMIC_WRITE_DRIVE_FW_UPDATE || code == BMIC_SET_DRIVE_FW_STATUS ? 0x27 : 0x26;
    return controller->run({.cdb = {opcode, 0, low(drive), low(count), low(number), 0, code,
                                    low(length >> 8), low(length), low(drive >> 8)},
                            .data = data});
  }
  std::string write_segment(unsigned drive, const bytes& data, unsigned number = 1,
                            unsigned count = 1) {
    return outcome(send(BMIC_WRITE_DRIVE_FW_UPDATE, drive, buffer(data),
                        std::min<size_t>(data.size(), 0xFFFF), number, count));
  }
  std::string set(unsigned drive, uint32_t word) {
    bytes data(4);
    put32(data, 0, word);
    return outcome(send(BMIC_SET_DRIVE_FW_STATUS, drive, buffer(data), 4));
  }
  // Empty when it is refused.
  bytes sense(unsigned drive) {
    const buffer data = buffer(bytes(512, 0xEE));
    return send(BMIC_SENSE_DRIVE_FW_STATUS, drive, data, 512).good() ? data.bytes(512) : bytes();
  }
  uint32_t summary() { return get32(sense(0), 4); }

  block store_of(unsigned drive, uint64_t sector = 0) {
    return {server.drive(drive).blocks() - reserved_blocks + 0x4000 + sector};
  }
  void plant(unsigned drive, const bytes& data) {
    server.drive(drive).overwrite(store_of(drive), data);
  }
  bytes stored(unsigned drive) { return server.drive(drive).dump(store_of(drive)); }
  uint32_t status_of(unsigned drive) { return get32(stored(drive), 56); }
  uint64_t downloads(unsigned drive) { return server.drive(drive).received(download_microcode); }

  // start() waits for the background task, and so for the whole flash.
  void start_without_waiting() {
    load();
    ASSERT_TRUE(controller->start());
  }
  void await_end_of_flash(nanoseconds limit = 1min) {
    ASSERT_THAT(controller->cli("show bkgnd", limit), HasSubstr("expand_needed")) << log_tail();
  }
  void start_until_download_is_held(unsigned drive) {
    server.drive(drive).add_rule({.opcodes = {download_microcode}, .action = rule_action::hold});
    start_without_waiting();
    ASSERT_TRUE(controller->wait_for_log("DDFF: D00" + std::to_string(drive) + ": Doing command"));
    sleep_for(10ms);
    ASSERT_EQ(server.drive(drive).held(), 1u);
  }
  size_t in_log(std::string_view text) { return controller->log().find(text); }
};

TEST_F(DriveFirmwareTest, AStoredRequestIsFlashedOnceAtTheNextStart) {
  bytes data(5120);
  put(data, 0,
      from_hex("72426c43 30000000 1a95067a 00000000 2c000000 29f27415 5c000000 98000000 "
               "9148f5ee 00100000 00040000 264c0bb7 2c000000 00000000 02"));
  data[92] = data[192] = 0x70;
  put(data, 136, std::string("A0020202ATA     SIMDISK MODEL 01A001"));
  put(data, 196,
      from_hex("01000000 28000000 53504000 00000000 00000000 00040000 01000000 0000000a "
               "3b050000 00000004"));
  for (size_t i = 0; i < 1024; i++) data[image_at + i] = static_cast<uint8_t>(i);
  start();
  ASSERT_EQ(write_segment(0, data), "good");
  EXPECT_EQ(downloads(0), 0u);
  server.drive(0).trace();

  restart();
  for (const char* line : {"DDFF: 1 drive(s) found with firmware upgrade request(s) pending\n",
                           "Firmware upgrade request and D000 is not configured\n",
                           "DDFF: D000: Doing command 0 of 0\n", "D000: Completed\n"}) {
    EXPECT_THAT(controller->log(), HasSubstr(line));
  }
  for (const received_command& command : server.drive(0).trace()) {
    if (command.opcode == download_microcode) {
      EXPECT_EQ(command.count & 0xFF, 2u);
    }
  }
  EXPECT_EQ(status_of(0), completed);
  EXPECT_EQ(part_of(stored(0), 76, 4), from_hex("41303031"));
  EXPECT_EQ(summary(), 100u << 24 | 1 << 19 | completed);
  EXPECT_EQ(outcome(send(BMIC_READ_DRIVE_FW_UPDATE, 0, buffer(data), 512, 1, 1)), "5/13")
      << "built for A001";

  // This disk takes any image and stays as it is.
  EXPECT_EQ(set(0, reread), "good");
  EXPECT_EQ(set(0, reread), "good");
  EXPECT_THAT(controller->log(), HasSubstr("Drive FW version updated from A002 to A001\n"));
  EXPECT_THAT(controller->log(), HasSubstr("Drive FW version unchanged (A001 = A001)\n"));
  EXPECT_EQ(set(9, reread), "3/11");
  restart();
  EXPECT_EQ(downloads(0), 1u);
}

TEST_F(DriveFirmwareTest, SegmentsLandInTheStoreAndNowhereElse) {
  const bytes data = request({.status = staged, .image = pattern(0, 2040)});
  const auto send_all = [&](const bytes& whole) {
    for (unsigned i = 0; i < 16; i++) {
      ASSERT_EQ(write_segment(1, part_of(whole, i * 65536, 65536), i + 1, 16), "good");
    }
  };
  start();
  ASSERT_EQ(write_segment(1, bytes(4096), 1, 200), "good");  // an upload that breaks off
  send_all(data);
  EXPECT_TRUE(server.drive(1).dump(store_of(1), 2048) == data);
  for (unsigned i = 0; i < 16; i++) {
    const size_t length = i == 15 ? 8192 : 65536;
    const buffer back = buffer(bytes(length));
    ASSERT_TRUE(
        send(BMIC_READ_DRIVE_FW_UPDATE, 1, back, std::min<size_t>(length, 0xFFFF), i + 1, 16)
            .good());
    EXPECT_TRUE(back.bytes(length) == part_of(data, i * 65536, length)) << "segment " << i + 1;
  }
  const bytes shorter = part_of(pattern(0, 2048, 0), 0, 15 * 65536 + 8192);
  bytes other = shorter;
  other[96] = 0;
  send_all(other);
  EXPECT_TRUE(server.drive(1).dump(store_of(1), other.size() / 512) == other);

  plant(1, data);
  server.drive(1).trace();
  const buffer full = buffer(bytes(65536, 0xA5));
  for (const uint8_t code : {BMIC_WRITE_DRIVE_FW_UPDATE, BMIC_READ_DRIVE_FW_UPDATE}) {
    for (const auto& [number, count] : {std::pair{0u, 16u}, {17, 16}, {255, 255}, {69, 70}}) {
      EXPECT_EQ(outcome(send(code, 1, full, 0xFFFF, number, count)), "5/24") << number;
    }
    EXPECT_EQ(outcome(send(code, 1, full, 0, 1, 1)), "5/24");
    for (const unsigned drive : {9u, 32u, 257u}) {
      EXPECT_EQ(outcome(send(code, drive, full, 512, 1, 1)), "5/3A");
    }
  }
  EXPECT_EQ(outcome(send(BMIC_WRITE_DRIVE_FW_UPDATE, 1, buffer(bytes(512)), 1024, 1, 1)), "4/43");
  EXPECT_EQ(write_segment(1, request({.options = immediate})), "5/26");
  for (const received_command& command : server.drive(1).trace()) {
    EXPECT_THAT(ata_writes, Not(testing::Contains(command.opcode)));
  }
  EXPECT_TRUE(send(BMIC_WRITE_DRIVE_FW_UPDATE, 1, full, 0xFFFF, 68, 70).good())
      << "the last 64 KiB of the store";
  EXPECT_TRUE(send(BMIC_SENSE_DRIVE_FW_STATUS, 1, full, 0).good());
  server.drive(1).add_rule(
      {.opcodes = ata_writes, .first = store_of(1).number, .count = 8, .times = always});
  EXPECT_EQ(write_segment(1, request()), "3/11");
}

TEST_F(DriveFirmwareTest, TheHostSteersTheRequests) {
  start();
  EXPECT_EQ(part_of(sense(0), 8, 504), bytes(504)) << "drive 0 always gives the summary";
  EXPECT_TRUE(sense(3).empty());
  EXPECT_EQ(set(3, pending), "5/13");
  EXPECT_EQ(set(9, pending), "5/3A");
  const bytes data = request({.status = staged});
  for (const unsigned drive : {1, 2}) ASSERT_EQ(write_segment(drive, data), "good");
  EXPECT_EQ(part_of(sense(1), 8, 148), part_of(data, 56, 148));

  const struct {
    uint32_t word;
    const char* outcome;
    uint32_t first, second;
  } steps[] = {{flashing, "B/04", staged, staged},
               {held, "B/04", staged, staged},
               {3, "B/04", staged, staged},
               {pending, "good", pending, staged},
               {completed, "B/04", pending, staged},
               {hold_all, "good", held, held},
               {cancelled, "good", cancelled, held},
               {release_all, "good", cancelled, pending},
               {pending, "B/04", cancelled, pending},
               {staged, "good", staged, pending},
               {cancel_all, "good", cancelled, cancelled},
               {staged, "good", staged, cancelled},
               {pending, "good", pending, cancelled}};
  for (const auto& step : steps) {
    SCOPED_TRACE(&step - steps);
    EXPECT_EQ(set(1, step.word), step.outcome);
    EXPECT_EQ(status_of(1), step.first);
    EXPECT_EQ(status_of(2), step.second);
    EXPECT_EQ(summary() & 0x7F, step.first | step.second) << "the checksums were not renewed";
  }
  EXPECT_FALSE(summary() & redundancy_for_all);
  EXPECT_EQ(set(0, redundancy_for_all), "good");
  EXPECT_TRUE(summary() & redundancy_for_all);
  EXPECT_EQ(get32(stored(1), 96), keep_redundancy);
}

TEST_F(DriveFirmwareTest, OnlySoundRequestsForThisDriveAreFlashed) {
  const struct {
    request_options options;
    uint32_t status;
  } cases[] = {
      {{.format = "0101"}, completed},
      {{.format = "0203"}, pending},
      {{.target = "A001"}, pending},
      {{.options = same_too, .target = "A001"}, completed},
      {{.options = same_too, .target = "A000"}, pending},
      {{.options = lower_too, .target = "A000"}, completed},
      {{.model = "SIMDISK MODEL 02"}, pending},
      {{.built_for = "A000"}, failed},
      {{.status = held}, held},
      {{.forged = {{196, 0x20000001}}}, pending},  // times 40 it wraps round to 40
      {{.forged = {{196, 2}, {200, 20}}}, pending},
      {{.forged = {{192, 152}}}, pending},
      {{.forged = {{36, 0x2200 * 512 - 512}}}, pending},
      {{.forged = {{36, 0xFFFFFF00}}}, pending},
      {{.forged = {{40, 0}}}, pending},
      {{.image_offset = 4099}, completed},
  };
  for (size_t first = 0; first < std::size(cases); first += 4) {
    controller.reset();
    uint64_t before[4];
    for (unsigned drive = 0; drive < 4; drive++) {
      request_options options = cases[first + drive].options;
      options.image = disk_microcode("A001", 2);
      plant(drive, request(options));
      before[drive] = downloads(drive);
    }
    start();
    for (unsigned drive = 0; drive < 4; drive++) {
      const uint32_t status = cases[first + drive].status;
      EXPECT_EQ(status_of(drive), status) << "case " << first + drive;
      EXPECT_EQ(downloads(drive) - before[drive], status == completed) << "case " << first + drive;
    }
  }
}

TEST_F(DriveFirmwareTest, ABadOrUnreadableImageCostsOnlyItsOwnDrive) {
  bytes flipped = request({.list = {controller_instruction(9), instruction()}});
  flipped[image_at + 700] ^= 1;
  plant(0, flipped);
  plant(1, request());
  server.drive(1).make_unreadable(store_of(1, 9));
  plant(2, request());
  start_without_waiting();
  await_end_of_flash();

  EXPECT_THAT(controller->log(), HasSubstr("DDFF: D000: Image data not valid\n"));
  EXPECT_EQ(status_of(0), failed);
  EXPECT_EQ(get32(stored(0), 80), 80u);
  EXPECT_EQ(part_of(stored(0), 86, 6), from_hex("40 00 00 05 13 00"));
  EXPECT_EQ(status_of(1), pending);
  EXPECT_EQ(downloads(0) + downloads(1), 0u);
  EXPECT_EQ(status_of(2), completed);
  EXPECT_TRUE(summary() & 1 << 18);
}

TEST_F(DriveFirmwareTest, ThreeModelsTakeTwoPasses) {
  for (const unsigned drive : {1, 2})
    server.drive(drive).replace(model(static_cast<int>(drive) + 1));
  sleep_for(3s);
  std::vector<bytes> pieces;
  for (uint8_t i = 0; i < 30; i++) {
    pieces.push_back(
        instruction({.cdb = {0x3B, 7, 0, 0, static_cast<uint8_t>(2 * i), 0, 0, 2, 0, 0},
                     .offset = i * 512u,
                     .length = 512}));
  }
  for (unsigned drive = 0; drive < 4; drive++) {
    plant(drive, request({.model = model(static_cast<int>(drive % 3) + 1).model,
                          .list = pieces,
                          .image = disk_microcode("A002", 30)}));
  }
  start();
  EXPECT_LT(in_log("DDFF: 3 drive(s) being done"), in_log("DDFF: 1 drive(s) being done"));
  EXPECT_LT(in_log("DDFF: 1 drive(s) being done"), in_log("D002: Completed"));
  for (unsigned drive = 0; drive < 4; drive++) {
    EXPECT_EQ(status_of(drive), completed);
    EXPECT_EQ(downloads(drive), 30u);
    EXPECT_EQ(set(drive, reread), "good");
  }
  EXPECT_THAT(controller->log(), Not(HasSubstr("version updated"))) << "a drive lacks its image";
}

TEST_F(DriveFirmwareTest, ARedundantUnitLosesOneDriveAtATimeOnRequest) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  for (const uint32_t options : {uint32_t{keep_redundancy}, 0u}) {
    for (unsigned drive = 0; drive < 3; drive++) {
      ASSERT_EQ(write_segment(drive, request({.options = options | same_too,
                                              .target = "A001",
                                              .list = {controller_instruction(1, 9000)}})),
                "good");
    }
    restart();
    EXPECT_THAT(controller->log(), HasSubstr("is part of unit(s): 00 (RAID 5)\n"));
    EXPECT_EQ(in_log("D000: Completed") < in_log("D001: Doing"), options != 0);
    EXPECT_EQ(in_log("D001: Completed") < in_log("D002: Doing"), options != 0);
    EXPECT_EQ(status_of(2), completed);
    EXPECT_EQ(unit().state(), unit_state::ok);
  }
}

TEST_F(DriveFirmwareTest, ADegradedUnitKeepsItsLastCopyFromAFlash) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  ASSERT_EQ(write_segment(1, request({.options = keep_redundancy})), "good");
  server.drive(0).unplug();
  wait_for(unit_state::degraded);
  restart();
  EXPECT_EQ(status_of(1), pending);
  EXPECT_EQ(downloads(1), 0u);
}

TEST_F(DriveFirmwareTest, DisksThatBeginAnewWithTheirFirmwareStayInTheirUnit) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 64);
  for (const unsigned drive : {0, 1}) {
    ASSERT_EQ(write_segment(drive, request({.options = keep_redundancy})), "good");
    server.drive(drive).add_rule({.opcodes = {download_microcode}, .action = rule_action::hold});
  }
  start_without_waiting();
  for (const unsigned drive : {0, 1}) {
    ASSERT_TRUE(controller->wait_for_log("DDFF: D00" + std::to_string(drive) + ": Doing command"));
    sleep_for(10ms);
    server.drive(drive).release();
    sleep_for(1ms);
    server.drive(drive).lose_contact(500ms);
  }
  await_end_of_flash();
  for (const unsigned drive : {0, 1}) EXPECT_EQ(status_of(drive), completed);
  EXPECT_EQ(unit().state(), unit_state::ok);
  EXPECT_TRUE(holds(0, 64));
}

// The disk has its new firmware, but no answer to the second command says so.
TEST_F(DriveFirmwareTest, ADiskThatReportsItsNewRevisionIsDone) {
  plant(0, request({.list = {instruction(), controller_instruction(1, 1000), instruction()}}));
  start_without_waiting();
  ASSERT_TRUE(controller->wait_for_log("Doing command 1 of 2"));
  server.drive(0).add_rule({.opcodes = {download_microcode}, .action = rule_action::hold});
  ASSERT_TRUE(controller->wait_for_log("Doing command 2 of 2"));
  sleep_for(10ms);
  ASSERT_EQ(server.drive(0).held(), 1u);
  server.drive(0).lose_contact(500ms);
  await_end_of_flash();
  EXPECT_EQ(status_of(0), completed) << log_tail();
}

// The disk reports its new revision after the first download.
TEST_F(DriveFirmwareTest, APowerCutBetweenTwoDownloadsIsAFailure) {
  plant(0, request({.list = {instruction(), controller_instruction(1, 1000), instruction()}}));
  start_without_waiting();
  ASSERT_TRUE(controller->wait_for_log("Doing command 1 of 2"));
  restart_after_power_cut();
  EXPECT_EQ(status_of(0), failed);
  EXPECT_EQ(downloads(0), 1u);
}

TEST_F(DriveFirmwareTest, WhatTheHostFlushesDuringOtherFlashesIsOnTheMedium) {
  start();
  create({.members = {0}});
  for (const unsigned drive : {0, 1}) ASSERT_EQ(write_segment(drive, request()), "good");
  server.drive(0).at_power_loss(unflushed::lost);
  for (const unsigned drive : {0, 1})
    server.drive(drive).add_rule({.opcodes = {download_microcode}, .action = rule_action::hold});
  start_without_waiting();
  ASSERT_TRUE(controller->wait_for_log("DDFF: D001: Doing command"));
  server.drive(0).lose_power();  // its cache is on again
  server.drive(0).release();
  for (const nanoseconds moment : {nanoseconds(1ms), nanoseconds(10s)}) {
    sleep_for(moment);
    write(0, 64, 2);
    ASSERT_TRUE(unit().synchronize().good());
  }
  EXPECT_EQ(server.drive(1).held(), 1u);
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 64, 2));
  EXPECT_EQ(status_of(0), completed);
}

TEST_F(DriveFirmwareTest, FlushesReachADiskThatAToolHasGivenNewFirmware) {
  start();
  create({.members = {0}});
  sleep_for(1min);
  server.drive(0).at_power_loss(unflushed::lost);
  ASSERT_TRUE(controller
                  ->run({.lun = drive_lun(0),
                         .cdb = from_hex("3b05 0000 0000 0004 0000"),
                         .data = buffer(disk_microcode("A002", 2))})
                  .good());
  server.drive(0).lose_power();  // its cache is on again
  write(0, 64, 2);
  ASSERT_TRUE(unit().synchronize().good());
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 64, 2));
}

TEST_F(DriveFirmwareTest, NobodyTimesOutBehindADownload) {
  start();
  create({.members = {0}});
  ASSERT_EQ(write_segment(0, request()), "good");
  start_until_download_is_held(0);
  const auto write_behind_it = [&](nanoseconds time) {
    const pending_reply written = controller->begin(unit().write_command(0, buffer(pattern(0, 8))));
    sleep_for(time);
    EXPECT_EQ(server.drive(0).held(), 1u) << "the disk was reset";
    return written;
  };
  const pending_reply behind_job = write_behind_it(75s);
  server.drive(0).release();
  EXPECT_TRUE(controller->await(behind_job).good());
  await_end_of_flash();
  EXPECT_EQ(status_of(0), completed);

  server.drive(0).add_rule({.opcodes = {download_microcode}, .action = rule_action::hold});
  const pending_reply download = controller->begin({.lun = drive_lun(0),
                                                    .cdb = from_hex("3b05 0000 0000 0004 0000"),
                                                    .data = buffer(disk_microcode("A002", 2)),
                                                    .timeout = 400});
  sleep_for(10ms);
  const pending_reply behind_tool = write_behind_it(5min);
  const nanoseconds begin = now();
  server.drive(0).release();
  server.drive(0).add_rule({.opcodes = ata_writes, .action = rule_action::hold});
  EXPECT_TRUE(controller->await(download).good());
  EXPECT_TRUE(controller->await(behind_tool).good());
  EXPECT_GT(now() - begin, 19s);
  EXPECT_LT(now() - begin, 40s) << "a silent disk must be noticed as soon as ever";
}

TEST_F(DriveFirmwareTest, AMachineSleepsOnlyWhenTheDownloadIsDone) {
  start();
  for (const unsigned drive : {0, 1}) {
    const bool called_off = drive == 1;
    ASSERT_EQ(write_segment(drive, request()), "good");
    start_until_download_is_held(drive);
    const pending_reply answer = announce(sleep);
    sleep_for(30s);
    if (called_off) resume();
    sleep_for(30s);
    EXPECT_EQ(server.drive(drive).held(), 1u) << "the disk was reset";
    server.drive(drive).release();
    EXPECT_TRUE(controller->await(answer).good());
    if (!called_off) resume();
    await_end_of_flash();
    EXPECT_EQ(status_of(drive), completed);
  }
}

TEST_F(DriveFirmwareTest, AMemberGetsItsWriteCacheBackAfterTheFlash) {
  start();
  create({.members = {0}});
  controller->cli("set drive_cfg_flags 1");
  ASSERT_EQ(write_segment(0, request()), "good");
  restart();
  ASSERT_EQ(status_of(0), completed);
  EXPECT_THAT(controller->cli("show devices"), HasSubstr("WC=on"));
}

TEST_F(DriveFirmwareTest, HostIoAndPausesPostponeTheFlash) {
  start();
  create({.members = {0}});
  ASSERT_EQ(write_segment(0, request()), "good");
  const std::function<void()> disturbances[] = {
      [&] { holds(0, 1); }, [&] { create({.members = {1}}, 1); }, [&] { stop(); }};
  for (const auto& disturb : disturbances) {
    start_without_waiting();
    sleep_for(1s);
    disturb();
    EXPECT_TRUE(controller->wait_for_log("DDFF: Host IO detected, postponing remaining drives"));
    controller.reset();
    EXPECT_EQ(status_of(0), pending);
    EXPECT_EQ(downloads(0), 0u);
  }
}

TEST_F(DriveFirmwareTest, AFlashThatIsCutOffIsNotRepeated) {
  plant(0, request());
  server.drive(0).at_power_loss(unflushed::lost);
  start_until_download_is_held(0);
  EXPECT_EQ(summary(), 1u << 17 | flashing);
  restart_after_power_cut();
  EXPECT_EQ(status_of(0), failed);
  EXPECT_EQ(downloads(0), 1u);
}

TEST_F(DriveFirmwareTest, NoFlashStartsThatTheDriveCouldNotRecord) {
  plant(0, request());
  server.drive(0).add_rule(
      {.opcodes = ata_writes, .first = store_of(0).number, .count = 8, .times = always});
  start();
  EXPECT_EQ(downloads(0), 0u);
}

TEST_F(DriveFirmwareTest, WhatTheHostChangesDuringTheFlashReachesTheDrives) {
  for (unsigned drive = 0; drive < 3; drive++) plant(drive, request());
  start_until_download_is_held(0);
  EXPECT_EQ(set(1, cancelled), "good");
  EXPECT_EQ(set(0, hold_all), "good");
  EXPECT_EQ(get32(sense(2), 8), held);
  server.drive(0).release();
  await_end_of_flash();
  EXPECT_EQ(status_of(0), completed);
  EXPECT_EQ(status_of(1), cancelled);
  EXPECT_EQ(status_of(2), held);
  EXPECT_EQ(downloads(1) + downloads(2), 0u);
}

TEST_F(DriveFirmwareTest, AChangeThatCannotBeWrittenBackShowsInTheSummary) {
  constexpr uint32_t trouble = 1 << 18;
  for (const unsigned drive : {0, 1}) plant(drive, request());
  start_until_download_is_held(0);
  EXPECT_EQ(set(1, cancelled), "good");
  server.drive(1).add_rule(
      {.opcodes = ata_writes, .first = store_of(1).number, .count = 8, .times = always});
  EXPECT_EQ(summary() & trouble, 0u);
  server.drive(0).release();
  await_end_of_flash();
  EXPECT_EQ(summary() & trouble, trouble);
  EXPECT_THAT(controller->log(), HasSubstr("DDFF: D001: Status 0x8 could not be stored"));
}

TEST_F(DriveFirmwareTest, AnImageThatFillsTheStoreIsFlashedInPieces) {
  constexpr uint32_t image_length = 0x2200 * 512 - image_at, piece = 64 * 1024;
  request_options large = {.list = {}, .image = disk_microcode("A002", image_length / 512)};
  for (uint32_t offset = 0; offset < image_length; offset += piece) {
    const uint32_t length = std::min(piece, image_length - offset);
    const auto byte = [](uint32_t value) { return static_cast<uint8_t>(value); };
    large.list.push_back(instruction({.cdb = {0x3B, 0x07, 0, byte(offset >> 16), byte(offset >> 8),
                                              0, byte(length >> 16), byte(length >> 8), 0, 0},
                                      .offset = offset,
                                      .length = length}));
  }
  plant(0, request(large));
  start();
  EXPECT_EQ(status_of(0), completed) << log_tail();
  EXPECT_EQ(downloads(0), large.list.size());
}

TEST_F(DriveFirmwareTest, TheListDecidesWhatCountsAsFailure) {
  const bytes unknown = from_hex("ee00 0000 0000");
  const bytes inquiry = from_hex("1200 0000 2400");
  const auto refused = [&](uint16_t check, const char* expected) {
    return instruction(
        {.cdb = unknown, .length = 0, .check = check, .expected = from_hex(expected)});
  };
  constexpr const char* undefined = "00 05 20 00";
  const struct {
    bytes first;                    // a good download follows
    const char* failure = nullptr;  // the end of the failure record
    const char* line = "";
  } cases[] = {
      {refused(1, "000000")},
      {refused(16, "05ffff")},
      {refused(64, "052400")},
      {refused(32, "052000"), "04 05 24 00", "DDFF: \tCAM=0x04 Sense KCQ=0x5:24:00\n"},
      {refused(0, "052400"), "04 05 24 00", "DDFF: D000: DDFF failed; instruction 0\n"},
      {instruction({.cdb = inquiry, .length = 36})},  // must leave the image as it is
      {controller_instruction(2)},
      {controller_instruction(3), undefined, "DDFF: Controller command not defined: 0x03\n"},
      {controller_instruction(1, 0, 'X'), undefined, "DDFF: Invalid flash instruction; 0 of 1\n"},
      {instruction({.offset = 2}), undefined},
      {instruction({.offset = 0xFFFFFE00}), undefined},
      {instruction({.cdb_length = 17}), undefined},
  };
  server.drive(0).replace({.size = model(1).size, .model = model(1).model, .revision = "A001"});
  sleep_for(3s);
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    controller.reset();
    plant(0, request({.list = {each.first, instruction()}, .image = disk_microcode("A001", 2)}));
    const uint64_t before = downloads(0);
    start();
    EXPECT_EQ(status_of(0), each.failure ? failed : completed) << log_tail();
    EXPECT_EQ(downloads(0) - before, each.failure ? 0u : 1u);
    EXPECT_EQ(part_of(stored(0), 88, 4), from_hex(each.failure ? each.failure : "00000000"));
    EXPECT_THAT(controller->log(), HasSubstr(each.line));
  }
}

TEST_F(DriveFirmwareTest, CommandsAreRepeatedAsOftenAsTheListSays) {
  plant(0, request({.list = {instruction({.attempts = 3, .pause = 500})}}));
  server.drive(0).add_rule({.opcodes = {download_microcode}, .times = 2});
  plant(1, request({.target = "A003", .list = {instruction({.attempts = 260})}}));
  server.drive(1).add_rule({.opcodes = {download_microcode}, .times = always});
  start();
  EXPECT_EQ(status_of(0), completed);
  std::vector<nanoseconds> times;
  for (const received_command& command : server.drive(0).trace()) {
    if (command.opcode == download_microcode) times.push_back(command.time);
  }
  ASSERT_EQ(times.size(), 3u);
  EXPECT_GE(times[2] - times[1], 490ms);
  EXPECT_EQ(status_of(1), failed);
  EXPECT_EQ(downloads(1), 260u);
}

TEST_F(DriveFirmwareTest, ACommandThatKeepsFailingHoldsTheHostUpForSomeMinutesOnly) {
  plant(3, request({.list = {instruction({.attempts = 0xFFFF, .pause = 10'000}), instruction()}}));
  server.drive(3).add_rule({.opcodes = {download_microcode}, .times = always});
  start_without_waiting();
  ASSERT_TRUE(controller->wait_for_log("Doing command 0 of 1"));
  const nanoseconds begin = now();
  create({.members = {0}});
  EXPECT_LT(now() - begin, 3min);
  EXPECT_GT(downloads(3), 2u) << "a flash is not broken off at once";
  await_end_of_flash();
  EXPECT_EQ(status_of(3), failed);
}

TEST_F(DriveFirmwareTest, ADownloadThatTimesOutIsFollowedByAReset) {
  plant(0, request({.list = {instruction(), instruction({.cdb = bytes(6), .length = 0})}}));
  start_until_download_is_held(0);
  EXPECT_FALSE(controller->wait_for_log("Write buffer timeout", 75s));
  await_end_of_flash(5min);
  EXPECT_THAT(controller->log(), HasSubstr("DDFF: D000: Write buffer timeout; resetting\n"));
  EXPECT_EQ(status_of(0), completed) << log_tail();
}

TEST_F(DriveFirmwareTest, AListOnlyRequestIsPrintedAndChangesNothing) {
  plant(0, request({.options = list_only, .list = {instruction(), controller_instruction(2)}}));
  start();
  EXPECT_THAT(controller->log(), HasSubstr("5300000000000000000000000004000001000000000000"
                                           "0A3B050000000000040000000000000000\n"));
  EXPECT_EQ(status_of(0), completed);
  EXPECT_EQ(downloads(0), 0u);
  EXPECT_EQ(set(0, reread), "good");
  EXPECT_THAT(controller->log(), HasSubstr("unchanged (A001 = A001)"));
}

}  // namespace
