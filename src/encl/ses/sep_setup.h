// For the files of this room.
#pragma once

#include <cstdint>

#include "src/pal/device_table.h"

// `state` of an IO module.
enum module_state : uint8_t { module_in_service = 0, module_removed = 1, module_failed = 4 };

// `sep_mode` of a box: whether its SEP's element indexes begin with the element for all slots.
enum sep_mode : uint8_t { sep_mode_usual = 1, sep_mode_counts_from_1 = 2 };

// Above last_management_device for a device that hangs on no expander.
inline uint32_t parent_of(uint32_t device) {
  const PAL_DEVICE_INFO& info = pal_device(device);
  return info.ActivePath < device_path_count ? info.Path[info.ActivePath].ParentDevIndex
                                             : uint32_t{attached_nothing};
}

// Sets an enclosure processor up as a module of its box. Returns the module, or no_io_module.
uint32_t ses_set_up_sep(uint32_t sep);

// Finds the way through the expanders of each module, the drives in the bays, and the range of
// their indexes.
void encl_ses_map_box(uint32_t box);
