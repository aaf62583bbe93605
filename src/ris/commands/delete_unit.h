// Takes units out of the configuration.
#pragma once

#include <cstdint>

// Only `save` also evaluates the units that share drives with the deleted one.
enum class after_deletion : uint8_t { leave_unsaved, save };
// False without an image, for a unit that does not exist, or when the save fails. A signature other
// than 0 becomes the configuration's. Drives that are free now keep their copies of the image until
// ris_clear_unconfigured_drives. Waits for drives and for the cache, outside the stack lock.
[[nodiscard]] bool ris_delete_unit(uint32_t unit, uint32_t signature, after_deletion then);
// The core of it: the unit's entry, its spares, its cached data. Brings drives back into service
// that only didn't fit the unit, and waits for them.
void ris_clear_unit_entry(uint32_t unit);
