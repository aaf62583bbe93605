// What the simulated server can't bring about: connectors in other modes, backplanes, expanders.
#include <gmock/gmock.h>

#include <cstring>
#include <utility>

#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/display/device_display.h"
#include "src/drive/common/display/drive_commands.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/temperature.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/common/locations.h"
#include "src/event/event_notifier.h"
#include "src/hw/board/board.h"
#include "src/hw/oob_msg/health_producers.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/shram.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "tests/support/pool_fixture.h"
#include "tests/support/test_image.h"

using testing::AllOf;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// Eight drives, four behind each of two connectors.
class DriveTableTest : public PoolTest {
 protected:
  DriveTableTest() {
    hw_board = {};
    // Phys 0 to 3 belong to the first connector and 4 to 7 to the second, which agrees with drive
    // / 4 below.
    board_build_connectors(internal_connectors(2, {0x0F, 0xF0}));
    PALMGR = {.PALDeviceInfo = devices_.data(),
              .MaxDirectAttachDevices = interlocked<uint32_t>(8),
              .MaxDrivesOnCtlr = interlocked<uint32_t>(16),
              .MgmtDevEndIndex = 20};
    for (uint32_t i = 0; i < device_count; i++) PALMGR.ExpInfo[i] = &expanders_[i];
    drive_params = entries_.data();
    // Zero would place every entry in box 0, so the lack of a box has to be stated.
    for (drive_params_entry& entry : entries_) entry.box_index = no_box;
    for (uint32_t drive = 0; drive < 8; drive++) {
      add_device(drive, device_SATA, attached_controller);
      PAL_DEVICE_PATH& path = device_path(drive);
      path.CtlrPhyMap = 1u << drive;
      path.connector_number = path.ConnID = static_cast<uint8_t>(drive / 4);
      entries_[drive].drive_present = entries_[drive].drive_installed = 1;
    }
    drive_leds_initialize();
    encl_reset_boxes(boxes_to_reset::all);
    connector_mode_update_globals();
  }
  // The boxes are global and would otherwise keep what a test has added to them.
  ~DriveTableTest() override { encl_reset_boxes(boxes_to_reset::all); }

  void add_device(uint32_t index, device_type type, uint16_t parent) {
    devices_[index] = {.DevPresStatus = 1,
                       .DeviceType = interlocked<uint8_t>(type),
                       .PathsPresent = 1,
                       .PathPresentMap = 1};
    devices_[index].Path[0].ParentDevIndex = parent;
  }

  void add_backplane(uint32_t box, uint32_t bays) {
    encl_init_i2c_box(box, bays);
    sas_enclosure[box].present = 1;
    sas_enclosure[box].protocol = box_I2C;
  }

  // Writes the modes without validating or applying them, so the two summary flags have to be
  // brought in line here.
  void set_modes(connector_mode first, connector_mode second) {
    local_nvram_image.ctrlr_mode = {{first, second}};
    IoPathVars.connectors_all_hba = first == second && first == connector_mode_hba;
    IoPathVars.connectors_all_raid = first == second && first == connector_mode_raid;
  }

  std::vector<PAL_DEVICE_INFO> devices_{device_count};
  std::vector<PAL_EXP_INFO> expanders_{device_count};
  std::vector<drive_params_entry> entries_{MAX_BMIC_DRIVES};
};

TEST_F(DriveTableTest, TheHostGetsOnlyDrivesThatArraysHaveNoClaimOn) {
  TestImage image;
  image.add_unit(0, raid_0, {5});
  entries_[1].disk_has_RIS_present = entries_[6].disk_has_RIS_present = 1;
  const auto exposed = [] {
    std::string drives;
    for (uint32_t drive = 0; drive < 8; drive++) drives += drive_is_hba_exposed(drive) ? 'x' : '-';
    return drives;
  };
  EXPECT_EQ(exposed(), "--------");
  set_modes(connector_mode_hba, connector_mode_mixed);
  // On the HBA connector the host gets all but drive 1, which carries RIS data. On the mixed one
  // it misses 5, a member of the unit, and 6, which also has RIS data.
  EXPECT_EQ(exposed(), "x-xxx--x");
  // The side follows from the connector's mode and not from exposure: 1 is withheld from the host
  // but sits on the HBA connector, while 6 is on the mixed one.
  EXPECT_TRUE(drive_is_host_side(1));
  EXPECT_FALSE(drive_is_host_side(6));
  set_modes(connector_mode_hba, connector_mode_hba);
  // With this flag and all connectors in HBA mode, RIS data and membership in a unit no longer
  // hide a drive.
  local_nvram_image.hal.nvram_flags |= nvram_flag_hd_cert;
  EXPECT_EQ(exposed(), "xxxxxxxx");
  // The NVRAM image is global, so the flag must not stay set for the next test.
  local_nvram_image.hal.nvram_flags = 0;
}

