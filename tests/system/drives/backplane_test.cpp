// Disks in the bays of I2C backplanes: where they sit, what their LEDs show, and what their
// carriers remember.
#include <gmock/gmock.h>

#include <numeric>

#include "src/base/management_codes.h"
#include "src/encl/i2c_backplane/microcontroller_protocol.h"
#include "tests/system/fixtures/backplane_fixture.h"
#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/drive_events.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/messages.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Each;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// The whole LED byte is compared in most tests, so a pattern names each bit that is lit and a
// stray one fails the test. Where only one bit matters it is masked out of what leds gives.
constexpr uint8_t online = led_online, fault = led_fault;
// Expected of a disk whose loss would take its unit along: the good half of a degraded mirror, or
// the only member of a unit.
constexpr uint8_t needed = led_online | led_do_not_remove;
constexpr uint8_t rebuilding = led_online | led_rebuilding;

constexpr uint8_t carrier_component = 1, backplane_component = 2;

// Builds the request that lets one disk's LED blink: the time in tenths of a second in bytes 0 to
// 3, then a byte for each disk from byte 8 on. blink(1, 50) sets byte 0 to 50 and byte 9 to 1,
// which is disk 1 for five seconds. A disk number has to stay below 268, or it writes behind the
// 276 bytes.
bytes blink(unsigned disk, uint32_t tenths) {
  bytes data(276);
  // The product binds tighter than the shift, so the shifts are 0, 8, 16 and 24 bits and the
  // lowest byte comes first. A time of 300 is 0x012C and becomes 0x2C, 0x01, 0, 0.
  for (int i = 0; i < 4; i++) data[i] = uint8_t(tenths >> 8 * i);
  data[8 + disk] = 1;
  return data;
}

TEST_F(BackplaneTest, LedsFollowTheirDisks) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(8000, 8);
  EXPECT_TRUE(shows(0, online));
  EXPECT_TRUE(shows(1, online));

  ASSERT_TRUE(controller->write_management(BMIC_BLINK_DRIVE_LEDS, blink(1, 50)).good());
  EXPECT_TRUE(shows(1, online | led_locate));
  // The same disk is expected with and without the locate bit in two successive lines. Both can
  // hold only because shows waits for a pattern instead of looking once.
  EXPECT_TRUE(shows(1, online)) << "it blinks for five seconds";

  // The second number is the reason code of the failure; a later test finds the same 7 in the
  // carrier's memory.
  controller->cli("test fail_drive 0 7");
  EXPECT_TRUE(shows(0, fault));
  EXPECT_TRUE(shows(1, needed));

  // The rebuild is held on the new disk so that its LED pattern lasts until it has been looked at.
  // Without the release below the unit would not get back to ok.
  replace_and_hold_rebuild(0);
  EXPECT_TRUE(shows(0, rebuilding));
  server.drive(0).release();
  wait_for(unit_state::ok);
  EXPECT_TRUE(shows(0, online));
  EXPECT_TRUE(shows(1, online));
  EXPECT_THAT(controller->log(), Not(HasSubstr("invalid box index")));
}

TEST_F(BackplaneTest, ACarrierThatWasBusyShowsItsDisksStateSoonAfter) {
  // Busy before the start, so the first pattern meant for this carrier can't get through. Disk 1
  // shows that the others are served meanwhile.
  server.carrier(0).make_busy();
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_TRUE(shows(1, online));
  server.carrier(0).make_busy(false);
  sleep_for(1min);
  EXPECT_TRUE(shows(0, online)) << "it was silent at the start";

  server.carrier(0).make_busy();
  // Called for its effect: it drops what was logged so far, so that the next call returns just the
  // lines that follow the failure.
  controller->new_log();
  controller->cli("test fail_drive 0 7");
  sleep_for(5min);
  const std::string log = controller->new_log(), alert = "attempt to set led state (0x1) for D000";
  ASSERT_THAT(log, HasSubstr(alert));
  // The first and the last place of the message are the same only if it occurs once. The assertion
  // before rules out that both are npos.
  EXPECT_EQ(log.find(alert), log.rfind(alert)) << "it was told more than once";
  // The carrier still shows the old pattern, so the fault LED seen at the end must come from a
  // later try and not from one that got through here.
  EXPECT_EQ(leds(0), online);
  server.carrier(0).make_busy(false);
  sleep_for(1min);
  EXPECT_TRUE(shows(0, fault));
}

