#include "src/cli/diagnostics/led_tests.h"

#include <algorithm>
#include <array>

#include "project_ostrel/locks.h"
#include "src/base/random.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_leds.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/ctlr_led.h"
#include "src/encl/ses/ses_elements.h"
#include "src/tasks/runtime/task_table.h"

namespace {

enum enclosure_sub_test : uint16_t {
  start_colour_too = 1,
  reset_colour = 16,
  start_colour = 32,
  stop_colour = 64,
};

struct led_colour {
  const char* message;
  ses_control bits;
  uint8_t code;  // as the host knows it
};
constexpr std::array<led_colour, 6> colours = {{
    {"---GREEN---\n", {0, 0x80, 0, 0}, 0x00},
    {"---BLINKING GREEN---\n", {0, 0x02, 0, 0}, 0x80},
    {"---BLUE---\n", {0, 0, 0x02, 0}, 0x01},
    {"---BLINKING YELLOW---\n---BLUE---\n", {0x40, 0, 0x02, 0}, 0x81},
    {"---YELLOW---\n", {0, 0, 0, 0x20}, 0x02},
    {"---BLINKING YELLOW---\n", {0x40, 0, 0, 0}, 0x82},
}};
constexpr ses_control colour_bits = {0x40, 0x82, 0x02, 0x20};

// All are shown once before any is shown again.
const led_colour& next_colour() {
  constexpr uint32_t every_colour = (1 << colours.size()) - 1;
  static random_numbers random;
  static uint32_t shown;
  if (shown == every_colour) shown = 0;
  uint32_t choice;
  do {
    choice = static_cast<uint32_t>(random.next(OS_timestamp()) % colours.size());
  } while (shown >> choice & 1);
  shown |= 1u << choice;
  return colours[choice];
}

void set_every_enclosure(const ses_control& value) {
  constexpr uint8_t select = 0x80;
  ses_control selected = value;
  selected[0] |= select;
  ses_control mask = colour_bits;
  mask[0] |= select;
  for (uint32_t box = 0; box < box_count; box++) {
    if (sas_enclosure[box].present && sas_enclosure[box].protocol == box_SES) {
      ses_set_all_controls(box, ses_array_device, selected, mask);
    }
  }
}

}  // namespace

diag_result diags_controller_led_test(uint16_t sub_test, uint32_t iterations) {
  constexpr uint32_t half_a_blink = ticks_per_second / 2;
  debug_printf(0, "CONTROLLER/SGPIO LED TEST <TestID=0x%02X SubTestID=0x%04X Iter=%u>\n",
               diag_controller_led, sub_test, iterations);
  const uint32_t blinks = std::clamp(iterations, 5u, 20u);
  debug_printf(0, "CONTROLLER BLINK TIME = %u\n", blinks);
  diag_result result = {.test_id = diag_controller_led, .sub_test_id = sub_test};
  for (uint32_t i = 0; i < blinks && diags_may_go_on(result); i++) {
    for (const uint32_t action : {led_on, led_off}) {
      for (uint32_t led = 0; led < controller_led_count; led++) {
        if (ctlr_led_table[led].present) ctlr_led_set(led, action);
      }
      sleep_ticks(half_a_blink);
    }
    debug_printf(0, ".");
  }
  debug_printf(0, "\n");
  return result;
}

diag_result diags_enclosure_led_test(uint16_t sub_test) {
  diag_result result = {.test_id = diag_enclosure_led, .sub_test_id = sub_test};
  switch (sub_test) {
    case start_colour_too:
    case start_colour: {
      const led_colour& colour = next_colour();
      debug_printf(0, colour.message);
      set_every_enclosure(colour.bits);
      debug_printf(0, "LED test is %u\n", colour.code);
      result.information[0] = colour.code;
      break;
    }
    case reset_colour:
    case stop_colour:
      debug_printf(0, "STOP LED BLINKING\n");
      set_every_enclosure({});
      drive_led_request_update(every_drive);
      break;
    default:
      debug_printf(0, "Invalid Enclosure LED Test!\n");
      result.error = diag_invalid_test;
  }
  return result;
}