TEST_F(DriveTableTest, ModesAreRefusedWhenUnknownUnsupportedOrInTheWayOfAUnit) {
  EXPECT_TRUE(connector_mode_validate({{connector_mode_raid, connector_mode_raid}}));
  EXPECT_FALSE(connector_mode_validate({{0x20, connector_mode_raid}}));
  EXPECT_FALSE(connector_mode_validate({{connector_mode_hba, connector_mode_raid}}));

  memset(connector_supported_modes, 0xFF, sizeof connector_supported_modes);
  // Even with all bits of the supported modes set, 3 is refused, because it isn't a known mode.
  EXPECT_FALSE(connector_mode_validate({{3, 3}}));
  TestImage image;
  image.add_unit(0, raid_0, {5});
  // The unit's drive 5 is on the second connector. That one may become mixed but not HBA, whereas
  // the first has no unit in its way.
  EXPECT_TRUE(connector_mode_validate({{connector_mode_hba, connector_mode_mixed}}));
  EXPECT_FALSE(connector_mode_validate({{connector_mode_raid, connector_mode_hba}}));
  // The pair that has just been accepted is refused when the unit's drive is absent.
  entries_[5].drive_present = 0;
  EXPECT_FALSE(connector_mode_validate({{connector_mode_hba, connector_mode_mixed}}));
}

TEST_F(DriveTableTest, GivingAllConnectorsToTheHostDropsTheConfiguration) {
  memset(connector_supported_modes, 0x07, sizeof connector_supported_modes);
  for (drive_params_entry& entry : entries_) entry.drive_present = 0;  // nobody would answer
  TestImage image;
  // Both flags are set beforehand so that the test can see the change clear them.
  connector_mode_flags = connector_modes_conflicted | connector_mode_changed_unasked;
  const local_nvram_ctrlr_mode all_hba = {{connector_mode_hba, connector_mode_hba}};
  connector_mode_apply(all_hba, mode_change::by_host);
  EXPECT_TRUE(IoPathVars.connectors_all_hba);
  EXPECT_FALSE(IoPathVars.connectors_all_raid);
  EXPECT_EQ(global_ris, nullptr);
  EXPECT_EQ(connector_mode_flags, 0);
  EXPECT_THAT(
      text(),
      AllOf(HasSubstr("no longer in Conflicted State\n"), HasSubstr("Deleting local RIS data.\n"),
            HasSubstr("User changed connector modes\n"), HasSubstr("  Controller Mode=HBA\n"),
            HasSubstr("   C01 (2I)=   HBA\n")));
  EXPECT_FALSE(connector_mode_set(all_hba, mode_change::by_host)) << "nothing changes";
}

TEST_F(DriveTableTest, ADeviceStaysOnConnectorsOfOneMode) {
  devices_[0].PathsPresent = 2;
  devices_[0].PathPresentMap = 0b11;
  // The second path is a copy of that of drive 4, so drive 0 is now reachable through both
  // connectors.
  devices_[0].Path[1] = device_path(4);
  EXPECT_EQ(connector_mode_check_path_change(0, 1, 0), 1u);

  memset(connector_supported_modes, 0x03, sizeof connector_supported_modes);
  startup_discovery_done = 1;
  // Drive 0 would be on a RAID and an HBA connector at once. Giving both the same mode is accepted
  // below.
  EXPECT_FALSE(connector_mode_validate({{connector_mode_raid, connector_mode_hba}}));
  EXPECT_TRUE(connector_mode_validate({{connector_mode_hba, connector_mode_hba}}));
  startup_discovery_done = 0;

  init_event_notifier();
  set_modes(connector_mode_raid, connector_mode_hba);
  EXPECT_EQ(connector_mode_check_path_change(0, 1, 0), 0u);
  // Compares the flag and clears it in one step, as it is global and later tests expect no
  // conflict.
  EXPECT_EQ(std::exchange(connector_mode_flags, 0), connector_modes_conflicted);
}

