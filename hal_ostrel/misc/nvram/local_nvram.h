// The local NVRAM: the controller's own settings, kept in memory while the stack runs and written
// back whenever one changes.
#pragma once

#include <cstddef>
#include <cstdint>

enum local_nvram_flag : uint8_t {
  nvram_flag_failsafe = 0x01,
  nvram_flag_kivo = 0x10,
  nvram_flag_rom_a = 0x20,
  nvram_flag_rom_b = 0x40,
  nvram_flag_hd_cert = 0x80,
};

enum local_nvram_more_flag : uint32_t {
  more_nvram_flag_fvb = 0x4,
  more_nvram_flag_override = 0x8,
  more_nvram_flag_tseer = 0x10,
  more_nvram_flag_switch_mode = 0x40,
  more_nvram_flag_crypto = 0x100,
  more_nvram_flag_spares = 0x200,
  more_nvram_flag_logging = 0x400,
  more_nvram_flag_cables = 0x800,
  more_nvram_flag_oob_loopback = 0x1000,
  more_nvram_flag_override_qdepth = 0x2000,
  more_nvram_flag_notify_on_broadcast_events = 0x4000,
};

constexpr uint16_t local_nvram_major_version = 3;

struct [[gnu::packed]] local_nvram_hal_area {
  uint8_t reserved_0[6];  // whatever the device holds: never written
  uint16_t major_version;
  uint16_t minor_version;
  uint8_t nvram_flags;  // local_nvram_flag
  uint8_t misc_flags;
  uint32_t more_nvram_flags;  // local_nvram_more_flag
  uint8_t reserved_16[14];
  uint8_t tdp_level;  // 0: no TDP card
  uint8_t reserved_31[224];
  uint8_t checksum;  // bytes 6 to 255 sum to 0
};
static_assert(offsetof(local_nvram_hal_area, nvram_flags) == 10);
static_assert(offsetof(local_nvram_hal_area, tdp_level) == 30);
static_assert(sizeof(local_nvram_hal_area) == 256);

struct local_nvram_pci {
  uint8_t slot;
  uint8_t bus;
  uint8_t device;
  uint8_t function;
};

struct [[gnu::packed]] lockup_history_entry {
  uint16_t register_high;
  uint32_t code;  // 0: empty
  uint32_t updates_since_set_config;
  uint16_t firmware_version;
  uint16_t register_low;
};
static_assert(sizeof(lockup_history_entry) == 14);

struct [[gnu::packed]] local_nvram_phy_map {
  uint8_t use_map_on_boot;
  uint32_t enable_map;
};

struct local_nvram_bandwidth {
  uint8_t flags;
  uint8_t test_time;
  uint8_t reserved[2];
};

struct [[gnu::packed]] local_nvram_power_mode {
  uint32_t mode;
  uint8_t survival_test_case;
  uint8_t survival_mode_enabled;
  uint8_t set_dynamic_settings_to_high_when_mode_disabled;
  uint8_t disable_changing_power_setting[8];
  uint8_t disable_changing_power_setting_raidstack;
};
static_assert(sizeof(local_nvram_power_mode) == 16);

struct local_nvram_ctrlr_mode {
  uint8_t connector_mode[16];
};

struct [[gnu::packed]] local_nvram_lba_dbg_vars {
  uint64_t target_lba;
  uint32_t range;
  uint32_t bytes_to_print;
  uint32_t flags;
};

struct [[gnu::packed]] io_logging_params {
  uint32_t flags;  // io_logging_flag, src/cli/logs/io_logging.h
  uint32_t lreq_num_entries;
  uint32_t preq_num_entries;
  uint64_t trace_mask;
  uint32_t dma_num_entries;
  uint32_t malloc_num_entries;
};
static_assert(sizeof(io_logging_params) == 28);

struct [[gnu::packed]] lockup_context {
  uint32_t registers[10];
  uint32_t call_stack[8];
  uint32_t code;
  uint8_t reserved_76[20];
};
static_assert(offsetof(lockup_context, code) == 72);
static_assert(sizeof(lockup_context) == 96);

struct [[gnu::packed]] local_nvram_sensor_over_mcot {
  uint32_t asic_sensor;  // highest reading
  uint32_t non_asic_sensor;
  uint8_t index_of_non_asic_sensor;
};

