// What the tables of other rooms' records add to plain numbers.
#include <cstring>
#include <memory>

#include "src/cli/print/field_printer.h"
#include "src/drive/common/drive_fields.h"
#include "src/pal/device_fields.h"
#include "src/ris/logical_cfg.h"
#include "tests/unit/cli/cli_fixture.h"

namespace {

class RecordTables : public CliTest {
 protected:
  RecordTables() { PALMGR.MaxDrivesOnCtlr = MAX_BMIC_DRIVES; }

  template <class Record>
  void expect_lines(const Record& record, std::initializer_list<const char*> expected) {
    const std::string shown = printed([&] { cli_print_record(record); });
    size_t from = 0;
    for (const char* line : expected) {
      const size_t at = shown.find(line, from);
      ASSERT_NE(at, std::string::npos) << line << "is missing in:\n" << shown;
      from = at + strlen(line);
    }
    EXPECT_EQ(shown.find("**End of buffer**"), std::string::npos);
  }
};

TEST_F(RecordTables, ShowDrives) {
  const auto drive = std::make_unique<drive_params_entry>();
  drive->write_cache_status = 0x82;
  drive->form_factor = 0x13;
  memset(drive->serial_number, 'S', sizeof drive->serial_number);
  drive->led.DriveControlLed = 0xA0;
  drive->bandwidth.link_limiting_rate = 10;
  drive->factory_monitor_data.marked_bad_blocks = 7;
  drive->drive_error_log.log[63].sense_key = 3;
  expect_lines(*drive, {
                           "  write_cache_was_enabled          = 0x00       = 0       \n"
                           "  write_cache_is_enabled           = 0x01       = 1       \n",
                           "  error_on_get_status              = 0x01       = 1       \n",
                           "  nominal_form_factor              = 0x03       = 3       \n"
                           "  reserved                         = 0x01       = 1       \n",
                           "= SSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSSS\n",
                           "      LED is inactive\n      Has been initialized\n",
                           "    test_state                       = 0x00000000 = 0        Unknown\n"
                           "    link_limiting_rate               = 0x0A       = 10       6GB/s\n",
                           "    marked_bad_blocks                = 0x00000007 = 7       \n",
                           "    log index 0x3F (63):\n",
                           "      sense_key                        = 0x03       = 3       \n",
                           "  bay_first_seen_time              = 0x00000000 = 0       \n",
                       });
}

TEST_F(RecordTables, ShowDevices) {
  const auto device = std::make_unique<PAL_DEVICE_INFO>();
  memset(device->PhytoIndex, 0xFF, sizeof device->PhytoIndex);
  device->PhytoIndex[2] = 0;
  device->DeviceType = device_SATA;
  device->Flags = 0x80000002;
  device->Path[1].ParentPhyRouteAttr = 0x80;
  expect_lines(*device,
               {
                   "  DeviceType                       = 0x01       = 1        SATA\n",
                   "    Direct attached SAS or SATA drive on Ctlr PHY\n"
                   "    Expander Only: Unsupported phy connection upstream, e.g. this expander's\n"
                   "  Path index 0x1 (1):\n",
                   "    ParentPhyRouteAttr               = 0x80       = 128      Virtual\n",
                   "  PhytoIndex                 [  2] = 0x0000     = 0       \n"
                   "  PersistentIndex                  = 0x0000     = 0       \n",
               });
  expect_lines(PALMGR, {"  MaxDrivesOnCtlr                  = 0x00000020 = 32      \n"});
  expect_lines(pal_roots[0], {"  bVirtualRootFlag                 = "});
}

TEST_F(RecordTables, ShowUnits) {
  const auto unit = std::make_unique<logical_cfg>();
  for (uint16_t& member : unit->drive_map) member = MAX_BMIC_DRIVES;
  unit->drive_map[0] = 3;
  unit->drive_map[1] = 0;
  expect_lines(*unit, {
                          "  drive_map                  [  0] = 0x0003     = 3       \n"
                          "  drive_map                  [  1] = 0x0000     = 0       \n"
                          "  operating_system                 = 0x0000     = 0       \n",
                          "  surface:\n    block                            = 0x",
                          "  ris_lu_cache:\n    flags                            = 0x00",
                      });
}

}  // namespace