// The record is written at the first failure and then protected. A second failure with another
// reason must leave each byte as it was, and a new carrier has to start without a record.
TEST_F(BackplaneTest, ACarrierRemembersTheFirstFailureOfItsDisk) {
  start();
  const bytes found = server.carrier(0).memory();
  EXPECT_EQ(found[0], 0x01);
  // Byte 2 tells the two states apart in this test: 0xEB before a failure and 0xEC after it.
  EXPECT_EQ(found[2], 0xEB);
  EXPECT_EQ(found[3], 0x04);
  EXPECT_EQ(found[121], 0x02);
  // The first 250 bytes add up to a multiple of 256. The start value 0 is an int, so the sum, at
  // most 63750, is not cut to a byte on the way.
  EXPECT_EQ(std::accumulate(found.begin(), found.begin() + 250, 0) % 256, 0);
  EXPECT_FALSE(server.carrier(0).is_protected());

  controller->cli("test fail_drive 0 7");
  sleep_for(5s);
  const bytes failed = server.carrier(0).memory();
  EXPECT_EQ(failed[2], 0xEC);
  EXPECT_EQ(failed[3], 0x01);
  EXPECT_EQ(failed[33], 4) << "drives that were present";
  EXPECT_EQ(failed[45], 0x07);
  EXPECT_EQ(failed[209], 1) << "its bay";
  EXPECT_TRUE(server.carrier(0).is_protected());

  // The disk must be back in service before it can fail a second time. The reason is now 4, so a
  // record written anew would differ from the first, which holds 7.
  EXPECT_THAT(controller->cli("test unfail_drive 0"), HasSubstr("Finished adding D000."));
  controller->cli("test fail_drive 0 4");
  sleep_for(5s);
  EXPECT_EQ(server.carrier(0).memory(), failed);
  EXPECT_THAT(controller->cli("yc_test show_tray 0"),
              HasSubstr("ctrl_info.drive_failure_reason_code = 0x7\n"));

  server.drive(0).replace();
  ASSERT_TRUE(controller->wait_for_log("New Device: D000"));
  sleep_for(5s);
  EXPECT_EQ(server.carrier(0).memory()[2], 0xEB) << "a new carrier has the old disk's record";
}

TEST_F(BackplaneTest, ACounterfeitCarrierGetsNoRecordOfItsDisk) {
  server.carrier(0).make_counterfeit();
  // Taken before the start, so that a write during the start would be noticed as well as one after
  // the failure.
  const bytes memory = server.carrier(0).memory();
  start();
  controller->cli("test fail_drive 0 7");
  sleep_for(5s);
  EXPECT_EQ(server.carrier(0).memory(), memory);
}

TEST_F(BackplaneTest, NoOffsetLeadsAroundACarriersEnd) {
  start();
  // Kept to show that the refused write at 384 changed nothing, neither at a wrapped offset nor
  // elsewhere.
  const bytes memory = server.carrier(0).memory();
  EXPECT_THAT(controller->cli("yc_test readd 0 272 16"), HasSubstr("Invalid offset=272\n"));
  EXPECT_THAT(controller->cli("yc_test readd 0 200 256"), HasSubstr("Invalid offset=200\n"));
  EXPECT_THAT(controller->cli("yc_test writed 0 384 1 4"), HasSubstr("Invalid offset=384\n"));
  EXPECT_EQ(server.carrier(0).memory(), memory);
  // The end counts, not just the offset: 128 + 256 = 384 is still accepted, whereas 200 + 256 =
  // 456 was refused above.
  EXPECT_THAT(controller->cli("yc_test readd 0 128 256"), Not(HasSubstr("Invalid")));
}

