// The debug commands of the local NVRAM.
#include <array>
#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "hal_ostrel/misc/nvram/nvram_flag_names.h"
#include "project_ostrel/locks.h"
#include "src/cli/command_groups.h"
#include "src/cli/logs/io_logging.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/drive/common/connector_mode.h"

namespace {

constexpr bit_name more_nvram_flag_names[] = {
    {"fvb", more_nvram_flag_fvb,
     "This board is a vendor validation board and needs special workarounds"},
    {"override", more_nvram_flag_override,
     "Overrides SAS phy rate limiting due to backplane or managed cable limitations - always use "
     "max ASIC rates"},
    {"tseer", more_nvram_flag_tseer, "Enables TSEER feature on next boot"},
    {"switch_mode", more_nvram_flag_switch_mode,
     "Enables behavior modifications as appropriate for operating as the initiator inside of a SAS "
     "switch"},
    {"crypto", more_nvram_flag_crypto,
     "Simulate a crypto hardware self-test failure on the next boot cycle"},
    {"spares", more_nvram_flag_spares, "Look for missing spares"},
    {"logging", more_nvram_flag_logging, "Enable extended debug logging"},
    {"cables", more_nvram_flag_cables, "Cables are always valid"},
    {"oob_loopback", more_nvram_flag_oob_loopback, "Enables OOB loopback testing"},
    {"override_qdepth", more_nvram_flag_override_qdepth, "Override Qdepth Limit"},
    {"notify_on_broadcast_events", more_nvram_flag_notify_on_broadcast_events,
     "Enables event notification for all broadcast"},
};
constexpr bit_name bandwidth_flag_names[] = {
    {"show_prints", 0x1, "Show the start/stop prints for the bandwidth test"},
    {"test_time", 0x2, "Change the test time for the bandwidth test"},
};
constexpr bit_name lba_dbg_flag_names[] = {
    {"enable", 0x1},    {"writes", 0x2},    {"reads", 0x4},
    {"print", 0x10000}, {"reset", 0x20000}, {"lockup", 0x40000},
};

const char* undefined_text(const void*, uint32_t, uint32_t) { return "undefined"; }

}  // namespace

NAMED_FIELD_TABLE(nvram_flags_fields, local_nvram_hal_area,
                  FIELD(nvram_flags).bits(nvram_flag_names));
NAMED_FIELD_TABLE(more_nvram_flags_fields, local_nvram_hal_area,
                  FIELD(more_nvram_flags).bits(more_nvram_flag_names));
FIELD_TABLE(local_nvram_hal_area,
            describe_element<uint32_t>("version", offsetof(record, major_version), 1),
            FIELD(nvram_flags).bits(nvram_flag_names), FIELD(misc_flags),
            FIELD(more_nvram_flags).bits(more_nvram_flag_names), FIELD(tdp_level));
FIELD_TABLE(local_nvram_pci, FIELD(slot), FIELD(bus), FIELD(device), FIELD(function));
FIELD_TABLE(local_nvram_phy_map, FIELD(use_map_on_boot), FIELD(enable_map));
FIELD_TABLE(local_nvram_bandwidth, FIELD(flags).bits(bandwidth_flag_names), FIELD(test_time));
FIELD_TABLE(local_nvram_power_mode, FIELD(mode).suffix(undefined_text),
            FIELD(survival_test_case).suffix(undefined_text), FIELD(survival_mode_enabled),
            FIELD(set_dynamic_settings_to_high_when_mode_disabled),
            FIELD(disable_changing_power_setting), FIELD(disable_changing_power_setting_raidstack));
FIELD_TABLE(local_nvram_ctrlr_mode, FIELD(connector_mode).suffix(cli_fmt_connector_mode));
FIELD_TABLE(local_nvram_lba_dbg_vars, FIELD(target_lba), FIELD(range), FIELD(bytes_to_print),
            FIELD(flags).bits(lba_dbg_flag_names));
FIELD_TABLE(lockup_context, FIELD_AS(registers, "Registers"), FIELD_AS(call_stack, "Call Stack"),
            FIELD_AS(code, "Code"));
FIELD_TABLE(local_nvram_sensor_over_mcot, FIELD(asic_sensor), FIELD(non_asic_sensor),
            FIELD(index_of_non_asic_sensor));
