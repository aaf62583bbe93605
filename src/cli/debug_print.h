// The debug log: every line the stack prints goes through debug_printf.
#pragma once

#include "src/cli/format.h"

uint32_t debug_print_arguments(uint32_t level, const char* format, const format_argument* arguments,
                               uint32_t count);

// Level 0 is normal output; lines of any other level are kept in the log but don't reach the host.
// Returns the length of the line produced.
template <class... Arguments>
uint32_t debug_printf(uint32_t level, const char* format, const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return debug_print_arguments(level, format, list, sizeof...(arguments));
}