TEST_F(DriveTableTest, AnErrorLogThatHasWrappedIsShownFromItsOldestRecord) {
  drive_error_log_record& errors = entries_[0].drive_error_log;
  // The log has 64 slots, so records 64 to 69 overwrite 0 to 5 and the oldest one left is 6, in
  // the middle of the array.
  for (uint32_t i = 0; i < 70; i++) errors.log[i % 64] = {.block = i, .reference_time = i};
  errors.header.errors_logged = 70;
  // Record 69 is later than this service time and is marked '>'. Record 7 is 59 back and has a
  // '*', while 6, which is 60 back, has no mark.
  entries_[0].factory_monitor_data.service_time = 66;
  drive_print_error_log(0);
  EXPECT_THAT(text(), AllOf(ContainsRegex("Addl\n[^\n]*          6  00 [^\n]* 00000006 0000\n"),
                            HasSubstr("*        7  00 "), HasSubstr(">       69  00 "),
                            Not(HasSubstr(" 00000005 "))));
}

TEST_F(DriveTableTest, ASerialNumberThatFillsItsFieldEndsThere) {
  memset(entries_[0].serial_number, 'S', sizeof entries_[0].serial_number);
  // All 40 bytes are taken and no terminator fits in, so the end has to come from the size of the
  // field. Anything printed beyond it would come between the last S and the bracket.
  entries_[0].bad_drive_model_flags = '!';
  drive_temp_message_prefix(0);
  EXPECT_THAT(text(), HasSubstr("D000 (SN=" + std::string(40, 'S') + ") (temp=00C"));
}

TEST_F(DriveTableTest, ClearingAnEntryKeepsWhatBelongsToTheBay) {
  add_backplane(1, 4);
  sas_enclosure[0].protocol = box_SES;
  for (const uint8_t box : {0, 1}) {
    for (const entry_part part : {entry_part::presence, entry_part::all}) {
      drive_params_entry& entry = entries_[4];
      entry = {.drive_present = interlocked<uint8_t>(1),
               .blocks = 99,
               .box_index = box,
               .phys_bay_in_box = 3,
               .i2c_box_number = 7};
      drive_params_clear_entry(4, part);
      // In the I2C backplane the entry keeps box 1, bay 3, which reads as 0x0103. In the SES box
      // the place is forgotten along with the drive.
      EXPECT_EQ(drive_location(4), box == 1 ? 0x0103u : 0xFEFFu);
      // entry_part::presence leaves drive_present as it is; it is entry_part::all that clears it.
      // The capacity is gone in both cases.
      EXPECT_EQ(entry.drive_present, part == entry_part::presence);
      EXPECT_EQ(entry.blocks, 0u);
      EXPECT_EQ(entry.i2c_box_number, 7);
    }
  }
}

TEST_F(DriveTableTest, RateLimitsGrowWithThePhys) {
  const uint32_t free_before = SHRAM_Avail();
  devices_[0].NumPhys = 4;
  drive_allocate_max_rates(0, 4);
  drive_set_phy_rate_limit(0, 3, link_rate_3);
  // The device now has more phys than the limits were allocated for. A limit for phy 127 is
  // dropped, and reading it gives the negotiated rate instead.
  devices_[0].NumPhys = 128;
  devices_[0].NegLinkRate[127] = link_rate_1_5;
  drive_set_phy_rate_limit(0, 127, link_rate_12);
  EXPECT_EQ(drive_get_phy_rate_limit(0, 127), link_rate_1_5) << "there was no room for it";
  drive_allocate_max_rates(0, 128);
  drive_set_phy_rate_limit(0, 127, link_rate_12);
  EXPECT_EQ(drive_get_phy_rate_limit(0, 127), link_rate_12);
  // The larger allocation must take over the limits that were set before.
  EXPECT_EQ(drive_get_phy_rate_limit(0, 3), link_rate_3);
  // Clearing an entry also gives the memory of its limits back, even when drive_present is kept.
  drive_params_clear_entry(0, entry_part::presence);
  EXPECT_EQ(SHRAM_Avail(), free_before);
}

