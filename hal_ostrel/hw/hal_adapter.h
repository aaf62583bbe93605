// The HAL adapter: the server's I2C and interrupt logic device as the stack drives it, and the
// operations that hide the differences between its two generations.
#pragma once

#include <atomic>
#include <cstdint>

#include "project_ostrel/services.h"

struct HAL_ADAPTER;
struct i2c_device_entry;  // hal_ostrel/i2c/i2c_device.h

enum hal_device_kind : uint32_t { hal_device_none = 0, hal_device_qvd4 = 2, hal_device_qvd5 = 3 };

enum hal_debug_flag : uint32_t {
  hal_verbose_scan = 0x01,  // discovery prints the product data of NVMe drives
  hal_mctp_start_stop = 0x02,
  hal_mctp_resp_header = 0x04,
  hal_mctp_resp_decode = 0x08,
  hal_mctp_send_resp = 0x10,
  hal_mctp_send_frag = 0x20,
};

// A deferred procedure with what its interrupt routine saw.
struct hal_dpc {
  dpc_object host;
  uint32_t int_status;
  uint32_t int_enable;
  HAL_ADAPTER* adapter;
};
constexpr uint32_t hal_dpc_msix = 0;
constexpr uint32_t hal_dpc_line = 1;

// Any slot may be empty: its caller prints "%s: not initialized!\n" and goes on as if the operation
// had done nothing.
struct hal_i2c_operations {
  void (*gpio_init)(HAL_ADAPTER& adapter);
  void (*init_device_table)(HAL_ADAPTER& adapter);
  uint32_t (*get_table_of_devices)(HAL_ADAPTER& adapter, i2c_device_entry** table);
  uint32_t (*navigate_to_device)(HAL_ADAPTER& adapter, const i2c_device_entry* entry);
  void (*revert_bus_selection)(HAL_ADAPTER& adapter, const i2c_device_entry* entry);
  void (*select_bus)(HAL_ADAPTER& adapter, uint32_t bus);
  void (*reset_bus)(HAL_ADAPTER& adapter, uint32_t bus, uint32_t ms);
  void (*reset_mux)(HAL_ADAPTER& adapter);
  void (*update_topology)(HAL_ADAPTER& adapter);
  void (*hard_reset)(HAL_ADAPTER& adapter);
  void (*stop)(HAL_ADAPTER& adapter);
  uint32_t (*msix_interrupt)(HAL_ADAPTER& adapter, uint64_t a, uint64_t b, uint64_t c);
  uint32_t (*line_interrupt)(HAL_ADAPTER& adapter, uint32_t int_status, uint64_t b, uint64_t c);
  void (*enable_interrupt)(HAL_ADAPTER& adapter);
  void (*disable_interrupt)(HAL_ADAPTER& adapter);
};

// Register pointers are for register_read and register_write only.
struct HAL_ADAPTER {
  uint32_t kind;         // hal_device_kind
  uint32_t* select_reg;  // picks the I2C segment or pulses a reset line; written by qvd_select
  uint8_t* engine_regs;  // null: there is no device
  uint8_t* bte_regs;     // the block transfer engine
  uint8_t* bte_window;
  uint32_t* int_status_reg;
  uint32_t* int_enable_reg;
  uint32_t* int_clear_reg;  // null on QVD4
  uint64_t reg_base;
  uint32_t select_code;  // last written to select_reg
  hal_dpc* dpcs[2];      // an empty slot: the host refused it
  void (*init)(HAL_ADAPTER& adapter);
  hal_i2c_operations operations;
  uint8_t use_polling;      // set by the interrupt routine too
  uint8_t i2c_initialized;  // requests are refused before
  uint8_t no_interrupts;    // the host forbids them
  uint8_t bte_read_enabled;
  uint8_t bte_write_enabled;
  uint8_t waiting_for_event;
  uint32_t debug_flags;  // hal_debug_flag
};

extern HAL_ADAPTER hal_adapter;

// What serialises I2C traffic and wakes its waiter. Made once and not part of the adapter, which is
// cleared when the device is set up again or stopped: other tasks may be waiting at that moment.
struct hal_i2c_sync {
  mutex_object doz_i2c_mutex;
  event_group hal_i2c_events;
  std::atomic<bool> made;  // an interrupt may come before
  uint8_t mutex_nests;     // the mutex passed the nested-acquire check
  bool hangs;              // the last wait of the running request timed out; guarded by the mutex
};
extern hal_i2c_sync hal_i2c;

// Clears the adapter and sets it up for the host's logic device. 0, or 1 when there is none.
uint32_t hal_device_init();

// From its return on no interrupt routine of the device is at work.
void hal_detach_interrupts();
