#include "src/drive/common/phy/settings.h"

#include <optional>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/format.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/phy_settings.h"
#include "src/encl/common/locations.h"
#include "src/encl/common/managed_cables.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/phys.h"

constinit std::span<const phy_setting_lengths> phy_settings_lengths_table;

namespace {

struct connector_place {
  connector_side side;
  uint32_t position;
};

struct bandwidth {
  uint32_t useful;  // MB/s
  uint32_t maximum;
};

bool owns_phy(const board_connector& connector, uint32_t phy) {
  return board_physical_phys(connector) >> phy & 1;
}

std::optional<connector_place> connector_of_phy(uint32_t phy) {
  for (uint32_t i = 0; i < hw_board.internal_connector_count; i++) {
    if (owns_phy(hw_board.internal_connector[i], phy)) return {{connector_side::internal, i}};
  }
  for (uint32_t i = 0; i < hw_board.external_connector_count; i++) {
    if (owns_phy(hw_board.external_connector[i], phy)) return {{connector_side::external, i}};
  }
  return {};
}

adapter_phy_request request_to_enable(uint32_t phy, connector_place connector) {
  constexpr uint16_t turn_on = 0x2300 | phy_request_only_without_link, optical = 0x8000;
  const bool is_optical = connector.side == connector_side::external &&
                          mancab_cable_record[connector.position].kind == cable_optical;
  return {.phy_map = 1u << phy,
          .flags = static_cast<uint16_t>(is_optical ? turn_on | optical : turn_on),
          .max_link_rate = hw_board.max_sas_link_rate,
          .reserved_10 = 10,
          .phy_setting_index = phy_setting_index_for_connector(connector.side, connector.position)};
}

uint32_t PAL_API_WaitForPhyChangesToComplete(const PAL_ROOT& root) {
  constexpr uint32_t longest_wait = 1000;  // ticks
  for (uint32_t tick = 0; tick < longest_wait && root.PhySettingPendingMap; tick++) sleep_ticks(1);
  if (!root.PhySettingPendingMap) return pal_success;
  log_error("SetAdapterPhy timed out\n");
  return pal_failed;
}

uint32_t phy_enable_sas_phy(uint32_t phy) {
  const auto connector = connector_of_phy(phy);
  if (!connector) {
    log_info("cannot enable SAS phy %u, not a valid index\n", phy);
    return pal_invalid;
  }
  const adapter_phy_request request = request_to_enable(phy, *connector);
  debug_printf(0, "Turning ON SAS phy map 0x%08X\n", request.phy_map);
  if (const uint32_t status = PAL_API_SetAdapterPhy(request)) {
    log_error("PAL_API_SetAdapterPhy call failed (0x%X).  Aborting change request.\n", status);
    return status;
  }
  PAL_ROOT& root = pal_roots[0];
  if (const uint32_t status = PAL_API_WaitForPhyChangesToComplete(root)) {
    log_error("PAL_API_WaitForPhyChangesToComplete call failed (0x%X).  Aborting change request.\n",
              status);
    root.PhySettingPendingMap &= ~request.phy_map;  // or every later change would find it busy
    return status;
  }
  root.PhyEnable |= request.phy_map;
  return pal_success;
}

uint8_t setting_of_mezzanine(uint32_t position) {
  constexpr uint32_t words_per_connector = 2, shortest_long_trace = 12;
  const bool is_short =
      hw_board.requires_host_to_configure_SAS_phys && position < board_port_limit &&
      local_nvram_image.sas_phy_settings[0][position * words_per_connector] < shortest_long_trace;
  return is_short ? phy_setting_mezzanine_short : phy_setting_mezzanine_long;
}

uint8_t setting_of_copper_cable(const managed_cable& cable) {
  const auto& page = cable.upper_page_0;
  if (page.length == UINT8_MAX) return phy_setting_default_external;
  const uint32_t meters = page.technology >> 4 ? page.length : page.length * 2;
  for (const phy_setting_lengths& row : phy_settings_lengths_table) {
    if ((row.start <= meters && meters < row.end) || row.start == row.end) return row.setting;
  }
  return phy_setting_default_external;
}

bool is_possible_limit(uint8_t rate) {
  return (rate == link_rate_6 || rate == link_rate_12) && rate >= hw_board.min_sas_link_rate &&
         rate <= hw_board.max_sas_link_rate;
}

bandwidth bandwidth_of_all_phys() {
  static constexpr bandwidth by_rate[] = {{124, 150}, {249, 300}, {498, 600}, {996, 1200}};
  stack_lock_guard lock;
  bandwidth sum = {};
  for (const uint8_t phy : board_phys()) {
    const uint8_t rate = phy_negotiated_rate(phy);
    if (rate < link_rate_1_5 || rate > link_rate_12) continue;
    sum.useful += by_rate[rate - link_rate_1_5].useful;
    sum.maximum += by_rate[rate - link_rate_1_5].maximum;
  }
  return sum;
}

}  // namespace

