#include "src/cache/cache_regions.h"

#include <atomic>

#include "hal_ostrel/hw/memory_regions.h"
#include "src/bmic/controller_features.h"
#include "src/cli/print/debug_print.h"

uint64_t wcxc_start;
uint32_t wcxc_size;
uint8_t* rc_start;
uint64_t rc_second_address;
uint32_t rc_size;
uint8_t* config_start;
uint32_t backup_power_state;

void cache_find_write_region() {
  backup_power_state = backup_power_short;
  uint8_t count;
  hal_mem_region region;
  HAL_API_GetMemRegion(0, &count, &region);
  for (uint32_t i = count; i-- > 0;) {
    if (HAL_API_GetMemRegion(i, &count, &region) || !(region.flags & region_preserved)) continue;
    config_start = reinterpret_cast<uint8_t*>(region.virtual_address);
    wcxc_start = region.second_address;
    wcxc_size = region.size_kib * 1024;
    if (region.flags & region_host_supplied) backup_power_state = backup_power_good;
    std::atomic_ref(ctlr_feature_flags) |= feature_cache_memory;
  }
  if (wcxc_size != 0) debug_printf(0, "Found %d MiB of cache memory\n", wcxc_size >> 20);
  if (wcxc_size != 0 && wcxc_start == 0) {
    debug_printf(0, "!!Bad cache values.  zeroing out WC size\n");
    wcxc_size = 0;
  }
  if (wcxc_start != 0 || wcxc_size != 0) {
    debug_printf(0, "wcxc_ram_start = 0x%0llx\n", wcxc_start);
    debug_printf(0, "wcxc_ram_size  = 0x%08x\n", wcxc_size);
  }
  // This build has no cache module that could preserve anything in it.
  wcxc_size = 0;
  config_start = rc_start;
  debug_printf(0, "HAL RAM Not Found\n");
}

void cache_find_read_region() {
  constexpr uint32_t read_region = 1;
  uint8_t count;
  hal_mem_region region;
  if (HAL_API_GetMemRegion(read_region, &count, &region) || region.size_kib == 0 ||
      region.flags & (region_preserved | region_management_processor | region_type_3)) {
    return;
  }
  rc_start = reinterpret_cast<uint8_t*>(region.virtual_address);
  rc_second_address = region.second_address;
  rc_size = region.size_kib * 1024;
  if (wcxc_size == 0) config_start = rc_start;
}
