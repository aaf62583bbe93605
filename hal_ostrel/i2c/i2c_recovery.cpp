#include "hal_ostrel/i2c/i2c_recovery.h"

#include "hal_ostrel/i2c/device_operations.h"
#include "hal_ostrel/i2c/i2c_dump.h"
#include "hal_ostrel/i2c/i2c_engine.h"
#include "hal_ostrel/i2c/i2c_registers.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/qvd.h"
#include "project_ostrel/halted.h"
#include "src/cli/print/debug_print.h"

namespace {

uint8_t registers_before[engine_register_count];

// The engine failed its last sanity test, or was set up anew, and hasn't answered since.
bool is_doubted;
uint32_t doubted_at;

void read_registers(uint8_t* values) {
  for (uint32_t i = 0; i < engine_register_count; i++)
    values[i] = register_read8(hal_adapter.engine_regs + i);
}

void i2c_print_before_after() {
  uint8_t now[engine_register_count];
  read_registers(now);
  debug_printf(0, "before: ");
  for (const uint8_t value : registers_before) debug_printf(0, "%02x ", value);
  debug_printf(0, "\nafter : ");
  for (const uint8_t value : now) debug_printf(0, "%02x ", value);
  debug_printf(0, "\n");
}

bool in_error() {
  constexpr uint8_t faults = bte_error | bte_busy;
  return engine_status_and_events() & engine_errors || bte_read(bte_master_status) & faults ||
         bte_read(bte_slave_status) & faults;
}

bool is_faulted() {
  return in_error() || engine_lines() != both_lines_high ||
         engine_read(engine_status) & status_busy;
}

void i2c_stop_wait_idle() {
  engine_run(command_stop);
  i2c_wait_while_busy(i2c_engine::master);
}

void initialise_engine() {
  engine_write(engine_manual, manual_reset);
  engine_write(engine_manual, manual_release);
  sleep_or_poll(2);
}

void i2c_engine_setup() {
  struct setting {
    uint8_t offset, value;
  };
  constexpr setting before_slave[] = {{0x01, 0x00}, {0x09, 0x00}, {0x0A, 0x00},
                                      {0x0B, 0xFF}, {0x02, 0xFF}, {0x03, 0xFF},
                                      {0x06, 0xE1}, {0x07, 0xFF}, {0x0B, 0xFE}};
  constexpr setting after_slave[] = {{0x0C, 0x14}, {0x0D, 0x62}, {0x0E, 0x0F}, {0x0F, 0x00}};

  initialise_engine();
  for (const setting& each : before_slave) engine_write(each.offset, each.value);
  debug_printf(0, "Enabling I2C Slave BTE\n");
  bte_write(bte_slave_enable, 1);
  for (const setting& each : after_slave) engine_write(each.offset, each.value);
}

// The steps of the recovery ladder behind the stop command, from the mildest on.

void clear_events() { engine_write(engine_events, 0); }

void restart_cleared() {
  i2c_engine_restart();
  clear_events();
}

void clock_bus_free() {
  constexpr uint32_t most_pulses = 11;
  for (uint32_t i = 0; i < most_pulses && engine_lines() != both_lines_high; i++) {
    engine_write(engine_manual, manual_clock_low);
    sleep_or_poll(1);
    engine_write(engine_manual, manual_release);
    sleep_or_poll(1);
  }
  i2c_stop_wait_idle();
  clear_events();
}

void reset_all_buses() {
  call_operation("hal_i2c_reset_bus", hal_adapter.operations.reset_bus, i2c_all_buses, 500);
  sleep_or_poll(400);
  clear_events();
}

void hard_reset() { call_operation("hal_i2c_hard_reset", hal_adapter.operations.hard_reset); }

constexpr void (*recovery_steps[])() = {restart_cleared, clear_events, clock_bus_free,
                                        reset_all_buses, hard_reset};

// The resets and the sanity test leave another bus selected, where the address of the caller's
// device may belong to the controller's own EEPROM.
void select_again(uint32_t code) {
  if (hal_adapter.select_code != code) qvd_select(hal_adapter, code);
}

uint32_t fail_sanity_test(const char* message) {
  debug_printf(0, "%s", message);
  i2c_dump_registers();
  return 1;
}

uint32_t i2c_sanity_test() {
  i2c_device_entry* const eeprom = i2c_find_device(i2c_local_bus, i2c_local_eeprom);
  if (!eeprom) return 0;
  call_operation("hal_i2c_revert_bus_selection", hal_adapter.operations.revert_bus_selection,
                 nullptr);
  i2c_select_path(*eeprom);
  if (!i2c_detect_device(i2c_local_eeprom)) {
    debug_printf(0, "I2C Sanity Test 1 failed!\n");
    i2c_reset_engine(0);
    if (!i2c_detect_device(i2c_local_eeprom)) {
      debug_printf(0, "I2C Sanity Test 2 failed!\n");
      restart_cleared();
      if (!i2c_detect_device(i2c_local_eeprom))
        return fail_sanity_test("I2C Sanity Test 3 failed!\n");
    }
  }
  uint8_t byte;
  if (i2c_byte_read(*eeprom, 0, 1, &byte) != 1)
    return fail_sanity_test("I2C Sanity Test 4 failed!\n");
  return 0;
}

}  // namespace

