#include "src/cache/state/memory_map.h"

#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"

interlocked<bool> write_region_present;
uint32_t cache_size;
uint32_t non_battery_backed_bytes;
uint8_t* cache_preserved_header;
cache_status_line* cache_status_lines;
uint64_t cache_memory_base;
uint32_t expand_buffer_offset;
interlocked<uint16_t> dma_ecc_error_flag;
interlocked<uint16_t> cache_error_status;
bool preserved_data_found;
uint32_t required_backup_count;
uint16_t battery_count;
uint16_t good_battery_count;
bool backend_keeps_power;
bool backup_power_status_five;

namespace {

void map_memory() {
  stack_lock_guard lock;
  // Tables that outlived a disable fit only the old map.
  if (cache_has(cache_memory_configured)) release_cache_tables();
  cache_size = (wcxc_size >> 20) + (rc_size >> 20);
  non_battery_backed_bytes = rc_size;
  cache_preserved_header = config_start;
  cache_status_lines = reinterpret_cast<cache_status_line*>(config_start + preserved_header_size);
  cache_memory_base = write_region_present ? wcxc_start : reinterpret_cast<uint64_t>(rc_start);
  cache.num_real_cache_lines = cache_size * lines_per_mib;
  cache_place_status_lines(wcxc_size / line_size);
  expand_buffer_offset = cache.num_real_cache_lines * line_size - expand_buffer_bytes;
}

}  // namespace

void cache_place_status_lines(uint32_t write_lines) {
  const uint32_t status_bytes = write_lines * uint32_t{sizeof(cache_status_line)};
  cache.num_status_lines = (preserved_header_size + status_bytes + line_size - 1) / line_size;
  cache.first_status_line = 0;
  cache.last_status_line = cache.num_status_lines - 1;
}

uint32_t cache_preinit() {
  debug_printf(0, "Pre-initializing Cache...\n");
  write_region_present = wcxc_size != 0;
  if (!write_region_present && rc_size == 0) return 0;
  map_memory();
  debug_printf(0, "Cache configuration at Cache PreInit:\n");
  debug_printf(0, "wcxc_start = 0x%llx, wcxc_size = 0x%x\n", wcxc_start, wcxc_size);
  debug_printf(0, "rc_start = 0x%p, rc_size = 0x%x\n", rc_start, rc_size);
  debug_printf(0, "config_start = 0x%p, cache_size = 0x%x\n", config_start, cache_size);
  if (!write_region_present) return 0;
  scan_cache_ecc();
  return preserved_data_found && diags_retention_test_active ? cache_startup_disabled : 0;
}