TEST_F(DriveTableTest, LedsShowWhatEachDriveIsToItsUnit) {
  raid_methods_init();
  add_backplane(0, 4);
  add_backplane(1, 4);
  TestImage image;
  image.add_unit(0, raid_mirror, {0, 1}, {.spares = {2}});
  image.add_unit(1, raid_0, {3});
  logical_cfg& degraded = image.add_unit(2, raid_mirror, {4, 5});
  // The failure has to be entered both in the unit and in the global table of drive states.
  degraded.drive_state[5] = image->array.global_drive_state[5] = drive_failed;
  entries_[5].drive_present = 0;
  devices_[5].DevState = DevState::FAILED;
  entries_[0].predictive_failure_logged = entries_[3].predictive_failure_logged = 1;
  entries_[1].authentic_kr_yarrow_carrier = entries_[4].authentic_kr_yarrow_carrier =
      carrier_genuine;
  for (uint8_t drive = 0; drive < 8; drive++) entries_[drive].box_index = drive / 4;

  drive_led_request_update(every_drive);
  start(task_LEDS, update_drive_leds);
  // The LED task must have ended before its results are read.
  join();
  std::vector<int> leds;
  for (uint32_t drive = 0; drive < 7; drive++) leds.push_back(entries_[drive].led.DriveControlLed);
  // Drives 0 and 3 have both logged a predictive failure, but only 0, whose mirror has a second
  // good half, differs from the 0x84 of drive 1. Drive 4, the last good half of its mirror, has
  // 0x8C and the failed 5 has 0xA1. The spare 2 looks like drive 6, which has no unit.
  EXPECT_THAT(leds, testing::ElementsAre(0x86, 0x84, 0xA0, 0x84, 0x8C, 0xA1, 0xA0));
}

TEST_F(DriveTableTest, BackplanesAreCutToTheWiredBaysAndLeaveNothingBehind) {
  const uint32_t free_before = SHRAM_Avail();
  // Box 1 begins at drive 4 and asks for four bays, but drives end at 5, so two bays are left.
  PALMGR.MaxDirectAttachDevices = 6;
  add_backplane(0, 4);
  add_backplane(1, 4);
  EXPECT_THAT(text(), HasSubstr("Box=1, start=4, bay_count=4. MaxDA=6"));
  EXPECT_EQ(encl_box_of_direct_drive(5), 1u);
  EXPECT_EQ(encl_bay_index_of_direct_drive(5), 1u);
  // box_count is the answer for a drive that is in no box.
  EXPECT_EQ(encl_box_of_direct_drive(6), box_count);
  EXPECT_EQ(get_io_module(1, 0), no_io_module);
  EXPECT_EQ(get_io_module(1, no_io_module), 1u);
  box_summary summary;
  EXPECT_EQ(encl_count_boxes(&summary), 2u);
  EXPECT_EQ(summary.internal.one_module, 1);
  EXPECT_STREQ(summary.internal_name, "2I");

  // Has to release all that the two boxes have allocated, which the free memory shows.
  encl_init();
  EXPECT_EQ(SHRAM_Avail(), free_before);
  EXPECT_EQ(sas_enclosure[1].active_io_module, no_io_module);
  // Box 1 would now begin exactly where the drives end. It gets no bays but is still set up with
  // its one module.
  PALMGR.MaxDirectAttachDevices = 4;
  add_backplane(1, 4);
  EXPECT_EQ(sas_enclosure[1].bay_count, 0);
  EXPECT_EQ(sas_enclosure[1].num_io_module, 1);
}

TEST_F(DriveTableTest, ABackplaneOnAConnectorWithoutPhysHasNoBays) {
  hw_board.internal_connector[1].logical_phy_map = 0;
  add_backplane(1, 4);
  EXPECT_THAT(text(), HasSubstr("Invalid PHY map (0x0) for signal_idx=1"));
  EXPECT_EQ(sas_enclosure[1].bay_count, 0);
  EXPECT_EQ(sas_enclosure[1].bay_hotplug_cnt, nullptr);
  // Its range of drives begins where the table ends.
  EXPECT_EQ(encl_find_device_in_bay(1, 1), device_not_found);
  // Bay 2 is now the last entry of the table, at MAX_BMIC_DRIVES - 1. Bay 3 would be one past it,
  // so the search has to stop at the table's end although the box allows more.
  sas_enclosure[1].starting_drive_index = MAX_BMIC_DRIVES - 2;
  entries_.back().phys_bay_in_box = 2;
  EXPECT_EQ(encl_find_device_in_bay(1, 2), MAX_BMIC_DRIVES - 1);
  EXPECT_EQ(encl_find_device_in_bay(1, 3), device_not_found);
}

