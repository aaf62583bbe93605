#include "src/hw/board/board.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "hal_ostrel/hw/host_port_map.h"
#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board_commands.h"
#include "src/hw/board/board_id.h"
#include "src/tasks/runtime/lockup.h"

board_descriptor hw_board;
uint8_t board_api_is_initialized;

namespace {

// For a host without a good port map.
constexpr phy_to_connector_map built_in_connectors =
    internal_connectors(3, {0x000F, 0x00F0, 0x0300, 0x0C00, 0x3000});

constexpr uint32_t signal_group_count = 8;  // whatever the map says

phy_to_connector_map connector_map;

uint32_t phys_of(const uint32_t (&maps)[board_port_limit]) {
  uint32_t phys = 0;
  for (const uint32_t map : maps) phys |= map;
  return phys;
}

void build_records(board_connector (&records)[board_port_limit], uint32_t count,
                   const char (&ids)[board_port_limit][2],
                   const uint32_t (&phy_maps)[board_port_limit], uint32_t first_index) {
  for (uint32_t i = 0; i < board_port_limit; i++) {
    board_connector record = {};
    if (i < count) {
      memcpy(record.name, ids[i], sizeof ids[i]);
      record.logical_phy_map = phy_maps[i];
      record.default_mode = hw_board.default_connector_mode;
      record.index = static_cast<uint8_t>(first_index + i);
    }
    records[i] = record;
  }
}

// The first connector, internal ones first, that the condition picks.
template <class Condition>
const board_connector* find_connector(Condition condition) {
  for (uint32_t i = 0; i < hw_board.internal_connector_count; i++)
    if (condition(hw_board.internal_connector[i])) return &hw_board.internal_connector[i];
  for (uint32_t i = 0; i < hw_board.external_connector_count; i++)
    if (condition(hw_board.external_connector[i])) return &hw_board.external_connector[i];
  return nullptr;
}

void board_print_phy_map() {
  const phy_to_connector_map& map = connector_map;
  const auto print_ids = [](const char* format, const char(&id)[board_port_limit][2]) {
    debug_printf(0, format, id[0][0], id[0][1], id[1][0], id[1][1], id[2][0], id[2][1], id[3][0],
                 id[3][1], id[4][0], id[4][1], id[5][0], id[5][1], id[6][0], id[6][1], id[7][0],
                 id[7][1]);
  };
  const auto print_phys = [](const char* format, const uint32_t(&phys)[board_port_limit]) {
    debug_printf(0, format, phys[0], phys[1], phys[2], phys[3], phys[4], phys[5], phys[6], phys[7]);
  };
  debug_printf(0, "phy_to_connector_map\n");
  debug_printf(0, "internal ports=%d signals=%d\n", map.internal_ports, map.internal_signals);
  debug_printf(0, "external ports=%d signals=%d\n", map.external_ports, map.external_signals);
  print_ids("int_conn_id  {  %c%c,  %c%c,  %c%c,  %c%c,  %c%c,  %c%c,  %c%c,  %c%c}\n",
            map.int_conn_id);
  print_phys("int_phy_map  {%04X,%04X,%04X,%04X,%04X,%04X,%04X,%04X}\n", map.int_phy_map);
  print_ids(
      "ext_conn_id  {      %c%c,      %c%c,      %c%c,      %c%c,      %c%c,      %c%c,      %c%c, "
      "     %c%c}\n",
      map.ext_conn_id);
  print_phys("ext_phy_map  {%08X,%08X,%08X,%08X,%08X,%08X,%08X,%08X}\n", map.ext_phy_map);
}

}  // namespace

void board_init() {
  if (!board_api_is_initialized) {
    constexpr lockup_place reported_place = {"board_init", "board", 325};
    lock_up(LOCKUP_HW_BOARD_API_NOT_INITIALIZED, reported_place);
  }
  if (hw_board.init) hw_board.init();
  board_cli_register();
}

