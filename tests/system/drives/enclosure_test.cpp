// SAS enclosures that an enclosure processor (SEP) manages, behind the test's own adapter.
#include <gmock/gmock.h>

#include <numeric>
#include <random>

#include "src/hw/board/board_id.h"
#include "tests/system/fixtures/drive_events.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/sas_adapter.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

using sas_link = sas_adapter::link;

// Phy 4 + n of an expander is slot n of the box, and a drive there becomes drive 8 + n: phy 6 is
// slot 2, drive D010 and, as bays count from 1, bay 3.
constexpr uint8_t first_bay = 4, sep_phy = 8;  // as phys of an expander
constexpr unsigned drive_in_first_bay = 8;
constexpr uint8_t power_supply = 0x02, fan = 0x03, sensor = 0x04, drive_slot = 0x17;
// States for byte 0 of an element. The log repeats the same numbers, as in "Critical Condition
// Detected (0x2)".
constexpr uint8_t ok = 0x01, critical = 0x02, not_installed = 0x05;

// What a slot's element is asked for, as its bytes 1 to 3.
constexpr std::array<uint8_t, 3> shows_ok = {0x80, 0, 0}, shows_fault = {0, 0, 0x20},
                                 shows_activity = {0, 0x80, 0};

// A test first sets up the processors, then calls start(), then plugs modules and drives in.
// Nothing is plugged in by start(), so every test decides when the box appears.
class EnclosureTest : public UnitTest {
 protected:
  EnclosureTest() : UnitTest(server_with_disks(2)) {
    // With fewer phys the device table has room for two modules.
    host_port_map& map = server.shared_info().port_map;
    map.signature = port_map_signature;
    map.version = 1;
    map.record_count = 2;
    // The last byte brings the sum of a record to 0 modulo 256, so a change to another field has
    // to be balanced there. Here 0xFE + 0x20 + 2 + 1 + 3 + 0xDC = 0x200, and in the next record
    // 0xFE + 0x20 + 3 + 2 + 4 + 7 + 0xD2 = 0x200.
    map.record[0] = {0xFE, 0x20, 2, 0, 0, 0, 1, 0, {}, 0, 3, {}, 0xDC};
    map.record[1] = {0xFE, 0x20, 3, 0, 0, 0, 2, 0, {}, 4, 7, {}, 0xD2};

    for (sas_expander* const each : {&expander, &second_expander}) {
      each->phys.push_back({.connector_type = 0x02});
      // Both expanders carry one box id, since they stand for two modules of the same box: the
      // tests expect both under enclosure 1.
      each->box_id = 0x1000;
    }
    sep.manage(expander);
    second_sep.manage(second_expander);
  }

  void start() {
    load();
    // The adapter needs the controller that load() leaves behind, and has to be there before the
    // controller starts. A failed ASSERT here ends only start(), and the test's body goes on.
    sas.emplace(*controller);
    ASSERT_TRUE(controller->start()) << log_tail();
    ASSERT_TRUE(controller->wait_for_log("SAS cabling: OK", 5min)) << log_tail();
    sleep_for(5s);
  }
  // A new drive is left alone for 10 s.
  void settle() { sleep_for(15s); }

  // Without a parent link the expander hangs on the adapter itself, at the given phy. The link
  // that comes back is the parent for drives in this module, and pulling it takes the module away.
  // The caller has to wait with settle(), so that two modules can also come close together.
  sas_link& plug_module(sas_expander& module, sas_enclosure_processor& processor, uint8_t phy) {
    sas_link& link = sas->plug(module, nullptr, phy);
    sas->plug(processor, &link, sep_phy);
    return link;
  }
  sas_link& plug_box() {
    sas_link& box = plug_module(expander, sep, 4);
    settle();
    return box;
  }

