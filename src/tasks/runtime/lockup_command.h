// The debug command "test lockup".
#pragma once

#include <cstdint>

void cli_test_lockup(uint32_t argc, char** argv);
