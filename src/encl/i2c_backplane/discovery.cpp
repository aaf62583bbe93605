// Finds the backplanes and reads what their EEPROMs say.
#include <algorithm>
#include <cstring>

#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/misc/checksum.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/resource/memory.h"
#include "src/tasks/runtime/lockup.h"

uint8_t i2c_backplane_api_initialized;

namespace {

constexpr uint8_t reached_over_i2c = 1;  // the board's sideband type

uint32_t signal_group_count() {
  return std::min<uint32_t>(hw_board.internal_signal_group_count, backplane_limit);
}

void find_buses() {
  constexpr uint8_t built_in_buses[] = {5, 6};
  uint8_t buses[backplane_bus_count];
  std::ranges::fill(buses, i2c_no_bus);
  uint32_t count = std::size(built_in_buses);
  if (hw_board.get_backplane_i2c_buses) {
    count = backplane_bus_count;
    hw_board.get_backplane_i2c_buses(buses, &count);
  } else {
    std::ranges::copy(built_in_buses, buses);
  }
  std::ranges::copy(buses, bp_i2c_bus_numbers);
  for (uint32_t box = 0; count && box < backplane_bus_count; box++) {
    if (buses[box] == i2c_no_bus || box >= hw_board.internal_connector_count) continue;
    const uint32_t phy = encl_signal_group_first_phy(box, connector_side::internal);
    if (phy >= PALMGR.MaxDirectAttachDevices)
      log_alert("Detected invalid phy index. box=%02u phy=%02u\n", box, phy);
  }
  debug_printf(0, "Skipping I2C reset...\n");
}

void i2c_backplane_init_i2c() {
  if (hw_board.internal_signal_group_count > backplane_limit) {
    lock_up(LOCKUP_I2C_SIGNAL_GROUP_CNT_TOO_LARGE, {"i2c_backplane_init_i2c", "i2c_backplane", 212},
            "signal_group_count <= MAX_I2C_SIGNAL_GROUPS");
  }
  if (hw_board.internal_signal_group_count == 0) return;
  if (!bp_data_cache) {
    constexpr uint32_t size = backplane_limit * sizeof(bp_data);
    bp_data_cache = static_cast<bp_data*>(memset(__mem_alloc(LPRAM, true, size), 0, size));
  }
  for (bp_data& backplane : std::span(bp_data_cache, backplane_limit)) {
    backplane.eeprom_addr = no_i2c_address;
    backplane.eeprom_valid = 0;
  }
  find_buses();
}

// Maps of boxes, by what their backplanes can do.
struct rate_maps {
  uint32_t no_backplane;
  uint32_t unknown_backplane;
  uint32_t sas_unknown;
  uint32_t sas[3];  // 6, 12 and 24 Gbit/s
  uint32_t pcie;
};

void forbid_overlap(bool overlaps, const char* what) {
  if (!overlaps) return;
  log_alert("%s\n", what);
  lock_up(LOCKUP_I2C_BITMAPS_OVERLAP, {"validate_overlapping_link_rate_maps", "i2c_backplane", 402},
          what);
}

void validate_overlapping_link_rate_maps(const rate_maps& maps) {
  const uint32_t any_sas = maps.sas_unknown | maps.sas[0] | maps.sas[1] | maps.sas[2];
  const uint32_t all_sas = maps.sas_unknown & maps.sas[0] & maps.sas[1] & maps.sas[2];
  forbid_overlap(maps.no_backplane & all_sas, "BP SAS rate maps overlap!");
  forbid_overlap((maps.no_backplane | maps.unknown_backplane) & any_sas & maps.pcie,
                 "BP SAS and PCIe rate maps overlap!");
}

bool read_record(uint32_t box, uint8_t address, backplane_record& record) {
  constexpr const char* name = "i2c_validate_backplane_format";
  if (i2c_backplane_read(address, box, 0, sizeof record, &record) != sizeof record) {
    log_alert("%s: box=%u, addr=0x%x backplane read failure.\n", name, box, address);
  } else if (sum_bytes8(&record, sizeof record) != 0) {
    log_alert("%s: box=%u backplane checksum not valid.  Assuming 6G SAS\n", name, box);
  } else {
    return true;
  }
  log_alert("%s: box=%u has invalid eeprom.  Unknown Type\n", "discover_i2c_backplanes", box);
  return false;
}

// The map that the box belongs to.
uint32_t& map_of(rate_maps& maps, const bp_data& backplane) {
  if (!backplane.eeprom_valid) return maps.unknown_backplane;
  if (!backplane.has_valid_id()) {
    log_alert("%s: box=%u backplane ID (0x%x) not valid.  Unknown Type\n",
              "discover_i2c_backplanes", backplane.box_index, backplane.id());
    return maps.unknown_backplane;
  }
  if (backplane.format == backplane_format_unknown) return maps.sas[0];
  const uint8_t rate = backplane.record.supported_SAS_rate;
  if (rate == sas_rate_none) return maps.pcie;
  return rate < std::size(maps.sas) ? maps.sas[rate] : maps.sas_unknown;
}

void i2c_init_multipath_backplane_params(const bp_data& backplane) {
  uint32_t bays = described_bay_count(backplane);
  if (bays < 1 || bays > bays_per_connector) {
    log_alert("%s: Bad bay count -- box=%u sig_group=%u bay_count=%lu\n",
              "i2c_init_multipath_backplane_params", backplane.box_index, backplane.box_index,
              bays);
    bays = bays_per_connector;
  }
  const bool described = backplane.eeprom_valid && backplane.format == backplane_format_2;
  const bool multipath = described && backplane.port().host_feature_support & bay_feature_multipath;
  const uint32_t first = encl_signal_group_first_phy(backplane.box_index, connector_side::internal);
  for (uint32_t drive = first; drive < std::min(first + bays, MAX_BMIC_DRIVES); drive++)
    drive_params[drive].i2c_multipath_bp = multipath;
}

}  // namespace

