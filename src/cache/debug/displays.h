// The cache's displays for the debug command line. They hold the stack lock while they walk lines.
#pragma once

#include <cstdint>

void print_cache_summary(uint32_t argc, char** argv);
void cli_show_cache_table(uint32_t argc, char** argv);

// The displays count and show the low eight bits of a line's flags, as of its usage byte.
constexpr uint32_t shown_line_bits = 8;
