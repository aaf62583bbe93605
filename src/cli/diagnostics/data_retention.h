// The diagnostics' test of the cache's backup power.
#pragma once

#include <cstdint>

extern uint32_t diags_retention_test_active;  // the test owns the cache's memory
