// Registers of the I2C master engine and of the block transfer engine.
#pragma once

#include <cstdint>

#include "hal_ostrel/hw/hal_adapter.h"
#include "project_ostrel/registers.h"

enum engine_register : uint32_t {
  engine_status = 0x00,  // a 16-bit read gives the events in the upper byte
  engine_events = 0x01,
  engine_received = 0x02,
  engine_command = 0x04,  // a 16-bit write brings the address or data byte in the upper byte
  engine_slave_command = 0x06,
  engine_slave_data = 0x07,
  engine_manual = 0x08,
};
constexpr uint32_t engine_register_count = 16;

enum engine_command_value : uint8_t {
  command_start = 0x01,
  command_start_reading = 0x05,
  command_restart_reading = 0x85,
  command_send = 0x80,
  command_receive = 0x8C,
  command_receive_last = 0x84,  // without acknowledge
  command_stop = 0x82,
};

constexpr uint8_t status_busy = 0x01;
constexpr uint8_t status_acknowledged = 0x08;
// Bits of the status and the events: lost arbitration, addressed as slave, time-outs and protocol
// errors.
constexpr uint16_t engine_errors = 0xE050;

// The lines as the manual register shows them: bit 1 SDA, bit 0 SCL, set when high.
constexpr uint8_t both_lines_high = 3;
constexpr uint8_t device_is_addressed = 2;  // SCL stays low after the acknowledge
// What is written to the manual register.
constexpr uint8_t manual_reset = 0xB0;  // of the engine, until manual_release
constexpr uint8_t manual_clock_low = 0x20;
constexpr uint8_t manual_release = 0x30;

enum bte_register : uint32_t {
  bte_master_status = 0x00,
  bte_device_address = 0x01,  // with bit 0 set it starts a transfer
  bte_write_count = 0x02,     // offset bytes included
  bte_read_count = 0x03,
  bte_slave_status = 0x08,
  bte_slave_enable = 0x09,
};

constexpr uint8_t bte_next_chunk = 0x10;
constexpr uint8_t bte_not_acknowledged = 0x08;
constexpr uint8_t bte_error = 0x04;
constexpr uint8_t bte_completed = 0x02;
constexpr uint8_t bte_busy = 0x01;

inline uint8_t engine_read(engine_register which) {
  return register_read8(hal_adapter.engine_regs + which);
}
inline void engine_write(uint32_t offset, uint8_t value) {
  register_write8(hal_adapter.engine_regs + offset, value);
}
inline uint16_t engine_status_and_events() {
  return register_read16(hal_adapter.engine_regs + engine_status);
}
inline uint8_t engine_lines() { return engine_read(engine_manual) & both_lines_high; }
inline void engine_run(engine_command_value command, uint8_t data = 0) {
  register_write16(hal_adapter.engine_regs + engine_command, command | data << 8);
}

inline uint8_t bte_read(bte_register which) { return register_read8(hal_adapter.bte_regs + which); }
inline void bte_write(bte_register which, uint8_t value) {
  register_write8(hal_adapter.bte_regs + which, value);
}
