#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring.h"
#include "src/drive/common/monitoring/counter_layout.h"

interlocked<uint8_t> drive_attention_flag;
uint16_t mp_status;

namespace {

monitoring_record& copy_of(uint32_t drive, mp_copy copy) {
  drive_params_entry& params = drive_params[drive];
  return copy == mp_copy::current ? params.power_monitor_data : params.factory_monitor_data;
}

std::span<uint8_t> number_bytes(uint32_t drive, uint32_t counter, mp_copy copy) {
  if (drive >= MAX_BMIC_DRIVES || counter >= monitoring_counter_slots ||
      counter_is_string(counter)) {
    return {};
  }
  return counter_bytes(copy_of(drive, copy), counter);
}

uint64_t load(std::span<const uint8_t> number) {
  uint64_t value = 0;
  std::ranges::copy(number, reinterpret_cast<uint8_t*>(&value));
  return value;
}

void store(std::span<uint8_t> number, uint64_t value) {
  std::copy_n(reinterpret_cast<const uint8_t*>(&value), number.size(), number.begin());
}

void increment(std::span<uint8_t> number) {
  if (number.empty()) return;
  const uint64_t highest = (UINT64_MAX >> (64 - 8 * number.size())) - 1;
  store(number, std::min(load(number), highest - 1) + 1);
}

}  // namespace

void mp_init_counter_layout() {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) mp_reset_drive(drive, mp_reset::full);
}

void mp_increment_counter(uint32_t drive, uint32_t counter) {
  stack_lock_guard lock;
  increment(number_bytes(drive, counter, mp_copy::current));
  increment(number_bytes(drive, counter, mp_copy::lifetime));
}

void mp_set_counter(uint32_t drive, uint32_t counter, mp_copy copy, uint32_t value) {
  stack_lock_guard lock;
  store(number_bytes(drive, counter, mp_copy::current), value);
  if (copy == mp_copy::lifetime) store(number_bytes(drive, counter, copy), value);
}

uint32_t mp_get_counter(uint32_t drive, uint32_t counter, mp_copy copy) {
  stack_lock_guard lock;
  const std::span<const uint8_t> number = number_bytes(drive, counter, copy);
  if (!number.empty()) return static_cast<uint32_t>(load(number));
  const uint32_t size = counter < monitoring_counter_slots ? counter_size(counter) : 0;
  return size == 2 ? UINT16_MAX : size == 4 ? UINT32_MAX : 0;
}

void mp_reset_control_words(uint32_t drive) {
  stack_lock_guard lock;
  constexpr uint16_t default_bits = 0x0F7F;
  for (uint32_t counter = 0; counter < monitoring_counter_slots; counter++) {
    uint16_t& word = drive_params[drive].mp_control_data[counter];
    word = (mp_default_control_words[counter] & default_bits) | (word & mp_control_host_bits);
    if (!(word & mp_control_not_maintained)) continue;
    for (const mp_copy copy : {mp_copy::current, mp_copy::lifetime}) {
      std::ranges::fill(counter_bytes(copy_of(drive, copy), counter),
                        counter_is_string(counter) ? 0 : 0xFF);
    }
  }
}

void mp_reset_drive(uint32_t drive, mp_reset what) {
  if (drive >= MAX_BMIC_DRIVES) return;
  stack_lock_guard lock;
  drive_params_entry& params = drive_params[drive];
  params.monitor_saves = 0;
  std::ranges::copy(mp_default_control_words, params.mp_control_data);
  params.power_monitor_data = params.factory_monitor_data = {};
  params.cached_sectors_read = 0;
  params.cached_sectors_written = 0;
  mp_reset_control_words(drive);
  if (what == mp_reset::full) params.drive_error_log = {};
}

void mp_copy_current_to_lifetime(uint32_t drive) {
  stack_lock_guard lock;
  for (uint32_t counter = 0; counter < counters_with_control_word; counter++) {
    if (mp_default_control_words[counter] & (mp_control_cumulative | mp_control_kept_apart))
      continue;
    const std::span<uint8_t> current = counter_bytes(copy_of(drive, mp_copy::current), counter);
    if (counter_is_string(counter) || load(current) != 0) {
      std::ranges::copy(current, counter_bytes(copy_of(drive, mp_copy::lifetime), counter).begin());
    }
  }
}

void drive_update_access_time(uint32_t drive) {
  drive_params[drive].last_time_value = OS_timestamp();
}
