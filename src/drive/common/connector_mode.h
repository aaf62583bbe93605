// Who owns the drives behind each connector: the array stack, the host, or both.
#pragma once

#include <cstdint>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/core/device_port.h"
#include "src/tasks/io_path.h"

enum connector_mode : uint8_t {
  connector_mode_raid = 0,
  connector_mode_hba = 1,
  connector_mode_mixed = 2,
  connector_mode_none = 3,  // no such connector
};

constexpr uint32_t connector_limit = sizeof(local_nvram_ctrlr_mode::connector_mode);

// All guarded by the stack lock.
extern uint8_t connector_supported_modes[connector_limit];  // bit n: mode n is allowed
extern uint32_t connector_flags[connector_limit];           // bit 0: the boot connector
constexpr uint32_t connector_is_boot_connector = 1;
inline uint8_t boot_connector_enabled;  // off: no connector counts as the boot connector
inline bool is_boot_connector(uint32_t connector) {
  return boot_connector_enabled && connector < connector_limit &&
         connector_flags[connector] & connector_is_boot_connector;
}
extern uint8_t connector_mode_flags;  // connector_mode_flag
enum connector_mode_flag : uint8_t {
  connector_mode_changed_unasked = 1,
  connector_modes_conflicted = 2,
};

// Internal and external ones.
uint32_t connector_count();
connector_mode connector_mode_of(uint32_t connector);
inline bool drive_is_on_hba_connector(uint32_t drive) {
  if (IoPathVars.connectors_all_hba) return true;
  return !IoPathVars.connectors_all_raid &&
         connector_mode_of(get_device_port(drive, device_path_count)) == connector_mode_hba;
}
bool drive_is_on_boot_connector(uint32_t drive);
const char* connector_mode_name(uint32_t mode);
// HBA or RAID when all connectors are, else mixed.
connector_mode controller_mode();

enum class mode_change : uint8_t {
  by_host,     // the caller saves the local NVRAM; the modes are shown when they changed
  by_console,  // saved at once, and shown in any case
};
void connector_mode_apply(const local_nvram_ctrlr_mode& modes, mode_change origin);
// Tells whether a mode changed.
bool connector_mode_set(const local_nvram_ctrlr_mode& modes, mode_change origin);
bool connector_mode_validate(const local_nvram_ctrlr_mode& modes);
// The path that may become the device's active one: `proposed`, unless its connector has another
// mode than the current one's. Then the modes count as conflicted, and an event tells of it.
uint32_t connector_mode_check_path_change(uint32_t device, uint32_t proposed, uint32_t current);
bool box_is_hba_exposed(uint32_t box);

// Puts every connector back into RAID mode, and allows no other. Saves nothing.
void connector_mode_update_globals();

struct connector_display {
  uint8_t detail;
  uint8_t supported;
};
FIELD_TABLE(connector_display, FIELD(detail), FIELD(supported));
void connector_mode_print(connector_display what);
void show_ctrlr_mode(uint32_t argc, char** argv);
void connector_mode_print_restrictions();

// The controller is the initiator inside a SAS switch.
inline bool in_switch_mode() {
  return IoPathVars.connectors_all_hba &&
         local_nvram_image.hal.more_nvram_flags & more_nvram_flag_switch_mode;
}

// Drives are being certified: the stack leaves them exactly as the host sets them.
inline bool in_hd_cert_mode() {
  return IoPathVars.connectors_all_hba && local_nvram_image.hal.nvram_flags & nvram_flag_hd_cert;
}

// Names the mode behind the number in a listing.
const char* cli_fmt_connector_mode(const void* element, uint32_t size, uint32_t depth);

void ctrlr_mode_cli_init();
