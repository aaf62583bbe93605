#include "src/encl/common/ctlr_led.h"

#include "hal_ostrel/hw/hal_api.h"
#include "project_ostrel/locks.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/timeout_list.h"

uint32_t ctlr_led_activity_seconds;

namespace {

// In ticks. Guarded by the stack lock.
uint32_t last_activity_time;
uint32_t idle_reset_time;

const char* result_name(led_result result) {
  static constexpr const char* names[] = {"Ok", "Not present", "Bad Handle", "Invalid action"};
  return names[result];
}

bool drives_are_busy() {
  spin_guard lock(outstanding_physicals_lock);
  return IoPathVars.outstanding_physicals.head != nullptr;
}

void print_led_usage() {
  debug_printf(0, "test led <index> <action>\n");
  debug_printf(0, "LED index options\n");
  for (uint32_t led = 0; led < controller_led_count; led++) {
    debug_printf(0, "  %llu - %s\n", uint64_t{led}, ctlr_led_name(&led, sizeof led));
  }
  debug_printf(0, "LED action options\n");
  for (uint32_t action = led_on; action <= led_toggle; action++) {
    debug_printf(0, "  %llu - %s\n", uint64_t{action},
                 ctlr_led_action_name(&action, sizeof action));
  }
}

}  // namespace

controller_led_record ctlr_led_table[controller_led_count] = {
    {led_heartbeat, 51, 0, 0},
    {led_lockup, 50, 0, 0},
    {led_encryption, 25, 0, 0},
    {led_activity, 64, 0, 0},
};

const char* ctlr_led_name(const void* id, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {{"Heartbeat", led_heartbeat},
                                       {"Lockup", led_lockup},
                                       {"Encryption", led_encryption},
                                       {"Activity", led_activity}};
  return cli_value_name(names, id, size, "Undefined");
}

const char* ctlr_led_action_name(const void* state, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {{"On", led_on}, {"Off", led_off}, {"Toggle", led_toggle}};
  return cli_value_name(names, state, size, "Undefined");
}

led_result ctlr_led_set(uint32_t index, uint32_t action) {
  if (index >= controller_led_count) return led_bad_handle;
  controller_led_record& led = ctlr_led_table[index];
  if (!led.present) return led_not_present;
  if (action > led_toggle) return led_invalid_action;
  led.state = static_cast<uint8_t>(action == led_toggle ? !led.state : action);
  return hal_gpio_write(led.gpio_id, led.state) == 0 ? led_ok : led_not_present;
}

uint32_t ctlr_led_activity_update(bool idle_time) {
  stack_lock_guard lock;
  ctlr_led_activity_seconds = heartbeat_seconds;
  const uint32_t now = OS_time_get();
  // The I/O path sets both flags without a lock.
  const bool host_io = IoPathVars.stop_background_bs.exchange(0);
  const bool own_io = IoPathVars.controller_io.exchange(0);
  if (host_io) idle_reset_time = now;
  if (host_io || own_io || IoPathVars.expand_running || drives_are_busy()) last_activity_time = now;
  ctlr_led_set(led_activity, last_activity_time == now ? led_on : led_off);
  return now - (idle_time ? idle_reset_time : last_activity_time);
}

void cli_test_led(uint32_t argc, char** argv) {
  if (argc < 2 || !cli_are_numbers(2, argv)) {
    print_led_usage();
    if (argc == 0) return;
    for (const controller_led_record& led : ctlr_led_table) cli_print_record(led);
    return;
  }
  const auto led = static_cast<uint32_t>(cli_parse_number(argv[0]));
  const auto action = static_cast<uint32_t>(cli_parse_number(argv[1]));
  const led_result result = ctlr_led_set(led, action);
  log_pass_fail(result, "LED=%s (%u), Action=%s (%u), status=%s (%u)\n",
                ctlr_led_name(&led, sizeof led), led, ctlr_led_action_name(&action, sizeof action),
                action, result_name(result), uint32_t{result});
}
