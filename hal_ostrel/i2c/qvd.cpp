#include "hal_ostrel/i2c/qvd.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "hal_ostrel/hw/host_port_map.h"
#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "project_ostrel/halted.h"
#include "project_ostrel/registers.h"
#include "src/cli/print/debug_print.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t no_code = 0;

constexpr uint32_t ticks_of(uint32_t ms) { return ms * ticks_per_second / 1000; }

// Holds a reset line for so many ticks.
void pulse(HAL_ADAPTER& adapter, uint32_t code, uint32_t ticks) {
  register_write32(adapter.select_reg, code);
  sleep_or_poll(ticks);
  qvd_select(adapter, no_code);
}

// Deferred procedures.

// These come from no pool: the device is set up before there are any. They stay when it is set up
// again, since one may be queued at that moment.
hal_dpc dpc_records[2];

// Reports the first line interrupt of a QVD5, whose own routine may not print.
constexpr uintptr_t ended_interrupts = uint64_t{1} << 32;

void qvd_dpc_routine(uintptr_t, uintptr_t, uintptr_t report) {
  OS_deferred_enter();
  if (report & ended_interrupts) {
    debug_printf(0, "QVD5 switching to polling method. orig int=%x\n",
                 static_cast<uint32_t>(report));
  }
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

void queue_dpc(HAL_ADAPTER& adapter, uint32_t slot, uint32_t int_status, uintptr_t report = 0) {
  hal_dpc* const dpc = adapter.dpcs[slot];
  if (!dpc) return;
  dpc->int_status = int_status;
  dpc->int_enable = register_read32(adapter.int_enable_reg);
  OS_dpc_queue(&dpc->host, dpc->int_enable, report);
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
  hal_detach_interrupts();  // takes long enough for a queued deferred procedure to end, too
  for (hal_dpc*& dpc : adapter.dpcs) {
    if (dpc) *dpc = {};
    dpc = nullptr;
  }
  debug_printf(0, "Done\n");
}

// Known devices. Their `present` and `detail` change with every detection.

constexpr i2c_device_entry memory_device(uint8_t address, uint32_t tag) {
  return {.dev_kind = i2c_paged_memory,
          .address = address,
          .size = 8192,
          .page_size = 32,
          .offset_width = i2c_two_offset_bytes,
          .bus_type = i2c_bus_local,
          .tag = tag,
          .bus = i2c_local_bus,
          .detail = {'U', 'n', 'k', 'n', 'o', 'w', 'n'}};
}

constexpr i2c_device_entry no_device() {
  i2c_device_entry entry = memory_device(0xFF, 0);
  entry.bus_type = i2c_bus_unspecified;
  entry.bus = i2c_no_bus;
  return entry;
}

constexpr i2c_device_entry known_mux() {
  i2c_device_entry entry = memory_device(i2c_first_mux, 1);
  entry.dev_kind = i2c_multiplexer;
  entry.size = 1;
  entry.page_size = 1;
  entry.offset_width = i2c_no_offset;
  return entry;
}

constinit i2c_device_entry qvd4_devices[] = {no_device(), memory_device(i2c_boot_eeprom, 1),
                                             memory_device(i2c_local_eeprom, 1), known_mux()};
constinit i2c_device_entry qvd5_devices[] = {no_device(), memory_device(i2c_boot_eeprom, 2),
                                             memory_device(i2c_local_eeprom, 2)};

template <auto& devices>
uint32_t get_table_of_devices(HAL_ADAPTER&, i2c_device_entry** table) {
  *table = devices;
  return std::size(devices);
}

// QVD4 platforms that switch bus 5 with the bus-select register (FET/GPO).

void qvd_gpo_select_bus(HAL_ADAPTER& adapter, uint32_t bus) {
  qvd_select(adapter, no_code);
  if (bus == 5) qvd_select(adapter, 4);
}

void qvd_gpo_reset_bus(HAL_ADAPTER& adapter, uint32_t bus, uint32_t ms) {
  qvd_select(adapter, no_code);
  if (bus == 5 || bus == i2c_all_buses) pulse(adapter, 1, ticks_of(ms) + 1);
}

// QVD4 platforms whose buses 5 to 7 are channels of a multiplexer on the local bus.

void qvd_mux_write_channel(uint8_t channel) {
  const i2c_device_entry mux = i2c_mux_entry(i2c_first_mux, i2c_local_bus, i2c_bus_local);
  hal_i2c_mux_select(mux, channel);
}

void qvd_mux_select_bus(HAL_ADAPTER&, uint32_t bus) {
  qvd_mux_write_channel(0);
  if (bus >= 5 && bus <= 7) qvd_mux_write_channel(1 << (bus - 5));
}

void qvd_mux_reset_bus(HAL_ADAPTER& adapter, uint32_t bus, uint32_t ms) {
  constexpr uint32_t shortest_ms = 5;
  const uint32_t ticks = std::max(ticks_of(std::max(ms, shortest_ms)), 1u);
  switch (bus) {
    case 5:
      return pulse(adapter, 9, ticks);
    case 6:
      return pulse(adapter, 10, ticks);
    case 7:
      return pulse(adapter, 12, ticks);
    case i2c_all_buses:
      return pulse(adapter, 15, ticks);
    default:
      return qvd_select(adapter, no_code);
  }
}

// QVD4.

uint32_t qvd4_navigate_to_device(HAL_ADAPTER& adapter, const i2c_device_entry* entry) {
  const auto select_bus = adapter.operations.select_bus;
  if (entry && entry->bus_type == i2c_bus_switched && select_bus) select_bus(adapter, entry->bus);
  return 1;
}

void qvd4_revert_bus_selection(HAL_ADAPTER& adapter, const i2c_device_entry* entry) {
  const auto select_bus = adapter.operations.select_bus;
  if ((!entry || entry->bus_type == i2c_bus_switched) && select_bus)
    select_bus(adapter, i2c_local_bus);
}

void qvd4_update_topology(HAL_ADAPTER& adapter) {
  if (bootstrap_get_misc_ctrl() & misc_ctrl_platform_image) {
    debug_printf(0, "Update topology: Platform uses FET/GPO\n");
    adapter.operations.select_bus = qvd_gpo_select_bus;
    adapter.operations.reset_bus = qvd_gpo_reset_bus;
  } else {
    debug_printf(0, "Update topology: Platform uses in-band MUX\n");
    adapter.operations.select_bus = qvd_mux_select_bus;
    adapter.operations.reset_bus = qvd_mux_reset_bus;
  }
}

void qvd4_hard_reset(HAL_ADAPTER& adapter) { pulse(adapter, 8, 1); }

void qvd4_enable_interrupt(HAL_ADAPTER& adapter) {
  if (!adapter.no_interrupts) register_write32(adapter.int_enable_reg, 1);
}
void qvd4_disable_interrupt(HAL_ADAPTER& adapter) {
  if (!adapter.no_interrupts) register_write32(adapter.int_enable_reg, 0);
}

// An interrupt masks itself; the next wait unmasks it.
uint32_t qvd4_msix_isr(HAL_ADAPTER& adapter, uint64_t flag, uint64_t, uint64_t) {
  if (flag != 0) return 0;
  const uint32_t status = register_read32(adapter.int_status_reg);
  register_write32(adapter.int_enable_reg, 0);
  queue_dpc(adapter, hal_dpc_msix, status);
  return 1;
}

uint32_t qvd4_isr(HAL_ADAPTER& adapter, uint32_t int_status, uint64_t, uint64_t) {
  const uint32_t enabled = register_read32(adapter.int_enable_reg);
  if (!(int_status & 1)) return 0;
  if (!enabled && !adapter.no_interrupts) return 0;  // another device's
  register_write32(adapter.int_enable_reg, 0);
  queue_dpc(adapter, hal_dpc_line, int_status);
  return 1;
}

constexpr hal_i2c_operations qvd4_operations = {
    .gpio_init = qvd_clear_bus_select,
    .init_device_table = nothing,
    .get_table_of_devices = get_table_of_devices<qvd4_devices>,
    .navigate_to_device = qvd4_navigate_to_device,
    .revert_bus_selection = qvd4_revert_bus_selection,
    .select_bus = qvd_i2c_select_bus_stub,  // until update_topology
    .reset_bus = qvd_i2c_reset_bus_stub,    // until update_topology
    .reset_mux = nullptr,
    .update_topology = qvd4_update_topology,
    .hard_reset = qvd4_hard_reset,
    .stop = qvd_stop,
    .msix_interrupt = qvd4_msix_isr,
    .line_interrupt = qvd4_isr,
    .enable_interrupt = qvd4_enable_interrupt,
    .disable_interrupt = qvd4_disable_interrupt,
};

// QVD5: every bus has a select code.

void qvd5_i2c_select_bus(HAL_ADAPTER&, uint32_t) { debug_printf(0, "%s: stubbed\n", __func__); }

void qvd5_reset_bus(HAL_ADAPTER& adapter, uint32_t, uint32_t ms) {
  pulse(adapter, 0x40, 1 + ticks_of(ms) + 1);
}

void qvd5_hard_reset(HAL_ADAPTER& adapter) {
  i2c_engine_restart();
  pulse(adapter, 0x80, 1);
}

uint32_t select_code_of(const i2c_device_entry& entry) {
  if (entry.bus_type == i2c_bus_local) return 1;
  if (entry.bus_type == i2c_bus_numbered && entry.bus >= 5 && entry.bus <= 8) return entry.bus - 3;
  return no_code;
}

uint32_t navigate_by_port_map(HAL_ADAPTER& adapter, const port_map_records& map,
                              const i2c_device_entry& entry) {
  if (map.count == 0) return 0;
  for (uint32_t i = 0; i < map.count; i++)
    if (map.record[i].bus == entry.bus) return hpm_navigate_record(adapter, map.record[i]);
  debug_printf(0, "bad HPM match! bus=%u type=%u numRecords=%u\n", entry.bus, entry.bus_type,
               map.count);
  return 0;
}

uint32_t qvd5_navigate_to_device(HAL_ADAPTER& adapter, const i2c_device_entry* entry) {
  if (entry->bus_type == i2c_bus_switched || entry->bus_type == i2c_bus_port_map)
    if (const port_map_records* map = hpm_records())
      return navigate_by_port_map(adapter, *map, *entry);
  qvd_select(adapter, select_code_of(*entry));
  return 1;
}

void qvd5_revert_bus_selection(HAL_ADAPTER& adapter, const i2c_device_entry*) {
  qvd_clear_bus_select(adapter);
}

uint32_t qvd5_msix_isr(HAL_ADAPTER& adapter, uint64_t flag, uint64_t, uint64_t) {
  if (flag != 0) return 0;
  const uint32_t status = register_read32(adapter.int_status_reg);
  register_write32(adapter.int_clear_reg, status);
  queue_dpc(adapter, hal_dpc_msix, status);
  return 1;
}

// The first line interrupt ends the use of interrupts.
uint32_t qvd5_isr(HAL_ADAPTER& adapter, uint32_t int_status, uint64_t, uint64_t) {
  if (std::atomic_ref(adapter.use_polling).load()) return int_status;
  qvd_switch_to_polling(adapter);
  register_write32(adapter.int_clear_reg, int_status);
  queue_dpc(adapter, hal_dpc_line, 1, ended_interrupts | int_status);
  return 1;
}

constexpr hal_i2c_operations qvd5_operations = {
    .gpio_init = qvd_clear_bus_select,
    .init_device_table = nothing,
    .get_table_of_devices = get_table_of_devices<qvd5_devices>,
    .navigate_to_device = qvd5_navigate_to_device,
    .revert_bus_selection = qvd5_revert_bus_selection,
    .select_bus = qvd5_i2c_select_bus,
    .reset_bus = qvd5_reset_bus,
    .reset_mux = nullptr,
    .update_topology = nothing,
    .hard_reset = qvd5_hard_reset,
    .stop = qvd_stop,
    .msix_interrupt = qvd5_msix_isr,
    .line_interrupt = qvd5_isr,
    .enable_interrupt = nothing,
    .disable_interrupt = nothing,
};

void enable_qvd5_interrupt(HAL_ADAPTER& adapter) {
  const uint32_t status = register_read32(adapter.int_status_reg);
  const uint32_t clear = register_read32(adapter.int_clear_reg);
  if (status || clear)
    debug_printf(0, "QVD5 int_status at init: status=0x%x clear=0x%x.\n", status, clear);
  register_write32(adapter.int_clear_reg, 1);
  if (!adapter.use_polling) register_write32(adapter.int_enable_reg, 1);
}

}  // namespace

