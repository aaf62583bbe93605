// SAS expanders: what the stack asks them through SMP, and who they are.
//
// An expander found at the start disables all devices. One that is plugged in later is set up
// through SMP, always by a task, since an adapter's thread can't wait. A rescan sets it up again,
// and knows the drives behind it by their addresses, which stay in the emptied table.
#pragma once

#include <cstdint>
#include <span>

#include "src/pal/device_info.h"

struct PAL_DEVICE_DESCRIPTOR;  // src/pal/devices/descriptor.h
struct lreq_struct;            // src/resource/lreq.h

constexpr uint32_t every_expander = device_not_found;  // for the set-up only
void smp_expander_setup(uint32_t expander);
void smp_expander_discover_phys(uint32_t expander);
void smp_expander_reread_identity(uint32_t expander);

// Holds any request with its response.
constexpr uint32_t smp_buffer_size = 1072;
// The lowest phy of the device's expander that leads to it; device_phy_limit when its path names
// none.
uint32_t lowest_parent_phy(uint32_t device);
// Both return the status of the command.
uint32_t get_smp_discover(uint32_t expander, uint32_t phy, lreq_struct* request,
                          std::span<uint8_t> buffer);
uint32_t send_smp_phy_control_link_reset(uint32_t drive, lreq_struct* request,
                                         std::span<uint8_t> buffer);

// What the SAS addresses tell about a device that is being added; `device` gets its entry.
enum class known_device : uint8_t { no, absent, present, being_removed };
known_device pal_find_known_device(const PAL_DEVICE_DESCRIPTOR& descriptor, uint32_t* device);

bool expander_shares_parent_box_id(uint32_t expander);
void expander_apply_board_flags(uint32_t expander);
// Another expander, or device_not_found. The first look at a new expander may wait: it asks the
// expanders through SMP for a drive that they share. One that is found so gives it its box ID.
uint32_t find_expander_in_same_box(uint32_t expander);
