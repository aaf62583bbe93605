// Spares that can no longer serve their units. All of this needs an image and the stack lock.
#pragma once

#include <cstdint>

struct logical_cfg;

// It stands in for a member of some unit.
bool spare_serves_a_member(uint32_t spare);
// Like valid_drive_type_for_mix, but a mix that has no meaning fits no drive.
bool spare_fits_mix(uint32_t drive, uint8_t mix);
void remove_spare(logical_cfg& unit, uint32_t spare);
// A drive that holds a unit's data can be nobody's spare.
// The load keeps one that stands in for a member, so that the image fails its consistency check.
enum class serving_spares : uint8_t { keep, remove };
void remove_spares_that_are_members(serving_spares serving);
