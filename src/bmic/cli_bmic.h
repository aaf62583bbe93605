// The debug commands bmic, bmic_hex, ciss and ciss_hex: they send a command to the stack as the
// host would, wait for it and print what it brings.
#pragma once

#include <cstdint>

void cli_bmic(uint32_t argc, char** argv);