void qvd_select(HAL_ADAPTER& adapter, uint32_t code) {
  register_write32(adapter.select_reg, code);
  adapter.select_code = code;
  sleep_or_poll(1);
}

void qvd_switch_to_polling(HAL_ADAPTER& adapter) {
  std::atomic_ref(adapter.use_polling).store(1);
  register_write32(adapter.int_enable_reg, 0);
}

void qvd_adapter_init(HAL_ADAPTER& adapter) {
  const bool is_qvd5 = adapter.kind == hal_device_qvd5;
  uint8_t* const base = reinterpret_cast<uint8_t*>(adapter.reg_base);
  const auto word_at = [base](uint32_t offset) {
    return reinterpret_cast<uint32_t*>(base + offset);
  };
  adapter.engine_regs = base;
  adapter.bte_window = base + 0x10;
  adapter.bte_regs = base + 0x20;
  adapter.int_status_reg = word_at(0x1000);
  adapter.int_enable_reg = word_at(0x1004);
  adapter.int_clear_reg = is_qvd5 ? word_at(0x1008) : nullptr;
  adapter.select_reg = word_at(0x1040);

  qvd_create_dpcs(adapter);
  // Without its deferred procedure an interrupt would wake nobody.
  const bool all_dpcs = adapter.dpcs[hal_dpc_msix] && adapter.dpcs[hal_dpc_line];
  if (adapter.no_interrupts || !all_dpcs) qvd_switch_to_polling(adapter);

  adapter.operations = is_qvd5 ? qvd5_operations : qvd4_operations;
  if (is_qvd5)
    enable_qvd5_interrupt(adapter);
  else
    register_write32(adapter.int_enable_reg, 0);  // masked but for the waits

  if (const uint32_t status = register_read32(adapter.int_status_reg)) {
    debug_printf(0, "QVD int_status at init: 0x%x.\n", status);
    if (adapter.int_clear_reg) {
      register_write32(adapter.int_clear_reg, status);
      debug_printf(0, "Updated int_status: 0x%x.\n", register_read32(adapter.int_status_reg));
    }
  }
}
