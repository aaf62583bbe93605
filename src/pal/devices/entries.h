// How devices enter the table, move in it and leave it. The caller holds the stack lock.
#pragma once

#include <cstdint>

struct PAL_DEVICE_DESCRIPTOR;  // src/pal/devices/descriptor.h

// The device's index, or device_not_found when it is not entered: after the discovery also for a
// known handle, but not for a new path to a known device.
uint32_t PAL_MGR_AddDevice(PAL_DEVICE_DESCRIPTOR& descriptor);
// The new path, or device_path_count when the entry has no free one.
uint32_t PAL_MGR_AddPath(uint32_t device, const PAL_DEVICE_DESCRIPTOR& descriptor);

// What an entry keeps when its last path goes.
enum class vacated_entry : uint8_t {
  remembers_device,  // its type and addresses: the device finds it again when it returns
  not_attached,
};
// `path` may be every_path.
void PAL_MGR_RemovePath(uint32_t device, uint32_t path, vacated_entry what);

// Moves an identified device to the free entry that last had its bay, whichever drive that was; one
// without a bay to that of its serial number. The index at which it ends.
uint32_t PAL_MGR_MoveToPersistentEntry(uint32_t device);
// With its drive parameters.
void PAL_MGR_MoveDeviceEntry(uint32_t from, uint32_t to);
// Moves a device that waited in a temporary entry into the one that its predecessor has left, and
// returns that index.
uint32_t leave_temporary_entry(uint32_t device, uint32_t arrival_path);

// Entries that zoned drives have left since the event task last rested.
extern uint32_t zoning_index_map;
