// SAS expanders: what the stack asks them through SMP, and who they are.
#pragma once

#include <cstdint>
#include <span>

struct lreq_struct;  // src/resource/lreq.h

// device_not_found: every expander.
void smp_expander_setup(uint32_t expander);
void smp_expander_discover_phys(uint32_t expander);
void smp_expander_reread_identity(uint32_t expander);

// Both return the status of the command.
uint32_t get_smp_discover(uint32_t expander, uint32_t phy, lreq_struct* request,
                          std::span<uint8_t> buffer);
uint32_t send_smp_phy_control_link_reset(uint32_t drive, lreq_struct* request,
                                         std::span<uint8_t> buffer);

// Another expander, or device_not_found.
uint32_t find_expander_in_same_box(uint32_t expander);
