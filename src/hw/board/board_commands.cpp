#include "src/hw/board/board_commands.h"

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/pci_info.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/drive/common/connector_mode.h"
#include "src/hw/board/board.h"

namespace {

// The pins' names, by handle; null for a number that has none.
constexpr const char* gpio_names[] = {"No Handle",
                                      "RESERVED_1",
                                      "BACKUP_DONE",
                                      "BU_POWER_LOSS",
                                      "CCV_N",
                                      "EN_STOP_BAL_N",
                                      "VBAT_STATUS",
                                      "SC_ON_N",
                                      "R_CPLD_REV",
                                      "W_BATT_ENABLE",
                                      "R_BATT_ENABLED",
                                      "R_BATT_PIC_INT",
                                      "R_BACKPLANE_TYPE",
                                      "W_CPLD_TCK",
                                      "R_CPLD_TDO",
                                      "W_CPLD_TDS",
                                      "W_CPLD_TDI",
                                      "R_PSWC_FLASH_MEM_PRESENT",
                                      "MANCAB_INTERRUPT",
                                      "MANCAB_ADDR_0",
                                      "MANCAB_ADDR_1",
                                      "MANCAB_ADDR_2",
                                      "MANCAB_ADDR_3",
                                      "MANCAB_R_W_CLK",
                                      "MANCAB_DATA",
                                      "ENCRYPT_LED",
                                      "IBUTTON",
                                      "BOOT_LED",
                                      "AVS_ENB",
                                      "THERMAL_STAT_L",
                                      "OVERTEMP_INT_L",
                                      "EX_SAS_PORT_ID",
                                      "SMBUS_ENABLE_N",
                                      "CN0_PRS_L",
                                      "CN1_PRS_L",
                                      "CN2_PRS_L",
                                      "CN3_PRS_L",
                                      "CN0_BP_TYPE",
                                      "CN1_BP_TYPE",
                                      "CN2_BP_TYPE",
                                      "CN3_BP_TYPE",
                                      "CN0_INT_L",
                                      "CN1_INT_L",
                                      "CN2_INT_L",
                                      "CN3_INT_L",
                                      "CN0_VACT_EN",
                                      "CN1_VACT_EN",
                                      "CN2_VACT_EN",
                                      "CN3_VACT_EN",
                                      "FAULT_LED",
                                      "HEARTBEAT_LED",
                                      "CPLD_INTERFACE_TYPE",
                                      "REVA_WORKAROUND",
                                      "HOST_PCIE_RESET",
                                      "PCIE_RESET_SOURCE",
                                      "DDR_LED1",
                                      "DDR_LED2",
                                      "DDR_LED3",
                                      nullptr,
                                      "NVSRAM_HSB_N",
                                      "MANCAB_DATA_IN",
                                      "PWR_BRK",
                                      "PAL_DEBUG_LED",
                                      "DAS_ACTIVITY_LED",
                                      "SMBUS_SW_TS_EN",
                                      "MANCAB_ADDR_4",
                                      "DDR_TEST_ENABLE",
                                      "SYSTEM_ERROR_0",
                                      "SYSTEM_ERROR_1",
                                      "ENCRYPTION_KEY",
                                      "Last"};

template <size_t N>
const char* name_of(const char* const (&names)[N], uint32_t value) {
  return value < N && names[value] ? names[value] : "Undefined";
}

const char* data_preservation_name(const void* element, uint32_t, uint32_t) {
  constexpr const char* names[] = {"No Data Preservation", "Supercap", "Lithium ION Battery",
                                   "Tornel"};
  return name_of(names, *static_cast<const uint8_t*>(element));
}
const char* cache_state_name(const void* element, uint32_t, uint32_t) {
  constexpr const char* names[] = {"OK", "FFR with degraded cache module",
                                   "unsupported zmr configuration",
                                   "zmr because of a critical cache module problem"};
  return name_of(names, *static_cast<const uint32_t*>(element));
}

}  // namespace

const char* board_gpio_name(const void* handle, uint32_t, uint32_t) {
  return name_of(gpio_names, *static_cast<const uint16_t*>(handle));
}

FIELD_TABLE(board_connector, FIELD(name), FIELD_AS(logical_phy_map, "logical phy map"),
            FIELD_AS(default_mode, "default mode").suffix(cli_fmt_connector_mode),
            FIELD(paired_onboard_expander_id), FIELD(index));
