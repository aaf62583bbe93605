// Starts the cache controller again while the stack runs.
#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/i2c/i2c_start.h"
#include "hal_ostrel/misc/dma/dma.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "project_ostrel/start_steps.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/encl/common/enclosures.h"
#include "src/resource/shram.h"

interlocked<uint8_t> reinit_in_progress;

namespace {

void release_cache() {
  constexpr uint32_t configured = cache_read_configured | cache_write_configured;
  if (!cache_has(configured)) return;
  stack_lock_guard lock;
  clear_cache_flags(configured);
  debug_printf(0, "\n Uninitializing cache...\n");
  release_cache_tables();
}

void restart_hardware() {
  debug_printf(0, "Enter function HAL_API_ReInit\n");
  HOST_get_adapter_table(&hal_host_adapter_table);
  uint32_t failed = hal_i2c_restart();
  failed |= I2C_Init();
  if (failed) {
    debug_printf(0, "FAILED: I2C Initialization (rtn=0x%08x)\n\n", failed);
  } else {
    debug_printf(0, "PASSED: I2C Initialization\n\n");
  }
  encl_init_needed = 1;  // that takes seconds, and host commands wait for this task
  XOR_Init(1);
  start_cache_module();
}

void HAL_API_ReInit(uint8_t rac) {
  if (rac) {
    cache_find_read_region();
  } else {
    restart_hardware();
  }
  start_cache_controller();
  restart_cache(true);
  if (stack_lock_guard lock; cache.flush_disable) {
    debug_printf(0, "turning off flush_disable\n");
    cache.flush_disable = 0;
  }
  reinit_in_progress = 0;
  evaluate_cache_state();
  debug_printf(0, "Shared Memory Avail %u bytes\n", SHRAM_Avail());
}

}  // namespace

void init_cache_controller(uint8_t rac) {
  debug_printf(0, "\nEnter function: init_cache_controller() w/ rac = %d\n", rac);
  if (cache.enabled) {
    debug_printf(0, "Unable to init cache with it already enabled!\n");
    return;
  }
  // A write region holds data also while the cache is off: dirty lines that wait for their unit, or
  // what a transformation is moving. A read region that came late is not worth them.
  if (rac && write_region_present) return;
  reinit_in_progress = 1;
  release_cache();
  HAL_API_ReInit(rac);
}
