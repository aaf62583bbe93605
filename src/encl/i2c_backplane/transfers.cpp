#include "src/encl/i2c_backplane/transfers.h"

#include <algorithm>
#include <optional>

#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_leds.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

constexpr interlocked<uint8_t> no_bus(i2c_no_bus);
interlocked<uint8_t> bp_i2c_bus_numbers[backplane_bus_count] = {no_bus, no_bus, no_bus, no_bus,
                                                                no_bus, no_bus, no_bus, no_bus};

namespace {

constexpr uint32_t no_task = ~0u;

// One transfer at a time, so that the time it takes is its own. Both kinds of mutex are taken
// outside the stack lock, which may be entered while they are held.
mutex_object transfer_mutex;
struct sequence {
  mutex_object mutex = {};
  uint32_t task = no_task;  // that holds it
};
constinit sequence sequences[backplane_bus_count];

// The rest is guarded by the stack lock.
uint32_t insistent_tasks;  // a bit for each that does what a user has asked for
bool bus_is_dead;
uint32_t dead_since;

uint32_t own_task_bit() { return 1u << current_task(); }

bool left_alone() {
  stack_lock_guard lock;
  return bus_is_dead && !(insistent_tasks & own_task_bit());
}

// A device that isn't there costs milliseconds, a bus that doesn't move seconds.
void note_failure(uint32_t ticks) {
  if (ticks <= ticks_per_second) return;
  stack_lock_guard lock;
  if (!bus_is_dead)
    log_alert("The I2C bus of the backplanes hangs. They are left alone for a while\n");
  bus_is_dead = true;
  dead_since = OS_time_get();
}

nvram_device_descriptor descriptor_of(uint8_t address, uint32_t box, uint32_t length) {
  const bool is_eeprom = address == backplane_eeprom_a || address == backplane_eeprom_b;
  nvram_device_descriptor device = {};
  device.kind = is_eeprom ? nvram_device_eeprom : nvram_device_microcontroller;
  device.bus = bp_i2c_bus_numbers[box];
  device.address = address;
  device.offset_width = 1;
  device.timeout = length == 1 ? 2 : 1600;
  device.addressable_size = is_eeprom ? 256 : 32;
  device.page_size = is_eeprom ? 8 : 32;
  device.present = device.valid = 1;
  device.handle = 0xFF;
  return device;
}

template <class Transfer>
uint32_t transfer(uint8_t address, uint32_t box, uint32_t length, Transfer run) {
  if (box >= backplane_bus_count || bp_i2c_bus_numbers[box] == i2c_no_bus) return 0;
  stack_lock_pause outside;
  const mutex_guard hold(transfer_mutex);
  if (!hold || left_alone()) return 0;
  const uint32_t start = OS_time_get();
  const uint32_t moved = run(descriptor_of(address, box, length));
  if (moved < length) note_failure(OS_time_get() - start);
  return moved;
}

}  // namespace

uint32_t i2c_backplane_read(uint8_t address, uint32_t box, uint32_t offset, uint32_t length,
                            void* buffer) {
  return transfer(address, box, length, [&](const nvram_device_descriptor& device) {
    return HAL_API_I2C_Read(device, offset, length, buffer);
  });
}

uint32_t i2c_backplane_write(uint8_t address, uint32_t box, uint32_t offset, uint32_t length,
                             const void* data) {
  return transfer(address, box, length, [&](const nvram_device_descriptor& device) {
    return HAL_API_I2C_Write(device, offset, length, data);
  });
}

bool i2c_is_valid_backplane_subsystem_addr(uint8_t address) {
  if ((address >= first_carrier_address && address <= last_carrier_address) ||
      address == backplane_eeprom_a || address == backplane_eeprom_b || address == tarvo_address)
    return true;
  log_warning("%s: Not a valid I2C address: addr = 0x%02X\n",
              "i2c_is_valid_backplane_subsystem_addr", address);
  return false;
}

bool backplane_read_register(uint8_t address, uint32_t box, uint8_t number, uint8_t& value) {
  return i2c_backplane_read(address, box, number, 1, &value) == 1;
}

bool backplane_write_register(uint8_t address, uint32_t box, uint8_t number, uint8_t value) {
  return i2c_backplane_write(address, box, number, 1, &value) == 1;
}

bool backplane_write_key(uint8_t address, uint32_t box, uint8_t number, std::string_view key) {
  return std::ranges::all_of(key, [&](char character) {
    return backplane_write_register(address, box, number, static_cast<uint8_t>(character));
  });
}

void backplane_reset_bus(uint32_t box, uint32_t ms) {
  constexpr uint32_t ticks_until_carriers_run = 400;
  if (box >= backplane_bus_count || bp_i2c_bus_numbers[box] == i2c_no_bus || left_alone()) return;
  // On some boards the reset reaches all buses, and it must not cut off a flash.
  std::optional<backplane_sequence> alone[backplane_bus_count];
  for (uint32_t each = 0; each < backplane_bus_count; each++) alone[each].emplace(each);
  {
    stack_lock_pause outside;
    HAL_API_I2C_ResetBus(bp_i2c_bus_numbers[box], ms);
    OS_thread_sleep(ticks_until_carriers_run);
  }
  drive_led_request_update(every_drive);
}

void backplane_transfers_initialize() {
  const auto create = [](mutex_object& mutex, const char* name) {
    require(OS_mutex_create(&mutex, name, 0) == 0, LOCKUP_THREAD_UNAVAILABLE);
  };
  create(transfer_mutex, "BACKPLANE_BUS");
  for (sequence& each : sequences) create(each.mutex, "BACKPLANE");
}

backplane_sequence::backplane_sequence(uint32_t box) : box_(box) {
  stack_lock_guard lock;
  entered_ = box < backplane_bus_count && sequences[box].task != current_task();
  if (!entered_) return;
  {
    stack_lock_pause outside;
    OS_mutex_get(&sequences[box].mutex, no_time_limit);
  }
  sequences[box].task = current_task();
}

backplane_sequence::~backplane_sequence() {
  if (!entered_) return;
  stack_lock_guard lock;
  sequences[box_].task = no_task;
  OS_mutex_put(&sequences[box_].mutex);
}

asked_by_user::asked_by_user() {
  stack_lock_guard lock;
  was_insistent_ = insistent_tasks & own_task_bit();
  insistent_tasks |= own_task_bit();
}

asked_by_user::~asked_by_user() {
  stack_lock_guard lock;
  if (!was_insistent_) insistent_tasks &= ~own_task_bit();
}

bool backplanes_are_left_alone() { return left_alone(); }

void retry_backplanes_when_due() {
  constexpr uint32_t pause = 600 * ticks_per_second;
  {
    stack_lock_guard lock;
    if (!bus_is_dead || OS_time_get() - dead_since < pause) return;
    bus_is_dead = false;
  }
  drive_led_request_update(every_drive);
}
