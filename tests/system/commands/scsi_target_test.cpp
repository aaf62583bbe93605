// What the controller says about itself and its units, and commands that it hands on to a device.
#include <gmock/gmock.h>

#include "tests/support/sense.h"
#include "tests/system/fixtures/unit_fixture.h"

namespace {

using namespace host;
using testing::HasSubstr;
using bytes = std::vector<uint8_t>;

bytes operator+(bytes first, const bytes& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}
bytes text(std::string_view characters) { return {characters.begin(), characters.end()}; }
bytes zeros(size_t count) { return bytes(count, 0); }
bytes part(const bytes& whole, size_t first, size_t count) {
  if (first + count > whole.size()) return {};
  return {whole.data() + first, whole.data() + first + count};
}

class ScsiTargetTest : public UnitTest {
 protected:
  using UnitTest::UnitTest;

  // What the command delivers into a buffer of `room` bytes, by the residual that it reports.
  bytes ask(lun_address lun, const bytes& cdb, size_t room = 255) {
    const buffer data(bytes(room, 0xEE));
    const reply answer = controller->run({.lun = lun, .cdb = cdb, .data = data});
    EXPECT_TRUE(answer.good() || answer.command_status == command_underrun) << answer.text();
    return data.bytes(room - answer.residual);
  }
  bytes page(lun_address lun, uint8_t code) { return ask(lun, {0x12, 1, code, 0, 255, 0}); }

  reply send(lun_address lun, const bytes& cdb, const bytes& data = {}) {
    command sent = {.lun = lun, .cdb = cdb};
    if (!data.empty()) sent.data = buffer(data);
    return controller->run(sent);
  }
};

TEST_F(ScsiTargetTest, ControllerAndUnitsTellWhoTheyAre) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16, .blocks = 0x1000}, 2);
  const lun_address lun = unit_lun(2);
  const bytes inquiry = {0x12, 0, 0, 0, 96, 0};

  const bytes of_controller = ask(controller_lun, inquiry, 96);
  EXPECT_EQ(part(of_controller, 0, 8), bytes({0x0C, 0, 5, 0x12, 0x33, 0, 0x10, 2}));
  EXPECT_EQ(part(of_controller, 32, 24), text("2.02A") + zeros(19));
  EXPECT_EQ(ask(lun, inquiry, 96), bytes({0, 0, 5, 0x12, 0x33, 0, 0, 2}) +
                                       text("KRV     LOGICAL VOLUME  2.02") + zeros(20));
  EXPECT_EQ(ask(controller_lun, {0x12, 0, 0, 0, 4, 0}, 6), bytes({0x0C, 0, 5, 0x12, 0xEE, 0xEE}));
  EXPECT_EQ(part(page(unit_lun(1), 0x83), 0, 3), bytes({0x20, 0, 5})) << "an unused unit";
  EXPECT_EQ(part(page(unit_lun(70), 0x83), 0, 3), bytes({0x7F, 0, 5}));

  const bytes serial = bytes(15, ' ') + zeros(1);
  EXPECT_EQ(page(controller_lun, 0), bytes({0x0C, 0, 0, 3, 0, 0x80, 0x83}));
  EXPECT_EQ(page(controller_lun, 0x83),
            bytes({0x0C, 0x83, 0, 28, 2, 0, 0, 16}) + serial + bytes({1, 0, 0, 4, 0, 0, 0, 0}));
  EXPECT_EQ(page(lun, 0), bytes({0, 0, 0, 8, 0, 0x80, 0x83, 0xB0, 0xB1, 0xC1, 0xC2, 0xC3}));
  EXPECT_EQ(page(lun, 0x80), bytes({0, 0x80, 0, 16}) + serial);
  EXPECT_EQ(part(page(lun, 0x83), 24, 8), bytes({1, 0, 0, 4, 2, 0, 0, 0}));
  EXPECT_EQ(page(lun, 0xB0),
            bytes({0, 0xB0, 0, 60, 0, 0, 0, 16, 0, 0, 0xFF, 0xFF, 0, 0, 0, 32}) + zeros(48));
  EXPECT_EQ(page(lun, 0xB1), bytes({0, 0xB1, 0, 60}) + zeros(60));
  EXPECT_EQ(part(page(lun, 0xC1), 8, 4), bytes({3, 0, 0, 0}));
  EXPECT_EQ(page(lun, 0xC2), bytes({0, 0xC2, 0, 4, 0, 0, 0, 0}));

  EXPECT_EQ(ask(lun, {0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8), bytes({0, 0, 0x0F, 0xFF, 0, 0, 2, 0}));
  EXPECT_EQ(ask(lun, bytes({0x9E, 0x10}) + zeros(11) + bytes({100, 0, 0}), 100),
            zeros(6) + bytes({0x0F, 0xFF, 0, 0, 2, 0}) + zeros(20));

  server.drive(0).unplug();
  wait_for(unit_state::degraded, 2);
  EXPECT_EQ(page(lun, 0xC3), bytes({0, 0xC3, 0, 8, 3}) + zeros(7));
  server.drive(1).unplug();
  wait_for(unit_state::failed, 2);
  EXPECT_EQ(page(lun, 0xC3), bytes({0, 0xC3, 0, 8, 1, 0, 0, 0, 0, 0, 0, 1}));
  EXPECT_EQ(part(ask(lun, inquiry, 96), 0, 1), bytes({0x20}));
}