TEST_F(BackplaneTest, ACarrierIsFlashedByTheHost) {
  start();
  // A disk that is in no unit shows no LED at all, not even online.
  EXPECT_TRUE(shows(0, 0));
  const std::string image = microcontroller_firmware(carrier_type_1_image_tag, 9);
  EXPECT_TRUE(flash(carrier_component, 1, image).good()) << log_tail();
  EXPECT_EQ(server.carrier(1).version(), 9);
  // Half an image must not reach the carrier: the command fails and carrier 0 still tells version
  // 6, whereas the whole image took carrier 1 to 9.
  const reply refusal = flash(carrier_component, 0, image.substr(0, image.size() / 2));
  // Sense key 3 is a medium error, and 0x11 an unrecovered read error.
  EXPECT_EQ(refusal.sense_key(), 3);
  EXPECT_EQ(refusal.asc(), 0x11);
  EXPECT_EQ(server.carrier(0).version(), 6);
}

// All units rest for it.
TEST_F(BackplaneTest, ACarrierIsFlashedOnceADiskThatHangsIsGivenUp) {
  start();
  create({.members = {0}});
  create({.level = raid_level::raid1, .members = {2, 3}}, 1);
  write(0, 8);
  // The disk hangs before the write begins, so the write stays open. It can end well because disk
  // 2 holds the other half of the mirror.
  server.drive(3).hang();
  const pending_reply written = controller->begin(unit(1).write_command(0, buffer(pattern(0, 8))));
  // Begun after the write and not awaited: the flash has to wait for the open write while the test
  // goes on to use unit 0.
  const pending_reply flashed = controller->begin(
      flash_command(carrier_component, 1, microcontroller_firmware(carrier_type_1_image_tag, 9)));
  sleep_for(1s);
  // Unit 0 has no part in the hang. Its read must be answered within a second even though a flash
  // is waiting for all units.
  const nanoseconds begin = now();
  EXPECT_TRUE(holds(0, 8));
  EXPECT_LT(now() - begin, 1s);
  EXPECT_TRUE(controller->await(written).good());
  EXPECT_TRUE(controller->await(flashed).good()) << log_tail();
}

TEST_F(BackplaneTest, DisksWorkBehindABackplaneWithASpoiltRecord) {
  // Done before the start, so that the first look at the backplane already finds the changed byte.
  // The log then shows that the backplane answered, ACK=0x0001, but did not pass, pass=0x0000.
  server.backplane_at(0).memory().overwrite(127, bytes{0});
  start();
  EXPECT_THAT(controller->log(),
              AllOf(HasSubstr("i2c bp map: connected=0x000F ACK=0x0001 pass=0x0000\n"),
                    HasSubstr("Unknown BP:1.  No Backplane:FE\n")));
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 8);
  server.drive(0).replace();
  // Degraded is awaited first because the unit is still ok just after the swap. Waiting for ok
  // alone could end before the loss is noticed.
  wait_for(unit_state::degraded);
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, 8));
}

TEST_F(BackplaneTest, AnEmptyCarrierIsADiskWithoutALink) {
  // The carrier remains in the bay when its disk is unplugged, so the bay looks filled while no
  // link comes up.
  server.carrier(2).stay_behind();
  start();
  controller->new_log();
  server.drive(2).unplug();
  ASSERT_TRUE(controller->wait_for_log("Found missing PHY link for D002 at [00]1I:01:03", 3min))
      << log_tail();
  sleep_for(3s);
  EXPECT_EQ(server.carrier(2).leds(), fault);
  sleep_for(3min);
  // Drops the first report and the three minutes after it. The next three minutes must then be
  // free of a repetition.
  controller->new_log();
  sleep_for(3min);
  EXPECT_THAT(controller->new_log(), Not(HasSubstr("Found missing"))) << "it was told once";
  server.drive(2).plug();
  ASSERT_TRUE(controller->wait_for_log("New Device: D002")) << log_tail();
  EXPECT_TRUE(shows(2, 0));
}

