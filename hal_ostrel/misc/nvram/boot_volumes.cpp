// The volumes that the server boots from, by the identifiers in the local NVRAM.
#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint16_t no_boot_volume = 0xFFFF;
constexpr uint32_t identifier_size = 16;

bool is_set(const uint8_t* identifier) {
  constexpr uint8_t unset[identifier_size] = {};
  return memcmp(identifier, unset, identifier_size) != 0;
}

bool names(const uint8_t* identifier, const uint8_t* volume) {
  return is_set(identifier) && memcmp(identifier, volume, identifier_size) == 0;
}

// A volume with both identifiers is the primary only.
void take_match(const uint8_t* volume, uint16_t number, uint16_t* primary, uint16_t* secondary) {
  if (names(local_nvram_image.primary_boot_unit_id, volume)) {
    *primary = number;
  } else if (names(local_nvram_image.secondary_boot_unit_id, volume)) {
    *secondary = number;
  }
}

void show_identifier(const char* label, const uint8_t* identifier) {
  debug_printf(0, "%s", label);
  if (!is_set(identifier)) debug_printf(0, "Unspecified: ");
  for (uint32_t i = 0; i < identifier_size; i++) debug_printf(0, "%02X", identifier[i]);
  debug_printf(0, "\n");
}

}  // namespace

void boot_vol_find_units(uint16_t* primary, uint16_t* secondary) {
  *primary = *secondary = no_boot_volume;
  if (!global_ris) return;
  for (uint16_t unit = 0; unit < unit_count; unit++) {
    const logical_cfg& record = ris_unit(unit);
    if (record.volume_state == volume_UNUSED || record.bios_disable & bios_hides_unit) continue;
    take_match(record.page_83_data, unit, primary, secondary);
  }
}

bool boot_vol_find_drives(uint16_t* primary, uint16_t* secondary) {
  *primary = *secondary = no_boot_volume;
  if (!is_set(local_nvram_image.primary_boot_unit_id) &&
      !is_set(local_nvram_image.secondary_boot_unit_id))
    return false;
  for (uint16_t drive = 0; drive < MAX_BMIC_DRIVES; drive++)
    take_match(drive_params[drive].page83_identifier, drive, primary, secondary);
  return true;
}

void boot_vol_show_ids() {
  show_identifier(" Primary boot LUN unique_ID        = ", local_nvram_image.primary_boot_unit_id);
  show_identifier(" Secondary boot LUN unique_ID      = ",
                  local_nvram_image.secondary_boot_unit_id);
}
