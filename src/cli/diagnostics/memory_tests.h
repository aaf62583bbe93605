// Tests of the memory that the stack shares with its adapters.
#pragma once

#include <cstdint>

// Adds a result for each bit of `sub_tests`.
void diags_memory_test(uint16_t sub_tests, uint32_t iterations);