TEST_F(BackplaneTest, RebuildsAndHostsDontWaitForADeadBus) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  write(0, 1000);
  // The bus dies before the disk fails, so the whole change of LEDs that goes with the failure and
  // the rebuild falls into the time without a bus.
  server.logic().lose_events();
  controller->cli("test fail_drive 0 7");
  const auto begin = now();
  // Reads the data about once a second while the spare is rebuilt, so a host that has to wait is
  // noticed too. The ten minutes only end a loop that would not end by itself; the real limit is
  // the five minutes below.
  while (unit().status().state != unit_state::ok && now() - begin < 10min) {
    EXPECT_TRUE(holds(0, 1000));
    sleep_for(1s);
  }
  EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
  EXPECT_LT(now() - begin, 5min);
  server.logic().heal();
  sleep_for(11min);
  EXPECT_TRUE(shows(1, online));
  // The spare has taken the place of disk 0, so the mirror is whole again and neither member shows
  // do-not-remove.
  EXPECT_TRUE(shows(2, online));
}

TEST_F(BackplaneTest, WritesDontWaitForADeadBusWhileAUnitIsMade) {
  start();
  create({.members = {0}});
  server.drive(3).unplug();  // the background looks into an empty bay every minute
  sleep_for(2min);
  server.logic().lose_events();
  // The message proves that the controller has run into the dead bus. Without it the unit could be
  // made before anything is stuck.
  ASSERT_TRUE(controller->wait_for_log("i2c_reset_engine", 2min));
  const pending_reply made = controller->begin(
      management_command(BMIC_SET_CONFIG, 1, buffer(configuration_buffer({.members = {1}})), true));
  // Gives the making of the unit time to get under way, so that the write is timed beside it and
  // not ahead of it.
  sleep_for(100ms);
  const auto begin = now();
  write(0, 8);
  EXPECT_LT(now() - begin, 10s) << log_tail();
  EXPECT_TRUE(controller->await(made).good());
  server.logic().heal();
  sleep_for(11min);
  EXPECT_TRUE(shows(1, needed)) << "the bus has its turn later";
}

TEST_F(BackplaneTest, ALockUpBesideADeadBusIsReported) {
  // Stands before the start, as the lock-up is what this test wants to happen.
  expect_lockup();
  start();
  create({.members = {0}});
  server.drive(3).unplug();
  sleep_for(2min);
  server.logic().lose_events();
  ASSERT_TRUE(controller->wait_for_log("i2c_reset_engine", 2min));
  controller->cli("!test lockup");
  EXPECT_TRUE(controller->wait_for_log("Waiting for CLI input...\n", 10min)) << log_tail();
}

TEST_F(BackplaneTest, ARescanLeavesEveryDiskInItsBay) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_TRUE(shows(0, online));
  // Cutting the power of the bus makes the LEDs lose their patterns. They come back only if the
  // controller sends them again, which is how the test sees that a rescan or a restart of the
  // cache has done so.
  const auto lights_go_out = [&] { server.logic().bus(5).power_cycle(); };
  const auto lights_come_back = [&] {
    for (const unsigned disk : {0, 1}) EXPECT_TRUE(shows(disk, online));
  };
  lights_go_out();
  // While the events are held, the pull and the return of disk 3 pile up; the release lets the
  // controller deal with both at once. Disk 3 is in no unit, so the mirror stays whole.
  ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
  server.drive(3).unplug();
  server.drive(3).plug(3s);
  sleep_for(5s);
  ASSERT_TRUE(controller->run(release_hot_plug_events()).good());
  lights_come_back();
  // The LEDs are put out a second time, or the patterns left by the rescan would hide a cache
  // restart that sends none.
  lights_go_out();
  constexpr uint8_t restart_of_the_cache = 22;
  EXPECT_TRUE(
      controller->write_management(BMIC_FLUSH_CACHE, {0, restart_of_the_cache, 0, 0}).good());
  lights_come_back();
  EXPECT_THAT(controller->cli("show bp_data"), HasSubstr("SIM BACKPLANE 4 BAY"));
}

