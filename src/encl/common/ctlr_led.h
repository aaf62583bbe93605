// The LEDs on the controller.
#pragma once

#include <cstdint>

enum controller_led : uint32_t {
  led_heartbeat = 0,
  led_lockup = 1,
  led_encryption = 2,
  led_activity = 3,
  controller_led_count = 4,
};

struct controller_led_record {
  uint16_t gpio;  // the pin, for hal_gpio_write
  uint8_t present;
  uint8_t state;
};
extern controller_led_record ctlr_led_table[controller_led_count];

// Shows recent I/O on the activity LED. Returns the ticks since then; with `idle_time`, since the
// host was last active.
uint32_t ctlr_led_activity_update(bool idle_time);
extern uint32_t ctlr_led_activity_seconds;  // the heartbeat second of the last update
