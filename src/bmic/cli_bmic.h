// The debug commands bmic, bmic_hex, ciss and ciss_hex: they send a command to the stack as the
// host would, wait for it and print what it brings.
#pragma once

#include <cstdint>

#include "src/base/management_codes.h"

void cli_bmic(uint32_t argc, char** argv);

// For other debug commands: has the PARSE task carry out a management command that takes these
// parameters. False when it failed.
[[nodiscard]] bool cli_bmic_run(management_code code, const void* parameters, uint32_t length);
