// The memory module that holds the write region, and its NVRAM.
#pragma once

#include <cstddef>
#include <cstdint>

#include "hal_ostrel/hw/memory_regions.h"
#include "src/ris/image/ris_metadata.h"

enum cache_nvram_flag : uint8_t {
  cache_nvram_memory_error = 0x02,
  cache_nvram_batteries_depleted = 0x04,
  cache_nvram_batteries_disconnected = 0x08,
};

struct cache_nvram_image {
  uint16_t read_errors;
  uint16_t write_errors;
  ris_cache_error error_log[12];
  uint8_t perm_disabled;  // the permanent disable code of the last evaluation, or 0
  uint8_t charging_hours;
  uint8_t test_flags;
  uint8_t cache_nvram_flags;   // cache_nvram_flag
  uint32_t global_config_sig;  // of the image that the cached data belongs to
  uint16_t incarnation_number;
  uint16_t ram_drive_mb;
  uint16_t ram_drive_number;
  uint8_t diags_data_retention_reboots;
  uint8_t diags_mram_test_status;
  uint8_t diags_mram_test_reboots;
  uint8_t reserved_117[9];
  uint16_t checksum;
  uint8_t write_protected[128];
};
static_assert(offsetof(cache_nvram_image, global_config_sig) == 104);
static_assert(sizeof(cache_nvram_image) == 256);
extern cache_nvram_image cache_nvram;  // guarded by the stack lock; never written back

FIELD_TABLE(cache_nvram_image, FIELD(read_errors), FIELD(write_errors), FIELD(error_log),
            FIELD(perm_disabled), FIELD(charging_hours), FIELD(test_flags),
            FIELD(cache_nvram_flags), FIELD(global_config_sig), FIELD(incarnation_number),
            FIELD(ram_drive_mb), FIELD(ram_drive_number), FIELD(diags_data_retention_reboots),
            FIELD(diags_mram_test_status), FIELD(diags_mram_test_reboots), FIELD(checksum),
            FIELD(write_protected));

enum cache_module_kind : uint8_t {
  module_with_manufacturing_data = 0,
  module_kind_1 = 1,
  module_kind_2 = 2,
  module_unknown = 255,
};

// Letters, as the SPD has them.
struct module_manufacturing_data {
  uint8_t dram_vendor;
  uint8_t dram_revision;
  uint8_t buffer_vendor;  // 0: unbuffered
  uint8_t buffer_revision;
  uint8_t flash_vendor;
  uint8_t flash_revision;
  uint8_t temperature_grade;
  uint8_t reserved_7;
  uint8_t pcb_vendor;
};
static_assert(sizeof(module_manufacturing_data) == 9);

// Written by cache_module_init alone, but for `check_power_source`: a board sets that before.
struct cache_module_record {
  bool initialised;
  cache_module_kind kind;
  module_manufacturing_data manufacturing;
  bool (*check_power_source)();  // null where the module has no check
  bool power_source_is_right;
  uint32_t spd_mib;
  hal_mem_region region;
  uint32_t size_mib;
  uint32_t reported_words[2];  // for SENSE_CACHE
};
extern cache_module_record cache_module_info;

// 0 when the SPD can't be read or makes no sense.
uint32_t ddr3_spd_module_mib();
uint32_t ddr4_spd_module_mib();

void cli_show_cache_nvram(uint32_t argc, char** argv);
void cli_set_mram_test_status(uint32_t argc, char** argv);