TEST_F(BackplaneTest, DisksAreInTheirBaysWheneverAToolAsksAfterAScan) {
  start();
  // Gives the four bytes at 112 to 115 of the disk's data: two characters of the connector, the
  // box and the bay. Disk 3 yields '1', 'I', 1, 4, which is connector 1I, box 1, bay 4.
  const auto place_of = [&](uint8_t disk) {
    buffer data(2560);
    EXPECT_TRUE(controller->read_management(BMIC_ID_PHYS_DRIVE, data, {disk}).good());
    return bytes(data.data() + 112, data.data() + 116);
  };
  const bytes first = place_of(0), last = place_of(3);
  EXPECT_EQ(last, (bytes{'1', 'I', 1, 4}));
  ASSERT_TRUE(controller->run(scan_for_devices()).good());
  // Asks every 20 ms for ten seconds, as the place might be gone for just a moment while the scan
  // is worked through. The assertions end the test at the first wrong answer.
  for (nanoseconds scanned = now(); now() - scanned < 10s; sleep_for(20ms)) {
    ASSERT_EQ(place_of(0), first);
    ASSERT_EQ(place_of(3), last);
  }

  controller->cli("yc_test writed 0 9 1 2");  // the box's number, as the first carrier tells it
  ASSERT_TRUE(controller->run(scan_for_devices()).good());
  sleep_for(10s);
  // Only the carrier of disk 0 was written to, yet disk 3 is now in box 2 as well: the number of
  // one carrier counts for the whole box.
  EXPECT_EQ(place_of(3), (bytes{'1', 'I', 2, 4}));
}

class SwitchedBusTest : public BackplaneTest {
 protected:
  SwitchedBusTest() : BackplaneTest(options()) {}
  // Static, because it runs before the base class is constructed.
  static server_options options() {
    server_options chosen = with_backplanes({backplane_kind::carriers});
    chosen.logic_device = logic_device_kind::qvd4_fet;
    return chosen;
  }
};

// An EEPROM tells how the board switches its buses.
TEST_F(SwitchedBusTest, LightsComeBackAfterASleepThoughTheEepromIsSlowToWake) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_TRUE(shows(0, online));
  EXPECT_TRUE(controller->await(announce(sleep)).good());
  for (const auto& adapter : server.ahci()) adapter->power_cycle();
  server.logic().power_cycle();
  server.logic().bus(5).power_cycle();
  // Refused before the controller resumes, so its first reads fail. The LEDs lost their patterns
  // with the power of bus 5 and can return only if the EEPROM is read again after it heals.
  server.bootstrap_nvram().refuse_reads();
  resume();
  sleep_for(10s);
  server.bootstrap_nvram().heal();
  EXPECT_TRUE(shows(0, online));
}

// With five disks the fifth, disk 4, sits behind the second backplane, away from the mirror and
// the carrier that is flashed.
class TwoBackplanesTest : public BackplaneTest {
 protected:
  TwoBackplanesTest()
      : BackplaneTest(with_backplanes({backplane_kind::carriers, backplane_kind::carriers},
                                      server_with_disks(5))) {}
};

// The reset of a bus reaches all of them.
TEST_F(TwoBackplanesTest, ASilentCarrierDoesntCutOffTheFlashOfAnotherBackplane) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_TRUE(shows(1, online));
  server.carrier(4).make_busy();
  // One that is held back is known as present when its carrier is asked.
  server.drive(4).replace({.size = server.drive(4).blocks() * 512, .security_word = 0x0003});
  ASSERT_TRUE(controller->wait_for_log("Hot-Added Port A4"));
  sleep_for(5s);
  const pending_reply flashed = controller->begin(flash_command(
      carrier_component, 0, microcontroller_firmware(carrier_type_1_image_tag, 9, 1300)));
  // Watches for ten minutes at most, 6000 times 100 ms, and stops once carrier 0 tells the new
  // version. The LED of disk 1 must stay as it is in each round, although the bus is reset
  // meanwhile.
  for (int i = 0; i < 6000 && server.carrier(0).version() != 9; i++) {
    EXPECT_EQ(leds(1), online);
    sleep_for(100ms);
  }
  EXPECT_TRUE(controller->await(flashed).good()) << log_tail();
  // Makes sure that a bus was really reset; otherwise the test would pass without having tried its
  // case.
  EXPECT_TRUE(controller->wait_for_log("Resetting I2C bus 6"));
}