FIELD_TABLE(board_connector_info, FIELD(sgpio), FIELD(i2c), FIELD(mancab_interface));
FIELD_TABLE(onboard_expander, FIELD(id), FIELD(config), FIELD(phy_map));
FIELD_TABLE(board_gpio, FIELD(handle).suffix(board_gpio_name), FIELD(pin), FIELD(config));
FIELD_TABLE(board_i2c_params, FIELD(i2c_bus), FIELD(i2c_addr));
FIELD_TABLE(board_cpld_params, FIELD(cpld_registers), FIELD(cpld_flashing));
FIELD_TABLE(board_memory_config, FIELD(base_code_offset), FIELD(cache_start_address),
            FIELD(lpram_start_address_cached), FIELD(lpram_size_bytes), FIELD(xrram_size_bytes),
            FIELD(debug_trace_log_size_bytes));
FIELD_TABLE(board_power_management, FIELD(power_mode_enabled), FIELD(pci_changes_enabled),
            FIELD(default_survival_mode_enabled), FIELD(survival_mode_disable_support));

NAMED_FIELD_TABLE(board_identity, board_descriptor, FIELD_AS(vendor_id, "Vendor ID"),
                  FIELD_AS(family_id, "Family ID"), FIELD_AS(product_id, "Product ID"));
NAMED_FIELD_TABLE(
    board_config, board_descriptor,
    FIELD_AS(max_non_direct_attached_devices, "Max non direct-attached devices"),
    FIELD_AS(default_connector_mode, "Default Connector Mode").suffix(cli_fmt_connector_mode),
    FIELD_AS(data_preservation_type, "Data Preservation Type").suffix(data_preservation_name),
    FIELD_AS(encryption_support, "Encryption Support"),
    FIELD_AS(min_sas_link_rate, "Min SAS Link Rate"), FIELD_AS(cpld_type, "CPLD Type"),
    FIELD_AS(number_of_phys, "Number of Phys"),
    FIELD_AS(number_of_onboard_expander, "Number of Onboard Expander"),
    FIELD_AS(internal_connector_count, "Internal Connector Count"),
    FIELD_AS(internal_signal_group_count, "Internal Signal Group Count"),
    FIELD_AS(external_connector_count, "External Connector Count"),
    FIELD_AS(external_signal_group_count, "External Signal Group Count"),
    FIELD_AS(gpio_count, "GPIO Count"), FIELD_AS(sensor_count, "Sensor Count"));
NAMED_FIELD_TABLE(board_rest, board_descriptor, FIELD(get_int_backplane_map),
                  FIELD(get_ext_backplane_map), FIELD(get_backplane_i2c_buses), FIELD(mem_cfg),
                  FIELD(bootstrap_loc), FIELD(platform_image).as_block(),
                  FIELD_AS(start, "start function"), FIELD_AS(init, "init function"),
                  FIELD(requires_SAS_phys_to_remain_enabled),
                  FIELD(has_external_ports_routed_via_midplane),
                  FIELD(requires_host_to_configure_SAS_phys), FIELD(reports_switch_group),
                  FIELD(is_lorvik_mezz), FIELD(ena_dis_right_phy_support),
                  FIELD(has_compatible_cache_module), FIELD(requires_signed_firmware),
                  FIELD_AS(board_cache_state, "board cache state").suffix(cache_state_name),
                  FIELD_AS(max_direct_attached, "Max direct-attached"),
                  FIELD(is_powerup_image_valid),
                  FIELD_AS(static_board_power, "static board power").suffix(cli_fmt_milliwatts),
                  FIELD(get_nv_params), FIELD(redundant_copy_of_local_nvram),
                  FIELD_AS(power_management, "Power Management"), FIELD(pcie_ssc_requirements),
                  FIELD(supports_managed_cables), FIELD(board_supports_ddr_caching),
                  FIELD(max_preferred_parity_strip_size_in_512_blocks));

