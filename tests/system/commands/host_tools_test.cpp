// What the tools of a host ask the firmware: its phys, its memory, its drives' signatures.
#include <gmock/gmock.h>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/disk_monitor.h"
#include "tests/system/fixtures/sas_adapter.h"

using namespace host;
using testing::HasSubstr;

namespace {

// Sends the controller the requests that tools on a host make, and checks the reply, the log and
// what becomes of disks and units. Management requests go through exchange, which builds the CDB;
// csmi and firmware_debug add how a result is read for their kind. Other tests address a disk or a
// unit directly, and rules on a simulated disk hold its answers back. The fixture starts the
// controller with three disks, and a test that needs a unit creates it itself.
constexpr size_t return_code_at = 20;

class HostToolsTest : public ConfigTest {
 protected:
  HostToolsTest() : ConfigTest(server_with_disks(3)) { start(); }

  // Of the management commands that move data both ways.
  reply exchange(management_code code, uint32_t number, const buffer& data, uint8_t selector = 0) {
    // The number goes into bytes 2 to 5 with the highest byte first, so 0xCC770014 becomes CC 77
    // 00 14, and the management code stands in byte 6.
    const bytes cdb = {0x26,
                       selector,
                       uint8_t(number >> 24),
                       uint8_t(number >> 16),
                       uint8_t(number >> 8),
                       uint8_t(number),
                       code,
                       0,
                       0,
                       0};
    return controller->run({.cdb = cdb, .data = data});
  }
  // Two results are kept apart here: the command itself must succeed, while the outcome of the
  // CSMI request is read from the data at byte 20. A refused request such as 27 therefore still
  // has a good reply. The buffer needs at least 24 bytes.
  uint64_t csmi(uint32_t number, const buffer& data) {
    const reply answer = exchange(BMIC_CSMI_PASS_THRU, number, data);
    EXPECT_TRUE(answer.good()) << answer.text();
    return number_in(data.bytes(data.size()), return_code_at, 4);
  }
  // A refused command gives no bytes at all, so callers tell success from failure by the size
  // alone. That works only for lengths above 0.
  bytes firmware_debug(uint32_t number, size_t length, uint8_t selector = 0) {
    const buffer data(length);
    const reply answer = exchange(BMIC_FIRMWARE_DEBUG, number, data, selector);
    return answer.good() ? data.bytes(length) : bytes{};
  }
};

TEST_F(HostToolsTest, EachDiskIsOnItsPhy) {
  // Both codes end in 0x14, which is 20, and must give the same answer.
  for (const uint32_t code : {20u, 0xCC770014u}) {
    const buffer info(2080);
    EXPECT_EQ(csmi(code, info), 0u);
    const bytes data = info.bytes(2080);
    for (size_t phy = 0; phy < 4; phy++) {
      constexpr size_t negotiated_rate_at = 29, maximum_rate_at = 31, attached_type_at = 36;
      // Entries of 64 bytes follow a header of 32, so phy 3 begins at 224 and its attached type is
      // at 260. It is the one without a disk.
      const uint8_t* const entry = &data[32 + 64 * phy];
      EXPECT_EQ(entry[attached_type_at], phy < 3 ? 0x10 : 0) << phy;
      EXPECT_LE(entry[negotiated_rate_at], entry[maximum_rate_at] & 0x0F) << phy;
    }
  }
  // A buffer that is too short is answered with success all the same; only the log tells of it.
  EXPECT_EQ(csmi(20, buffer(1000)), 0u);
  EXPECT_TRUE(logged("WARNING: CSMI buffer size requested not as large as expected (2080, 1000)"));
  EXPECT_EQ(csmi(22, buffer(48)), 0u);
  // The 40 at byte 28 is all that differs from the request before, and it turns the return code
  // from 0 into 2002.
  EXPECT_EQ(csmi(22, buffer(with(bytes(48), {{28, 1, 40}}))), 2002u);
  EXPECT_EQ(csmi(26, buffer(52)), 2010u) << "the adapter tells no signatures";
  EXPECT_EQ(csmi(26, buffer(with(bytes(52), {{28, 1, 3}}))), 2009u);
  // 27 is 0x1b in the log. The return code 2 comes in the data of a command that has itself
  // succeeded.
  EXPECT_EQ(csmi(27, buffer(28)), 2u);
  EXPECT_TRUE(logged("Unknown CSMI command: 0x1b\n"));
}

TEST_F(HostToolsTest, ScsiFramesReachDisks) {
  constexpr size_t inquiry_length = 36;
  // The disk's CDB begins at byte 52 of the frame, so 52 is its opcode and 56 its allocation
  // length. Byte 48 tells how long that CDB is, 96 how much data is to move, and the data begin at
  // 368.
  const auto frame = [](uint8_t cdb_length, size_t length) {
    return buffer(with(bytes(length), {{46, 1, 1},  // the LUN: device 1 on the first bus
                                       {47, 1, 1},
                                       {48, 1, cdb_length},
                                       {52, 1, 0x12},
                                       {56, 1, inquiry_length},
                                       {96, 4, inquiry_length}}));
  };
  const buffer data = frame(6, 368 + inquiry_length);
  const reply answer = exchange(BMIC_CSMI_PASS_THRU, 24, data);
  EXPECT_TRUE(answer.good()) << answer.text();
  const bytes inquiry = part_of(data.bytes(data.size()), 368, inquiry_length);
  EXPECT_THAT(std::string(inquiry.begin(), inquiry.end()), HasSubstr("SIMULATED DISK"));

  // A refusal is the disk's own: status, sense data and its length.
  constexpr size_t status_at = 100;
  // Bytes 53 and 54 are bytes 1 and 2 of the INQUIRY: they ask for vital product data page 0x77,
  // which the disk doesn't have. The frame command is good even so, as the refusal is told inside
  // the frame.
  const buffer bad_page(with(frame(6, 500).bytes(500), {{53, 1, 1}, {54, 1, 0x77}}));
  EXPECT_TRUE(exchange(BMIC_CSMI_PASS_THRU, 24, bad_page).good());
  // The status block takes the 268 bytes from 100 up to the data at 368. Sense data start at its
  // byte 8, hence the sense key at 8 + 2 and the additional sense code at 8 + 12.
  const bytes status = part_of(bad_page.bytes(500), status_at, 268);
  EXPECT_EQ(part_of(status, 4, 2), (bytes{2, 2}));
  EXPECT_EQ(status[8 + 2], 5);
  EXPECT_EQ(status[8 + 12], 0x24);
  server.drive(1).add_rule({.opcodes = ata_reads, .times = always, .action = rule_action::hold});
  // Makes a READ(10) of one block out of the INQUIRY frame. Byte 56 has to be cleared because it
  // belongs to the block address here, and the 36 left from the allocation length would move the
  // read.
  const buffer read(
      with(frame(10, 368 + 512).bytes(880), {{52, 1, 0x28}, {56, 1, 0}, {60, 1, 1}, {96, 4, 512}}));
  EXPECT_FALSE(exchange(BMIC_CSMI_PASS_THRU, 24, read).good()) << "the disk is silent";
  // The rule holds reads for as long as it exists, so it has to go before the disk is of use
  // again.
  server.drive(1).clear_rules();

  // A CDB length of 17 is refused with another code than a frame of 367 bytes, which is one byte
  // short of where the data would begin.
  EXPECT_EQ(exchange(BMIC_CSMI_PASS_THRU, 24, frame(17, 500)).asc(), 0x26);
  EXPECT_EQ(exchange(BMIC_CSMI_PASS_THRU, 24, frame(6, 367)).asc(), 0x1A);
}

TEST_F(HostToolsTest, SmpFramesReachExpanders) {
  load();
  // The adapter is given the controller after load() and before start(). The expander is plugged
  // in once the controller runs, and needs time to be found before a request can reach it.
  sas_adapter sas(*controller);
  ASSERT_TRUE(controller->start());
  sas_expander expander{0x5000'0000'0000'1000};
  sas.plug(expander, nullptr, 4);
  sleep_for(std::chrono::seconds(30));
  // The SMP request starts at byte 44 with its length at 40. The expander's address goes to byte
  // 32 with the highest byte first, as 50 00 00 00 00 00 10 00.
  const auto general_report = [](size_t length, uint16_t request_length) {
    bytes data = with(bytes(length), {{40, 4, request_length}, {44, 1, 0x40}});
    const uint8_t address[] = {0x50, 0, 0, 0, 0, 0, 0x10, 0};
    std::ranges::copy(address, data.begin() + 32);
    return buffer(data);
  };
  const buffer data = general_report(2096, 8);
  const reply answer = exchange(BMIC_CSMI_PASS_THRU, 23, data);
  EXPECT_TRUE(answer.good()) << answer.text();
  const bytes reply = data.bytes(2096);
  EXPECT_EQ(reply[1072], 0x41) << "an SMP response";
  EXPECT_EQ(number_in(reply, 1068, 4), 28u);

  // A request length of 2000 is cut to 1020 and not refused, and the buffer may end before byte
  // 1072, where the response would be. A length of 0 is refused.
  EXPECT_TRUE(exchange(BMIC_CSMI_PASS_THRU, 23, general_report(100, 2000)).good());
  EXPECT_TRUE(logged("Setting to max size of 1020\n"));
  EXPECT_EQ(exchange(BMIC_CSMI_PASS_THRU, 23, general_report(2096, 0)).asc(), 0x26);
}

TEST_F(HostToolsTest, TheFirmwareTellsAboutItself) {
  EXPECT_EQ(firmware_debug(23, 1).size(), 1u);
  EXPECT_EQ(firmware_debug(20, 26).size(), 26u);
  EXPECT_EQ(firmware_debug(3, 4).size(), 4u);
  // With selector 0xFF the reply has 8 bytes of header and 32 for each segment. The 200 bytes thus
  // hold segments 0 to 5, which is why selector 6 fails at the end of this test.
  const bytes statistics = firmware_debug(5, 200, 0xFF);
  ASSERT_EQ(statistics.size(), 200u);
  EXPECT_EQ(part_of(statistics, 8 + 2 * 32, 32), bytes(32)) << "segment 2";
  // Segment 4 begins at 8 + 4 * 32 = 136, so its count is read at 144.
  EXPECT_EQ(number_in(statistics, 8 + 4 * 32 + 8, 4), 1056u) << "logical requests";
  EXPECT_EQ(firmware_debug(28, 168, 0xFF).size(), 168u);
  EXPECT_EQ(firmware_debug(29, 1).size(), 1u);
  const bytes bays = firmware_debug(30, 132);
  ASSERT_EQ(bays.size(), 132u);
  EXPECT_EQ(bays[2], 16) << "boxes";
  EXPECT_EQ(firmware_debug(33, 1).size(), 1u) << "no other command is held";
  // There is ample room in the buffer, so it is the number that is refused and not the length.
  for (const uint32_t failing : {1, 8, 16, 24, 99}) {
    EXPECT_EQ(firmware_debug(failing, 200).size(), 0u) << failing;
  }
  EXPECT_EQ(firmware_debug(3, 2).size(), 0u);
  EXPECT_TRUE(
      logged("board_static_power_read_cmd: requested buffer is not large enough; "
             "expected=4\n"));
  EXPECT_EQ(firmware_debug(5, 24, 6).size(), 0u) << "no such segment";
}

// As disk monitors ask, in the long and in the short form.
TEST_F(HostToolsTest, ADiskTellsWhetherItIsAwakeAndWhetherItWillFail) {
  server.drive(1).set_health({.failing = true});
  // Sense data in descriptor format: 8 bytes of header, then an ATA status return descriptor of
  // 14. Only the count, LBA mid and LBA high registers differ between the answers, and the last
  // byte is the ATA status.
  const auto registers = [](uint8_t count, uint8_t mid, uint8_t high) {
    return bytes{0x72, 1, 0,     0x1D, 0, 0, 0,   14, 9,    12, 0,
                 0,    0, count, 0,    0, 0, mid, 0,  high, 0,  0x50};
  };
  // SMART RETURN STATUS in the 12-byte ATA PASS-THROUGH. Bit 5 of 0x2C asks for the registers even
  // after success. The disk leaves 4F and C2 as they are if it is well, and turns them into F4 and
  // 2C if it expects to fail.
  const command will_fail_in_short = {
      .lun = drive_lun(1), .cdb = {0xA1, 6, 0x2C, 0xDA, 0, 0, 0x4F, 0xC2, 0, 0xB0, 0, 0}};
  const std::pair<command, bytes> questions[] = {{will_fail(0), registers(0, 0x4F, 0xC2)},
                                                 {will_fail(1), registers(0, 0xF4, 0x2C)},
                                                 {will_fail_in_short, registers(0, 0xF4, 0x2C)},
                                                 {is_awake(0), registers(0xFF, 0, 0)}};
  for (const auto& [question, sense] : questions) {
    const reply answer = controller->run(question);
    // Status 2, a check condition, is no failure here: it is how the registers travel back to the
    // tool.
    EXPECT_EQ(answer.scsi_status, 2) << answer.text();
    EXPECT_EQ(answer.sense, sense) << answer.text();
  }
}

TEST_F(HostToolsTest, ASelfTestStartsOnceAndMayTakeAsLongAsTheToolAllows) {
  // The disk may have had SMART commands while the controller started, so only the difference
  // counts.
  const uint64_t before = server.drive(0).received(ata_smart);
  EXPECT_TRUE(controller->run(begin_self_test(0, self_test::brief, 60)).good());
  EXPECT_EQ(server.drive(0).received(ata_smart), before + 1);

  server.drive(0).add_rule({.opcodes = {ata_smart}, .action = rule_action::hold});
  const pending_reply captive =
      controller->begin(begin_self_test(0, self_test::brief_captive, 300));
  // Four minutes are 240 of the 300 seconds that the tool allows, so the command must still be
  // waiting in the disk, neither ended nor sent again.
  sleep_for(std::chrono::minutes(4));
  EXPECT_EQ(server.drive(0).held(), 1u) << "something has ended the test";
  server.drive(0).release();
  EXPECT_TRUE(controller->await(captive).good());
}

// The first write into a part of a unit waits until the configuration is saved on all disks.
TEST_F(HostToolsTest, ACaptiveSelfTestHoldsNobodyUp) {
  create({.level = raid_level::raid1, .members = {0, 1}}, 0);
  create({.members = {2}}, 1);
  server.drive(0).add_rule({.opcodes = {ata_smart}, .times = always, .action = rule_action::hold});
  const pending_reply captive =
      controller->begin(begin_self_test(0, self_test::brief_captive, 300));
  sleep_for(std::chrono::seconds(1));
  const nanoseconds begun = now();
  write(0, 8, 1, 1);
  // Disk 0 sits on the self-test, yet the write has to be done within 8 seconds and not after the
  // tool's 300. The self-test ends in an error, while the mirror must keep its disk.
  EXPECT_LT(now() - begun, std::chrono::seconds(8));
  EXPECT_FALSE(controller->await(captive).good());
  EXPECT_EQ(unit(0).state(), unit_state::ok);
}

TEST_F(HostToolsTest, AUnitWithoutItsRedundancyWarnsWhoeverWatchesIt) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  // REQUEST SENSE to the unit; gives the sense key and the additional sense code. Key 0 with 0x5D
  // is a warning that comes without an error.
  const auto warning = [&] {
    const buffer sense(252);
    controller->run({.lun = unit_lun(0), .cdb = {3, 0, 0, 0, 252, 0}, .data = sense});
    return bytes{sense.data()[2], sense.data()[12]};
  };
  EXPECT_EQ(warning(), (bytes{0, 0}));
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  EXPECT_EQ(warning(), (bytes{0, 0x5D}));
  server.drive(1).replace();
  wait_for(unit_state::ok);
  EXPECT_EQ(warning(), (bytes{0, 0}));
}

// One disk pauses, but begins anew after a reset; the other one doesn't even answer that.
TEST_F(HostToolsTest, AnImpatientToolFailsNoDisk) {
  // Without the cache the writes below depend on the disks themselves.
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  write(0, 64);
  for (const uint8_t pausing : {0, 1}) {
    host::disk& disk = server.drive(pausing);
    pausing == 0 ? disk.add_rule({.times = always, .action = rule_action::hold}) : disk.hang();
    const pending_reply asked = controller->begin(smart_data(pausing, 2));
    std::vector<pending_reply> writes;
    // Eight writes of 8 blocks cover the 64 blocks written before, and all are under way while the
    // disk is silent.
    for (uint64_t at = 0; at < 64; at += 8)
      writes.push_back(controller->begin(unit().write_command(at, buffer(pattern(at, 8, 2)))));
    sleep_for(std::chrono::seconds(31));
    pausing == 0 ? disk.clear_rules() : disk.wake();
    // The writes must survive the pause although the tool's own request fails. Only that request
    // may end in an error.
    for (const pending_reply& each : writes) EXPECT_TRUE(controller->await(each).good());
    EXPECT_FALSE(controller->await(asked).good());
    EXPECT_EQ(unit().state(), unit_state::ok) << "disk " << int{pausing};
    // Gives the first disk time to settle before its mirror is stopped in the next pass.
    sleep_for(std::chrono::minutes(2));
  }
}

TEST_F(HostToolsTest, AFlushReachesADiskWhoseCacheAToolHasTurnedOn) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  // Counts the flushes that reach disk 0 for one write and one synchronize of the unit. As long as
  // the disk's own cache is off, there is nothing to flush and the count stays 0.
  const auto flushes = [&] {
    const uint64_t before = server.drive(0).received(ata_flush_cache);
    write(0, 8);
    EXPECT_TRUE(unit().synchronize().good());
    return server.drive(0).received(ata_flush_cache) - before;
  };
  EXPECT_EQ(flushes(), 0u);
  EXPECT_TRUE(controller->run(turn_cache_on(0)).good());
  EXPECT_EQ(flushes(), 1u);
}

TEST_F(HostToolsTest, ACommandToTheAdapterEndsInAnErrorAndFailsNoDrive) {
  // Byte 11 of the CDB chooses whom the command is for. Both values end in an error, and the log
  // must not take that for the failure of a drive.
  const auto pass = [&](uint8_t root) {
    bytes cdb = {0x26, 0, 0, 0, 0, 0, BMIC_PAL_PASS_THRU, 0, 0, 0, 0, root};
    return controller->run({.cdb = cdb, .data = buffer(512)});
  };
  EXPECT_FALSE(pass(0).good());
  EXPECT_EQ(pass(1).asc(), 0x24);
  EXPECT_THAT(controller->log(), Not(HasSubstr("D031 failed")));
}

}  // namespace