TEST_F(DriveTableTest, BoxesAreNumberedAlongTheChainOfExpanders) {
  // The way up from drive 10 is 24, 25, 26 and then the controller.
  add_device(26, device_EXP, attached_controller);
  add_device(25, device_EXP, 26);
  add_device(24, device_EXP, 25);
  add_device(10, device_SAS, 24);
  expanders_[26].DefaultBoxIndex = 2;
  expanders_[25].DefaultBoxIndex = expanders_[24].DefaultBoxIndex = entries_[10].box_index = 3;
  // Expanders 24 and 25 are in the same box 3 and count once, so the drive is in the second box
  // behind box 2.
  EXPECT_EQ(get_box_on_port(10, the_active_path), 2u);

  // A fan-out expander isn't counted as a box, which makes box 3 the first. The connector is then
  // found by the phy on which 25 hangs, and phy 9 gives SCN2 although no name was passed.
  devices_[26].Flags = device_fan_out_expander;
  add_phy(device_path(25).ParentPhyMap, 9);
  encl_set_phy_connector_name(26, 9, nullptr);
  EXPECT_EQ(get_box_on_port(10, the_active_path), 1u);
  EXPECT_STREQ(get_switch_exp_connector(10, the_active_path), "SCN2");

  // 24 and 25 are now each other's parents, so the way up never reaches the controller. Each
  // lookup has to give up by itself and report that it found nothing.
  device_path(25).ParentDevIndex = 24;
  EXPECT_EQ(get_box_on_port(10, the_active_path), 0u);
  EXPECT_THAT(text(), HasSubstr("unable to get box for D010 p0 (iter=21"));
  EXPECT_FALSE(is_switch_exp_upstream(10));
  EXPECT_EQ(get_switch_exp_connector(10, the_active_path), nullptr);
}

TEST(SasAddress, IsHashedAsInFrames) {
  // SAS frames carry a 24-bit hash of the 64-bit address, so the result has to be exact for both
  // ends to agree.
  EXPECT_EQ(sas_hashed_address(0x5012345678ABCDEF), 0xC1C04Du);
}

// Errors have times in whole minutes, and many can come in one.
TEST_F(DriveTableTest, TheHealthLogTellsEveryErrorOfADriveOnce) {
  TestImage image;
  image.add_unit(0, raid_0, {3});
  drive_error_log_record& log = drive_params[3].drive_error_log;
  const auto add_errors = [&](uint32_t count) {
    for (uint32_t i = 0; i < count; i++) {
      const uint32_t number = log.header.errors_logged++;
      // All errors get the same time, so only the running count can tell which ones have been
      // reported.
      log.log[number % std::size(log.log)] = {.block = number, .reference_time = 7};
    }
  };
  // What the areas of this size bring, until the pass is over.
  const auto told_in_areas_of = [&](size_t size) {
    std::vector<uint32_t> blocks;
    bool complete = false;
    // The loop itself doesn't advance `drive`; fill_drive_error_log_info() keeps its place there
    // from one area to the next.
    for (uint32_t drive = 0; !complete;) {
      std::vector<uint8_t> memory(size);
      health_area area(memory);
      complete = fill_drive_error_log_info(area, drive);
      constexpr uint32_t record_size = sizeof(health_record_header) + 35, block_at = 77;
      for (uint32_t at = 0; at < area.used(); at += record_size) {
        blocks.push_back(from_bytes<le32>(&memory[at + block_at]));
      }
    }
    return blocks;
  };
  add_errors(3);
  EXPECT_THAT(told_in_areas_of(2048), ElementsAre(0, 1, 2));
  add_errors(2);
  // A record reaches at least to byte 81, as its block number begins at 77, so an area of 110 has
  // room for one. The pass must then go on within the log of the same drive.
  EXPECT_THAT(told_in_areas_of(110), ElementsAre(3, 4));
  EXPECT_THAT(told_in_areas_of(2048), IsEmpty());
  add_errors(70);
  const std::vector<uint32_t> latest = told_in_areas_of(2048);
  EXPECT_EQ(latest.size(), 64u);
  // 75 errors have been logged and 64 are kept, so the oldest that can still be told is 75 - 64 =
  // 11.
  EXPECT_EQ(latest.front(), 11u);
  // The count is now below what has been reported. That has to be taken as a new log, or its
  // errors would stay untold until the count passed 75.
  log.header.errors_logged = 0;
  add_errors(1);
  EXPECT_THAT(told_in_areas_of(2048), ElementsAre(0));
}

}  // namespace
