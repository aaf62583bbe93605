// Through which of the controller's connectors a device is reached. A `path` of device_path_count
// or more stands for the active one.
#pragma once

#include <cstdint>

#include "src/pal/device_info.h"

struct board_connector;  // src/hw/board/board.h

constexpr uint8_t no_port = 0xFF;

// Null when there is none. The index of a device that isn't there is taken as a phy number.
// Of a switch expander's connector only the name is valid.
const board_connector* get_device_connector(uint32_t device, uint32_t path,
                                            bool follow_switch_expanders);
// The connector's index, or no_port.
uint8_t get_device_port(uint32_t device, uint32_t path);
// For each path its port and, unless `boxes` is null, its box. The places of paths that an expander
// doesn't have go to the further connectors of its wide links.
void get_device_ports(uint32_t device, uint8_t (&ports)[device_path_count], uint8_t* boxes);