uint32_t i2c_engine_init() {
  i2c_engine_setup();
  if (engine_lines() != both_lines_high) {
    debug_printf(0, "I2C lines in use at init!  SDA/SCL = %x. Attempting reset...\n",
                 engine_lines());
    i2c_reset_engine(0);
    if (engine_lines() != both_lines_high) {
      debug_printf(0, "I2C reset did not work! SDA/SCL = %x. Mayday..\n", engine_lines());
      return 1;
    }
  }
  if (!is_faulted()) return 0;
  debug_printf(0, "I2C error detected at init!\n");
  if (i2c_reset_engine(0) == 0) return 0;
  debug_printf(0, "I2C error detected after reset!");
  return 1;
}

void i2c_engine_restart() {
  initialise_engine();
  i2c_dump_bte();
  i2c_engine_setup();
}

uint32_t i2c_reset_engine(uint8_t address) {
  const uint32_t selection = hal_adapter.select_code;
  read_registers(registers_before);
  debug_printf(0, "i2c_reset_engine: addr=0x%x. D/C=0x%x. status=0x%x\n", address, engine_lines(),
               engine_status_and_events());

  uint32_t tried = 1;  // a bit for each step
  uint32_t last_step = 1;
  i2c_stop_wait_idle();
  for (const auto step : recovery_steps) {
    if (!is_faulted() || i2c_has_to_make_way()) break;
    step();
    tried |= 1 << last_step++;
  }
  select_again(selection);

  uint32_t ack_status = i2c_acknowledged;
  if (!is_faulted() && address != 0 && address != i2c_mctp_endpoint) {
    engine_run(command_start, address);
    ack_status = i2c_wait_complete(i2c_engine::master);
    sleep_or_poll(1);
  }

  const bool failed = i2c_has_to_make_way() || in_error() || ack_status != i2c_acknowledged;
  if (failed) {
    debug_printf(0, "Unable to solve I2C issue. Device may have been removed.\n");
    debug_printf(0, "addr=0x%x, i2c_errors=0x%x, ack_status=0x%x, tryMap=0x%x\n", address,
                 engine_status_and_events(), ack_status, tried);
    i2c_engine_restart();
  } else {
    debug_printf(0, "I2C recovered.  whatFixedIt?=%d. tryMap=0x%x\n", last_step, tried);
  }
  i2c_print_before_after();
  return failed;
}

bool i2c_check_engine(uint8_t address) {
  // The test detects devices itself: a detection of its own must not begin another one.
  static bool running;
  if (running) return true;
  running = true;
  const uint32_t selection = hal_adapter.select_code;
  const uint32_t result = i2c_sanity_test();
  select_again(selection);
  running = false;
  if (result == 0) return true;
  debug_printf(0, "Sanity test failed! Trying reset engine...\n");
  const bool recovered = i2c_reset_engine(address) == 0;
  i2c_print_before_after();
  i2c_doubt_engine();
  return recovered;
}

void i2c_doubt_engine() {
  is_doubted = true;
  doubted_at = OS_time_get();
}

bool i2c_engine_responds() {
  constexpr uint32_t pause_ticks = 6000;
  if (!is_doubted || OS_time_get() - doubted_at > pause_ticks) return true;
  engine_run(command_start, i2c_local_eeprom);
  is_doubted = i2c_wait_complete(i2c_engine::master) == i2c_timed_out;
  i2c_stop_wait_idle();
  return !is_doubted;
}