std::span<const uint8_t> board_phys() { return {hw_board.phy_map, hw_board.number_of_phys}; }

uint32_t phy_enable_sas_phys(uint32_t map) {
  stack_lock_guard lock;
  uint32_t of_board = 0;
  for (const uint8_t phy : board_phys()) {
    if (phy < 32) of_board |= 1u << phy;
  }
  for (const uint32_t phy : set_bits(map & of_board & ~pal_roots[0].PhyEnable)) {
    if (phy_enable_sas_phy(phy) != pal_success) log_error("enabling SAS phy %u failed\n", phy);
  }
  return 0;
}

uint8_t phy_setting_index_for_connector(connector_side side, uint32_t position) {
  if (side == connector_side::internal) return phy_setting_internal;
  if (hw_board.has_external_ports_routed_via_midplane) return setting_of_mezzanine(position);
  if (position >= hw_board.external_connector_count) return phy_setting_default_external;
  const managed_cable& cable = mancab_cable_record[position];
  switch (cable.kind) {
    case cable_passive_copper:
      return setting_of_copper_cable(cable);
    case cable_active_copper:
    case cable_optical:
      return phy_setting_no_back_channel;
    default:
      return phy_setting_default_external;
  }
}

bool phy_set_connector_rate_limit(uint32_t connector, uint8_t rate) {
  if (connector >= connector_count() || (rate != 0 && !is_possible_limit(rate))) return false;
  if (is_boot_connector(connector)) rate = std::min<uint8_t>(rate, link_rate_6);
  const uint8_t old = std::exchange(local_nvram_image.connector_phy_rate_limits[connector], rate);
  if (old == rate) return false;
  debug_printf(0, "Phy limit change for connector index=%u from %s (0x%x) to %s (0x%x)\n",
               connector, phy_rate_name(&old, sizeof old), old, phy_rate_name(&rate, sizeof rate),
               rate);
  return true;
}

uint8_t phy_negotiated_rate(uint32_t phy) {
  return phy < controller_phy_limit ? PALMGR.PhyNegLinkRate[phy] & link_rate_mask : 0;
}

uint32_t phy_useful_bandwidth() { return bandwidth_of_all_phys().useful; }
uint32_t phy_maximum_bandwidth() { return bandwidth_of_all_phys().maximum; }

const char* phy_setting_name(uint8_t setting) {
  static constexpr const char* names[] = {"internal", "default external",
                                          "external-no-back-channel", "mezz short", "mezz long"};
  static char text[30];  // only the debug command line asks
  for (const phy_setting_lengths& row : phy_settings_lengths_table) {
    if (row.setting != setting) continue;
    bounded_snprintf(text, sizeof text, "external [%u to %u) meters", row.start, row.end);
    return text;
  }
  return setting < std::size(names) ? names[setting] : "unknown";
}

const char* cli_fmt_phy_setting(const void* setting, uint32_t, uint32_t) {
  return phy_setting_name(*static_cast<const uint8_t*>(setting));
}
