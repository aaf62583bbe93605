#include "src/hw/board/board_definitions.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/host_port_map.h"
#include "hal_ostrel/hw/pci_info.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board.h"
#include "src/hw/board/board_id.h"

namespace {

constexpr nvram_device_descriptor eeprom(nvram_handle handle, uint8_t address) {
  return {.kind = nvram_device_eeprom,
          .bus = 1,
          .address = address,
          .offset_width = 2,
          .reserved_7 = 1,
          .timeout = 1000,
          .addressable_size = 8192,
          .page_size = 32,
          .offset_base = 0,
          .present = 1,
          .valid = 1,
          .reserved_26 = 0,
          .handle = handle,
          .reserved_32 = 0};
}

constexpr nvram_device_descriptor multiplexer(uint8_t address) {
  nvram_device_descriptor device = eeprom(nvram_i2c_multiplexer, address);
  device.offset_width = 1;
  device.addressable_size = 1;
  device.page_size = 1;
  return device;
}

// Boards of the Vox10 kind lack the last one.
constexpr nvram_device_descriptor nvram_devices[] = {
    eeprom(nvram_bootstrap, 0xAC),
    eeprom(nvram_local, 0xA4),
    multiplexer(0xE0),
};

const nvram_device_descriptor* find_device(std::span<const nvram_device_descriptor> devices,
                                           uint32_t handle) {
  for (const nvram_device_descriptor& device : devices)
    if (device.handle == handle && device.valid) return &device;
  return nullptr;
}
const nvram_device_descriptor* vox9_nv_params(uint32_t handle) {
  return find_device(nvram_devices, handle);
}
const nvram_device_descriptor* vox10_nv_params(uint32_t handle) {
  return find_device(std::span(nvram_devices).first(2), handle);
}

constexpr uint8_t default_buses[board_port_limit] = {5, 6, 7};

uint32_t vox10_backplane_map() {
  constexpr uint32_t default_map = 7;
  const port_map_records* records = hpm_records();
  return records ? records->sata_raid.map : default_map;
}

// Groups without a bus leave the caller's own entry as it is.
void vox10_backplane_buses(uint8_t* buses, uint32_t* count) {
  const port_map_records* records = hpm_records();
  const uint8_t* known = records ? records->sata_raid.bus : default_buses;
  for (uint32_t i = 0; i < std::min(*count, board_port_limit); i++)
    if (known[i] != 0 && known[i] != 0xFF) buses[i] = known[i];
  *count = board_port_limit;
  if (!records) debug_printf(0, "Using default port connector settings!\n");
}

template <uint32_t groups>
uint32_t vox9_backplane_map() {
  return (1u << groups) - 1;
}
template <uint32_t groups>
void vox9_backplane_buses(uint8_t* buses, uint32_t* count) {
  memcpy(buses, default_buses, std::min(*count, groups));
  *count = groups;
}

void run_cache_module() {
  if (cache_module_start) cache_module_start();
}

template <size_t room>
void set_padded(char (&text)[room], const char* value, size_t width = room) {
  memset(text, 0, room);
  memset(text, ' ', width);
  memcpy(text, value, strlen(value));
}

void define_vox10_swraid() {
  set_padded(hw_board.product_id, "T220q SR Vox10");
  hw_board.get_nv_params = vox10_nv_params;
  hw_board.get_int_backplane_map = vox10_backplane_map;
  hw_board.get_backplane_i2c_buses = vox10_backplane_buses;
  hw_board.init = board_init_from_hpm;
}

void define_vox9() {
  hw_board.start = run_cache_module;
  hw_board.get_nv_params = vox9_nv_params;
  set_padded(hw_board.product_id, "T330q");
  if (board_architecture == architecture_6_4_split) {
    hw_board.get_int_backplane_map = vox9_backplane_map<3>;
    hw_board.get_backplane_i2c_buses = vox9_backplane_buses<3>;
    hw_board.init = [] {
      board_build_connectors(internal_connectors(3, {0x0F, 0xF0, 0x100, 0x200}));
    };
  } else {
    hw_board.get_int_backplane_map = vox9_backplane_map<2>;
    hw_board.get_backplane_i2c_buses = vox9_backplane_buses<2>;
    hw_board.init = [] { board_build_connectors(internal_connectors(2, {0x0F, 0xF0})); };
  }
}

void set_defaults() {
  hw_board = {};
  hw_board.mem_cfg.base_code_offset = hal_info.base_code_offset;
  hw_board.mem_cfg.cache_start_address = hal_info.cache_start_address;
  set_padded(hw_board.vendor_id, server_brand, sizeof hw_board.vendor_id - 1);
  memcpy(hw_board.family_id, "Tessaro", 7);
  hw_board.min_sas_link_rate = link_rate_1_5;
  hw_board.max_sas_link_rate = link_rate_6;
  hw_board.get_ext_backplane_map = [] { return uint32_t{0}; };
  hw_board.mem_cfg.debug_trace_log_size_bytes = 0x2000000;
  hw_board.has_compatible_cache_module = 1;
  hw_board.redundant_copy_of_local_nvram = 1;
  hw_board.pcie_ssc_requirements = 2;
  hw_board.board_supports_ddr_caching = 1;
  hw_board.max_preferred_parity_strip_size_in_512_blocks = 512;
}

// The first AHCI controller decides the architecture.
void take_ahci_architecture(const board_id_entry& row) {
  if (board_architecture == architecture_unknown) {
    board_architecture = row.architecture;
  } else if (board_architecture != row.architecture) {
    debug_printf(0, "Conflicting AHCI board architecture!\n");
  }
}

// False for a device that the stack doesn't know.
bool classify(uint32_t board_id) {
  const board_id_entry* row = board_find_id(board_id);
  if (!row) return board_id == board_nvme;
  if (row->primary_device_type == device_ahci) take_ahci_architecture(*row);
  return true;
}

const char* board_architecture_name(uint32_t architecture) {
  switch (architecture) {
    case architecture_6_4_split:
      return "6-4 Split";
    case architecture_8_0_split:
      return "8-0 Split";
    case architecture_8_6_split:
      return "8-6 Split";
    case architecture_6_single:
      return "6 Single";
    case architecture_4_single:
      return "4 Single";
    case architecture_amd:
      return "AMD";
    default:
      return "Unknown";
  }
}

// Tells from the PCI subsystem IDs how the AHCI ports are split between controllers.
void board_set_architecture() {
  board_architecture = architecture_unknown;
  const uint32_t own = hal_get_board_id();
  if (!classify(own)) debug_printf(0, "Unknown Primary device type for SSID %08x!\n", own);

  const host_adapter_table& host = hal_host_adapter_table;
  const uint32_t count = std::min<uint32_t>(host.secondary_count, secondary_adapter_limit);
  for (uint32_t i = 0; i < count; i++) {
    const uint32_t board_id = host.secondary[i].board_id;
    if (!classify(board_id))
      debug_printf(0, "Unknown secondary device type. entry=%d SSID=%08x!\n", i, board_id);
  }
  if (board_architecture == architecture_unknown) {
    debug_printf(0, "\nUnknown Architecture!  Defaulting to 8-6 split for now!\n");
    board_architecture = architecture_8_6_split;
  }
  debug_printf(0, "Board mode is: %s\n", board_architecture_name(board_architecture));
}

}  // namespace

void board_define() {
  set_defaults();
  board_set_architecture();
  if (board_architecture == architecture_6_4_split ||
      board_architecture == architecture_8_0_split) {
    define_vox9();
  } else {
    define_vox10_swraid();
  }
  board_api_is_initialized = 1;
}

bool board_has_sna_device() {
  const board_id_entry* row = board_find_id(hal_get_board_id());
  const bool known =
      row && (row->primary_device_type == device_qvd4 || row->primary_device_type == device_qvd5);
  if (!known && hal_host_adapter_table.secondary_count == 0)
    debug_printf(0, "Unexpected board architecture.  Assuming virtual implemenation\n");
  return true;
}
