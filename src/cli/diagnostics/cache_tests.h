// Tests of the memory that survives a power loss, where the write cache keeps its lines. They run
// only while the cache needs none of it.
#pragma once

#include <cstdint>

#include "src/cli/diagnostics/results.h"

diag_result diags_run_cache_test(uint16_t sub_test, uint32_t iterations);
uint8_t diags_cache_lfsr_test(uint32_t iterations);  // a diag_error

// True when the result says that the memory has reported errors.
bool diags_check_ecc_counts(diag_result& result);

void cli_test_cache_lfsr(uint32_t argc, char** argv);
