// Expanders, enclosure processors and SAS disks, behind the test's own adapter.
#include <gmock/gmock.h>

#include <random>

#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/phy_events.h"
#include "tests/system/fixtures/sas_adapter.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

using sas_link = sas_adapter::link;

constexpr uint8_t first_bay = 4;             // as a phy of an expander
// Holds for a box plugged straight into the controller. Behind a second expander the same bay
// comes out as 18 in the test of the zoned switch.
constexpr unsigned drive_in_first_bay = 14;  // behind the indexes of the controller's phys
constexpr unsigned first_expander = 26;
constexpr uint8_t synchronize_cache = 0x35;

// Beside two SATA disks.
class SasTest : public UnitTest {
 protected:
  SasTest() : UnitTest(server_with_disks(2)) {}

  // Stops short of the start, so that a test can plug devices which the controller then finds
  // while it starts.
  void load_with_adapter() {
    load();
    sas.emplace(*controller);
  }
  void start_with_adapter() {
    load_with_adapter();
    ASSERT_TRUE(controller->start()) << log_tail();
  }
  // A new drive is left alone for 10 s.
  void settle() { sleep_for(15s); }

  // Returns the expander's link.
  sas_link& start_and_plug_disk_in_box() {
    // The box is plugged only after the start, because an expander that is present during the
    // start has all devices disabled.
    start_with_adapter();
    sas_link& box = sas->plug(expander, nullptr, 4);
    sas->plug(disk, &box, first_bay);
    settle();
    return box;
  }
  // Its first member is a disk on the controller's own phy 6.
  sas_link& create_mirror() {
    sas_link& first_member = sas->plug(second_disk, nullptr, 6);
    settle();
    // Drive 14 must exist by now, so start_and_plug_disk_in_box has to run first. The returned
    // link lets a test pull the first member and leave the disk in the box as the only copy.
    create({.level = raid_level::raid1, .members = {6, drive_in_first_bay}, .cached = false});
    return first_member;
  }

  // Forces a new discovery by plugging the enclosure while hot plug events are held. It stays
  // plugged, so the controller's phy 7 must be free before the call.
  void rescan() {
    ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
    sas->plug(enclosure, nullptr, 7);  // only a missed event makes it look
    sleep_for(1s);
    // Reads off what has been logged so far, so that the discovery message looked for below
    // belongs to the release.
    controller->new_log();
    ASSERT_TRUE(controller->run(release_hot_plug_events()).good());
    ASSERT_THAT(controller->new_log(), HasSubstr("Starting back-end device discovery"));
  }

  std::string devices() { return controller->cli("show devices"); }
  std::string check() { return controller->cli("phy check_errors"); }

