// The controller board that the stack runs on: what it is, its connectors, and the operations that
// differ between boards.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>

#include "hal_ostrel/misc/nvram/nvram.h"

constexpr const char* server_brand = "KRV";
constexpr uint32_t board_port_limit = 8;  // connectors of a kind

struct [[gnu::packed]] board_connector {
  char name[8];  // the first two characters are the connector's id: "1I"
  uint32_t logical_phy_map;
  uint8_t default_mode;
  uint8_t paired_onboard_expander_id;
  uint8_t index;  // external connectors count from 8
};
static_assert(sizeof(board_connector) == 15);

constexpr uint8_t board_no_connector = 255;  // as a connector index

// How the phys are wired to connectors, as the host's port map or a board definition gives it.
struct phy_to_connector_map {
  uint8_t internal_ports;
  uint8_t external_ports;
  uint8_t internal_signals;
  uint8_t external_signals;
  char int_conn_id[board_port_limit][2];
  uint32_t int_phy_map[board_port_limit];
  char ext_conn_id[board_port_limit][2];
  uint32_t ext_phy_map[board_port_limit];
};
static_assert(offsetof(phy_to_connector_map, int_phy_map) == 20);
static_assert(offsetof(phy_to_connector_map, ext_phy_map) == 68);
static_assert(sizeof(phy_to_connector_map) == 100);

// Internal connectors "1I", "2I" and so on with these phys, and nothing else.
constexpr phy_to_connector_map internal_connectors(uint8_t signal_groups,
                                                   std::initializer_list<uint32_t> phy_maps) {
  phy_to_connector_map map = {};
  for (uint32_t i = 0; i < board_port_limit; i++)
    for (uint32_t character = 0; character < 2; character++)
      map.int_conn_id[i][character] = map.ext_conn_id[i][character] = '?';
  map.internal_signals = signal_groups;
  for (const uint32_t phys : phy_maps) {
    const uint8_t i = map.internal_ports++;
    map.int_conn_id[i][0] = static_cast<char>('1' + i);
    map.int_conn_id[i][1] = 'I';
    map.int_phy_map[i] = phys;
  }
  return map;
}

enum sideband_type : uint8_t { sideband_sgpio_ibpi = 1, sideband_sgpio_krv = 2 };

struct board_connector_info {
  uint8_t sgpio;  // sideband_type
  uint8_t i2c;    // 1: backplanes are reached over I2C
  uint8_t mancab_interface;
};

struct [[gnu::packed]] onboard_expander {
  uint8_t id;
  uint8_t config;
  uint32_t phy_map;
};
static_assert(sizeof(onboard_expander) == 6);

struct board_gpio {
  uint16_t handle;  // what the pin is for
  uint16_t pin;
  uint16_t config;
};

struct board_i2c_params {
  uint8_t i2c_bus;
  uint8_t i2c_addr;
};
struct board_cpld_params {
  board_i2c_params cpld_registers;
  board_i2c_params cpld_flashing;
};

struct board_memory_config {
  uint32_t base_code_offset;
  uint32_t cache_start_address;
  uint32_t lpram_start_address_cached;
  uint32_t lpram_size_bytes;
  uint32_t xrram_size_bytes;
  uint32_t debug_trace_log_size_bytes;
};

// The first five bytes of what bootstrap entry 22 holds.
struct board_power_management {
  uint8_t reserved_0;
  uint8_t power_mode_enabled;
  uint8_t pci_changes_enabled;
  uint8_t default_survival_mode_enabled;
  uint8_t survival_mode_disable_support;
};
static_assert(sizeof(board_power_management) == 5);

enum link_rate_code : uint8_t {
  link_rate_1_5 = 8,  // Gb/s
  link_rate_3 = 9,
  link_rate_6 = 10,
  link_rate_12 = 11,
  link_rate_22_5 = 12,
};