  // Byte 0, the element's state, is left out, so the result compares directly with shows_ok and
  // its neighbours. Slots count from 0.
  std::array<uint8_t, 3> slot_leds(sas_enclosure_processor& processor, size_t slot) {
    const auto& element = processor.part(drive_slot, slot);
    return {element[1], element[2], element[3]};
  }

  sas_expander expander{0x5000'0000'0000'1000};
  sas_expander second_expander{0x5000'0000'0000'2000};
  sas_disk disk{0x5000'0000'0000'3000};
  sas_disk second_disk{0x5000'0000'0000'5000};
  sas_enclosure_processor sep{0x5000'0000'0000'4000};
  sas_enclosure_processor second_sep{0x5000'0000'0000'6000};
  // Empty until start(). As the last member it is destroyed first, while the devices plugged into
  // it still exist.
  std::optional<sas_adapter> sas;
};

TEST_F(EnclosureTest, SlotsKnowTheirDrivesAndShowTheirState) {
  start();
  sas_link& box = plug_box();
  sas->plug(disk, &box, first_bay);
  sas->plug(second_disk, &box, first_bay + 2);
  settle();
  EXPECT_THAT(controller->log(),
              AllOf(HasSubstr("Enclosure 1 1st IO module(# 1) with SEP D025 detected\n"),
                    Not(HasSubstr("invalid box index"))));
  EXPECT_THAT(
      controller->cli("test ses_index"),
      AllOf(HasSubstr("  1, D008,        1,  1,\n"), HasSubstr("  1, D010,        3,  3,\n"),
            HasSubstr("PASSED: Enclosure SES index and bay check, status=0x00\n")));
  EXPECT_THAT(controller->cli("test encl_exp"), HasSubstr("PASSED: Enclosure-Expander check"));
  // A drive that belongs to no unit shows activity. The same slot turns to ok once a unit uses the
  // drive, and to fault when the drive is failed.
  EXPECT_EQ(slot_leds(sep, 0), shows_activity);

  create({.level = raid_level::raid1, .members = {drive_in_first_bay, drive_in_first_bay + 2}});
  sleep_for(5s);
  EXPECT_EQ(slot_leds(sep, 0), shows_ok);
  controller->cli("test fail_drive 8 7");
  sleep_for(5s);
  EXPECT_EQ(slot_leds(sep, 0), shows_fault);
  EXPECT_EQ(slot_leds(sep, 2), shows_ok);

  constexpr uint8_t test_of_lights = 15, begin = 32, end = 64;
  // The test of the lights has a command for its begin and one for its end. What the slots show in
  // between isn't checked, only that they show the drives' states again afterwards.
  for (const uint8_t part : {begin, end}) {
    const command run_test = {.cdb = {0x27, 0, 0, 0, 0, 0, BMIC_DIAGS_PASS_THRU, 0, 0xD1, 1},
                              .data = buffer({test_of_lights, 0, part, 0, 1, 0, 0, 0})};
    EXPECT_TRUE(controller->run(run_test).good());
    sleep_for(5s);
  }
  EXPECT_EQ(slot_leds(sep, 0), shows_fault);
  EXPECT_EQ(slot_leds(sep, 2), shows_ok);
}

TEST_F(EnclosureTest, ANewDiskThatDoesntAnswerIsLitAndNamed) {
  struct : sas_disk {
    using sas_disk::sas_disk;
    // Every command, the first inquiry included, ends with sense key 4 (hardware error) and code
    // 0x44, so the disk has a link but never gives an identity.
    sas_answer serve(const bytes&, const bytes&) override { return {.sense = {4, 0x44, 0}}; }
  } dead{0x5000'0000'0000'7000};
  start();
  sas_link& box = plug_box();
  sas->plug(disk, &box, first_bay);
  settle();
  // Takes away the events of the healthy disk, because ElementsAre below accepts exactly one
  // event.
  next_drive_events(*controller);
  sas->plug(dead, &box, first_bay + 2);
  sleep_for(2min);
  EXPECT_EQ(slot_leds(sep, 2), shows_fault);
  EXPECT_EQ(slot_leds(sep, 0), shows_activity);
  const std::vector<std::string> events = next_drive_events(*controller);
  EXPECT_THAT(events, ElementsAre(AllOf(HasSubstr("failure"), HasSubstr(" Box=1 Bay=3 "))));
}

TEST_F(EnclosureTest, ChangesOfFansSuppliesAndSensorsAreEvents) {
  start();
  plug_box();
  // Drops what was logged so far, so that the next new_log() holds only what the changes below
  // cause.
  controller->new_log();
  sep.part(fan, 1)[0] = critical;
  sep.part(power_supply, 0)[0] = critical;
  // A sensor warns through a bit in its byte 3. Its state in byte 0 stays as it was, so a look at
  // byte 0 alone would miss this.
  sep.part(sensor, 0)[3] = 0x04;
  sleep_for(2min);
  EXPECT_THAT(controller->new_log(),
              AllOf(HasSubstr("Fan State Changed: Box 1 Element 1 Module 1 is Critical Condition "
                              "Detected (0x2) and it was No Error (0x1)\n"),
                    HasSubstr("Power Supply State Changed: Box 1 Element 0 Module 0 is Critical"),
                    HasSubstr("Temp Sensor State Changed: Box 1 Element 0 Module 0 is Warning")));
  sep.part(fan, 1)[0] = not_installed;
  sep.part(power_supply, 0)[0] = ok;
  sep.part(sensor, 0)[3] = 0;
  sleep_for(2min);
  EXPECT_THAT(controller->new_log(),
              AllOf(HasSubstr("is Not Installed (0x5)"), HasSubstr("Power Supply State Changed"),
                    HasSubstr("is Ok and it was Warning\n")));
}

TEST_F(EnclosureTest, AStatusPageThatIsCutIsNoNews) {
  start();
  plug_box();
  controller->new_log();
  unsigned cut = 0;
  sep.spoil = [&](uint8_t code, bytes& page) {
    // Leaves other pages alone, and short ones too, so that a counted cut takes away at least 4
    // bytes: 20 become 16. After two cuts the pages arrive whole again, and the comparison with
    // the state before the cuts must find no change.
    if (code != 0x02 || page.size() < 20 || cut == 2) return;
    page.resize(16);  // the header still tells of all
    cut++;
  };
  sleep_for(5min);
  // Shows that the page was read and cut twice. Without this the missing log line would prove
  // nothing.
  EXPECT_EQ(cut, 2u);
  EXPECT_THAT(controller->new_log(), Not(HasSubstr("State Changed")));
}

TEST_F(EnclosureTest, TheSecondModuleTakesOverAndKeepsTheLeds) {
  sep.process = 1;
  second_sep.process = 2;
  start();
  sas_link& first = plug_box();
  sas_link& second = plug_module(second_expander, second_sep, 5);
  settle();
  sas->plug(disk, &first, first_bay);
  // The same disk is plugged into both modules, so it can still be reached after the first one is
  // pulled. The write and the read further down depend on that.
  sas->plug(disk, &second, first_bay, 1);
  settle();
  create({.members = {drive_in_first_bay}});
  sleep_for(5s);
  EXPECT_EQ(slot_leds(sep, 0), shows_ok);

  controller->new_log();
  sas->pull(first);
  settle();
  EXPECT_THAT(controller->new_log(), ContainsRegex("SEP D02[0-9] is primary for enclosure 1\\.\n"));
  // The second processor was not asked for this light by a new event of the drive: it has to
  // receive the state when it takes over.
  EXPECT_EQ(slot_leds(second_sep, 0), shows_ok);
  write(0, 8);
  EXPECT_TRUE(holds(0, 8));

  plug_module(expander, sep, 4);
  settle();
  EXPECT_THAT(controller->new_log(), HasSubstr("Enclosure 1 dual IO modules detected"));
}

TEST_F(EnclosureTest, AModuleThatIsReplacedManagesTheBoxBesideAFailedOne) {
  sep.process = 1;
  second_sep.process = 2;
  start();
  plug_box();
  sas_link& second = plug_module(second_expander, second_sep, 5);
  settle();
  // Stays in place to the end of the test, so the first module keeps failing and the answer at the
  // end has to come through the replaced second one.
  sep.spoil = [](uint8_t code, bytes& page) {
    if (code == 0x02) page.clear();
  };
  ASSERT_TRUE(controller->wait_for_log("is primary for enclosure 1.", 10min)) << log_tail();
  sas->pull(second);
  settle();
  plug_module(second_expander, second_sep, 5);
  settle();
  EXPECT_THAT(controller->cli("show ses_control_page 1"), HasSubstr("(Control Element)"));
}

TEST_F(EnclosureTest, LedsThatTheSepRefusedAreSentAgain) {
  start();
  sas->plug(disk, &plug_box(), first_bay);
  settle();
  sep.refuses_control = true;
  create({.members = {drive_in_first_bay}});
  sleep_for(5s);
  // The refused request leaves the old light on. Nothing happens to the drive after the refusal
  // ends, so the later change to ok comes from a repeated request.
  EXPECT_EQ(slot_leds(sep, 0), shows_activity);
  sep.refuses_control = false;
  sleep_for(2min);
  EXPECT_EQ(slot_leds(sep, 0), shows_ok);
}

TEST_F(EnclosureTest, AStatusPageThatIsTooShortLeavesTheBoxUnmanaged) {
  // With one group left the page needs 8 bytes of header, 4 for the group as a whole and 4 for
  // each of 4 slots, which is 28.
  sep.groups.resize(1);
  sep.spoil = [](uint8_t code, bytes& page) {
    if (code != 0x02) return;
    page.resize(24);
    // The length counts what follows the first 4 bytes, 24 - 4 = 20. So the page agrees with
    // itself and is refused for being one slot short, not for a wrong length.
    page[3] = 20;
  };
  start();
  sas_link& box = plug_box();
  sas->plug(disk, &box, first_bay);
  settle();
  EXPECT_THAT(controller->log(), AllOf(HasSubstr("Invalid page length of 24 < 28 for 4 bays"),
                                       HasSubstr("Enclosure 1 has non operational SEP D025\n")));
  // A unit on a drive of this box can still be created, although no lights can be set for it.
  create({.members = {drive_in_first_bay}});
}

TEST_F(EnclosureTest, ASlotWithoutALinkIsReportedAfterHalfAMinute) {
  start();
  plug_box();
  controller->new_log();
  // Slot 1 belongs to D009 and to bit 1 of the map, hence the 0x02 below.
  sep.part(drive_slot, 1)[0] = ok;  // its drive is there, and silent
  ASSERT_TRUE(controller->wait_for_log("Found missing PHY link for D009 at [01]", 4min))
      << log_tail();
  sleep_for(5s);
  EXPECT_EQ(slot_leds(sep, 1), shows_fault);
  EXPECT_THAT(controller->cli("show box_info 1"), ContainsRegex("drive_missing_map +.*0x02"));
  sep.part(drive_slot, 1)[0] = not_installed;
  sleep_for(3min);
  EXPECT_THAT(controller->cli("show box_info 1"), Not(ContainsRegex("drive_missing_map +.*0x02")));
}

TEST_F(EnclosureTest, CarriersBehindTheMakersSepKeepTheirDrivesRecord) {
  sep.vendor = "VANTOR";
  sep.features = {0x04, 0};
  sep.has_host_mode = true;
  // Naming the entry is enough to create it. Carriers count from 1, so carrier 1 holds the drive
  // that slot_leds() knows as slot 0.
  for (uint8_t bay = 1; bay <= 4; bay++) sep.carriers[bay];
  start();
  sas_link& box = plug_box();
  EXPECT_EQ(sep.host_mode, 1);
  sas->plug(disk, &box, first_bay);
  settle();
  // A reference, so the checks after the failure see the new content without another look-up.
  const bytes& eeprom = sep.carriers[1].eeprom;
  EXPECT_EQ(eeprom[2], 0xEB);
  controller->cli("test fail_drive 8 7");
  sleep_for(5s);
  EXPECT_EQ(eeprom[2], 0xEC);
  // The 7 is the second argument of the fail_drive command above.
  EXPECT_EQ(eeprom[45], 0x07);
  EXPECT_EQ(sep.carriers[1].registers[11], 1);
}

TEST_F(EnclosureTest, DebugCommandsShowPagesAndLightSlots) {
  sep.product = "VD3600";  // it describes its parts
  start();
  sas_link& box = plug_box();
  sas->plug(disk, &box, first_bay);
  settle();
  EXPECT_THAT(controller->cli("show ses_pages all"),
              AllOf(HasSubstr("E001 IO:0\n"), HasSubstr("Status Page Header:\n"),
                    HasSubstr(" array device\n"), HasSubstr("3 (Additional Status Element)\n")));
  EXPECT_THAT(controller->cli("show devices"), ContainsRegex("PWR1 +,1\\.07\n.*FAN1 +,2\\.03\n"));
  EXPECT_THAT(controller->cli("show ses_control_page 1"), HasSubstr("(Control Element)"));
  EXPECT_THAT(controller->cli("show most"), HasSubstr("### 'show box_info' ###\nE001:\n"));
  EXPECT_THAT(controller->cli("show box_info 17"),
              HasSubstr("Invalid enclosure specified E017 (MAX E017)\n"));
  EXPECT_THAT(controller->cli("show bay_enumeration"), HasSubstr("1 Based"));
  EXPECT_THAT(controller->cli("test ses_led drive=8 fault=1"),
              AllOf(HasSubstr("Element 1 (Control Type=array device)\n"),
                    HasSubstr("PASSED: SES page send\n")));
  // The drive is healthy and in no unit, so the fault light can only come from the command.
  EXPECT_EQ(slot_leds(sep, 0), shows_fault);
}

TEST_F(EnclosureTest, ARescanFindsTheBoxAgainAndReadsItsBackplanes) {
  bytes record(256);
  std::ranges::copy(bytes{2, 1, 1, 0x23, 4, 4, 0, 0, 'C', 'O', 'P', 'Y'}, record.begin());
  // Makes the bytes sum to 0 modulo 256: those copied in add up to 362, byte 127 becomes 150, and
  // 362 + 150 = 512. It is still zero while the sum is taken.
  record[127] = static_cast<uint8_t>(-std::accumulate(record.begin(), record.end(), 0));
  sep.product = "VT Server BP";
  // The second record is filled with ones. Its bytes 0 to 127 sum to 128 and not to 0, which gives
  // the checksum message for slot 1.
  sep.backplane_records = {record, bytes(256, 1)};
  start();
  sas_link& box = plug_box();
  sas->plug(disk, &box, first_bay);
  settle();
  create({.members = {drive_in_first_bay}});
  ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
  // Has to happen between the hold and the release, so that its event is lost and the release
  // leads to a scan of everything.
  sas->plug(second_disk, &box, first_bay + 1);
  sleep_for(1s);  // only a missed event makes it look
  controller->new_log();
  ASSERT_TRUE(controller->run(release_hot_plug_events()).good());
  ASSERT_TRUE(controller->wait_for_log("Enclosure 1 1st IO module", 1min)) << log_tail();
  sleep_for(15s);
  EXPECT_THAT(controller->new_log(),
              HasSubstr("NVRAM checksum not valid (backplane NVRAM slot=1)\n"));
  EXPECT_THAT(controller->cli("show devices"), HasSubstr("2I[01]:COPY"));
  EXPECT_EQ(slot_leds(sep, 0), shows_ok);
  // The second disk gets its light although its arrival was never reported as an event.
  EXPECT_EQ(slot_leds(sep, 1), shows_activity);
}

TEST_F(EnclosureTest, DiagnosticsCountReadAndSetElements) {
  start();
  plug_box();
  const auto ask = [&](uint8_t function, uint8_t type, const buffer& data, bool writes = false) {
    const uint8_t opcode = writes ? 0x27 : 0x26, device_functions = 0x80, sep_index = 25;
    return controller->run({.cdb = {opcode, 0, sep_index, 0, type, 0, 0x42, 0, device_functions,
                                    function, 0, 0, 0, 0, 0, 0},
                            .data = data});
  };
  const buffer count(1), statuses(10);
  EXPECT_TRUE(ask(17, fan, count).good());
  EXPECT_EQ(count.bytes(1), bytes{2});
  sep.part(power_supply, 1) = {critical, 0, 0, 0x40};
  EXPECT_TRUE(ask(18, power_supply, statuses).good());
  // Five bytes come back for each of the two supplies: the four of the element and a zero.
  EXPECT_EQ(statuses.bytes(10), (bytes{ok, 0, 0, 0, 0, critical, 0, 0, 0x40, 0}));
  // Four bytes for each of the four slots. The first has 0x80 set, which selects the element for
  // change, so slot 0 loses its activity light although nothing is switched on for it.
  const bytes second_slot_faulty = {0x80, 0, 0, 0, 0x80, 0, 0, 0x20, 0x80, 0, 0, 0, 0x80, 0, 0, 0};
  EXPECT_TRUE(ask(19, drive_slot, buffer(second_slot_faulty), true).good());
  EXPECT_EQ(slot_leds(sep, 0), (std::array<uint8_t, 3>{}));
  EXPECT_EQ(slot_leds(sep, 1), shows_fault);
}

// Whatever a SEP sends, and whenever it is pulled.
TEST_F(EnclosureTest, NoPageIsBelieved) {
  // Seeded from the kernel's options, so a failing run can be repeated with the same seed.
  std::mt19937_64 random(server.kernel().options().seed);
  uint32_t spoilt = 0;
  // Spoils about one page in four. The cut may leave anything from no bytes to the whole page. The
  // random bytes start at index 4, so the page code and the length survive, and in about half of
  // the cases the length is then fitted to the cut.
  const auto spoil = [&](uint8_t, bytes& page) {
    if (random() % 4) return;
    spoilt++;
    const bool keeps_length = random() % 2;
    if (random() % 2) page.resize(random() % (page.size() + 1));
    // The test for more than 4 bytes also keeps the remainder below from dividing by zero.
    for (int i = 0; i < 3 && page.size() > 4; i++)
      page[4 + random() % (page.size() - 4)] = uint8_t(random());
    if (!keeps_length && page.size() >= 4) page[3] = uint8_t(page.size() - 4);
  };
  sep.spoil = second_sep.spoil = spoil;
  start();
  // Taken after the start and before the first box, as the level that must be reached again after
  // the last round.
  const auto pools = pool_levels::of(*controller);
  for (int round = 0; round < 12; round++) {
    sas_link& first = plug_module(expander, sep, 4);
    sas_link& second = plug_module(second_expander, second_sep, 5);
    sas->plug(disk, &first, first_bay);
    // Up to 200 s, so the pull may hit a module that is barely seen, one in the middle of its
    // set-up or one long in use.
    sleep_for(std::chrono::milliseconds(random() % 200'000));
    controller->cli("show box_info all");
    controller->cli("show ses_pages all");
    sas->pull(first);
    // Under 3 s, so the second module may go while it is still taking over from the first.
    sleep_for(std::chrono::milliseconds(random() % 3'000));
    sas->pull(second);
    sleep_for(20s);
  }
  EXPECT_GT(spoilt, 20u);
  EXPECT_EQ(pools->missing_from(*controller), "");
}

}  // namespace