TEST_F(ScsiTargetTest, ModePagesFollowTheFormOfTheQuestion) {
  start();
  create({.members = {0}});
  const lun_address lun = unit_lun(0);
  const bytes all = ask(lun, {0x1A, 0, 0x3F, 0, 255, 0});
  ASSERT_EQ(all.size(), 116u);
  EXPECT_EQ(part(all, 0, 16), bytes({0x73, 0, 0, 8, 0, 0, 0, 0, 0, 0, 2, 0, 1, 10, 0xC0, 1}));
  bytes codes;
  for (size_t at = 12; at < all.size(); at += 2 + all[at + 1]) codes.push_back(all[at]);
  EXPECT_EQ(codes, bytes({1, 3, 4, 8, 0x0A, 0x1C}));

  const bytes geometry = page(lun, 0xC1);
  const bytes cylinders = zeros(1) + part(geometry, 4, 2);
  EXPECT_EQ(ask(lun, {0x1A, 8, 4, 0, 255, 0}), bytes({27, 0, 0, 0, 4, 22}) + cylinders +
                                                   part(geometry, 6, 1) + cylinders + cylinders +
                                                   zeros(8) + bytes({0x3A, 0x98, 0, 0}));
  EXPECT_EQ(ask(lun, {0x1A, 8, 0x40 | 0x19, 0, 255, 0}), bytes({11, 0, 0, 0, 0x59, 1}) + zeros(6))
      << "nothing can be changed";
  EXPECT_EQ(ask(lun, {0x5A, 0x18, 0, 0, 0, 0, 0, 0, 255, 0}), bytes({0, 6, 0, 0, 1, 0, 0, 0}));
  EXPECT_EQ(ask(lun, {0x5A, 0x10, 0x0A, 0, 0, 0, 0, 0, 28, 0}),
            bytes({0, 34, 0, 0, 1, 0, 0, 16}) + zeros(14) + bytes({2, 0, 0x0A, 10, 0, 0x10}));
}

TEST_F(ScsiTargetTest, TheCachingPageTellsOfTheDisksOwnCaches) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  constexpr uint8_t write_cache_enabled = 4;
  const auto flags = [&] { return ask(unit_lun(0), {0x1A, 8, 8, 0, 255, 0}).at(6); };
  EXPECT_EQ(flags() & write_cache_enabled, 0);
  controller->cli("set drive_cfg_flags 1");
  EXPECT_EQ(flags() & write_cache_enabled, write_cache_enabled);
  controller->cli("set drive_cfg_flags 0");
  EXPECT_EQ(flags() & write_cache_enabled, 0);
}

// Its disks accept the command that turns their caches off, and leave them on.
class StubbornDisksTest : public ScsiTargetTest {
 protected:
  StubbornDisksTest() : ScsiTargetTest(server_with_disks(2, 16384, {.keeps_cache_on = true})) {}
};

TEST_F(StubbornDisksTest, CachesThatStayOnAreFlushed) {
  start();
  create({.members = {0, 1}});
  EXPECT_EQ(ask(unit_lun(0), {0x1A, 8, 8, 0, 255, 0}).at(6) & 4, 4);
  for (const unsigned drive : {0, 1}) server.drive(drive).at_power_loss(unflushed::lost);
  write(0, 2048);
  ASSERT_TRUE(unit().synchronize().good());
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 2048));
}

