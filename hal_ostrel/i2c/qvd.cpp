#include "hal_ostrel/i2c/qvd.h"

#include <algorithm>
#include <atomic>

#include "hal_ostrel/hw/host_port_map.h"
#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/misc/bootstrap_nvram.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/registers.h"
#include "src/cli/debug_print.h"
#include "src/tasks/task_table.h"

namespace {

constexpr uint32_t all_buses = 254;
constexpr uint32_t no_code = 0;

constexpr uint32_t ticks_of(uint32_t ms) { return ms * 100 / 1000; }

// Holds a reset line for so many ticks.
void pulse(HAL_ADAPTER& adapter, uint32_t code, uint32_t ticks) {
  register_write32(adapter.select_reg, code);
  OS_thread_sleep(ticks);
  qvd_select(adapter, no_code);
}

// Deferred procedures.

// Not from a pool: the device is set up before there are any. They stay when it is set up again,
// since one may be queued at that moment.
hal_dpc dpc_records[2];

void qvd_dpc_routine(uintptr_t, uintptr_t, uintptr_t) {
  OS_deferred_enter();
  if (hal_i2c.made) OS_event_flags_set(&hal_i2c.hal_i2c_events, event_i2c, event_set);
  OS_deferred_exit();
}

void qvd_create_dpcs(HAL_ADAPTER& adapter) {
  for (uint32_t i = 0; i < std::size(dpc_records); i++) {
    hal_dpc& record = dpc_records[i];
    const auto context = reinterpret_cast<uintptr_t>(&record);
    if (!record.adapter && OS_dpc_create(&record.host, qvd_dpc_routine, context, 0) != 0) {
      debug_printf(0, "Unable to initialize QVD DPC!\n");
      continue;
    }
    record.adapter = &adapter;
    adapter.dpcs[i] = &record;
  }
}

void queue_dpc(HAL_ADAPTER& adapter, uint32_t slot, uint32_t int_status) {
  hal_dpc* const dpc = adapter.dpcs[slot];
  if (!dpc) return;
  dpc->int_status = int_status;
  dpc->int_enable = register_read32(adapter.int_enable_reg);
  OS_dpc_queue(&dpc->host, dpc->int_enable, 0);
}

// Both generations.

void nothing(HAL_ADAPTER&) {}

void qvd_clear_bus_select(HAL_ADAPTER& adapter) { qvd_select(adapter, no_code); }

void qvd_i2c_select_bus_stub(HAL_ADAPTER&, uint32_t) { debug_printf(0, "%s: stubbed\n", __func__); }
void qvd_i2c_reset_bus_stub(HAL_ADAPTER&, uint32_t, uint32_t) {
  debug_printf(0, "%s: stubbed\n", __func__);
}

void qvd_stop(HAL_ADAPTER& adapter) {
  debug_printf(0, "Stopping QVD... ");
  {
    const mutex_guard hold(hal_i2c.doz_i2c_mutex);
    if (const uint32_t status = register_read32(adapter.int_status_reg))
      debug_printf(0, "Error! QVD detected outstanding interrupt at shutdown!! int=0x%x\n", status);
    register_write32(adapter.int_enable_reg, 0);
    adapter.i2c_initialized = 0;
  }
  OS_thread_sleep(1);  // a deferred procedure may be queued
  for (hal_dpc*& dpc : adapter.dpcs) {
    if (dpc) *dpc = {};
    dpc = nullptr;
  }
  debug_printf(0, "Done\n");
}

// QVD4: buses are switched by the register (FET/GPO platforms) or by a multiplexer on the bus.

i2c_device_entry qvd4_devices[] = {
    {.dev_kind = i2c_paged_memory, .address = 0xFF, .size = 8192, .page_size = 32,
     .offset_width = i2c_two_offset_bytes, .bus = i2c_no_bus},
};

}  // namespace
