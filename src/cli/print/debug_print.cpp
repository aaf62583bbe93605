#include "src/cli/print/debug_print.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/command_line.h"
#include "src/cli/print/host_time.h"
#include "src/cli/print/severity.h"
#include "src/cli/print/text_ring.h"

namespace {

constexpr uint32_t line_size = 256;
constexpr uint32_t prefix_size = 23;
std::atomic<uint32_t> tables_being_printed;

spin_lock print_lock;  // guards all that follows, and keeps lines whole within the rings
bool line_start;       // the next output begins a line
bool muted;
bool forced;

void keep_in_rings(const char* text, uint32_t length) {
  text_ring_write(sob_ring, length, text);
  text_ring_write(health_log_ring, length, text);
}

void print_mute_state() {
  bool was_forced;
  bool is_muted;
  {
    spin_guard guard(print_lock);
    was_forced = forced;
    is_muted = muted;
    forced = true;
  }
  debug_printf(0, "The uart is %scurrently muted\n", is_muted ? "" : "not ");
  debug_print_force(was_forced);
}

void toggle_mute() {
  spin_guard guard(print_lock);
  muted = !muted;
}

bool reaches_host(uint32_t level) { return forced || (level == 0 && !muted); }

}  // namespace

void debug_print_initialize() {
  OS_spin_lock_init(&print_lock);
  OS_spin_lock_init(&fw_clock_lock);
  OS_spin_lock_init(sob_ring.lock);
  OS_spin_lock_init(health_log_ring.lock);
}

uint32_t debug_print_arguments(uint32_t level, const char* format, const format_argument* arguments,
                               uint32_t count) {
  char line[line_size];
  uint32_t length = 0;
  bool to_host;
  {
    spin_guard guard(print_lock);
    while (*format == '\n' && length < line_size - 1) {
      line[length++] = *format++;
      line_start = true;
    }
    if (*format != 0 && line_start && !cli_command_running && !tables_being_printed) {
      const uint32_t room = line_size - length;
      length += debug_print_timestamp(line + length, room < prefix_size ? room : prefix_size);
    }
    length += format_text(line + length, line_size - length, format, arguments, count);
    keep_in_rings(line, length);
    line_start = length > 0 && line[length - 1] == '\n';
    to_host = reaches_host(level);
  }
  // The host may take its time.
  if (to_host) OS_debug_print("%s", line);
  return length;
}

void debug_print_text(const char* text) {
  bool to_host;
  {
    spin_guard guard(print_lock);
    keep_in_rings(text, static_cast<uint32_t>(strlen(text)));
    to_host = reaches_host(0);
  }
  if (to_host) OS_debug_print("%s", text);
}

uint32_t debug_print_timestamp(char* destination, uint32_t room) {
  const firmware_clock clock = host_time_read();
  if (clock.date != 0) {
    char time[20];
    host_time_format(time, sizeof time);
    bounded_snprintf(destination, room, "[%s] ", time);
  } else {
    bounded_snprintf(destination, room, "[%02u:%02u:%02u] ", clock.uptime / 3600,
                     clock.uptime / 60 % 60, clock.uptime % 60);
  }
  return static_cast<uint32_t>(strlen(destination));
}

without_time_prefix::without_time_prefix() { tables_being_printed++; }
without_time_prefix::~without_time_prefix() { tables_being_printed--; }

void debug_print_mute(bool mute) {
  spin_guard guard(print_lock);
  muted = mute;
}

void debug_print_force(bool force) {
  spin_guard guard(print_lock);
  forced = force;
}

void cli_uart(uint32_t argc, char** argv) {
  const char* const word = argc > 0 ? argv[0] : "";
  if (strcmp(word, "mute") == 0) {
    debug_print_mute(true);
  } else if (strcmp(word, "unmute") == 0) {
    debug_print_mute(false);
  } else if (strcmp(word, "toggle") == 0) {
    toggle_mute();
  } else if (strcmp(word, "status") == 0) {
    print_mute_state();
  } else if (strcmp(word, "counters") == 0) {
    debug_printf(0, "Since reset: %u alerts, %u errors, %u warnings\n",
                 severity_counts.alerts.load(), severity_counts.errors.load(),
                 severity_counts.warnings.load());
  } else {
    debug_printf(0, "Usage: uart [mute|unmute|toggle|status|counters]\n");
  }
}
