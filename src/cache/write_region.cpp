// In a source of its own, which the hardware layer of a board with a cache module replaces.

#include "hal_ostrel/hw/memory_regions.h"
#include "src/bmic/controller_features.h"
#include "src/cache/cache_regions.h"
#include "src/cli/print/debug_print.h"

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
    ctlr_feature_flags |= feature_cache_memory;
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