// Each connector is given by its number and its first and last phy, so {2, 4, 7} is connector 2 on
// phys 4 to 7. The two disks must differ, as they become one mirror.
struct wiring {
  const char* name;
  std::vector<sata_connector> connectors;  // a host lists them in any order
  unsigned failed, good;                   // disks
};
// GoogleTest finds this by the type's namespace and uses it to print the parameter; otherwise it
// would print raw bytes.
void PrintTo(const wiring& wires, std::ostream* out) { *out << wires.name; }

class WiringTest : public BackplaneTest, public testing::WithParamInterface<wiring> {
 protected:
  static server_options options() {
    server_options chosen =
        with_backplanes({backplane_kind::carriers, backplane_kind::carriers}, server_with_disks(8));
    chosen.connectors = GetParam().connectors;
    return chosen;
  }
  WiringTest() : BackplaneTest(options()) {}
};

TEST_P(WiringTest, TheFaultLedIsThatOfTheFailedDisk) {
  const auto [name, connectors, failed, good] = GetParam();
  start();
  create({.level = raid_level::raid1, .members = {failed, good}});
  // The disk fails by its own write errors and not by a command that names it, so the controller
  // has to work out by itself whose LED to light.
  server.drive(failed).add_rule({.opcodes = ata_writes, .times = always});
  write(0, 8);
  EXPECT_TRUE(shows(failed, fault));
  EXPECT_TRUE(shows(good, needed));
}

// The cases differ in how a phy leads to a bay. In the second, phys 2 and 3 have a connector of
// their own but belong to the same backplane as phys 0 and 1.
INSTANTIATE_TEST_SUITE_P(
    , WiringTest,
    testing::Values(
        wiring{"another order", {{2, 4, 7}, {1, 0, 3}}, 1, 5},
        wiring{"two connectors of one backplane", {{1, 0, 1}, {2, 2, 3}, {3, 4, 7}}, 2, 4},
        wiring{"the first phys have none", {{port_map_no_connector, 0, 3}, {1, 4, 7}}, 6, 5},
        wiring{"two phys before a connector have none",
               {{1, 0, 3}, {port_map_no_connector, 4, 5}, {2, 6, 7}},
               7,
               6}));

class TarvoTest : public BackplaneTest {
 protected:
  TarvoTest() : BackplaneTest(with_backplanes({backplane_kind::tarvo})) {}
};

TEST_F(TarvoTest, OneMicrocontrollerLightsAllBays) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(8000, 8);
  EXPECT_TRUE(shows(0, online));
  ASSERT_TRUE(controller->write_management(BMIC_BLINK_DRIVE_LEDS, blink(1, 50)).good());
  EXPECT_TRUE(shows(1, online | led_locate));
  controller->cli("test fail_drive 0 7");
  EXPECT_TRUE(shows(0, fault));
  replace_and_hold_rebuild(0);
  EXPECT_TRUE(shows(0, rebuilding));
  server.drive(0).release();
  wait_for(unit_state::ok);
  const std::string image = microcontroller_firmware(tarvo_backplane_image_tag, 9);
  // Addressed to the backplane and not to a carrier, since one microcontroller serves all four
  // bays. The LED of disk 0 must be right after the flash as well.
  EXPECT_TRUE(flash(backplane_component, 0, image).good()) << log_tail();
  EXPECT_EQ(server.backplane_at(0).tarvo().version(), 9);
  EXPECT_TRUE(shows(0, online));
  EXPECT_THAT(controller->cli("tarvo_test show_regs 0"),
              AllOf(HasSubstr("Drive Install Bits ....... 0xF\n"),
                    HasSubstr("ID String: Tarvo Backplane\n")));
}

