// Who owns the drives behind each connector: the array stack, the host, or both.
#pragma once

#include <cstdint>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/tasks/io_path.h"

enum connector_mode : uint8_t {
  connector_mode_raid = 0,
  connector_mode_hba = 1,
  connector_mode_mixed = 2,
};

// After every change of the modes in the local NVRAM image.
void connector_mode_update_globals();
void connector_mode_print_restrictions();

// The controller is the initiator inside a SAS switch.
inline bool in_switch_mode() {
  return local_nvram_image.hal.more_nvram_flags & more_nvram_flag_switch_mode &&
         IoPathVars.connectors_all_hba;
}

// Names the mode behind the number in a listing.
const char* cli_fmt_connector_mode(const void* element, uint32_t size, uint32_t depth);

void ctrlr_mode_cli_init();
