// The debug command that empties the pools, to show how the stack lives without memory.
#pragma once

#include <cstdint>

void cli_test_leak_memory(uint32_t argc, char** argv);