TEST_F(ScsiTargetTest, RefusalsSayWhatIsWrong) {
  start();
  create({.members = {0}, .blocks = 0x1000});
  const lun_address lun = unit_lun(0);
  const struct {
    const char* what;
    lun_address lun;
    bytes cdb;
    uint8_t asc;
    uint16_t status = command_target_status;
  } refusals[] = {
      {"a page without EVPD", lun, {0x12, 0, 0x80, 0, 64, 0}, 0x24},
      {"a unit's page of the controller", controller_lun, {0x12, 1, 0xB0, 0, 64, 0}, 0x24},
      {"saved mode pages", lun, {0x1A, 0, 0xFF, 0, 64, 0}, 0x39},
      {"an unknown mode page", lun, {0x1A, 0, 2, 0, 64, 0}, 0x24},
      {"the controller's capacity", controller_lun, bytes({0x25}) + zeros(9), 0x20},
      {"an unused unit's capacity", unit_lun(1), bytes({0x25}) + zeros(9), 0x25},
      {"the capacity from a block on", lun, {0x25, 0, 0, 0, 0, 1, 0, 0, 0, 0}, 0x24},
      {"another service action", lun, bytes({0x9E, 0x11}) + zeros(14), 0x24},
      {"a label of the wrong length", lun, {0xA4, 6, 0, 0, 0, 0, 0, 0, 0, 67, 0, 0}, 0x24},
      {"a flush of no unit", unit_lun(64), bytes({0x35}) + zeros(9), 0x25},
      {"a reservation of no unit", unit_lun(5), bytes({0x16}) + zeros(5), 0x25},
      {"VERIFY past the end", lun, {0x2F, 0, 0, 0, 0x0F, 0xFF, 0, 0, 2, 0}, 0x21},
      {"VERIFY that wraps", lun, bytes({0x8F, 0}) + bytes(8, 0xFF) + bytes({0, 0, 0, 2, 0, 0}),
       0x21},
      {"VERIFY with protection", lun, {0x2F, 0x20, 0, 0, 0, 0, 0, 0, 1, 0}, 0x24},
      {"an unknown report", controller_lun, bytes({0xC3, 4}) + zeros(10), 0x24, command_invalid},
      {"an empty bay", drive_lun(9), zeros(6), 0x25},
      {"a device beyond the table", drive_lun(32), zeros(6), 0x25, command_invalid},
      {"a path that isn't there", {0, 0, 0, 0, 0, 0x82, 0, 1}, zeros(6), 0x26, command_invalid},
      {"a path that can't be", {0, 0, 0, 0, 0, 0x84, 0, 1}, zeros(6), 0x25, command_invalid},
      {"the identity of no tape", controller_lun, {0x26, 0, 9, 0, 0, 0, 0x92, 0, 64, 0}, 0x3A},
  };
  for (const auto& refusal : refusals) {
    const reply answer = send(refusal.lun, refusal.cdb, zeros(64));
    EXPECT_EQ(answer.command_status, refusal.status) << refusal.what;
    EXPECT_EQ(answer.sense, sense(5, refusal.asc)) << refusal.what;
  }
}

TEST_F(ScsiTargetTest, ReportsListUnitsAndDrives) {
  start();
  const auto report = [&](uint8_t opcode, uint8_t flags, uint8_t length = 255) {
    return ask(controller_lun, {opcode, flags, 0, 0, 0, 0, 0, 0, 0, length, 0, 0}, length);
  };
  EXPECT_EQ(report(0xA0, 0), zeros(8));
  create({.members = {0}}, 0);
  create({.level = raid_level::raid1, .members = {1, 2}}, 2);

  const bytes unit_0 = {0, 0, 0, 0x40, 0, 0, 0, 0}, unit_2 = {2, 0, 0, 0x40, 0, 0, 0, 0};
  EXPECT_EQ(report(0xA0, 0), bytes({0, 0, 0, 16, 0, 0, 0, 0}) + unit_0 + unit_2);
  EXPECT_EQ(report(0xA0, 0, 16), bytes({0, 0, 0, 16, 0, 0, 0, 0}) + unit_0);
  EXPECT_EQ(report(0xC2, 0x23), bytes({0, 0, 0, 48, 3, 0, 0, 0}) + unit_0 +
                                    part(page(unit_lun(0), 0x83), 8, 16) + unit_2 +
                                    part(page(unit_lun(2), 0x83), 8, 16));
  const bytes with_depths = report(0xC2, 0x20);
  EXPECT_GT(with_depths.at(8 + 5), 0);
  EXPECT_GT(with_depths.at(16 + 5), with_depths.at(8 + 5)) << "two drives take more than one";

  bytes drives;
  for (uint8_t drive = 0; drive < 4; drive++)
    drives = drives + bytes({0, 0, 0, 0xC0, 0, 0, drive, 1});
  EXPECT_EQ(report(0xC3, 0), bytes({0, 0, 0, 32, 0, 0, 0, 0}) + drives);
  const bytes details = report(0xC3, 2);
  ASSERT_EQ(details.size(), 8u + 4 * 24);
  EXPECT_EQ(part(details, 8 + 16, 2), bytes({1, 2})) << "a SATA disk of a unit";
  EXPECT_EQ(part(details, 8 + 3 * 24 + 16, 2), bytes({1, 6})) << "a free one";
  EXPECT_EQ(part(report(0xC3, 1), 8 + 8, 16), zeros(8) + part(details, 8 + 8, 8));
  const bytes topology = report(0xC3, 3);
  ASSERT_EQ(topology.size(), 8u + 5 * 24);
  EXPECT_EQ(topology[8 + 6], 27) << "the controller leads its drives";
  EXPECT_EQ(part(topology, 8 + 24, 18), part(details, 8, 18));
  EXPECT_THAT(controller->cli("show report_logical_luns all"), HasSubstr("VolId:2 VolId_VSA:0"));
  EXPECT_THAT(controller->cli("show report_physical_luns all"), HasSubstr("[M]  D003 bay"));

  server.drive(3).unplug();
  sleep_for(std::chrono::seconds(30));
  EXPECT_EQ(report(0xC3, 0), bytes({0, 0, 0, 24, 0, 0, 0, 0}) + part(drives, 0, 24));
}

