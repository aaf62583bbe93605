// Disks in the bays of I2C backplanes: where they sit, what their LEDs show, and what their
// carriers remember.
#include <gmock/gmock.h>

#include <numeric>

#include "src/base/management_codes.h"
#include "src/encl/i2c_backplane/microcontroller_protocol.h"
#include "tests/system/fixtures/backplane_fixture.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/messages.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

using bytes = std::vector<uint8_t>;

constexpr uint8_t online = led_online, fault = led_fault;
constexpr uint8_t needed = led_online | led_do_not_remove;
constexpr uint8_t rebuilding = led_online | led_rebuilding;

constexpr uint8_t carrier_component = 1, backplane_component = 2;

bytes blink(unsigned disk, uint32_t tenths) {
  bytes data(276);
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
  EXPECT_TRUE(shows(1, online)) << "it blinks for five seconds";

  controller->cli("test fail_drive 0 7");
  EXPECT_TRUE(shows(0, fault));
  EXPECT_TRUE(shows(1, needed));

  replace_and_hold_rebuild(0);
  EXPECT_TRUE(shows(0, rebuilding));
  server.drive(0).release();
  wait_for(unit_state::ok);
  EXPECT_TRUE(shows(0, online));
  EXPECT_TRUE(shows(1, online));
  EXPECT_THAT(controller->log(), Not(HasSubstr("invalid box index")));
}

TEST_F(BackplaneTest, ACarrierThatWasBusyShowsItsDisksStateSoonAfter) {
  server.carrier(0).make_busy();
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_TRUE(shows(1, online));
  server.carrier(0).make_busy(false);
  sleep_for(1min);
  EXPECT_TRUE(shows(0, online)) << "it was silent at the start";

  server.carrier(0).make_busy();
  controller->new_log();
  controller->cli("test fail_drive 0 7");
  sleep_for(5min);
  const std::string log = controller->new_log(), alert = "attempt to set led state (0x1) for D000";
  ASSERT_THAT(log, HasSubstr(alert));
  EXPECT_EQ(log.find(alert), log.rfind(alert)) << "it was told more than once";
  EXPECT_EQ(leds(0), online);
  server.carrier(0).make_busy(false);
  sleep_for(1min);
  EXPECT_TRUE(shows(0, fault));
}

TEST_F(BackplaneTest, ACarrierRemembersTheFirstFailureOfItsDisk) {
  start();
  const bytes found = server.carrier(0).memory();
  EXPECT_EQ(found[0], 0x01);
  EXPECT_EQ(found[2], 0xEB);
  EXPECT_EQ(found[3], 0x04);
  EXPECT_EQ(found[121], 0x02);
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

TEST_F(BackplaneTest, NoOffsetLeadsAroundACarriersEnd) {
  start();
  const bytes memory = server.carrier(0).memory();
  EXPECT_THAT(controller->cli("yc_test readd 0 272 16"), HasSubstr("Invalid offset=272\n"));
  EXPECT_THAT(controller->cli("yc_test readd 0 200 256"), HasSubstr("Invalid offset=200\n"));
  EXPECT_THAT(controller->cli("yc_test writed 0 384 1 4"), HasSubstr("Invalid offset=384\n"));
  EXPECT_EQ(server.carrier(0).memory(), memory);
  EXPECT_THAT(controller->cli("yc_test readd 0 128 256"), Not(HasSubstr("Invalid")));
}

TEST_F(BackplaneTest, ACarrierIsFlashedByTheHost) {
  start();
  EXPECT_TRUE(shows(0, 0));
  const std::string image = microcontroller_firmware(carrier_type_1_image_tag, 9);
  EXPECT_TRUE(flash(carrier_component, 1, image).good()) << log_tail();
  EXPECT_EQ(server.carrier(1).version(), 9);
  const reply refusal = flash(carrier_component, 0, image.substr(0, image.size() / 2));
  EXPECT_EQ(refusal.sense_key(), 3);
  EXPECT_EQ(refusal.asc(), 0x11);
  EXPECT_EQ(server.carrier(0).version(), 6);
}

TEST_F(BackplaneTest, DisksWorkBehindABackplaneWithASpoiltRecord) {
  server.backplane_at(0).memory().overwrite(127, bytes{0});
  start();
  EXPECT_THAT(controller->log(),
              AllOf(HasSubstr("i2c bp map: connected=0x000F ACK=0x0001 pass=0x0000\n"),
                    HasSubstr("Unknown BP:1.  No Backplane:FE\n")));
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 8);
  server.drive(0).replace();
  wait_for(unit_state::degraded);
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, 8));
}

