#include "hal_ostrel/hw/hal_api.h"

#include "hal_ostrel/hw/hal_adapter.h"
#include "project_ostrel/services.h"
#include "src/bmic/controller_features.h"
#include "src/cli/print/debug_print.h"
#include "src/core/bypass/bypass.h"
#include "src/pal/pal_root.h"
#include "src/resource/memory.h"
#include "src/tasks/intake/host_transport.h"
#include "src/tasks/runtime/lockup.h"

hal_information hal_info;
hal_host_adapter host_adapter;
uint32_t host_adapter_count;

namespace {

constexpr uint32_t bootstrap_table_offset = 256;
constexpr uint32_t bootstrap_table_length = 760;

void copy_host_adapter(const host_adapter_record& record) {
  host_adapter = {};
  host_adapter.context = record.context;
  host_adapter.memory_base = record.memory_base;
  host_adapter.region_count = record.region_count;
  host_adapter.board_id = record.board_id;
  host_adapter.interrupt_vectors = record.interrupt_vectors;
  for (uint32_t i = 0; i < record.region_count && i < host_region_limit; i++) {
    host_adapter.region_address[i] = record.region_address[i];
    host_adapter.region_size[i] = record.region_size[i];
  }
}

void turn_bypass_off() {
  debug_printf(0, "Turning SW Bypass from %s to %s\n", sw_bypass_enabled ? "on" : "off", "off");
  sw_bypass_enabled = 0;
}

}  // namespace

uint32_t HAL_API_Init() {
  hal_info.bootstrap_offset = bootstrap_table_offset;
  hal_info.bootstrap_length = bootstrap_table_length;
  HOST_get_adapter_table(&hal_host_adapter_table);
  show_secondary_adapters();
  hal_device_init();

  host_adapter_count = hal_host_adapter_table.adapter_count;
  if (host_adapter_count > 0) copy_host_adapter(hal_host_adapter_table.adapter);
  if (host_adapter_count != 1) {
    constexpr lockup_place reported_place = {"HAL_API_Init", "hal_misc", 193};
    lock_up(HAL_SHIM_ASSERT_ERROR, reported_place);
  }

  if (hal_host_adapter_table.host_start_option_flags & start_option_feature)
    ctlr_feature_flags |= feature_host_option;
  if (in_crash_mode()) turn_bypass_off();
  return 0;
}

void HAL_API_ResetController() {
  if (pal_roots[0].ShutdownAdapter) pal_roots[0].ShutdownAdapter(0);
  debug_print_mute(true);
  host_transport_shutdown();
  debug_printf(0, "\nHAL_API_ResetController! Type=0x%x\n", 1);
  while (true) OS_thread_sleep(100);
}

void* hal_mem_alloc(uint32_t kind, uint64_t size) {
  if (kind > 1) return nullptr;
  return __mem_alloc(kind == 0 ? LPRAM : SHRAM, false, size);
}

void hal_mem_free(uint32_t kind, void* block) {
  if (kind <= 1) __mem_free(kind == 0 ? LPRAM : SHRAM, block);
}

int32_t hal_gpio_write(uint32_t pin, uint32_t value) {
  constexpr uint32_t battery_enable = 9;
  if (pin != battery_enable) {
    debug_printf(0, "Unknown GPIO write request %i, value=%c\n", pin, value ? '1' : '0');
    return -1;
  }
  if (value == 0) return 0;
  debug_printf(0, "Unexpected battery enable!\n");
  return -1;
}

int32_t hal_gpio_read(uint32_t pin) {
  constexpr uint32_t battery_enabled = 10, battery_interrupt = 11, backplane_type = 12;
  if (pin == battery_interrupt) return 0;
  if (pin == backplane_type) return hal_adapter.kind == hal_device_none;
  if (pin != battery_enabled) debug_printf(0, "Unknown GPIO request %d\n", pin);
  return -1;
}
