// Tests of the links to the drives with data that is hard to receive: it is written to the
// controller's own area at the end of each drive, on every path, and read back.
#pragma once

#include <cstdint>

#include "src/cli/diagnostics/results.h"

diag_result diags_sas_test(uint16_t sub_test);
diag_result diags_link_pattern_test(uint16_t sub_test, uint32_t iterations);