  sas_expander expander{0x5000'0000'0000'1000};
  sas_expander second_expander{0x5000'0000'0000'2000};
  sas_disk disk{0x5000'0000'0000'3000};
  sas_disk second_disk{0x5000'0000'0000'5000};
  sas_disk third_disk{0x5000'0000'0000'6000};
  sas_enclosure_processor enclosure{0x5000'0000'0000'4000};
  std::optional<sas_adapter> sas;
};

TEST_F(SasTest, AnExpanderOrAnEnclosureAtTheStartDisablesAllDevices) {
  enclosure.phys = 255;
  // Each round loads again and builds a new adapter, so the expander's round starts without the
  // enclosure.
  for (sas_device* const intruder : std::initializer_list<sas_device*>{&enclosure, &expander}) {
    load_with_adapter();
    sas_link& plugged = sas->plug(*intruder, nullptr, 4);
    if (intruder == &expander) sas->plug(disk, &plugged, first_bay);
    ASSERT_TRUE(controller->start()) << log_tail();
    EXPECT_THAT(controller->log(),
                HasSubstr("Disabled all devices because an expander was detected"));
    EXPECT_THAT(devices(), Not(ContainsRegex("D0[012][0-9] ")));
    EXPECT_FALSE(unit().create({.members = {0}}).good());
    // Only the devices are disabled: the controller itself still has to answer commands.
    EXPECT_TRUE(controller->run({.cdb = {0x12, 0, 0, 0, 36, 0}, .data = buffer(36)}).good());
    EXPECT_THAT(controller->cli("phy enable_index 0 1"), HasSubstr("despite persistent setting"));
    EXPECT_THAT(check(), HasSubstr("Phy errors checked"));
  }
  EXPECT_THAT(
      enclosure.received,
      Contains(testing::Truly([](const bytes& cdb) { return cdb[0] == 0x1A && cdb[2] == 0x19; })))
      << "its phys were not asked for";
}

TEST_F(SasTest, DisksOnTheControllersPhysAreStartedAndSetUpOrHeld) {
  // The two disks need opposite treatment. The one without a block size is held as a non-disk,
  // while the one that stands still has to be spun up, have its mode pages set and carry a unit.
  second_disk.block_size = 0;
  disk.spinning = false;
  load_with_adapter();
  sas->plug(disk, nullptr, 4);
  sas->plug(second_disk, nullptr, 5);
  ASSERT_TRUE(controller->start()) << log_tail();
  EXPECT_THAT(controller->cli("drive show_type"),
              AllOf(HasSubstr("D004, Type: SAS, Present:Drive"),
                    HasSubstr("D005, Type: SAS, Present:Non-Disk")));
  EXPECT_EQ(disk.mode_pages[0x08][0], 0) << "the write cache is still on";
  EXPECT_EQ(disk.mode_pages[0x01][0], 0x04) << "recovered errors are not reported";
  EXPECT_EQ(disk.mode_pages[0x1C][1], 0x04) << "predicted failures are not reported";
  create({.members = {4}});
  write(0, 300);
  EXPECT_TRUE(holds(0, 300));
}

TEST_F(SasTest, AMirrorIsRebuiltWhenTheBoxOfItsMemberComesBack) {
  sas_link& box = start_and_plug_disk_in_box();
  // Taken before the mirror exists and compared at the end, so whatever the loss and the rebuild
  // take from the pools has to be given back.
  const auto pools = pool_levels::of(*controller);
  sas_link& first_member = create_mirror();
  write(0, 64);
  sas->pull(box);
  wait_for(unit_state::degraded);
  // Overlaps the first write and goes beyond it while the disk is away. Blocks 0 to 31 keep the
  // old data and 32 to 95 get new data, so the returning disk is out of date.
  write(32, 64, 2);

  sas->plug(disk, &sas->plug(expander, nullptr, 4), first_bay);
  wait_for(unit_state::ok);
  EXPECT_THAT(devices(), ContainsRegex("D026 [^\n]*EXP +,SIMSAS +,EXPANDER +,0200"));
  // With the first member gone, only the rebuilt disk can answer the reads below.
  sas->pull(first_member);
  EXPECT_TRUE(holds(0, 32));
  EXPECT_TRUE(holds(32, 64, 2));
  EXPECT_EQ(pools->missing_from(*controller), "");
}

TEST_F(SasTest, ALooseCableLeavesNothingBehind) {
  start_with_adapter();
  const auto pools = pool_levels::of(*controller);
  // Seeded from the kernel's options, so the same seed gives the same sequence of pauses.
  std::mt19937_64 random(server.kernel().options().seed);
  // The pauses run from none at all to just past the 10 s for which a new drive is left alone, so
  // the cable can come loose before, during or after the setup of the devices.
  const nanoseconds pauses[] = {0us, 150us, 1ms, 3ms, 1s, 10s + 1ms, 11s};
  for (int round = 0; round < 20; round++) {
    sas_link& box = sas->plug(expander, nullptr, 4);
    sas->plug(disk, &box, first_bay);
    sas->plug(enclosure, &box, 7);
    sleep_for(pauses[random() % std::size(pauses)]);
    sas->pull(box);
    sleep_for(pauses[random() % std::size(pauses)]);
  }
  sleep_for(5min);
  // Devices that were pulled half-way stay listed, but without a path. Their indexes may all be
  // used up by now: an expander gets new ones when it comes back while the old ones are still busy.
  EXPECT_THAT(devices(), Not(ContainsRegex("D0(1[4-9]|2[0-6]). p.\\|0x[^0]")));
  // A disk on one of the controller's own phys must still become a usable drive after all the
  // rounds.
  sas->plug(disk, nullptr, 6);
  settle();
  create({.members = {6}});
  EXPECT_EQ(pools->missing_from(*controller), "");
}

TEST_F(SasTest, ExpandersAreAskedInTheFormThatTheyKnow) {
  expander.phys[6].vacant = true;
  second_expander.long_responses = false;
  // Keeps the route of each phy and resets the rest apart from the connector type. This expander
  // is then given default slot numbers, while the first one is not.
  for (auto& phy : second_expander.phys) phy = {.route = phy.route, .connector_type = 0x02};
  start_with_adapter();
  sas->plug(expander, nullptr, 4);
  sas->plug(second_expander, nullptr, 5);
  settle();
  // Both expanders get the same first request. Those that follow depend on the form each one
  // knows: the third byte carries a response length such as 14 or 28 for the first expander, and
  // stays 0 for the one without long responses.
  EXPECT_THAT(expander.received,
              testing::IsSupersetOf({bytes{0x40, 0x00, 17, 0}, bytes{0x40, 0x01, 14, 0},
                                     bytes{0x40, 0x10, 28, 2, 0, 0, 0, 0, 0, 7, 0, 0},
                                     bytes{0x40, 0x11, 6, 2, 0, 0, 0, 0, 0, 7, 0, 0}}));
  EXPECT_THAT(second_expander.received,
              testing::IsSupersetOf({bytes{0x40, 0x00, 17, 0}, bytes{0x40, 0x01, 0, 0},
                                     bytes{0x40, 0x10, 0, 0, 0, 0, 0, 0, 0, 7, 0, 0}}));
  EXPECT_THAT(controller->log(),
              AllOf(HasSubstr("D025 assigning default device slot numbers"),
                    Not(HasSubstr("D026 assigning")), Not(HasSubstr("dual domain"))));
  // The vacant phy 6 shows as V in the seventh place of the routing and as 0 in the rates.
  EXPECT_THAT(controller->cli("phy show_info"),
              HasSubstr("D026 Routing   : SSSSDDVD\nLogical Rate   : AAAAAA0A\n"));
  EXPECT_THAT(controller->cli("show palmgr"), HasSubstr("Ext end device Mini SAS x4"));
}

TEST_F(SasTest, DisksBehindAZonedSwitchAreUsed) {
  second_expander.product = "SWITCH 16";
  second_expander.zoning = true;
  start_with_adapter();
  // The switch is plugged and settled first, which makes it D026. The box with the disk then goes
  // behind its phy 5.
  sas_link& hub = sas->plug(second_expander, nullptr, 4);
  settle();
  sas->plug(disk, &sas->plug(expander, &hub, 5), first_bay);
  settle();
  EXPECT_THAT(controller->log(),
              AllOf(HasSubstr("Expander D026 reports zoning enabled\n"),
                    HasSubstr("D026 is a switch expander\n"), Not(HasSubstr("assigning default"))));
  EXPECT_THAT(devices(), ContainsRegex("D018 [^\n]*SCN1:01:[^\n]*SAS  HDD"));
  create({.members = {18}});
  write(0, 8);
  EXPECT_TRUE(holds(0, 8));
}

TEST_F(SasTest, AnExpandersLinksHaveLimitsByWhereTheyLead) {
  link_errors& uplink = expander.phys[0].errors;
  link_errors& bay = expander.phys[first_bay].errors;
  // Set before the expander is plugged, so these errors become the initial count and not a rise.
  uplink.invalid_dwords = 7000;
  start_and_plug_disk_in_box();
  EXPECT_THAT(check(), Not(HasSubstr("First error")));

  // Both rises are exactly at their limits, 10 for phy 0 and 500 for the bay: the check lists them
  // but sends no event. One more error on either, as in the loop below, brings one event.
  uplink.invalid_dwords += 10;
  bay.disparity_errors = 500;
  EXPECT_THAT(check(), AllOf(HasSubstr("expander D026, phy 0\n\tInvalid DWORD Count - Initial: "
                                       "7000\tCurrent: 7010\n"),
                             HasSubstr("expander D026, phy 4\n")));
  EXPECT_THAT(phy_error_events(*controller), IsEmpty());
  for (uint32_t* const count : {&uplink.invalid_dwords, &bay.disparity_errors}) {
    ++*count;
    EXPECT_THAT(check(), Not(HasSubstr("First error")));
    EXPECT_THAT(phy_error_events(*controller), ElementsAre(HasSubstr("DeviceType=5 ")));
  }
  // Counters that fall back to zero are below the initial count and must not pass for a huge rise.
  uplink = {};
  check();
  EXPECT_THAT(phy_error_events(*controller), IsEmpty());
}

TEST_F(SasTest, ADisksCountersEachHaveTheirLimit) {
  start_and_plug_disk_in_box();
  check();
  // Each row is the disk's state at the next check, after a first check at zero. Rises of 500,
  // 500, 500 and 5 pass. Once 501 disparity errors are reported, a further 1000 up to 1501 brings
  // no event, but the last counter is reported at 6 and again at 12, each time with a delta of 6.
  const std::pair<link_errors, const char*> steps[] = {
      {{500, 500, 500, 5}, nullptr},
      {{500, 501, 500, 5}, "invalid dword count delta = 500 disparity error count delta = 501\n"},
      {{1000, 1501, 500, 5}, nullptr},
      {{1000, 1501, 501, 5}, "phy index = 0 lods_delta = 501\n"},
      {{1000, 1501, 1501, 6}, "prp_delta = 6\n"},
      {{1000, 1501, 1501, 12}, "prp_delta = 6\n"},
      {{0, 0, 0, 0}, nullptr},
  };
  disk.errors[1].invalid_dwords = 90000;  // of the port that leads elsewhere
  for (const auto& [errors, report] : steps) {
    disk.errors[0] = errors;
    const std::string answer = check();
    EXPECT_EQ(phy_error_events(*controller).size(), report ? 1u : 0u) << answer;
    if (report) {
      EXPECT_THAT(answer, HasSubstr(report));
    }
  }
}

TEST_F(SasTest, LengthsThatADeviceMakesUpAreNotBelieved) {
  enclosure.product = "VX600";
  // Bytes 2 and 3 claim 65535 bytes, far more than the 512 that there are. The revision must still
  // end after its four characters, with none of the 0xFF filling behind it.
  enclosure.component_list = {0, 0, 0xFF, 0xFF, 0x10, 7, 8, 0, '1', '.', '2', '3'};
  enclosure.component_list.resize(512, 0xFF);
  sas_link& box = start_and_plug_disk_in_box();
  sas->plug(enclosure, &box, 7);
  settle();
  EXPECT_THAT(devices(), ContainsRegex("IOM +1.23\n"));

  check();
  // Far beyond the limit of 500, so a check that believed any part of a false page would have a
  // delta to report.
  disk.errors[0].invalid_dwords = 90000;
  const bytes honest = disk.port_log_page();
  // A length field of 0xFFFF and the four header bytes make 0x10003, so this page is as long as it
  // claims, but filled with 0xFF.
  bytes endless(0x10003, 0xFF), too_many_events = honest, too_long_a_phy = honest;
  too_many_events[4 + 8 + 51] = 0xFF;
  too_long_a_phy[4 + 8 + 3] = 0xFF;
  // The header still announces the whole page, of which only 80 bytes arrive.
  const bytes cut_short(honest.begin(), honest.begin() + 80);
  for (const bytes& page : {endless, too_many_events, too_long_a_phy, cut_short, bytes(2)}) {
    disk.false_port_log_page = page;
    EXPECT_THAT(check(), Not(HasSubstr("delta")));
  }
  // The false pages must not have moved the starting count either: the honest page still shows the
  // full 90000.
  disk.false_port_log_page.reset();
  EXPECT_THAT(check(), HasSubstr("delta = 90000"));
}

// The background waits for every drive, and the read for none of them.
TEST_F(SasTest, AnErrorOnALinkHasAllLinksCheckedEvenWhenAnotherDriveHangs) {
  constexpr uint8_t read_log_ext = 0x2F;
  start_and_plug_disk_in_box();
  create({.members = {drive_in_first_bay}, .cached = false});
  write(0, 8);
  check();
  sleep_for(181s);
  // The held command is never answered, so whatever waits for this drive waits on. The read of the
  // SAS disk has to finish without it.
  server.drive(0).add_rule({.opcodes = {read_log_ext}, .action = rule_action::hold});
  // Above the limit of 500, so a check of the links has something to report. The garbled reads are
  // what makes the controller look.
  disk.errors[0].invalid_dwords = 600;
  disk.garbled_reads = 4;
  const nanoseconds begun = now();
  EXPECT_TRUE(holds(0, 8));
  EXPECT_LT(now() - begun, 10s);
  sleep_for(60s);
  // The check did reach the hanging drive, and asked it only once.
  EXPECT_EQ(server.drive(0).rules_applied(), 1u);
  EXPECT_THAT(phy_error_events(*controller), ElementsAre(HasSubstr("DeviceType=2 ")));
}

TEST_F(SasTest, AWriteCacheThatCannotBeTurnedOffIsStillFlushedAfterARepair) {
  // Mode selects can change read-ahead but not the write cache, which stays on. Set before the
  // disk is plugged, so it already holds when the disk is set up.
  second_disk.changeable_caching = sas_disk::no_read_ahead;
  start_and_plug_disk_in_box();
  create_mirror();
  write(0, 64);
  controller->cli("set diags_options 0x800000");  // reads go to the first member
  // The rise in mode selects shows below that the repair did change read-ahead. Without it the
  // flush check would prove nothing about the time after a repair.
  const size_t selects = second_disk.count_of(0x15);
  second_disk.unreadable_block = 20;
  EXPECT_TRUE(holds(0, 64));
  ASSERT_GT(second_disk.count_of(0x15), selects) << "the search for the block left read-ahead on";
  EXPECT_EQ(unit().state(), unit_state::ok);
  const size_t flushes = second_disk.count_of(synchronize_cache);
  EXPECT_TRUE(controller->write_management(BMIC_FLUSH_CACHE, bytes(32)).good());
  // The write cache is still on, so the flush has to reach the disk even after the repair's mode
  // selects.
  EXPECT_GT(second_disk.count_of(synchronize_cache), flushes);
}

// A reset turns the disk's cache on. The second one comes while the background still waits for
// another disk's answer to the first.
TEST_F(SasTest, ADiskHasItsCacheTurnedOffAfterEachReset) {
  uint8_t& caching = disk.mode_pages[0x08][0];
  // Frees index 0, which the SAS disk then takes on phy 0.
  server.drive(0).unplug();
  load_with_adapter();
  sas->plug(disk, nullptr, 0);
  ASSERT_TRUE(controller->start()) << log_tail();
  create({.members = {0}, .cached = false});
  server.drive(1).add_rule(
      {.opcodes = {ata_identify_device}, .times = 1, .action = rule_action::hold});
  for (int resets = 0; resets < 2; resets++) {
    // Set before the command, so a 0 found afterwards can only come from the controller turning
    // the cache off again.
    caching = sas_disk::write_cache;
    EXPECT_TRUE(controller->write_management(BMIC_RESET_DEVICE, {0, 0xFF, 0xFF, 0}).good());
    sleep_for(10s);
    // The count stays at 1 in both rounds, so the first held command is still the only one.
    EXPECT_EQ(server.drive(1).rules_applied(), 1u);
    EXPECT_EQ(caching, 0) << "after reset " << resets;
  }
}

TEST_F(SasTest, ReadsWaitForAnExpanderThatRestarts) {
  sas_link& box = start_and_plug_disk_in_box();
  create({.members = {drive_in_first_bay}});
  write(0, 8);
  sas->report_restart(box, sas_adapter::restart::begins);
  // Begins the read without waiting for it. Its address is not among the blocks just written, so
  // the data has to come from the disk behind the restarting expander.
  const pending_reply read = controller->begin(unit().read_command(4096, buffer(512)));
  sleep_for(2s);
  EXPECT_EQ(controller->commands_in_flight(), 1u);
  // Changed during the restart, so the new name can only be listed if the expander is asked again
  // afterwards.
  expander.product = "UPDATED";
  sas->report_restart(box, sas_adapter::restart::ends);
  EXPECT_TRUE(controller->await(read).good());
  sleep_for(1s);
  EXPECT_THAT(devices(), HasSubstr("UPDATED"));
}

TEST_F(SasTest, ADiskThatItsExpanderHoldsBackGetsALinkReset) {
  expander.forgets_spin_up = true;
  start_and_plug_disk_in_box();
  create({.members = {drive_in_first_bay}, .cached = false});
  write(0, 8);
  disk.spinning = false;
  // The disk stands still and cannot spin up by itself. The read succeeds only after the
  // controller resets the link of its bay, and one reset must be enough.
  disk.spin_up_held = true;
  EXPECT_TRUE(holds(0, 8));
  EXPECT_EQ(expander.phys[first_bay].link_resets, 1u);
}

TEST_F(SasTest, ARescanFindsACascadeAgain) {
  sas_link& box = start_and_plug_disk_in_box();
  sas->plug(second_expander, &box, 7);
  settle();
  create_mirror();
  write(0, 8);
  // The name changes after the first discovery, so the listing proves that the rescan reached the
  // expander behind the first one.
  second_expander.product = "ASKED AGAIN";
  rescan();
  settle();
  EXPECT_THAT(devices(), AllOf(HasSubstr("Total Discovered SAS Expanders =    2"),
                               HasSubstr("ASKED AGAIN"), ContainsRegex("D014 [^\n]*SAS  HDD")));
  EXPECT_EQ(unit().state(), unit_state::ok);
  EXPECT_TRUE(holds(0, 8));
}

TEST_F(SasTest, ARescanSetsAnExpanderUpAgain) {
  // These errors date from before the plugging. The rescan sets the expander up anew and must not
  // count them as a rise from zero.
  expander.phys[0].errors.invalid_dwords = 7000;
  start_and_plug_disk_in_box();
  rescan();
  EXPECT_THAT(devices(), ContainsRegex("D026 [^\n]*EXP +,SIMSAS +,EXPANDER +,0200"));
  check();
  EXPECT_THAT(phy_error_events(*controller), IsEmpty()) << "old errors were taken for new ones";
}

// In the order of the scan, the disk would get the index of the mirror's lost member.
TEST_F(SasTest, ARescanLeavesADiskInABoxAtItsIndex) {
  constexpr unsigned drive_in_third_bay = drive_in_first_bay + 2;
  start_with_adapter();
  sas_link& box = sas->plug(expander, nullptr, 4);
  sas_link& member = sas->plug(disk, &box, first_bay);
  sas->plug(third_disk, &box, first_bay + 2);
  settle();
  create_mirror();
  create({.members = {drive_in_third_bay}}, 1);
  write(0, 64);
  // The second unit gets contents of its own, so a rebuild of the mirror onto its disk would show
  // in block 0 of the medium.
  write(0, 64, 2, 1);
  sas->pull(member);
  wait_for(unit_state::degraded);
  rescan();
  // Leaves a wrongly started rebuild time to show. The mirror must still be degraded, because its
  // lost member has no replacement.
  sleep_for(1min);
  EXPECT_EQ(unit().state(), unit_state::degraded);
  EXPECT_EQ(third_disk.medium[0], pattern(0, 1, 2)) << "the mirror was rebuilt onto it";
  EXPECT_TRUE(holds(0, 64, 2, 1));
}

TEST_F(SasTest, AnExpanderMayComeBackWithMorePhys) {
  sas_link& box = start_and_plug_disk_in_box();
  sas->pull(box);
  settle();
  // Grown while unplugged, so the controller meets the new number when the expander comes back.
  // The 4 phys shown as S and 124 as D make 128.
  expander.phys.resize(128, {.connector_type = 0x02});
  sas->plug(expander, nullptr, 4);
  settle();
  EXPECT_THAT(controller->cli("phy show_info"),
              HasSubstr("D026 Routing   : SSSS" + std::string(124, 'D') + "\n"));
}

// Two expanders in one box, and a disk with a port on each.
class DualDomainTest : public SasTest, public testing::WithParamInterface<bool> {};

TEST_P(DualDomainTest, ADiskIsOneDriveAndOutlivesAModule) {
  const bool box_ids_agree = GetParam();
  if (box_ids_agree) second_expander.box_id = expander.box_id;
  sas_link& first_module = start_and_plug_disk_in_box();
  // The same disk is plugged a second time, with its port 1 in the same bay of the second
  // expander. It must stay one drive with both paths, the mask 0x3.
  sas->plug(disk, &sas->plug(second_expander, nullptr, 5), first_bay, 1);
  settle();
  // The message is expected only when the box ids differ; with equal ids it must be missing.
  EXPECT_EQ(
      controller->log().find("D026 and Expander D025 are in dual domain") == std::string::npos,
      box_ids_agree);
  EXPECT_THAT(devices(), AllOf(HasSubstr("SAS Devices =    1."), ContainsRegex("D014  p.\\|0x3"),
                               ContainsRegex("D025  p0\\|0x1 \\[01\\]")));
  create({.members = {drive_in_first_bay}});
  write(0, 64);
  sas->pull(first_module);
  // Only the path through the second expander is left, and both this read and the write after it
  // have to use it.
  EXPECT_TRUE(holds(0, 64));
  write(0, 64, 2);
  settle();
  EXPECT_EQ(unit().state(), unit_state::ok);
}

INSTANTIATE_TEST_SUITE_P(BoxIds, DualDomainTest, testing::Bool());

}  // namespace
