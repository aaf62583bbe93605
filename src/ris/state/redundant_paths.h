// Whether the drives of a unit can be reached on two paths.
#pragma once

#include <cstdint>

struct logical_cfg;

bool unit_has_redundant_paths(const logical_cfg& unit);

enum class path_check : uint8_t {
  when_asked_for,  // by the device layer; a change sets ris_save_pending
  now,             // the caller saves
};
// For one unit or any_unit. True when a flag changed that is to be saved.
bool ris_update_redundant_paths(path_check when, uint32_t unit);