namespace {

void print_board(const field_desc* table) {
  cli_print_record(&hw_board, sizeof hw_board, table, 0, false);
}

void restart(uint32_t, char**) {
  if (!cli_refused_in_forced_context()) board_start();
}

void show_id(uint32_t, char**) {
  debug_printf(0, "  Subsystem ID                     = 0x%08X\n", hal_get_board_id());
  debug_printf(0, "  Platform ID                      = 0x%08X\n", hal_info.platform_id);
  print_board(board_identity::rows);
}

void show_sensor(uint32_t, char**) {
  debug_printf(0, "Sensor Count:%u\n", hw_board.sensor_count);
  for (uint32_t i = 0; i < hw_board.sensor_count && !cli_abort_output; i++)
    debug_printf(0, "Board Sensor Index:%u\n", i);
}

void show_mode(uint32_t, char**) { connector_mode_print_restrictions(); }

const char* sideband_name() {
  const board_connector_info& info = hw_board.global_connector_info;
  if (info.sgpio == sideband_sgpio_ibpi) return "SGPIO IBPI";
  if (info.sgpio == sideband_sgpio_krv) return "SGPIO KRV";
  return info.i2c == 1 ? "I2C KRV" : "Unknown";
}

void show_connectors(const char* title, const board_connector* connectors, uint32_t count) {
  for (uint32_t i = 0; i < count && !cli_abort_output; i++) {
    debug_printf(0, title, i);
    cli_print_field_label(0, "Sideband", 1, 1);
    debug_printf(0, "%s\n", sideband_name());
    cli_print_record(connectors[i], 1);
    const uint32_t phys = board_physical_phys(connectors[i]);
    cli_print_field_label(0, "physical phy map", 1, 1);
    cli_print_number(&phys, sizeof phys, false, false, nullptr, false);
  }
}

void show_connector(uint32_t, char**) {
  debug_printf(0, "Connectors:\n");
  debug_printf(0, " Phys: %u\n", hw_board.number_of_phys);
  show_connectors(" Internal Connector %u:\n", hw_board.internal_connector,
                  hw_board.internal_connector_count);
  show_connectors(" External Connector %u:\n", hw_board.external_connector,
                  hw_board.external_connector_count);
  debug_printf(0, " Logical-Physical Phy Map\n");
  for (uint32_t i = 0; i < hw_board.number_of_phys && !cli_abort_output; i++)
    debug_printf(0, "%7d %5u\n", i, hw_board.phy_map[i]);
  debug_printf(0, " Global Connector Info:\n");
  cli_print_record(hw_board.global_connector_info, 1);
}

void show_config(uint32_t, char**) {
  print_board(board_identity::rows);
  print_board(board_config::rows);
}

void show_power(uint32_t, char**) {
  debug_printf(0, "  Power Management:\n");
  cli_print_record(hw_board.power_management, 1);
}

void show_gpio_pins(uint32_t, char**) {
  if (!hw_board.gpio_map || hw_board.gpio_count == 0) {
    debug_printf(0, "No GPIO pins\n");
    return;
  }
  for (uint32_t i = 0; i < hw_board.gpio_count && !cli_abort_output; i++) {
    debug_printf(0, "  gpio_map[%u]:\n", i);
    cli_print_record(hw_board.gpio_map[i], 1);
  }
}

template <class Record>
void show_part(const char* title, const Record* part) {
  if (!part) return;
  debug_printf(0, title);
  cli_print_record(*part, 1);
}

void show_info(uint32_t, char**) {
  show_id(0, nullptr);
  print_board(board_config::rows);
  print_board(board_rest::rows);
  for (uint32_t i = 0; i < hw_board.number_of_onboard_expander && hw_board.onboard_expanders; i++) {
    debug_printf(0, "  onboard_expander[%u]:\n", i);
    cli_print_record(hw_board.onboard_expanders[i], 1);
  }
  show_part("  cpld_i2c_params:\n", hw_board.cpld_i2c_params);
  show_part("  csp_i2c_params:\n", hw_board.csp_i2c_params);
  show_part("  traymic_i2c_params:\n", hw_board.traymic_i2c_params);
  show_connector(0, nullptr);
  show_sensor(0, nullptr);
  show_mode(0, nullptr);
}

constexpr cli_cmd_entry commands[] = {
    {"hw", "board", "start", restart, "Re-start the board layer"},
    {"hw", "board", "info", show_info, "Dump information about the board"},
    {"hw", "board", "id", show_id, "Show board ID"},
    {"hw", "board", "sensor", show_sensor, "Show sensor info about the board"},
    {"hw", "board", "mode", show_mode, "Show connector mode info about the board"},
    {"hw", "board", "connector", show_connector, "Show connector info about the board"},
    {"hw", "board", "config", show_config, "Show config info about the board"},
    {"hw", "board", "power", show_power, "Show power info about the board"},
    {"hw", "board", "gpio_pins", show_gpio_pins, "Show gpio pins"},
};

}  // namespace

void board_cli_register() { cli_register_commands(commands); }
