// Takes units out of the configuration, and sets drive states by hand.
#pragma once

#include <cstdint>

enum class after_deletion : uint8_t { leave_unsaved, save };
// False without an image, for a unit that does not exist, or when the save fails. A signature other
// than 0 becomes the configuration's. The copies on drives that are free now stay:
// ris_clear_unconfigured_drives.
[[nodiscard]] bool ris_delete_unit(uint32_t unit, uint32_t signature, after_deletion then);
// The core of it: the unit's entry, its spares, its cached data.
void ris_clear_unit_entry(uint32_t unit);

enum unit_layouts : uint8_t {
  current_layout = 0x01,
  layout_before_expansion = 0x02,  // only while the unit is in the expansion queue
};
// False without an image, or for a unit or a drive that the image has no room for.
bool ris_set_unit_drive_state(uint32_t unit, uint32_t drive, uint8_t state, uint8_t layouts);
bool ris_mark_drive_failed_everywhere(uint32_t drive);
