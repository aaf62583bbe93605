// Tests of the lights, for somebody who looks at them.
#pragma once

#include <cstdint>

#include "src/cli/diagnostics/results.h"

diag_result diags_controller_led_test(uint16_t sub_test, uint32_t iterations);
// Every enclosure in one of six colours, or back to normal.
diag_result diags_enclosure_led_test(uint16_t sub_test);
