#include "hal_ostrel/i2c/i2c_block.h"

#include <algorithm>

#include "hal_ostrel/i2c/i2c_engine.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/i2c_registers.h"
#include "src/cli/print/debug_print.h"

namespace {

constexpr uint32_t window_size = 16;
constexpr uint32_t longest_burst = 128;

void write_window(uint32_t at, const uint8_t* data, uint32_t count) {
  for (uint32_t i = 0; i < count; i++) register_write8(hal_adapter.bte_window + at + i, data[i]);
}
void read_window(uint8_t* data, uint32_t count) {
  for (uint32_t i = 0; i < count; i++) data[i] = register_read8(hal_adapter.bte_window + i);
}

bool run(bte_register which, uint8_t value) {
  bte_read(bte_master_status);
  bte_write(which, value);
  const uint32_t acknowledge = i2c_wait_complete(i2c_engine::block);
  const uint8_t error = bte_read(bte_master_status) & bte_error;
  if (acknowledge == i2c_acknowledged && !error) return true;
  debug_printf(0, "BTE error on read! ack=0x%x. status=0x%x\n", acknowledge, error);
  i2c_reset_engine(0);
  return false;
}

bool move_chunk(uint8_t address, bool first) {
  return first ? run(bte_device_address, address | 1) : run(bte_master_status, bte_next_chunk);
}

// Tells the engine by its count register how a transfer goes on: a burst below 128 bytes is the
// last; after one of 128 comes what the register then holds, and 0 ends the transfer.
class burst_counter {
 public:
  explicit burst_counter(bte_register count) : count_(count) {}

  // `remaining` are the bytes from this chunk on.
  void before_chunk(uint32_t remaining) {
    if (left_ == 0) {
      left_ = std::min(remaining, longest_burst);
      full_ = left_ == longest_burst;
      bte_write(count_, left_);
    }
    if (full_ && remaining == window_size) bte_write(count_, 0);
    left_ -= std::min(left_, window_size);
  }

 private:
  bte_register count_;
  uint32_t left_ = 0;  // of the burst
  bool full_ = false;
};

// Puts the offset into the window, in front of the data, and its length into the write count.
// Returns the length.
uint32_t i2c_bte_set_offset(const i2c_device_entry& entry, uint32_t offset) {
  const uint8_t low = offset & 0xFF;
  const bool wants_check_byte = entry.address >= 0x80 && entry.address <= 0x8F;
  uint8_t bytes[2] = {low, 0};
  uint32_t count = 1;
  if (entry.offset_width == i2c_no_offset) {
    count = 0;
  } else if (entry.offset_width == i2c_two_offset_bytes) {
    bytes[0] = offset >> 8 & 0xFF;
    bytes[1] = low;
    count = 2;
  } else if (wants_check_byte) {
    bytes[1] = -(low + entry.address);
    count = 2;
  }
  write_window(0, bytes, count);
  bte_write(bte_write_count, count);
  return count;
}

void i2c_bte_wait_idle() {
  i2c_wait_bus_not_busy(i2c_engine::block);
  bte_write(bte_master_status, bte_completed);
  i2c_wait_bus_not_busy(i2c_engine::block);
}

}  // namespace

uint32_t i2c_bte_probe(uint8_t address) {
  bte_write(bte_write_count, 0);
  bte_write(bte_read_count, 1);
  bte_read(bte_master_status);
  bte_write(bte_device_address, address | 1);
  const uint32_t result = i2c_wait_complete(i2c_engine::block);
  i2c_bte_wait_idle();
  return result;
}

uint32_t i2c_bte_read(const i2c_device_entry& entry, uint32_t offset, uint32_t count,
                      uint8_t* buffer) {
  if (count == 0) return 0;
  i2c_bte_set_offset(entry, offset);
  burst_counter burst(bte_read_count);
  uint32_t received = 0;
  while (received < count) {
    burst.before_chunk(count - received);
    if (!move_chunk(entry.address, received == 0)) break;
    const uint32_t chunk = std::min(count - received, window_size);
    read_window(buffer + received, chunk);
    bte_read(bte_read_count);
    received += chunk;
  }
  i2c_bte_wait_idle();
  return received;
}

uint32_t i2c_bte_write(const i2c_device_entry& entry, uint32_t offset, uint32_t count,
                       const uint8_t* data) {
  if (count == 0) return 0;
  uint32_t in_front = i2c_bte_set_offset(entry, offset);
  bte_write(bte_read_count, 0);
  burst_counter burst(bte_write_count);
  uint32_t sent = 0;
  while (sent < count) {
    burst.before_chunk(in_front + count - sent);
    const uint32_t chunk = std::min(count - sent, window_size - in_front);
    write_window(in_front, data + sent, chunk);
    if (!move_chunk(entry.address, sent == 0)) break;
    in_front = 0;
    sent += chunk;
  }
  i2c_bte_wait_idle();
  if (sent > 0 && entry.dev_kind != i2c_no_write_cycle)
    i2c_ack_poll(i2c_engine::block, entry.address);
  return sent;
}
