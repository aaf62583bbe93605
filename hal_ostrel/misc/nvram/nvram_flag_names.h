// How the flags of the local NVRAM are shown and set by name.
#pragma once

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/cli/print/field_desc.h"

inline constexpr bit_name nvram_flag_names[] = {
    {"failsafe", nvram_flag_failsafe, "Disables POST msg when no drives are discovered"},
    {"kivo", nvram_flag_kivo, "Tells Option ROM not to start Kivo command polling"},
    {"rom_a", nvram_flag_rom_a, "Disables flashing of ROM image A"},
    {"rom_b", nvram_flag_rom_b, "Disables flashing of ROM image B"},
    {"hd_cert", nvram_flag_hd_cert, "Hard Drive Certification modifications to HBA mode"},
};
