// The debug command line.
#pragma once

#include <cstdint>

// Every long listing ends when this is set; each command line starts with it clear.
extern volatile uint8_t cli_abort_output;