TEST_F(ScsiTargetTest, DrivesOfTheHostAreReportedWithAnAddressThatWorks) {
  start();
  controller->cli("set global connectors_all_hba 1");  // no connector of this board has that mode
  const bytes report = ask(controller_lun, {0xC3, 0, 0, 0, 0, 0, 0, 0, 0, 255, 0, 0});
  const lun_address address = {0, 0, 0, 0, 0, 0x80, 1, 1};
  EXPECT_EQ(part(report, 16, 8), bytes(address.begin(), address.end()));
  EXPECT_TRUE(send(address, {0x2A, 0, 0, 0, 0, 3, 0, 0, 1, 0}, pattern(3, 1)).good());
  EXPECT_EQ(server.drive(1).dump(block{3}), pattern(3, 1));
}

TEST_F(ScsiTargetTest, TheControllerGoesOnAfterADumpOfItsState) {
  expect_lockup();  // the dump reads like one
  start();
  EXPECT_TRUE(send(controller_lun, bytes({0xDD}) + zeros(5)).good());
  EXPECT_THAT(controller->log(), HasSubstr("function=scsi_drop_dead"));
  EXPECT_TRUE(send(controller_lun, {0x1B, 0, 0, 0, 1, 0}).good());
  EXPECT_EQ(ask(controller_lun, {0x03, 0, 0, 0, 4, 0}, 20),
            bytes({0x70, 0, 0, 0, 0, 0, 0, 10}) + zeros(12));
}

TEST_F(ScsiTargetTest, ALabelOutlivesAPowerCut) {
  start();
  create({.members = {0}});
  const bytes label = text("scratch") + zeros(57);
  ASSERT_TRUE(send(unit_lun(0), {0xA4, 6, 0, 0, 0, 0, 0, 0, 0, 68, 0, 0},
                   bytes({0x11, 0x22, 0x33, 0x44}) + label)
                  .good());
  restart_after_power_cut();
  EXPECT_EQ(ask(unit_lun(0), {0xA3, 5, 0, 0, 0, 0, 0, 0, 0, 200, 0, 0}, 73),
            bytes({0, 0, 0, 68, 0x44, 0x33, 0x22, 0x11}) + label + bytes({0xEE}));
}

TEST_F(ScsiTargetTest, SynchronizeCacheFlushesTheMembersAndReportsAFailure) {
  start();
  create({.members = {0, 1}});
  controller->cli("set drive_cfg_flags 1");  // the drives' caches are on from the next start
  restart();
  const auto flushes = [&](unsigned drive) {
    return server.drive(drive).received(ata_flush_cache);
  };
  const uint64_t before[] = {flushes(0), flushes(1), flushes(2)};
  EXPECT_TRUE(unit().synchronize().good());
  EXPECT_GT(flushes(0), before[0]);
  EXPECT_GT(flushes(1), before[1]);
  EXPECT_EQ(flushes(2), before[2]);

  server.drive(1).add_rule({.opcodes = {ata_flush_cache}, .times = always});
  EXPECT_EQ(unit().synchronize().sense, sense(3, 0x11));
  server.drive(1).clear_rules();
}

