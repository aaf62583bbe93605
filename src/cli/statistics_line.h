// The periodic line about the host's commands, for long test runs.
#pragma once

#include <cstdint>

// No command sets these: a debugger does.
struct bump_settings {
  uint32_t interval;  // seconds; 0: no line
  uint32_t* counter;  // printed, and raised with each line; null: no line
  char name[16];
};
extern bump_settings cli_bump;

// Prints the line when it is due.
void cli_bump_stats();
