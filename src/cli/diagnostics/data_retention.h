// The diagnostics' test of the cache's backup power.
#pragma once

#include <cstdint>

#include "src/cli/diagnostics/results.h"

extern uint32_t diags_retention_test_active;  // the diagnostics own the cache's memory

// At every start that finds a write region: a running test keeps the cache away from it.
void diags_data_retention_boot_check();

// There is a write region, and backup power for it.
bool cache_memory_is_backed();
diag_result diags_cache_test(uint16_t sub_test);
