// The first half of the second start stage: the host's adapters, the XOR engine and the cache.
#include <cstring>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/misc/dma/dma.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/poison.h"
#include "project_ostrel/start.h"
#include "project_ostrel/start_steps.h"
#include "src/base/block.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cli/print/debug_print.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/monitoring.h"
#include "src/event/event_notifier.h"
#include "src/hw/board/board.h"
#include "src/pal/event_buffers.h"
#include "src/pal/pal_root.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/resource/xrram.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// The host may still be finding adapters. Returns how many it found.
uint32_t wait_for_new_adapters() {
  constexpr uint32_t poll_ticks = 50;
  constexpr uint32_t quiet_ticks = 300;  // after an arrival
  constexpr uint32_t first_arrival_ticks = 500;
  constexpr uint32_t longest_wait = 1500;
  uint32_t found = 0;
  uint32_t last_arrival = 0;
  for (uint32_t time = 0; time <= longest_wait; time += poll_ticks) {
    if (time > 0) OS_thread_sleep(poll_ticks);
    if (const uint32_t count = HOST_new_adapter_count()) {
      debug_printf(0, "Num new adapters=%d. time=%02d\n", count, time);
      found += count;
      last_arrival = time;
    }
    if (found ? time >= last_arrival + quiet_ticks : time >= first_arrival_ticks) break;
  }
  return found;
}

void find_secondary_adapters() {
  if (hal_host_adapter_table.secondary_count != 0) return;
  if (in_crash_or_vendor_mode()) {
    debug_printf(0, "%s: not supported in crash/vendor mode!\n", "wait_for_secondary_adapters");
    return;
  }
  const uint32_t found = wait_for_new_adapters();
  debug_printf(0, "Found %d adapter changes\n", found);
  HOST_get_adapter_table(&hal_host_adapter_table);
  show_secondary_adapters();
}

void start_xor_engine() {
  const uint32_t result = XOR_Init(0);
  if (result) {
    debug_printf(0, "FAILED: DMAXOR Controller Initialization (rtn=0x%08x)\n\n", result);
  } else {
    debug_printf(0, "PASSED: DMAXOR Initialization\n");
  }
}

void take_bit_bucket() {
  xrram_node* kept_for_good;
  bit_bucket_buffer = XRRAM_Alloc(bit_bucket_size / block_size, &kept_for_good, 1);
  memset(bit_bucket_buffer, 0, bit_bucket_size);
  ALLOW_RACES(bit_bucket_buffer, bit_bucket_size, "all drives throw unwanted blocks into it");
}

uint32_t connected_phys() {
  uint32_t phys = 0;
  for (uint32_t i = 0; i < hw_board.internal_connector_count; i++) {
    phys |= board_physical_phys(hw_board.internal_connector[i]);
  }
  for (uint32_t i = 0; i < hw_board.external_connector_count; i++) {
    phys |= board_physical_phys(hw_board.external_connector[i]);
  }
  return phys;
}

}  // namespace

void start_cache_controller() {
  switch (const uint32_t result = cache_preinit()) {
    case 0:
      debug_printf(0, "PASSED: Cache Controller Initialization\n\n");
      break;
    case cache_startup_disabled:
      debug_printf(0, "DIAGS: Disable_Startup string found in cache!!!");
      break;
    default:
      debug_printf(0, "FAILED: Cache Controller Initialization (rtn=0x%08x)\n\n", result);
  }
}

void start_cache_module() {
  if (wcxc_size != 0) {
    cache_module_init();
    board_start();
  }
  task_resume(task_SERVICES);
}

void wait_for_secondary_adapters() {
  find_secondary_adapters();
  for (uint32_t i = 0; i < host_adapter_count; i++) PAL_CO_Init(i);
  start_xor_engine();
  take_bit_bucket();
  start_cache_controller();
  pal_roots[0].PhyEnable = connected_phys();
  pal_event_take_buffers();
  init_event_notifier();
  mp_init_counter_layout();
  start_cache_module();
  task_resume(task_IDLE);
  recovery_take_resources();
  task_resume(task_ERROR);
  task_resume(task_ERROR_2);
  board_start();
  startup_complete = 1;
  debug_printf(0, "Start Up Complete\n\n");
}
