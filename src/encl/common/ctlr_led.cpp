#include "src/encl/common/ctlr_led.h"

#include "src/cli/print/field_printer.h"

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
  static constexpr bit_name names[] = {{"On", 0}, {"Off", 1}, {"Toggle", 2}};
  return cli_value_name(names, state, size, "Undefined");
}
