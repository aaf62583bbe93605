// The memory module that holds the write region, and its NVRAM.
#pragma once

#include <cstddef>
#include <cstdint>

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

// Written by cache_module_init alone.
struct cache_module_record {
  bool initialised;
  uint32_t size_mib;
  uint32_t reported_words[2];  // for SENSE_CACHE
};
extern cache_module_record cache_module_info;

void cli_show_cache_nvram(uint32_t argc, char** argv);
void cli_set_mram_test_status(uint32_t argc, char** argv);