TEST_F(TarvoTest, AMicrocontrollerThatWasBusyLightsItsBaysSoonAfter) {
  tarvo_microcontroller& tarvo = server.backplane_at(0).tarvo();
  tarvo.make_busy();
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  sleep_for(2min);
  tarvo.make_busy(false);
  sleep_for(1min);
  EXPECT_TRUE(shows(0, online)) << log_tail();
  EXPECT_TRUE(shows(1, online));
  EXPECT_THAT(controller->cli("show box_info 0"), HasSubstr("Tarvo Backplane"));

  // Busy for just the five seconds around the failure, so the fault LED must be sent again after
  // the first try is lost.
  tarvo.make_busy();
  controller->cli("test fail_drive 0 7");
  sleep_for(5s);
  tarvo.make_busy(false);
  sleep_for(1min);
  EXPECT_TRUE(shows(0, fault));
}

TEST_F(TarvoTest, ADiskThatItsPortCantTalkToShowsAFault) {
  start();
  // The new disk has the old one's size and sits in the bay, but no link comes up. The controller
  // can only tell it by the filled bay.
  server.drive(2).replace({.size = server.drive(2).blocks() * 512, .speaks_sata = false});
  ASSERT_TRUE(controller->wait_for_log("Found missing PHY link for D002 at [00]1I:01:03", 4min))
      << log_tail();
  EXPECT_TRUE(shows(2, fault));
  server.drive(2).unplug();
  sleep_for(3min);
  constexpr uint16_t leds_of_third_bay = 42;
  EXPECT_EQ(server.backplane_at(0).tarvo().look_at(leds_of_third_bay), 0) << "it is empty";
}

// Somebody walks to the rack and pulls the disk whose light is on, or the one that an event or the
// management processor names.
class FailingDiskTest : public BackplaneTest, public testing::WithParamInterface<backplane_kind> {
 protected:
  FailingDiskTest() : BackplaneTest(options()) {}
  static server_options options() {
    server_options server = with_backplanes({GetParam()});
    server.management_processor = true;
    return server;
  }

  // The subject's light, its record and its events since the last call, of which there is at least
  // one; and the other disks are in service. A disk that was dead from the start tells no number.
  void expect_all_to_name(unsigned subject, bool has_failed, const char* when,
                          const std::string& serial_number = "") {
    SCOPED_TRACE(when);
    const bytes records = drive_records();
    for (unsigned disk = 0; disk < 4; disk++) {
      SCOPED_TRACE("disk " + std::to_string(disk));
      // A subject that is only expected to fail soon is still in service, so it is held to the
      // same rules as the others.
      const bool out = disk == subject && has_failed;
      // The records follow one another without gaps: that of disk 1 begins at byte 112, and its
      // bay is at 112 + 76 = 188.
      constexpr size_t record_size = 112, flags_at = 2, serial_at = 28, bay_at = 76;
      constexpr uint8_t present = 1;
      const bytes record = part_of(records, disk * record_size, record_size);
      EXPECT_EQ(leds(disk) & fault, out ? fault : 0) << log_tail();
      EXPECT_EQ(record[flags_at] & present, out ? 0 : present);
      EXPECT_EQ(record[bay_at], disk + 1);
      const std::string serial(&record[serial_at], &record[serial_at + 40]);
      EXPECT_TRUE(out || serial.find(server.drive(disk).serial_number()) != serial.npos) << serial;
    }
    const std::string place = ", Port=1I Box=1 Bay=" + std::to_string(subject + 1) + " ";
    // Each holds for an empty list too, hence the first condition. The blank that ends the place
    // keeps Bay=1 from matching Bay=10.
    EXPECT_THAT(next_drive_events(*controller),
                AllOf(Not(IsEmpty()), Each(AllOf(HasSubstr(place), HasSubstr(serial_number)))));
  }

