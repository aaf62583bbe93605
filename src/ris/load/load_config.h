// The load of the configuration at start, and what it leaves behind about its outcome. The stack
// lock guards all of it.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"

// After the drives have been found. Without a winning copy global_ris stays null.
void load_config();

// Why IoPathVars.abnormal_volume_state is set.
enum abnormal_reason : uint32_t {
  no_data_found = 0x01,
  no_data_found_on_drives = 0x02,
  wrong_replacement = 0x04,
  drive_vanished = 0x08,
  abort_load_config = 0x10,
  error_set_config = 0x20,
};
inline constexpr bit_name abnormal_reason_names[] = {
    {"no_data_found", no_data_found, "no expand/transformation data was found"},
    {"no_data_found_on_drives", no_data_found_on_drives},
    {"wrong_replacement", wrong_replacement, "wrong drive was replaced by the user"},
    {"drive_vanished", drive_vanished, "drive is probably not connected to controller properly"},
    {"abort_load_config", abort_load_config, "load config was aborted due to RIS memory limit"},
    {"error_set_config", error_set_config,
     "during set config, there was no memory for RIS allocation"},
};
extern uint32_t abnormal_volume_state_bitmap;
// From now on nothing is saved, no unit is evaluated and SET_CONFIG is refused.
void enter_abnormal_volume_state(abnormal_reason reason);
// Ends that state. The image then lists the drives that are there now.
void clear_abnormal_volume_state();

// Reported to the host with the controller's identity.
enum ris_load_status_bit : uint8_t {
  load_status_drives_moved = 0x02,  // positions or spare assignments were rewritten
  load_status_inconsistent = 0x04,
  load_status_units_merged = 0x10,  // from another configuration
  load_status_no_room_for_unit = 0x20,
  load_status_drive_out_of_range = 0x40,
  load_status_unsupported = 0x80,
};
extern uint8_t ris_load_status;
enum ris_load_status_ext_bit : uint16_t {
  load_status_ext_too_many_units = 0x0008,
  load_status_ext_too_many_drives = 0x0040,
  load_status_ext_no_memory = 0x0800,
};
extern uint16_t ris_load_status_ext;
constexpr uint8_t load_flag_spares_reassigned = 0x01;
extern uint8_t ris_load_flags;
// The host has changed the configuration: ris_load_status and ris_load_flags are history.
void clear_ris_load_status();

// A bit per unit. While it is clear, a loss of data does not fail the unit.
extern uint64_t ris_state_checks_enabled;

// Units whose record came back from a branched configuration: what the cache kept of them is stale.
extern uint64_t remerged_unit_map;