FIELD_TABLE(local_nvram, FIELD_AS(hal, "HAL"), FIELD(version), FIELD(global_config_sig),
            FIELD(incarnation_number), FIELD(primary_boot_unit_id).as_block(),
            FIELD(secondary_boot_unit_id).as_block(), FIELD(ram_drive_mb_bak),
            FIELD(ram_drive_number_bak), FIELD(service_flags), FIELD(bridge_revision),
            FIELD(host_serial_number), FIELD(old_host_serial_numbers), FIELD(pci),
            FIELD(kivo_addr_l), FIELD(kivo_addr_h), FIELD(ocsd_addr_l), FIELD(ocsd_addr_h),
            describe_element<uint8_t[14]>("error_log", offsetof(record, error_log), 16),
            FIELD(clp_flags), FIELD(phy_enable), FIELD(clpdefined_boot_unit_id).as_block(),
            FIELD(clp_wwid_number), FIELD(sas_phy_settings), FIELD(phy_map), FIELD(bandwidth),
            FIELD(power_mode), FIELD(quorm_crash_dump_log_time), FIELD(ctrlr_mode),
            FIELD(lba_dbg_vars), FIELD(last_flashed_cpld_revision), FIELD(big_block_bypass_limit),
            FIELD_AS(logging, "io_logging_params"), FIELD(last_lockup_context),
            FIELD(quorm_crash_dump_lockup), FIELD(connector_phy_rate_limits),
            FIELD(surface_scan_period_seconds), FIELD(server_options), FIELD(sensor_over_mcot),
            FIELD(max_drive_queue_depth), FIELD(extented_pci_slot),
            FIELD_AS(backup_charge_time, "backup charge time"),
            FIELD_AS(backup_external_state, "backup external state"));

namespace {

template <size_t N>
constexpr std::array<flag_bit, N> settable(const bit_name (&names)[N]) {
  std::array<flag_bit, N> bits = {};
  for (size_t i = 0; i < N; i++)
    bits[i] = {names[i].name, static_cast<uint32_t>(names[i].value), names[i].description};
  return bits;
}
constexpr auto nvram_flag_bits = settable(nvram_flag_names);
constexpr auto more_nvram_flag_bits = settable(more_nvram_flag_names);

local_nvram& image = local_nvram_image;

void cli_local_nvram_show_all(uint32_t, char**) {
  debug_printf(0, "Local NVRAM:\n");
  cli_print_record(image);
}

void show_more_nvram_flags(uint32_t, char**) {
  cli_print_record(&image.hal, sizeof image.hal, more_nvram_flags_fields::rows, 0, false);
}

void show_hex(uint32_t, char**) {
  debug_printf(0, "   last_lockup               = 0x%X\n", image.last_lockup_context.code);
  cli_hex_dump(&image, sizeof image, dump_offset);
}

void show_hal(uint32_t, char**) {
  debug_printf(0, "HAL Local NVRAM:\n");
  cli_print_record(image.hal);
}

void show_nvram_flags(uint32_t, char**) {
  cli_print_record(&image.hal, sizeof image.hal, nvram_flags_fields::rows, 0, false);
}

// Hard-drive certification wants the drives presented to the host.
void follow_hd_cert(uint8_t old_flags) {
  const uint8_t now = image.hal.nvram_flags & nvram_flag_hd_cert;
  if (now == (old_flags & nvram_flag_hd_cert)) return;
  if (now) {
    debug_printf(0, "Forcing Connector Modes to HBA since hd_cert_mode Flag is set.\n");
    memset(image.ctrlr_mode.connector_mode, connector_mode_hba,
           sizeof image.ctrlr_mode.connector_mode);
    save_local_nvram(image);
  } else {
    debug_printf(0, "Disabling HDD certification mode\n");
  }
  connector_mode_update_globals();
}

void set_nvram_flags(uint32_t argc, char** argv) {
  {
    stack_lock_guard lock;
    const uint8_t old_flags = image.hal.nvram_flags;
    uint32_t flags = old_flags;
    cli_flag_bits_command(argc, argv, &flags, "local_nvram set_nvram_flags", nvram_flag_bits);
    image.hal.nvram_flags = static_cast<uint8_t>(flags);
    save_local_nvram(image);
    follow_hd_cert(old_flags);
  }
  show_nvram_flags(0, nullptr);
}

void set_more_nvram_flags(uint32_t argc, char** argv) {
  {
    stack_lock_guard lock;
    uint32_t flags = image.hal.more_nvram_flags;
    cli_flag_bits_command(argc, argv, &flags, "local_nvram set_more_nvram_flags",
                          more_nvram_flag_bits);
    image.hal.more_nvram_flags = flags;
    save_local_nvram(image);
  }
  show_more_nvram_flags(0, nullptr);
}

void clear_bandwidth(uint32_t, char**) {
  stack_lock_guard lock;
  image.bandwidth = {};
  save_local_nvram(image);
}

void clear_phy_map(uint32_t, char**) {
  stack_lock_guard lock;
  image.phy_map = {.use_map_on_boot = 0, .enable_map = 0xFFFFFFFF};
  save_local_nvram(image);
}

void show_tdp_level(uint32_t, char**) {
  if (image.hal.tdp_level) {
    debug_printf(0, "  Controller is a TDP card with level %u\n", image.hal.tdp_level);
  } else {
    debug_printf(0, "  Controller is not a TDP card\n");
  }
}

void set_tdp_level(uint32_t argc, char** argv) {
  if (argc != 1 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "   Usage: local_nvram set_tdp_level <value>\n");
    return;
  }
  {
    stack_lock_guard lock;
    image.hal.tdp_level = static_cast<uint8_t>(cli_parse_number(argv[0]));
    save_local_nvram(image);
  }
  show_tdp_level(0, nullptr);
}

