// The debug log: every line the stack prints goes through debug_printf, which stamps it, keeps it
// in two text rings and passes it to the host.
#pragma once

#include "src/cli/print/format.h"

// Makes the locks of the log and of the firmware clock; printing needs them.
void debug_print_initialize();

// Cold: the compiler then keeps every branch that prints out of the way of those that don't.
[[gnu::cold]] uint32_t debug_print_arguments(uint32_t level, const char* format,
                                             const format_argument* arguments, uint32_t count);

// Level 0 is normal output; lines of any other level are kept in the log but don't reach the host.
// Returns the length of the line produced.
template <class... Arguments>
uint32_t debug_printf(uint32_t level, const char* format, const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return debug_print_arguments(level, format, list, sizeof...(arguments));
}

// The print of code whose debug output is switched off.
template <class... Arguments>
uint32_t debug_print_nop(const char*, const Arguments&...) {
  return 0;
}

// Text of any length as it stands, without a prefix. Not for text inside a ring: that would change
// on the way.
void debug_print_text(const char* text);

// The prefix of a log line: "[YYYY-MM-DD HH:MM:SS] ", or "[HH:MM:SS] " since start while the host
// has not set the time. Returns its length.
uint32_t debug_print_timestamp(char* destination, uint32_t room);

// While one exists no line gets a prefix, so that tables stay aligned.
struct without_time_prefix {
  without_time_prefix();
  ~without_time_prefix();
  without_time_prefix(const without_time_prefix&) = delete;
  without_time_prefix& operator=(const without_time_prefix&) = delete;
};

// Muted, level 0 doesn't reach the host either; forced, everything does.
void debug_print_mute(bool muted);
void debug_print_force(bool forced);

// The command `uart`.
void cli_uart(uint32_t argc, char** argv);