void board_start() {
  hw_board.power_management = {};
  uint8_t entry[bootstrap_header_size + sizeof hw_board.power_management];
  if (bootstrap_read_entry(entry, sizeof entry, bootstrap_power_management) == bootstrap_ok)
    memcpy(&hw_board.power_management, entry + bootstrap_header_size,
           sizeof hw_board.power_management);
  if (hw_board.sensor_count != 0)
    debug_printf(0, "Sensor count is %d, but SENSOR_MONITORING_SUPPORT is not defined!\n",
                 hw_board.sensor_count);
  if (hw_board.start) hw_board.start();
}

void board_init_from_hpm() {
  if (hpm_records()) return;
  int32_t status = -1;
  if (host_shared_info_present()) status = hpm_parse(&host_shared_info->port_map, connector_map);
  if (status != 0) {
    debug_printf(
        0, "Error parsing host port map values (%d), reverting to hardcoded values for now...\n",
        status);
    connector_map = built_in_connectors;
  }
  board_print_phy_map();
  board_build_connectors(connector_map);
}

void board_build_connectors(const phy_to_connector_map& map) {
  if (map.internal_ports > board_port_limit || map.external_ports > board_port_limit) return;
  hw_board.internal_connector_count = map.internal_ports;
  hw_board.internal_signal_group_count = signal_group_count;
  hw_board.external_connector_count = map.external_ports;
  hw_board.external_signal_group_count = map.external_signals;

  // Some phys in between may have no connector.
  const auto internal_phys = static_cast<uint32_t>(std::bit_width(phys_of(map.int_phy_map)));
  // Drives have the numbers of their ports, and work also where the map has no connector.
  hw_board.max_direct_attached = std::max(internal_phys, board_ahci_ports());
  hw_board.number_of_phys =
      static_cast<uint8_t>(internal_phys + std::popcount(phys_of(map.ext_phy_map)));
  if (board_architecture == architecture_amd && internal_phys < hw_board.max_direct_attached) {
    debug_printf(0, "Advertising 8 max DA for AMD\n");
  }
  for (uint32_t i = 0; i < sizeof hw_board.phy_map; i++)
    hw_board.phy_map[i] = static_cast<uint8_t>(i);

  build_records(hw_board.internal_connector, map.internal_ports, map.int_conn_id, map.int_phy_map,
                0);
  build_records(hw_board.external_connector, map.external_ports, map.ext_conn_id, map.ext_phy_map,
                board_port_limit);
  hw_board.global_connector_info = {.sgpio = 0, .i2c = 1, .mancab_interface = 2};
}

uint32_t board_physical_phys(const board_connector& connector) {
  uint32_t phys = 0;
  for (uint32_t logical = 0; logical < 32; logical++)
    if (connector.logical_phy_map >> logical & 1)
      phys |= 1u << (logical < hw_board.number_of_phys ? hw_board.phy_map[logical] : logical);
  return phys;
}

uint8_t board_take_connector_for_phys(uint32_t* phys) {
  if (!phys) return board_no_connector;
  const board_connector* owner = find_connector([&](const board_connector& connector) {
    return (board_physical_phys(connector) & *phys) != 0;
  });
  if (!owner) return board_no_connector;
  *phys &= ~board_physical_phys(*owner);
  return owner->index;
}

const board_connector* board_get_int_connector_for_phy(uint32_t phy) {
  if (phy >= hw_board.max_direct_attached || phy >= 32) return nullptr;
  for (uint32_t i = 0; i < hw_board.internal_connector_count; i++)
    if (hw_board.internal_connector[i].logical_phy_map >> phy & 1)
      return &hw_board.internal_connector[i];
  return nullptr;
}

const board_connector* board_get_connector_by_index(uint32_t index) {
  return find_connector([&](const board_connector& connector) { return connector.index == index; });
}

void board_get_connector_name(char* name, const board_connector* connector) {
  if (!name) return;
  if (!connector) {
    name[0] = name[1] = '?';
    return;
  }
  const bool own_brand = strncmp(hw_board.vendor_id, server_brand, strlen(server_brand)) == 0;
  name[0] = connector->name[0];
  name[1] = connector->name[own_brand ? 1 : 2];
}

uint8_t board_get_i2c_sideband_type() { return hw_board.global_connector_info.i2c; }
