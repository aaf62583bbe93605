// The LEDs on the controller.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/hw/board/board_commands.h"

enum controller_led : uint32_t {
  led_heartbeat = 0,
  led_lockup = 1,
  led_encryption = 2,
  led_activity = 3,
  controller_led_count = 4,
};

enum led_action : uint32_t { led_on = 0, led_off = 1, led_toggle = 2 };
enum led_result : uint32_t {
  led_ok = 0,
  led_not_present = 1,
  led_bad_handle = 2,
  led_invalid_action = 3,
};

struct controller_led_record {
  uint32_t id;       // controller_led
  uint16_t gpio_id;  // the pin, for hal_gpio_write
  uint8_t present;   // the board has this LED
  uint8_t state;     // last written to the pin: 0 lights the LED
};

// Formatters.
const char* ctlr_led_name(const void* id, uint32_t size, uint32_t depth = 0);
const char* ctlr_led_action_name(const void* state, uint32_t size, uint32_t depth = 0);

FIELD_TABLE(controller_led_record, FIELD(id).suffix(ctlr_led_name),
            FIELD(gpio_id).suffix(board_gpio_name), FIELD(present),
            FIELD(state).suffix(ctlr_led_action_name));
extern controller_led_record ctlr_led_table[controller_led_count];

led_result ctlr_led_set(uint32_t led, uint32_t action);

// Clears `stop_background_bs` and `controller_io`, and shows on the activity LED whether there was
// I/O. Returns the ticks since the last; with `idle_time`, since the host's last.
uint32_t ctlr_led_activity_update(bool idle_time);
extern uint32_t ctlr_led_activity_seconds;  // the heartbeat second of the last update

void cli_test_led(uint32_t argc, char** argv);