struct board_descriptor {
  uint8_t temperature_polling;  // 3: the status poll checks every drive's temperature
  char vendor_id[8];            // blank-padded, as the following two
  char family_id[32];
  char product_id[16];
  uint32_t max_non_direct_attached_devices;
  uint8_t default_connector_mode;
  uint8_t data_preservation_type;
  uint8_t encryption_support;
  uint8_t min_sas_link_rate;  // link_rate_code
  uint8_t max_sas_link_rate;
  uint8_t cpld_type;
  uint8_t number_of_phys;
  uint8_t number_of_onboard_expander;
  uint8_t internal_connector_count;
  uint8_t internal_signal_group_count;
  uint8_t external_connector_count;
  uint8_t external_signal_group_count;
  uint8_t gpio_count;
  uint8_t sensor_count;

  // Bit maps of the boxes with a connected backplane.
  uint32_t (*get_int_backplane_map)();
  uint32_t (*get_ext_backplane_map)();
  // One bus for each signal group; *count is the room on entry.
  void (*get_backplane_i2c_buses)(uint8_t* buses, uint32_t* count);

  board_memory_config mem_cfg;
  uint16_t bootstrap_loc;
  uint8_t platform_image[8];

  // Other tasks keep pointers to these records, so they stay where they are.
  board_connector internal_connector[board_port_limit];
  board_connector external_connector[board_port_limit];
  uint8_t phy_map[256];  // the physical phy of each logical one
  board_connector_info global_connector_info;

  const onboard_expander* onboard_expanders;
  const board_gpio* gpio_map;
  const board_cpld_params* cpld_i2c_params;
  const board_i2c_params* csp_i2c_params;
  const board_i2c_params* traymic_i2c_params;

  void (*start)();
  void (*init)();

  uint32_t requires_SAS_phys_to_remain_enabled;
  uint32_t has_external_ports_routed_via_midplane;
  uint32_t requires_host_to_configure_SAS_phys;
  uint32_t reports_switch_group;
  uint32_t is_lorvik_mezz;
  uint32_t ena_dis_right_phy_support;
  uint32_t has_compatible_cache_module;
  uint8_t requires_signed_firmware;
  uint32_t board_cache_state;
  uint32_t max_direct_attached;  // all AHCI ports, and phys of internal connectors
  bool (*is_powerup_image_valid)();
  uint32_t static_board_power;  // milliwatts
  const nvram_device_descriptor* (*get_nv_params)(uint32_t handle);
  uint8_t redundant_copy_of_local_nvram;
  board_power_management power_management;
  uint8_t pcie_ssc_requirements;
  uint8_t supports_managed_cables;
  uint8_t board_supports_ddr_caching;
  uint8_t link_rates;  // bit n: the link-rate code 8 + n
  uint16_t max_preferred_parity_strip_size_in_512_blocks;
  uint8_t configuration_hash[32];
};
extern board_descriptor hw_board;
// A drive can be reached on two paths only through two connectors of a kind.
inline bool board_can_have_two_paths() {
  return hw_board.internal_connector_count >= 2 || hw_board.external_connector_count >= 2;
}
extern uint8_t board_api_is_initialized;  // the descriptor is complete

void board_init();
void board_start();

void board_build_connectors(const phy_to_connector_map& map);
// Takes the connectors from the host's port map, or built-in ones while there is no good map. Runs
// again until one was good.
void board_init_from_hpm();

// These two return null when there is none.
const board_connector* board_get_int_connector_for_phy(uint32_t phy);
const board_connector* board_get_connector_by_index(uint32_t index);
uint32_t board_physical_phys(const board_connector& connector);
// The first connector, internal ones first, whose physical phys meet the bits, or
// board_no_connector; clears those it owns.
uint8_t board_take_connector_for_phys(uint32_t* phys);
// Two characters, "??" without a connector: the first two of its name, or under another brand than
// the server's the first and the third.
void board_get_connector_name(char* name, const board_connector* connector);
uint8_t board_get_i2c_sideband_type();