TEST_F(ScsiTargetTest, SynchronizeCacheLeavesOutAMemberThatWasGivenUp) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  controller->cli("set drive_cfg_flags 1");
  restart();
  drive_rule broken = {.opcodes = ata_writes, .times = always};
  broken.opcodes.push_back(ata_flush_cache);
  server.drive(1).add_rule(broken);
  write(0, 8);
  wait_for(unit_state::degraded);
  EXPECT_TRUE(unit().synchronize().good()) << log_tail();
  server.drive(1).clear_rules();
}

TEST_F(ScsiTargetTest, StoppingTheControllerMakesWritesDurable) {
  start();
  create({.members = {0}});
  controller->cli("set drive_cfg_flags 1");
  restart();
  write(0, 8);
  write(0, 8, 2);
  const reply answer = send(controller_lun, {0x1B, 0, 0, 0, 0, 0});
  EXPECT_TRUE(answer.good()) << answer.text();
  server.drive(0).at_power_loss(unflushed::lost);
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 8, 2));
}

TEST_F(ScsiTargetTest, AHostThatAsksForItIsToldOnceOfAChangedUnit) {
  start();
  controller->cli("set global ua_support 1");
  create({.members = {0}, .cached = false});
  bytes changed = sense(6, 0x28);
  changed[3] = 0x04;
  EXPECT_EQ(ask(unit_lun(0), {0x12, 0, 0, 0, 96, 0}, 96).size(), 56u);
  EXPECT_TRUE(send(controller_lun, zeros(6)).good());
  EXPECT_EQ(send(unit_lun(0), zeros(6)).sense, changed);
  EXPECT_TRUE(send(unit_lun(0), zeros(6)).good());
  write(0, 8);

  // A write that is answered so isn't carried out, although the bypass could have taken it.
  create({.members = {1}, .cached = false}, 1);
  EXPECT_EQ(controller->run(unit(1).write_command(0, buffer(pattern(0, 8)))).sense, changed);
  EXPECT_EQ(server.drive(1).dump(block{0}, 8), zeros(8 * unit_block_size));
}

TEST_F(ScsiTargetTest, VerifyOfRedundantUnitsGetsPastBadBlocksAndLostDrives) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16, .cached = false});
  write(0, 64);
  const auto verify = [&](const bytes& expected) {
    return send(unit_lun(0), {0x2F, 2, 0, 0, 0, 0, 0, 0, 64, 0}, expected);
  };
  server.drive(1).make_unreadable(block{3});
  const reply repaired = verify(pattern(0, 64));
  EXPECT_TRUE(repaired.good() || repaired.sense == sense(1, 0x18)) << repaired.text();
  EXPECT_TRUE(server.drive(1).readable(block{3}));

  server.drive(0).unplug();
  wait_for(unit_state::degraded);
  const reply degraded = verify(pattern(0, 64));
  EXPECT_TRUE(degraded.good() || degraded.sense == sense(1, 0x18)) << degraded.text();
  EXPECT_EQ(verify(pattern(0, 64, 2)).sense, sense(0x0E, 0x1D));
}

TEST_F(ScsiTargetTest, VerifyReadsAndCompares) {
  start();
  create({.members = {0}});
  const lun_address lun = unit_lun(0);
  write(0, 128);
  const auto verify = [&](uint8_t byte_check, uint8_t block, uint8_t count,
                          const bytes& data = {}) {
    const auto flags = static_cast<uint8_t>(byte_check << 1);
    return send(lun, {0x2F, flags, 0, 0, 0, block, 0, 0, count, 0}, data);
  };
  EXPECT_TRUE(verify(0, 0, 128).good());
  EXPECT_TRUE(verify(1, 8, 4, pattern(8, 4)).good());
  EXPECT_TRUE(send(lun, {0x13, 2, 0, 8, 4, 0}, pattern(8, 4)).good());
  bytes last_byte_wrong = pattern(8, 4);
  last_byte_wrong.back() ^= 1;
  EXPECT_EQ(verify(1, 8, 4, last_byte_wrong).sense, sense(0x0E, 0x1D));
  EXPECT_EQ(verify(1, 8, 4, pattern(8, 3)).sense, sense(4, 0x43));

  const bytes one_block(512, 0x5A);
  ASSERT_TRUE(unit().write(60, bytes(8 * 512, 0x5A)).good());
  EXPECT_TRUE(verify(3, 60, 8, one_block).good());
  EXPECT_EQ(verify(3, 60, 9, one_block).sense, sense(0x0E, 0x1D));

  EXPECT_THAT(controller->cli("test mark_ure 0 40"), HasSubstr("mark_ure succeed to drive D000"));
  EXPECT_EQ(verify(0, 0, 128).sense, sense(0x0E, 0x1D));
  EXPECT_EQ(verify(3, 60, 8, one_block).sense, sense(3, 0x11));
  EXPECT_TRUE(send(lun, zeros(6)).good());
}

