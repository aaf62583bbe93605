// Whether a drive may take the place of a member or a spare.
#pragma once

#include <cstdint>

#include "src/drive/common/reserved_area.h"

struct logical_cfg;

// The kinds of drives that a unit may consist of; other values allow any drive.
enum drive_type_mix : uint8_t {
  mix_unspecified = 0,
  mix_any = 1,
  mix_sas_hdd = 2,
  mix_sata_hdd = 3,
  mix_ssd = 4,
  mix_sas_ssd = 5,
  mix_sata_ssd = 6,
  mix_sas = 7,
  mix_sata = 8,
  mix_nvme = 9,
};
constexpr bool mix_is_solid_state(uint8_t mix) {
  return mix == mix_ssd || mix == mix_sas_ssd || mix == mix_sata_ssd || mix == mix_nvme;
}

// An absent drive never passes.
bool valid_drive_type_for_mix(uint32_t drive, uint8_t mix);

// The end of every member holds the configuration and the stack's other records.
constexpr uint64_t member_reserve_blocks = reserved_area_bytes / 512;
// The size that a member of the unit must have.
uint64_t blocks_needed_for(const logical_cfg& unit);

// Whether the drive suits every unit that has it as a member or spare: the first looks at its block
// size, alignment and kind, the second at its size.
bool valid_replacement_type(uint32_t drive);
bool valid_replacement_size(uint32_t drive, uint64_t* required_blocks = nullptr);
// A hybrid mirror must keep a solid-state and a rotating copy of every column.
bool valid_replacement_for_hybrid_volume(const logical_cfg& unit, uint32_t drive);

// Gives a new drive the index of a missing configured drive that was in the same box and bay.
// Returns the drive's index afterwards.
constexpr uint8_t own_bay = 255;  // the one that the drive is in now; the same value as no_bay
uint32_t move_drive_to_missing_position(uint32_t drive, uint8_t bay);
