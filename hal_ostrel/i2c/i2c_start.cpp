#include "hal_ostrel/i2c/i2c_start.h"

#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/i2c/device_operations.h"
#include "hal_ostrel/i2c/i2c_discovery.h"
#include "hal_ostrel/i2c/i2c_engine.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_leds.h"
#include "src/hw/board/board_id.h"
#include "src/tasks/runtime/lockup.h"

constinit hal_i2c_sync hal_i2c = {};

namespace {

const char* architecture_name() {
  switch (board_architecture) {
    case architecture_6_4_split:
    case architecture_8_0_split:
      return "Vox9";
    case architecture_8_6_split:
    case architecture_amd:
      return "Vox10";
    default:
      return "Unknown";
  }
}

const char* device_name() {
  switch (hal_adapter.kind) {
    case hal_device_qvd4:
      return "QVD4";
    case hal_device_qvd5:
      return "QVD5";
    default:
      return "Unknown";
  }
}

// HAL_API_I2C_UpdateTopology runs requests while it holds the mutex.
bool mutex_nests() {
  debug_printf(0, "Nested mutex enabled: Sanity check: ");
  const mutex_guard hold(hal_i2c.doz_i2c_mutex);
  const uint32_t result = OS_mutex_get(&hal_i2c.doz_i2c_mutex, 0);
  debug_printf(0, "%s (0x%x)\n", result == 0 ? "PASSED" : "FAILED!", result);
  if (result == 0) OS_mutex_put(&hal_i2c.doz_i2c_mutex);
  return result == 0;
}

uint32_t start_engine() {
  const mutex_guard hold(hal_i2c.doz_i2c_mutex);
  call_operation("hal_i2c_gpio_init", hal_adapter.operations.gpio_init);
  return i2c_engine_init();
}

}  // namespace

uint32_t HAL_API_I2C_Init() {
  debug_printf(0, "I2C Init: Board=%08x Arch:%s. Hal=%d Detail:%s\n", hal_get_board_id(),
               architecture_name(), hal_adapter.kind, device_name());
  constexpr lockup_place reported_place = {"HAL_API_I2C_Init", "hal_i2c_init", 438};
  if (OS_event_flags_create(&hal_i2c.hal_i2c_events, "HAL_I2C") != 0) {
    debug_printf(0, "OS_event_flags_create Failed \n");
    lock_up(LOCKUP_THREAD_UNAVAILABLE, reported_place);
  }
  if (OS_mutex_create(&hal_i2c.doz_i2c_mutex, "DOZ_I2C", 0) != 0) {
    debug_printf(0, "OS_mutex_create Failed \n");
    lock_up(LOCKUP_THREAD_UNAVAILABLE, reported_place);
  }
  hal_i2c.made = true;
  hal_i2c.mutex_nests = !hal_adapter.no_interrupts && mutex_nests();

  const uint32_t result = hal_i2c_start();
  if (result != 0) debug_printf(0, "I2C initialization failure .. disabling I2C.\n");
  return result;
}

uint32_t hal_i2c_start() {
  if (!hal_adapter.engine_regs) {
    debug_printf(0, "HAL I2C bus not detected. \n");
    return 0;
  }
  if (start_engine() != 0) {
    debug_printf(0, "!!! I2C initialization Failed\n");
    i2c_report_working(false);
    return 1;
  }
  i2c_report_working(true);
  {
    const mutex_guard hold(hal_i2c.doz_i2c_mutex);
    hal_adapter.i2c_initialized = 1;
    call_operation("hal_i2c_init_device_table", hal_adapter.operations.init_device_table);
    if (i2c_engine_responds()) i2c_detect_device(i2c_local_eeprom);
  }
  HAL_API_I2C_UpdateTopology();
  hal_i2c_discover();
  {
    // Discovery itself moves single bytes.
    const mutex_guard hold(hal_i2c.doz_i2c_mutex);
    hal_adapter.bte_read_enabled = 1;
    hal_adapter.bte_write_enabled = 1;
  }
  drive_led_request_update(every_drive);
  return 0;
}

uint32_t hal_i2c_restart() {
  {
    const mutex_guard no_traffic(hal_i2c.doz_i2c_mutex);
    hal_device_init();
    i2c_doubt_engine();  // the host's commands wait for this: no time for a recovery in vain
  }
  return hal_i2c_start();
}