 private:
  bytes drive_records() {
    constexpr uint8_t leave_channel = 2, internal_drives = 0x10;
    constexpr size_t first_record = 36;  // behind a header, three empty sections and a header
    const buffer data(4096);
    const command ask = {
        .cdb = {0x26, 0, leave_channel, internal_drives, 0, 0, BMIC_KIVO_INIT, 0x10, 0, 0},
        .data = data};
    EXPECT_TRUE(controller->run(ask).good());
    // 1024 bytes hold nine whole records of 112 bytes, more than the four that are looked at.
    return part_of(data.bytes(4096), first_record, 1024);
  }
};
INSTANTIATE_TEST_SUITE_P(Kinds, FailingDiskTest,
                         testing::Values(backplane_kind::carriers, backplane_kind::tarvo));

TEST_P(FailingDiskTest, LightsEventsAndTheProcessorNameTheSameDisk) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  // Drops the events of the set-up, so that those checked later can all be held to name disk 1.
  next_drive_events(*controller);
  server.drive(1).hang();
  write(0, 100);
  sleep_for(1min);
  expect_all_to_name(1, true, "it hangs", " SN=" + server.drive(1).serial_number());
  restart();
  sleep_for(70s);  // the first look for missing links comes after a minute
  expect_all_to_name(1, true, "after a restart");
  server.drive(1).replace();
  sleep_for(5s);
  server.drive(1).hang();
  sleep_for(3min);
  expect_all_to_name(1, true, "its replacement is dead on arrival");
  server.drive(1).unplug();
  sleep_for(5s);
  // The same disk comes back, still hanging, so the fault has to stay with its bay although a plug
  // event came in between.
  server.drive(1).plug();
  sleep_for(3min);
  expect_all_to_name(1, true, "the dead one is pulled and put back");
  server.drive(1).replace({.size = server.drive(1).blocks() * 512, .speaks_sata = false});
  sleep_for(4min);
  expect_all_to_name(1, true, "its replacement gets no link");
  restart();
  sleep_for(4min);
  expect_all_to_name(1, true, "after another restart");
  server.drive(1).wake();
  server.drive(1).replace({.size = server.drive(1).blocks() * 512});
  wait_for(unit_state::ok);
  sleep_for(1min);
  expect_all_to_name(1, false, "it is replaced");
}

TEST_P(FailingDiskTest, ADiskThatWillFailSoonIsNamedAtEveryStart) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  next_drive_events(*controller);
  server.drive(1).set_health({.failing = true});
  // Each round reads the events since the round before, and there must be at least one. So the
  // warning has to be given again after the restart, not just once.
  for (const char* when : {"it is noticed", "after a restart"}) {
    sleep_for(3min);
    expect_all_to_name(1, false, when, " SN=" + server.drive(1).serial_number());
    EXPECT_TRUE(leds(1) & led_predicted_failure) << when;
    restart();
  }
}

// The background asks the slow disk for its temperature every minute.
TEST_P(FailingDiskTest, ALocateLightMovesAtOnceBesideASlowDisk) {
  start();
  server.drive(3).delay(20s);
  // Each request lasts three seconds and a round one to five. After a round without a pause the
  // old request would still have a second to run when it is checked, so the new one must have
  // ended it. The 40 rounds take 120 seconds, long enough to meet the background's question to
  // disk 3.
  for (unsigned i = 0; i < 40; i++) {
    const unsigned wanted = i % 2, other = 1 - wanted;
    ASSERT_TRUE(controller->write_management(BMIC_BLINK_DRIVE_LEDS, blink(wanted, 30)).good());
    sleep_for(1s);
    EXPECT_TRUE(leds(wanted) & led_locate);
    EXPECT_FALSE(leds(other) & led_locate);
    sleep_for(i % 5 * 1s);
  }
  server.drive(3).delay(0s);
}

}  // namespace
