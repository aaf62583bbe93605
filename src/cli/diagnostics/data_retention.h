// The diagnostics' test of the cache's backup power.
#pragma once

#include <cstdint>

extern uint32_t diags_retention_test_active;  // the test owns the cache's memory

// At every start that finds a write region: a running test keeps the cache away from it.
void diags_data_retention_boot_check();
