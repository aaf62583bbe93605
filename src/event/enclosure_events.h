// The events of enclosures: their modules, processors, fans, power supplies and temperatures. Those
// that other rooms raise, too, are in event_codes.h.
#pragma once

#include "src/event/event_codes.h"

// data1 is an expander of the box, data2 its place there, then the IO module and the path.
constexpr event_code event_box_added = {1, 6, 1};
constexpr event_code event_io_module_added = {1, 6, 3};
constexpr event_code event_box_repaired = {1, 6, 4};
constexpr event_code event_io_module_repaired = {1, 6, 5};

constexpr event_code event_sep_management_lost = {2, 9, 2};  // data1: the processor

// data2 is the part (255: all of its group), data3 the box, data4 the group.
constexpr event_code event_power_supply_removed = {1, 1, 0};
constexpr event_code event_power_supply_inserted = {1, 1, 1};
constexpr event_code event_power_supply_failed = {3, 1, 0};
constexpr event_code event_power_supply_normal = {3, 1, 2};
constexpr event_code event_fan_removed = {1, 2, 0};
constexpr event_code event_fan_inserted = {1, 2, 1};
constexpr event_code event_fan_failed = {2, 2, 0};
constexpr event_code event_fan_degraded = {2, 2, 1};
constexpr event_code event_fan_normal = {2, 2, 2};
constexpr event_code event_box_temperature_warning = {3, 0, 1};