void moved_pci_slot(uint32_t, char**) {
  debug_printf(0, "Controller has %smoved PCI slots\n", local_nvram_moved_slot() ? "" : "not ");
}

void show_power_mode(uint32_t, char**) { cli_print_record(image.power_mode); }

void clear_power_mode(uint32_t, char**) {
  {
    stack_lock_guard lock;
    image.power_mode = {};
    save_local_nvram(image);
  }
  show_power_mode(0, nullptr);
}

void boot_vol_set_id(uint32_t argc, char** argv, const char* which, uint8_t* identifier) {
  constexpr uint32_t identifier_size = 16;
  if (argc != 1 || strlen(argv[0]) != 2 * identifier_size) {
    debug_printf(0,
                 "  Usage:  local_nvram %s_boot_vol_id <vol_unique_id>\n"
                 "         (vol_unique_id must be 32 hex digits)\n",
                 which);
    boot_vol_show_ids();
    return;
  }
  {
    stack_lock_guard lock;
    for (uint32_t i = 0; i < identifier_size; i++) {
      const char pair[] = {argv[0][2 * i], argv[0][2 * i + 1], 0};
      identifier[i] = static_cast<uint8_t>(cli_try_parse_hex(pair).value_or(0));
    }
    save_local_nvram(image);
  }
  boot_vol_show_ids();
}

void pri_boot_vol_id(uint32_t argc, char** argv) {
  boot_vol_set_id(argc, argv, "pri", image.primary_boot_unit_id);
}
void sec_boot_vol_id(uint32_t argc, char** argv) {
  boot_vol_set_id(argc, argv, "sec", image.secondary_boot_unit_id);
}

constexpr cli_cmd_entry commands[] = {
    {"local_nvram", nullptr, "show_all", cli_local_nvram_show_all, "Show the local nvram"},
    {"local_nvram", nullptr, "show_hex", show_hex, "Show the local nvram in hex"},
    {"local_nvram", nullptr, "show_hal", show_hal, "Show the HAL section of the local nvram"},
    {"local_nvram", nullptr, "show_nvram_flags", show_nvram_flags, "Show nvram flags0"},
    {"local_nvram", nullptr, "set_nvram_flags", set_nvram_flags, "Set nvram flags <value>"},
    {"local_nvram", nullptr, "show_more_nvram_flags", show_more_nvram_flags,
     "Show more nvram flags"},
    {"local_nvram", nullptr, "set_more_nvram_flags", set_more_nvram_flags,
     "Set more nvram flags <value>"},
    {"local_nvram", nullptr, "clear_bandwidth", clear_bandwidth,
     "Clear bandwidth section in local nvram"},
    {"local_nvram", nullptr, "clear_phy_map", clear_phy_map,
     "Clear phy_map section in local nvram"},
    {"local_nvram", nullptr, "show_tdp_level", show_tdp_level, "Show the TDP level"},
    {"local_nvram", nullptr, "set_tdp_level", set_tdp_level,
     "Usage: local_nvram set_tdp_level <value>"},
    {"local_nvram", nullptr, "moved_pci_slot", moved_pci_slot, "Show whether the controller moved"},
    {"local_nvram", nullptr, "show_power_mode", show_power_mode,
     "Show the nvram power mode struct"},
    {"local_nvram", nullptr, "clear_power_mode", clear_power_mode,
     "Clear the nvram power mode struct"},
    {"local_nvram", nullptr, "pri_boot_vol_id", pri_boot_vol_id, "Set the Primary boot volume id"},
    {"local_nvram", nullptr, "sec_boot_vol_id", sec_boot_vol_id,
     "Set the Secondary boot volume id"},
};

}  // namespace

void local_nvram_cli_register() { cli_register_commands(commands); }