TEST_F(ScsiTargetTest, PassThroughMovesDataAndBringsTheDrivesOwnSense) {
  start();
  constexpr uint8_t blocks = 70;  // one to an element: more than a request's own list holds
  const buffer written(pattern(5, blocks));
  std::vector<scatter_gather_element> elements;
  for (size_t i = 0; i < blocks; i++) elements.push_back({written.bus_address(i * 512), 512, 0});
  command write = {.lun = drive_lun(2),
                   .cdb = {0x2A, 0, 0, 0, 0, 5, 0, 0, blocks, 0},
                   .data = written,
                   .elements = elements};
  ASSERT_TRUE(controller->run(write).good());
  EXPECT_EQ(server.drive(2).dump(block{5}, blocks), pattern(5, blocks));
  const bytes read = {0x28, 0, 0, 0, 0, 6, 0, 0, 2, 0};
  EXPECT_EQ(ask(drive_lun(2), read, 1024), pattern(6, 2));
  EXPECT_EQ(part(ask(drive_lun(2), {0x12, 0, 0, 0, 36, 0}, 36), 8, 22),
            text("ATA     SIMULATED DISK"));

  server.drive(2).make_unreadable(block{7});
  const reply failed = send(drive_lun(2), read, zeros(1024));
  EXPECT_EQ(failed.sense_key(), 3);
  EXPECT_EQ(failed.asc(), 0x11);
  EXPECT_EQ(part(failed.sense, 3, 4), bytes({0, 0, 0, 7}));

  (*write.elements)[3].length = 0;
  EXPECT_EQ(controller->run(write).command_status, command_invalid) << "a hole in the list";
}

TEST_F(ScsiTargetTest, PassThroughWithoutATimeOutWaitsForItsDrive) {
  start();
  // The background is paused: a poll of its own would time out behind the read, and reset the
  // drive.
  ASSERT_TRUE(controller->run({.cdb = {0x26, 0, 0, 0, 0, 0, 0x98, 0, 0, 0}}).good());
  server.drive(1).add_rule(
      {.opcodes = ata_reads, .first = 9, .count = 1, .action = rule_action::hold});
  const pending_reply read = controller->begin(
      {.lun = drive_lun(1), .cdb = {0x28, 0, 0, 0, 0, 9, 0, 0, 1, 0}, .data = buffer(512)});
  sleep_for(std::chrono::seconds(90));
  EXPECT_EQ(controller->commands_in_flight(), 1u);
  server.drive(1).release();
  EXPECT_TRUE(controller->await(read).good());
}

server_options with_optical_drive() {
  server_options options = server_with_disks(1);
  options.optical_drive = true;
  return options;
}

class OpticalTargetTest : public ScsiTargetTest {
 protected:
  OpticalTargetTest() : ScsiTargetTest(with_optical_drive()) {}
};

TEST_F(OpticalTargetTest, AnOpticalDriveBelongsToTheHost) {
  start();
  EXPECT_EQ(part(ask(controller_lun, {0xC3, 0, 0, 0, 0, 0, 0, 0, 0, 255, 0, 0}), 16, 8),
            bytes({0, 0, 0, 0, 0, 0, 1, 1}));
  const bytes inquiry = ask(drive_lun(1), {0x12, 0, 0, 0, 36, 0}, 36);
  EXPECT_EQ(part(inquiry, 0, 1), bytes({5}));
  const bytes identity = ask(controller_lun, {0x26, 0, 1, 0, 0, 0, 0x92, 3, 0x22, 0}, 802);
  EXPECT_EQ(part(identity, 0, 6), bytes({3, 0, 0, 0, 0, 0}));
  EXPECT_EQ(part(identity, 14, 1) + part(identity, 14 + 16, 9), bytes({5}) + text("SIMULATED"));
  EXPECT_EQ(part(identity, 536, 266), zeros(266));
}

}  // namespace