uint8_t i2c_probe_backplane_eeprom(uint32_t box) {
  for (const uint8_t address : {backplane_eeprom_a, backplane_eeprom_b}) {
    uint8_t byte;
    if (i2c_backplane_read(address, box, 0, 1, &byte) == 1) return address;
  }
  return no_i2c_address;
}

void i2c_backplane_api_init() {
  stack_lock_guard lock;
  if (i2c_backplane_api_initialized || board_get_i2c_sideband_type() != reached_over_i2c) return;
  debug_printf(0, "I2C Backplane Initialization\n");
  backplane_transfers_initialize();
  i2c_backplane_init_i2c();
  yc_load_authentication_values();
  for (uint32_t drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
    drive_params[drive].i2c_device_id = no_i2c_address;
  i2c_backplane_api_initialized = 1;
}

void discover_i2c_backplanes() {
  stack_lock_guard lock;
  const uint32_t connected = get_backplane_presence_map();
  uint32_t acknowledged = 0, passed = 0;
  rate_maps maps = {};
  for (uint32_t box = 0; box < signal_group_count(); box++) {
    const uint32_t bit = 1u << box;
    bp_data* const backplane = backplane_of_box(box);
    if (backplane) {
      *backplane = {.box_index = static_cast<uint8_t>(box),
                    .eeprom_addr = no_i2c_address,
                    .eeprom_valid = 0,
                    .format = backplane_not_read,
                    .record = {}};
    }
    const uint8_t address =
        backplane && connected & bit ? i2c_probe_backplane_eeprom(box) : no_i2c_address;
    if (address == no_i2c_address) {
      maps.no_backplane |= bit;
      continue;
    }
    acknowledged |= bit;
    backplane_record record = {};
    const bool valid = read_record(box, address, record);
    backplane->eeprom_addr = address;
    backplane->eeprom_valid = valid;
    backplane->record = record;
    if (valid) {
      passed |= bit;
      backplane->format = i2c_get_backplane_format(*backplane);
    }
    map_of(maps, *backplane) |= bit;
    i2c_init_multipath_backplane_params(*backplane);
  }
  debug_printf(0, "i2c bp map: connected=0x%04X ACK=0x%04X pass=0x%04X\n", connected, acknowledged,
               passed);
  debug_printf(0, "BP SAS maps: Unknown:%X, 6G:%X, 12G:%X, 24G:%X.\n", maps.sas_unknown,
               maps.sas[0], maps.sas[1], maps.sas[2]);
  if (maps.unknown_backplane) {
    debug_printf(0, "Unknown BP:%X.  No Backplane:%X\n", maps.unknown_backplane, maps.no_backplane);
  }
  validate_overlapping_link_rate_maps(maps);
}
