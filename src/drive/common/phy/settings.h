// What the debug commands and the checks need of the phys' settings, beyond phy_settings.h.
#pragma once

#include <cstdint>
#include <span>

enum class connector_side : uint8_t;  // src/encl/common/locations.h

// Which of the platform's analog settings a phy takes; a lengths table adds numbers of its own.
enum phy_setting : uint8_t {
  phy_setting_internal = 0,
  phy_setting_default_external = 1,
  phy_setting_no_back_channel = 2,
  phy_setting_mezzanine_short = 3,
  phy_setting_mezzanine_long = 4,
};

// The setting for copper cables of at least `start` and less than `end` meters.
struct phy_setting_lengths {
  uint8_t version;  // of the table, in its first row
  uint8_t setting;
  uint8_t start;
  uint8_t end;  // equal to `start`: any length
};
// No platform has one so far.
extern std::span<const phy_setting_lengths> phy_settings_lengths_table;

uint8_t phy_setting_index_for_connector(connector_side side, uint32_t position);
// The text may be overwritten by the next call.
const char* phy_setting_name(uint8_t setting);
const char* cli_fmt_phy_setting(const void* setting, uint32_t size, uint32_t depth);

// The controller phys that the board uses, in logical order.
std::span<const uint8_t> board_phys();
// The link-rate code that a controller phy has negotiated; 0 for a phy that there isn't.
uint8_t phy_negotiated_rate(uint32_t phy);
// As phy_useful_bandwidth, with what the protocol takes for itself.
uint32_t phy_maximum_bandwidth();

// The displays.
void phy_show_info(uint32_t argc, char** argv);
void phy_show_throttling();
void phy_show_analog_indexes();
void show_phy_settings_id_lengths_table();
void phy_show_setting_table();
