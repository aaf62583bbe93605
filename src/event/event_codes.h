// The events that the stack logs, by name, with what their data words hold.
#pragma once

#include <cstdint>

struct event_code {
  uint16_t event_class;
  uint16_t subclass;
  uint16_t detail;
};

// What the numbers mean depends on the event; one that it doesn't use is 0.
struct event_data {
  uint64_t data1 = 0;
  uint64_t data2 = 0;
  uint32_t data3 = 0;
  uint32_t data4 = 0;
  uint32_t data5 = 0;
};

// In an event's class: the event isn't kept with the configuration.
constexpr uint16_t event_not_kept = 0x8000;

// The notifier itself.
constexpr event_code event_notifier_disabled = {0, 0, 1};
constexpr event_code event_wait_timed_out = {0, 0, 2};
constexpr event_code event_controller_reset = {0, 0, 3};

// Hot plug; data1 is the device.
constexpr event_code event_drive_removed = {1, 0, 0};
constexpr event_code event_drive_inserted = {1, 0, 1};
constexpr event_code event_non_disk_removed = {1, 5, 0};
constexpr event_code event_non_disk_inserted = {1, 5, 1};
constexpr event_code event_box_removed = {1, 6, 0};  // its place in the box, IO module, path
constexpr event_code event_io_module_removed = {1, 6, 2};
constexpr event_code event_redundant_path_removed = {1, 7, 0};

// The controller's status.
constexpr event_code event_of_cable(uint16_t detail) { return {2, 0, detail}; }  // data1: connector
constexpr event_code event_cable_failed = event_of_cable(1);
constexpr event_code event_cache_disabled = {2, 4, 0};  // disable code, status
constexpr event_code event_cache_enabled = {2, 4, 1};   // data2: status

// A phy of a device went up or down; the detail is its phy_link_status. Box, device, phy.
constexpr event_code event_phy_changed(uint16_t status) { return {2, 6, status}; }
constexpr event_code event_phy_failed = {2, 6, 12};  // box, expander, phy, box on port, connector
constexpr event_code event_phy_errors = {2, 6, 13};  // device, path, an expander's or our own phy

// What a root broadcasts; no data.
constexpr event_code event_of_root(uint16_t subclass, uint16_t detail) {
  return {15, subclass, detail};
}
constexpr event_code event_unsupported_cabling = {2, 7, 0};  // box, port characters, what is wrong
constexpr event_code event_connector_modes_conflict = {2, 12, 0};  // two connectors
constexpr event_code event_connector_mode_changed = {2, 12, 1};

constexpr event_code event_sep_failed = {2, 9, 1};  // the device

// Boxes; data3 is the box.
constexpr event_code event_box_overheating = {3, 0, 0};
constexpr event_code event_box_temperature_normal = {3, 0, 2};

// Drives; data1 is the drive.
constexpr event_code event_drive_failed = {4, 0, 0};
constexpr event_code event_drive_failure_imminent = {4, 0, 1};
constexpr event_code event_drive_wearing_out = {4, 0, 4};
constexpr event_code event_drive_error_log_updated = {4, 1, 0};
constexpr event_code event_drive_firmware_old = {4, 1,
                                                 1};  // model, least firmware, drive, location
constexpr event_code event_drive_wear_threshold = {4, 1, 3};
constexpr event_code event_carrier_not_authentic = {4, 2, 0};
constexpr event_code event_drive_temperature_unreadable = {4, 3, 0};

// Units; data1 is the unit.
constexpr event_code event_unit_state_changed = {5, 0, 0};  // old state, new state, spare status
constexpr event_code event_media_exchanged = {5, 0, 1};
constexpr event_code event_rebuild_read_error = {5, 0, 2};
constexpr event_code event_rebuild_write_error = {5, 0, 3};
constexpr event_code event_fatal_drive_error = {5, 1, 0};
constexpr event_code event_rebuild_unreadable_blocks = {5, 1, 1};
constexpr event_code event_parity_initialised = {5, 2, 0};
constexpr event_code event_scan_unreadable_blocks = {5, 2, 1};
constexpr event_code event_scan_pass_complete = {5, 2, 2};
constexpr event_code event_stripe_inconsistent = {5, 2, 3};
constexpr event_code event_parity_repaired = {5, 2, 5};
constexpr event_code event_scan_pass_count = {5, 2, 7};  // passes
