#include "project_ostrel/start.h"

#include <cstring>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/memory_regions.h"
#include "hal_ostrel/hw/shared_info.h"
#include "hal_ostrel/i2c/i2c_start.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_leds.h"
#include "src/hw/board/board_definitions.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/resource/memory.h"
#include "src/resource/start_common.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/services_task.h"
#include "src/tasks/runtime/task_table.h"
#include "src/tasks/runtime/timeout_list.h"

interlocked<uint8_t> stack_lock_enabled{1};
uint32_t stack_lock_kept::depth;

namespace {

void initialize_locks() {
  debug_print_initialize();
  OS_spin_lock_init(&cache_lock);
  pms_init();
  OS_spin_lock_init(&outstanding_physicals_lock);
  drive_leds_initialize();
  services_initialize();
}

void print_banner() {
  constexpr uint32_t year_in_date = 7;  // "Mmm dd yyyy"
  debug_printf(0, "\n\n***** Morrow Storage Controller Firmware *****\n");
  debug_printf(0, "Build %s\n", &ctlr_identity.build_date[year_in_date]);
  cli_print_firmware_version();
  debug_printf(0, "SW_RAID Options: ");
  debug_printf(0, "VIRTUAL_PAL ");
  debug_printf(0, "SW_BYPASS_ENABLE ");
  debug_printf(0, "FAST_DRIVER_LOAD_TIME ");
  debug_printf(0, "\n");
  debug_printf(0, "Operating System: %s\n\n", "Windows");
}

// With less shared memory, the start would wait for some for ever.
uint32_t least_shared_kib() { return (in_crash_mode() ? 16 : 24) * 1024; }

// Host memory segment 0: the host's header, then the stack's two heaps.
void setup_xfer_mem_segment() {
  uint8_t count;
  hal_mem_region region;
  const bool found = HAL_API_GetMemRegion(0, &count, &region) == 0;
  void* const start = reinterpret_cast<void*>(region.virtual_address);
  if (!found || region.size_kib < least_shared_kib() ||
      !mem_use_segment(start, uint64_t{region.size_kib} * 1024)) {
    debug_printf(0, "FAILED: HAL API Initialization no shared memory!\n");
    lock_up(LOCKUP_MEM_INVALID_CFG);
  }
  host_shared_info = static_cast<host_shared_info_block*>(start);
  if (!host_shared_info_present()) memset(start, 0, shared_info_header_size);
  show_uefi_version();
}

void start_hardware() {
  board_define();
  if (in_crash_mode()) startup_complete = 1;
  HAL_API_I2C_Init();
  I2C_Init();
}

// The option ROM's data may have been mapped meanwhile.
void show_driver_info() {
  if (!host_shared_info_present()) return;
  debug_printf(0, "\n");
  debug_printf(0, "Driver info:     %.20s\n", host_shared_info->driver_description);
  debug_printf(0, "Driver Version:  %d\n\n", host_shared_info->driver_version);
}

}  // namespace

void show_uefi_version() {
  if (host_shared_info_present()) {
    debug_printf(0, "UEFI version: %.4s-%d\n", host_shared_info->firmware_version,
                 host_shared_info->firmware_build);
  } else {
    debug_printf(0, "UEFI version: Unknown\n");
  }
}

void update_kivo_shared_memory() {
  if (kivo_shared_memory.virtual_address) return;  // it stays where it is, and may be in use
  hal_mem_region region;
  uint8_t count;
  for (uint32_t i = 1; HAL_API_GetMemRegion(i, &count, &region) == 0; i++) {
    if (region.flags & region_management_processor && region.virtual_address != 0) {
      kivo_shared_memory = region;
      return;
    }
  }
  debug_printf(0, "%s: No segments found\n", __func__);
}

// The order is fixed: nearly every step relies on those before it.
void ts_start() {
  OS_initialize();
  initialize_locks();
  IoPathVars.background_stripe_lock_unit = -1;
  print_banner();

  debug_printf(0, "Initializing HAL API...\n");
  const uint32_t failed = HAL_API_Init();
  log_pass_fail(failed, "HAL API initialization\n\n");
  setup_xfer_mem_segment();
  if (!failed) start_hardware();
  show_driver_info();
  update_kivo_shared_memory();

  common_application_define();
  Task_Init_Ostrel();
}