TEST_F(BackplaneTest, AnEmptyCarrierIsADiskWithoutALink) {
  server.carrier(2).stay_behind();
  start();
  controller->new_log();
  server.drive(2).unplug();
  ASSERT_TRUE(controller->wait_for_log("Found missing PHY link for D002 at [00]1I:01:03", 3min))
      << log_tail();
  sleep_for(3s);
  EXPECT_EQ(server.carrier(2).leds(), fault);
  sleep_for(3min);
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
  server.logic().lose_events();
  controller->cli("test fail_drive 0 7");
  const auto begin = now();
  while (unit().status().state != unit_state::ok && now() - begin < 10min) {
    EXPECT_TRUE(holds(0, 1000));
    sleep_for(1s);
  }
  EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
  EXPECT_LT(now() - begin, 5min);
  server.logic().heal();
  sleep_for(11min);
  EXPECT_TRUE(shows(1, online));
  EXPECT_TRUE(shows(2, online));
}

TEST_F(BackplaneTest, ARescanLeavesEveryDiskInItsBay) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_TRUE(shows(0, online));
  const auto lights_go_out = [&] { server.logic().bus(5).power_cycle(); };
  const auto lights_come_back = [&] {
    for (const unsigned disk : {0, 1}) EXPECT_TRUE(shows(disk, online));
  };
  lights_go_out();
  ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
  server.drive(3).unplug();
  server.drive(3).plug(1s);
  sleep_for(3s);
  ASSERT_TRUE(controller->run(release_hot_plug_events()).good());
  lights_come_back();
  lights_go_out();
  constexpr uint8_t restart_of_the_cache = 22;
  EXPECT_TRUE(
      controller->write_management(BMIC_FLUSH_CACHE, {0, restart_of_the_cache, 0, 0}).good());
  lights_come_back();
  EXPECT_THAT(controller->cli("show bp_data"), HasSubstr("SIM BACKPLANE 4 BAY"));
}

TEST_F(BackplaneTest, AScanIsAnsweredWithEveryDiskInItsBay) {
  start();
  const auto place_of = [&](uint8_t disk) {
    buffer data(2560);
    EXPECT_TRUE(controller->read_management(BMIC_ID_PHYS_DRIVE, data, {disk}).good());
    return bytes(data.data() + 112, data.data() + 116);
  };
  const bytes first = place_of(0), last = place_of(3);
  EXPECT_EQ(last, (bytes{'1', 'I', 1, 4}));
  ASSERT_TRUE(controller->run(scan_for_devices()).good());
  EXPECT_EQ(place_of(0), first);
  EXPECT_EQ(place_of(3), last);
  sleep_for(1min);
  EXPECT_EQ(place_of(3), last);
}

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
  for (int i = 0; i < 6000 && server.carrier(0).version() != 9; i++) {
    EXPECT_EQ(leds(1), online);
    sleep_for(100ms);
  }
  EXPECT_TRUE(controller->await(flashed).good()) << log_tail();
  EXPECT_TRUE(controller->wait_for_log("Resetting I2C bus 6"));
}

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

  tarvo.make_busy();
  controller->cli("test fail_drive 0 7");
  sleep_for(5s);
  tarvo.make_busy(false);
  sleep_for(1min);
  EXPECT_TRUE(shows(0, fault));
}

TEST_F(TarvoTest, ADiskThatItsPortCantTalkToShowsAFault) {
  start();
  server.drive(2).replace({.size = server.drive(2).blocks() * 512, .speaks_sata = false});
  ASSERT_TRUE(controller->wait_for_log("Found missing PHY link for D002 at [00]1I:01:03", 4min))
      << log_tail();
  EXPECT_TRUE(shows(2, fault));
}

}  // namespace
