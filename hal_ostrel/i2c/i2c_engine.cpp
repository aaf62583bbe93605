#include "hal_ostrel/i2c/i2c_engine.h"

#include <atomic>

#include "hal_ostrel/i2c/i2c_block.h"
#include "hal_ostrel/i2c/i2c_dump.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/i2c_registers.h"
#include "src/bkgnd/pause.h"
#include "src/cli/print/debug_print.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// The first line interrupt of a QVD5 turns polling on, at any time.
bool must_poll() { return std::atomic_ref(hal_adapter.use_polling).load(); }

uint8_t pending_events(i2c_engine engine) {
  if (engine == i2c_engine::master) return engine_read(engine_events);
  return bte_read(bte_master_status) & (bte_next_chunk | bte_not_acknowledged | bte_completed);
}

bool poll_for_event(i2c_engine engine) {
  constexpr uint32_t limit = 1000;
  constexpr uint32_t slow = 500;
  constexpr uint32_t interval_us = 10;
  uint32_t polls = 0;
  uint8_t events = pending_events(engine);
  while (!events && ++polls < limit) {
    OS_stall_us(interval_us);
    events = pending_events(engine);
  }
  if (polls >= slow)
    debug_printf(0, "i2c poll timeout! cnt=%d/%d status=0x%x eventerror=0x%x\n", polls, limit,
                 engine_read(engine_status), events);
  return events != 0;
}

bool wait_for_event() {
  constexpr int32_t limit_ticks = 500;
  const hal_i2c_operations& device = hal_adapter.operations;
  if (device.enable_interrupt) device.enable_interrupt(hal_adapter);
  hal_adapter.waiting_for_event = 1;
  uint32_t seen;
  const uint32_t status =
      OS_event_flags_get(&hal_i2c.hal_i2c_events, event_i2c, event_wait_main, &seen, limit_ticks);
  hal_adapter.waiting_for_event = 0;
  if (device.disable_interrupt) device.disable_interrupt(hal_adapter);
  return status != host_timed_out;
}

uint32_t run(engine_command_value command, uint8_t data = 0) {
  engine_run(command, data);
  return i2c_wait_complete(i2c_engine::master);
}

bool succeeds(engine_command_value command, uint8_t data = 0) {
  return run(command, data) == i2c_acknowledged && !(engine_status_and_events() & engine_errors);
}

void end_transfer() {
  engine_run(command_stop);
  i2c_wait_bus_not_busy(i2c_engine::master);
}

bool address_for_writing(uint8_t address) {
  if (succeeds(command_start, address) && engine_lines() == device_is_addressed) return true;
  return i2c_reset_engine(address) == 0;
}

// A device that refuses its offset would be read or written somewhere else.
bool send_offset(const i2c_device_entry& entry, uint32_t offset) {
  if (entry.offset_width == i2c_no_offset) return true;
  if (entry.offset_width == i2c_two_offset_bytes && !succeeds(command_send, offset >> 8 & 0xFF))
    return false;
  return succeeds(command_send, offset & 0xFF);
}

bool begin_reading(const i2c_device_entry& entry, uint32_t offset) {
  if (entry.offset_width == i2c_no_offset) return succeeds(command_start_reading, entry.address);
  return address_for_writing(entry.address) && send_offset(entry, offset) &&
         succeeds(command_restart_reading, entry.address);
}

uint32_t receive(uint32_t offset, uint32_t count, uint8_t* buffer) {
  uint32_t received = 0;
  while (received < count - 1) {
    if (!succeeds(command_receive)) return received;
    buffer[received++] = engine_read(engine_received);
  }
  // The last byte is never acknowledged, so that alone is no failure.
  const uint32_t result = run(command_receive_last);
  const uint16_t status = engine_status_and_events();
  if (result >= i2c_timed_out || status & engine_errors) {
    debug_printf(0,
                 "I2C Error ocurred at final read. ack= 0x%x, i2c=0x%x., offset=0x%x, cnt=%d!!!\n",
                 result, status, offset, received);
    return received;
  }
  buffer[received++] = engine_read(engine_received);
  return received;
}

}  // namespace

