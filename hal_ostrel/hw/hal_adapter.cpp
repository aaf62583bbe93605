#include "hal_ostrel/hw/hal_adapter.h"

#include <algorithm>
#include <utility>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_interrupts.h"
#include "hal_ostrel/i2c/qvd.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/registers.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board_id.h"

HAL_ADAPTER hal_adapter;

namespace {

constexpr const char* driver_name = "Orvolet";
constexpr uint32_t stray_interrupts_reported = 10;

// Interrupts without a device. Their routines may not print, so they only count.
interlocked<uint32_t> stray_line_interrupts;
interlocked<uint32_t> stray_msix_interrupts;

hal_device_kind logic_device_kind(uint32_t board_value) {
  const board_id_entry* row = board_find_id(board_value);
  if (!row) return hal_device_none;
  if (row->primary_device_type == device_qvd4) return hal_device_qvd4;
  if (row->primary_device_type == device_qvd5) return hal_device_qvd5;
  return hal_device_none;
}

}  // namespace

uint32_t hal_device_init() {
  hal_detach_interrupts();
  hal_adapter = {};
  const host_adapter_table& host = hal_host_adapter_table;
  const hal_device_kind kind = logic_device_kind(host.board_value);
  // The host may have failed to map the registers.
  if (kind == hal_device_none || host.logic_device_registers == 0) {
    debug_printf(0, "Error! Unknown or missing HAL device! board=0x%x\n", host.board_value);
    return 1;
  }
  debug_printf(0, kind == hal_device_qvd4 ? "Init QVD4 SnA device\n" : "Init QVD5 SnA device\n");
  hal_adapter.kind = kind;
  hal_adapter.reg_base = host.logic_device_registers;
  hal_adapter.init = qvd_adapter_init;
  hal_adapter.no_interrupts = in_crash_mode();
  hal_adapter.init(hal_adapter);
  return 0;
}

// Masking the device isn't enough: on a shared line the routine runs for others' interrupts, too.
void hal_detach_interrupts() {
  hal_i2c_operations& device = hal_adapter.operations;
  if (!device.line_interrupt) return;
  device.msix_interrupt = nullptr;
  device.line_interrupt = nullptr;
  // A routine that fetched its operation before this has ended when the sleep is over.
  OS_thread_sleep(1);
}

// The operation may vanish between two looks.
uint32_t hal_msix_interrupt(void*, uint64_t a, uint64_t b, uint64_t c) {
  if (const auto serve = hal_adapter.operations.msix_interrupt) return serve(hal_adapter, a, b, c);
  OS_atomic_increment(&stray_msix_interrupts);
  return 0;
}

uint32_t hal_line_interrupt(void*, uint64_t, uint64_t b, uint64_t c) {
  if (const auto serve = hal_adapter.operations.line_interrupt)
    return serve(hal_adapter, register_read32(hal_adapter.int_status_reg), b, c);
  OS_atomic_increment(&stray_line_interrupts);
  return 0;
}

void hal_report_stray_interrupts() {
  static uint32_t line_reported, msix_seen;
  const uint32_t line = std::min<uint32_t>(stray_line_interrupts, stray_interrupts_reported);
  while (line_reported < line) {
    debug_printf(0, "%s:  Uknown adapter! cnt=%d/10\n", driver_name, ++line_reported);
  }
  const uint32_t msix = stray_msix_interrupts;
  if (std::exchange(msix_seen, msix) != msix) {
    debug_printf(0, "%s:  Unknown adapter for MSI-X! \n", driver_name);
  }
}
