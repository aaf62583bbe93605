// An array is a set of drives; the units that have exactly these members share it.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/base/unit_number.h"
#include "src/pal/device_info.h"

struct logical_cfg;  // src/ris/logical_cfg.h

// Rebuilt by ris_group_arrays, under the stack lock.
constexpr uint16_t no_array = 0xFFFF;
extern uint16_t unit_array_map[unit_count];
extern uint16_t drive_array_map[MAX_BMIC_DRIVES];
// By unit, a bit for each that has the same drives, itself included. It can be read without the
// lock.
extern interlocked<uint64_t> array_units[unit_count];
void ris_group_arrays();

// False: the log says which drive the unit has twice.
bool ris_has_distinct_members(uint32_t unit, const logical_cfg& cfg);
bool ris_units_same_array(uint32_t a, uint32_t b);
// The unit has a member among the drives of the bit map, and uses blocks of this range on it.
bool ris_range_overlaps_unit(uint32_t unit, uint32_t drives, uint64_t first, uint64_t count);
// The unit's blocks still hold data of another unit that is being moved away.
bool ris_unit_overlaps_expanding_unit(uint32_t unit);
// No unit has a member twice, or shares blocks with another one, and no member is a spare. A start
// drops an image for which this is false, so none may be saved. Needs an image.
bool configuration_is_consistent();