bool i2c_has_to_make_way() { return hal_i2c.hangs && bkgnd_pause_is_awaited(); }

uint32_t i2c_wait_complete(i2c_engine engine) {
  bool completed = !i2c_has_to_make_way() && (must_poll() || wait_for_event());
  // The interrupt that turned polling on may have been another device's.
  if (completed && must_poll()) completed = poll_for_event(engine);
  hal_i2c.hangs = !completed;
  if (!completed) {
    debug_printf(0, "I2C ACK timed out!\n");
    return i2c_timed_out;
  }
  if (engine == i2c_engine::master)
    return engine_read(engine_status) & status_acknowledged ? i2c_acknowledged
                                                            : i2c_not_acknowledged;
  if (!(bte_read(bte_master_status) & bte_not_acknowledged)) return i2c_acknowledged;
  bte_write(bte_master_status, bte_not_acknowledged);
  return i2c_not_acknowledged;
}

uint32_t i2c_wait_while_busy(i2c_engine engine) {
  constexpr uint32_t limit_us = 20000;
  uint32_t waited = 0;
  while (waited < limit_us &&
         (engine == i2c_engine::master ? engine_read(engine_status) & status_busy
                                       : bte_read(bte_master_status) & bte_busy)) {
    OS_stall_us(1);
    waited++;
  }
  return waited;
}

uint32_t i2c_wait_bus_not_busy(i2c_engine engine) {
  constexpr uint32_t too_long_us = 10000;
  const uint32_t waited = i2c_wait_while_busy(engine);
  if (waited > too_long_us) {
    debug_printf(0, "BUS BUSY exited after %d iterations of 1 usec.\n", waited);
    i2c_dump_bte();
    i2c_reset_engine(0);
  }
  return waited;
}

bool i2c_detect_device(uint8_t address) {
  constexpr uint32_t attempts = 3;
  for (uint32_t attempt = 0; attempt < attempts; attempt++) {
    const uint32_t result = run(command_start, address);
    const uint8_t lines = engine_lines();
    end_transfer();
    if (result == i2c_acknowledged && lines == device_is_addressed) return true;
    if (result != i2c_timed_out) continue;

    debug_printf(0, "\nDETECT ACK TIMEOUT\n");
    bool worth_another = true;
    if (attempt == 0)
      i2c_reset_engine(address);
    else
      worth_another = i2c_check_engine(address);
    if (address == i2c_mctp_endpoint) {
      debug_printf(0, "Giving up on MCTP device\n");
      return false;
    }
    if (!worth_another) return false;
  }
  return false;
}

void i2c_ack_poll(i2c_engine engine, uint8_t address) {
  constexpr uint32_t limit = 200;
  constexpr uint32_t slow = 100;
  constexpr uint32_t interval_us = 10;
  uint32_t polls = 0;
  uint32_t result;
  do {
    if (polls++ > 0) OS_stall_us(interval_us);
    if (engine == i2c_engine::block) {
      result = i2c_bte_probe(address);
    } else {
      result = run(command_start, address);
      end_transfer();
    }
  } while (result == i2c_not_acknowledged && polls < limit);
  if (polls > slow || result != i2c_acknowledged)
    debug_printf(0, "I2C write exited after %d iterations of 10 usec. Addr=0x%x. status=%x\n",
                 polls, address, result);
}

uint32_t i2c_byte_write(const i2c_device_entry& entry, uint32_t offset, uint32_t count,
                        const uint8_t* data) {
  uint32_t sent = 0;
  if (address_for_writing(entry.address) && send_offset(entry, offset))
    while (sent < count && succeeds(command_send, data[sent])) sent++;
  end_transfer();
  if (sent > 0) i2c_ack_poll(i2c_engine::master, entry.address);
  return sent;
}

uint32_t i2c_byte_read(const i2c_device_entry& entry, uint32_t offset, uint32_t count,
                       uint8_t* buffer) {
  if (count == 0) return 0;
  const uint32_t received = begin_reading(entry, offset) ? receive(offset, count, buffer) : 0;
  end_transfer();
  return received;
}
