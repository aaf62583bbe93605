// Where a device is, as the user is told: a connector, a box on that connector, and a bay.
#pragma once

#include <cstdint>

// `path` may be the_active_path.

// 1 for the first enclosure on the path's port, 2 for the one behind it; 0 when it can't be told.
uint32_t get_box_on_port(uint32_t device, uint32_t path);
bool is_switch_exp_upstream(uint32_t device);
// A name of 8 characters without a terminator; null unless a switch expander lies on the way.
const char* get_switch_exp_connector(uint32_t device, uint32_t path);
// `name` is two characters, or null.
void encl_set_phy_connector_name(uint32_t expander, uint32_t phy, const char* name);

// Refreshes every box's connector, hop count and number, and the displays of those that changed.
void encl_update_box_connections();
// False when the number could not be sent.
bool encl_ses_show_box_number(uint32_t box);

enum class connector_side : uint8_t { internal, external };
uint32_t encl_signal_group_first_phy(uint32_t signal_group, connector_side side);

constexpr uint32_t bays_per_connector = 4;
// box_count when it is in none.
uint32_t encl_box_of_direct_drive(uint32_t drive);
// From 0; bays_per_connector when it is in no box.
uint32_t encl_bay_index_of_direct_drive(uint32_t drive);

enum class bay_occupancy : uint8_t { if_device_present, installed };
// For a drive in no box: its bay follows from its phy.
void encl_set_direct_attached_bay(uint32_t drive, bay_occupancy occupancy);
void encl_set_drive_box_from_expander(uint32_t drive);
// The drive, or in a SES box the expander that serves the bay; or device_not_found.
uint32_t encl_find_device_in_bay(uint32_t box, uint32_t bay);
