// Which entry of the device table an arriving device gets. A device should find the same one each
// time it comes, since the configuration names drives by their index.
#pragma once

#include <cstdint>

#include "src/pal/device_info.h"

struct PAL_DEVICE_DESCRIPTOR;  // src/pal/devices/descriptor.h

struct device_placement {
  enum : uint8_t { no_room, new_entry, done } outcome;
  uint32_t index = device_not_found;
  uint32_t flags = 0;  // of a new entry
  // The entry that it will take over from a device whose removal is still pending.
  uint32_t previous = device_not_found;
};

// A device that is in the table already gets its new path or handle here. Under the stack lock.
device_placement place_device(const PAL_DEVICE_DESCRIPTOR& descriptor);
