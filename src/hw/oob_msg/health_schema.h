// The health log describes itself: before any data the management processor gets an item for each
// kind of record, and one for each of their fields.
#pragma once

#include <cstdint>

#include "src/hw/oob_msg/health_area.h"

// Two lists, one after the other. Each begins with the records of the start, and goes on with the
// periodic ones.
enum class schema_list : uint8_t { records, fields };

struct schema_position {
  uint32_t group;
  uint32_t entry;
};
// Appends as much as fits, from the position on. True when the list is complete.
bool quorm_append_item_list(health_area& area, schema_list list, schema_position& position);
