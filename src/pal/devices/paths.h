// A device's paths: which is active, and through which connector each leaves the controller. The
// caller holds the stack lock.
#pragma once

#include <cstdint>

struct PAL_DEVICE_DESCRIPTOR;  // src/pal/devices/descriptor.h
struct PAL_DEVICE_INFO;        // src/pal/device_table.h
struct board_connector;        // src/hw/board/board.h

// After a path has come or gone. Each call may choose another one, which resets a SATA drive; it
// may also end a freeze of the device's I/O.
void PAL_API_SetDeviceActivePath(uint32_t device);
// To another path whose parent isn't frozen; without one the device's I/O is frozen.
void PAL_API_DeviceSwapActivePath(uint32_t device);

// Of a device that is being added.
uint32_t PAL_API_DeviceCtlrPhyMap(const PAL_DEVICE_DESCRIPTOR& descriptor);
bool PAL_API_IsExternal(const PAL_DEVICE_DESCRIPTOR& descriptor);

// The connector's logical phys are those of an on-board expander, not the controller's.
bool is_on_board_expander_connector(const board_connector& connector);
// The board's record of the expander on these controller phys. Only 0 means an on-board expander.
uint32_t PAL_API_FindOnBoardExpander(uint32_t parent_phys, uint32_t hops);
// The phys of the on-board expander through which a path runs, and its index; 0 and
// device_not_found when there is none.
uint32_t PAL_API_OnBoardExpanderOf(uint32_t device, uint32_t* expander, uint32_t path);

// The row in the board's internal or external connectors; the number of internal ones for none.
uint32_t PAL_API_PathConnector(uint32_t device, uint32_t path);
void PAL_MGR_UpdatePathConnector(uint32_t device, uint32_t path);
void PAL_MGR_UpdateChildConnectors(uint32_t expander);

// Who is behind each phy, of the device itself and of its parents. `path` may be every_path. The
// second may also keep the index for whoever comes to the parent's phy later (AssignedPhytoIndex).
void PAL_MGR_SetPhytoIndex(PAL_DEVICE_INFO& device, uint32_t path);
void PAL_MGR_SetParentPhytoIndex(uint32_t device, uint32_t path);
