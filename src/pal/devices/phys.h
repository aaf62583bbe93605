// The links of the controller's phys and of the devices behind them.
#pragma once

#include <cstdint>

struct PAL_DEVICE_INFO;      // src/pal/device_table.h
struct adapter_phy_request;  // src/pal/pal_root.h

constexpr uint8_t link_rate_mask = 0x0F;  // the logical rate; the other half is the physical one
constexpr uint8_t link_rate_disabled = 1;
constexpr uint8_t link_rate_negotiated = 0x08;  // in a link rate: the phy has link
// Formatter of link-rate codes.
const char* phy_rate_name(const void* rate, uint32_t size, uint32_t depth = 0);

// The controller phy that a direct-attached index stands for.
uint32_t phy_of_slot(uint32_t slot);

struct controller_phy_status {
  uint8_t phy;
  uint8_t rate;
  uint64_t attached_handle;  // the stack's; 0 when the adapter names none
};
// Takes the stack lock.
void PAL_API_UpdateCtlrPhyStatus(uint32_t root_index, const controller_phy_status& status);
// Of the device's first two phys, from its parents.
void PAL_API_UpdateLinkRates(uint32_t device);

enum phy_link_status : uint16_t { phy_link_down = 10, phy_link_up = 11 };
// `attached_handle` may be no_handle.
void PAL_API_PostPhyStatusEvent(uint32_t device, uint32_t phy, phy_link_status status,
                                uint64_t attached_handle);

// An expander on the controller uses one of three groups of eight phys.
constexpr uint32_t no_phy_group = 3;
uint32_t PAL_API_ExpanderPhyGroup(uint32_t expander);
// To the phys of its group that have link, or without any to the first four.
void PAL_API_NarrowExpanderPhyMap(PAL_DEVICE_INFO& expander);

constexpr uint64_t handle_of_controller = 0xFFFFFFFE;
constexpr uint64_t handle_of_unknown_device = 0xFFFFFFFD;  // there is a link, though
// What is behind a phy: a device's handle, one of the two above, or no_handle. `device` may be
// attached_controller.
uint64_t PAL_API_GetAttachedDeviceHandle(uint32_t device, uint32_t phy, uint32_t path);

// pal_success, pal_resource_busy, or pal_invalid: always with the virtual root, which can't.
uint32_t PAL_API_SetAdapterPhy(const adapter_phy_request& request);