struct [[gnu::packed]] local_nvram {
  local_nvram_hal_area hal;
  uint32_t version;
  uint32_t global_config_sig;  // of the adopted configuration
  uint16_t incarnation_number;
  uint8_t primary_boot_unit_id[16];  // all zero: none
  uint8_t secondary_boot_unit_id[16];
  uint16_t ram_drive_mb_bak;
  uint16_t ram_drive_number_bak;
  uint32_t service_flags;
  uint8_t bridge_revision;
  char host_serial_number[16];
  char old_host_serial_numbers[3][16];
  local_nvram_pci pci;
  uint32_t kivo_addr_l;
  uint32_t kivo_addr_h;
  uint32_t ocsd_addr_l;
  uint32_t ocsd_addr_h;
  uint8_t reserved_391[96];
  lockup_history_entry error_log[16];
  uint8_t clp_flags;
  uint8_t phy_enable;
  uint8_t clpdefined_boot_unit_id[16];
  uint64_t clp_wwid_number[4];
  uint32_t sas_phy_settings[3][32];
  local_nvram_phy_map phy_map;
  local_nvram_bandwidth bandwidth;
  local_nvram_power_mode power_mode;
  uint32_t quorm_crash_dump_log_time;
  local_nvram_ctrlr_mode ctrlr_mode;
  local_nvram_lba_dbg_vars lba_dbg_vars;
  uint32_t last_flashed_cpld_revision;
  uint32_t big_block_bypass_limit;
  io_logging_params logging;
  lockup_context last_lockup_context;
  lockup_context quorm_crash_dump_lockup;
  uint8_t write_verify_status;
  uint8_t postmsg_test_error_type;
  uint32_t postmsg_test_code;
  uint8_t os_bootable_drives;
  uint8_t reserved_1445[2];
  uint8_t connector_phy_rate_limits[16];  // link-rate codes
  uint16_t surface_scan_period_seconds;
  uint8_t sanitize_policy;
  uint32_t server_options;
  uint8_t reserved_1470;
  uint32_t option_rom_address_l;
  uint32_t option_rom_address_h;
  local_nvram_sensor_over_mcot sensor_over_mcot;
  uint16_t max_drive_queue_depth;  // 0xFFFF: no limit
  uint16_t extented_pci_slot;
  uint8_t reserved_1492[6];
  uint32_t backup_charge_time;
  uint8_t backup_external_state;
  uint8_t reserved_1503[2591];
  uint8_t checksum;       // bytes 6 to 4094 sum to 0
  uint8_t reserved_4095;  // must stay 0: the check of a loaded image sums it, too
};
static_assert(offsetof(local_nvram, primary_boot_unit_id) == 266);
static_assert(offsetof(local_nvram, pci) == 371);
static_assert(offsetof(local_nvram, error_log) == 487);
static_assert(offsetof(local_nvram, sas_phy_settings) == 761);
static_assert(offsetof(local_nvram, phy_map) == 1145);
static_assert(offsetof(local_nvram, power_mode) == 1154);
static_assert(offsetof(local_nvram, ctrlr_mode) == 1174);
static_assert(offsetof(local_nvram, big_block_bypass_limit) == 1214);
static_assert(offsetof(local_nvram, last_lockup_context) == 1246);
static_assert(offsetof(local_nvram, connector_phy_rate_limits) == 1447);
static_assert(offsetof(local_nvram, option_rom_address_l) == 1471);
static_assert(offsetof(local_nvram, max_drive_queue_depth) == 1488);
static_assert(offsetof(local_nvram, backup_charge_time) == 1498);
static_assert(offsetof(local_nvram, checksum) == 4094);
static_assert(sizeof(local_nvram) == 4096);

// The working image, which every room reads and changes. save_local_nvram goes after each setting,
// also after one that stays as it was: an earlier save may have failed.
extern local_nvram local_nvram_image;
extern uint8_t local_nvram_loaded;  // the image came from the device or is in use

extern uint8_t nvram_flags_at_start;
extern uint8_t sanitize_policy_in_effect;  // another one takes effect at the next start
// The record of the last lock-up, once the host has cleared it from the image.
extern lockup_context last_cleared_lockup;
// The code of the last lock-up on record, in the image or cleared; 0: none.
uint32_t last_lockup_code();

// Reads the NVRAM of a handle with its own checks. The byte count, or 0. A caller in the stack lock
// gets the cache NVRAM as it was last read, and 0.
uint32_t load_nvram(uint32_t handle, void* buffer);
// Bytes written; 4096 when the device already holds the image, 0, with an error line, when the
// image isn't stored. The two copies are written one after the other, so a power cut spares one.
// The stack lock, when the caller holds it, is left while the device works.
uint32_t save_local_nvram(local_nvram& image);
// Saves the working image for a command that sets one setting, and tells whether that setting is
// saved. One that stays as it was needs no device, unless its last save failed. `is_saved`
// remembers that: each setting has its own, true at first, guarded by the stack lock.
bool save_setting(bool has_changed, bool& is_saved);
// Also saves the settings; false when that fails. The connector modes stay in any case, with
// `keep_identity` also the server's serial number, the slot, the management processor's addresses
// and write verification.
bool local_nvram_factory_defaults(bool keep_identity);

// At the start, and when the cache controller starts again: sees that both NVRAMs answer, clears
// nvram_flags, sets more_nvram_flag_spares and has the option ROM's data mapped. Always 0.
uint32_t I2C_Init();
// Later in the start: takes the image into use.
void local_nvram_start();
// If the device couldn't be read at the start, the factory's settings are in use and nothing is
// saved. This looks whether it can be read now, and then takes its settings into use; what has been
// changed meanwhile is lost, as its host was told. For the MANAGEMENT task.
void local_nvram_read_late();
bool local_nvram_is_unread();
// Tells whether the controller sits in another server or slot than at its last start.
bool local_nvram_moved_slot();

// Boot volumes: 0xFFFF when the unit or drive isn't there.
void boot_vol_find_units(uint16_t* primary, uint16_t* secondary);
// False when no boot volume is chosen.
bool boot_vol_find_drives(uint16_t* primary, uint16_t* secondary);
void boot_vol_show_ids();

void local_nvram_cli_register();
