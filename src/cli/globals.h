// The variables that "show globals" lists and "set global" changes.
#pragma once

#include <cstdint>

// For whoever sits at the command line; `calc` leaves its result here.
struct cli_numbers {
  uint64_t result;
  uint64_t scratch0;
  uint64_t scratch1;
};
extern cli_numbers cli_scratch;

void cli_show_globals(uint32_t argc, char** argv);
void cli_set_global(uint32_t argc, char** argv);
