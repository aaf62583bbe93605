#include "src/cli/print/severity.h"

#include "src/cli/print/debug_print.h"

severity_counters severity_counts;

namespace {

// Two threads at once may count as one, but never past the end.
void count_line(std::atomic<uint8_t>& counter) {
  const uint8_t lines = counter;
  if (lines != UINT8_MAX) counter = static_cast<uint8_t>(lines + 1);
}

uint32_t log_prefixed(const char* prefix, const char* format, const format_argument* arguments,
                      uint32_t count) {
  char line[256];
  const uint32_t used = bounded_snprintf(line, sizeof line, "%s: ", prefix);
  format_text(line + used, sizeof line - used, format, arguments, count);
  return debug_printf(0, "%s", line);
}

uint32_t log_counted(std::atomic<uint8_t>& counter, const char* prefix, const char* format,
                     const format_argument* arguments, uint32_t count) {
  const uint32_t length = log_prefixed(prefix, format, arguments, count);
  count_line(counter);
  return length;
}

}  // namespace

uint32_t log_alert_arguments(const char* format, const format_argument* arguments, uint32_t count) {
  return log_counted(severity_counts.alerts, "ALERT", format, arguments, count);
}

uint32_t log_error_arguments(const char* format, const format_argument* arguments, uint32_t count) {
  return log_counted(severity_counts.errors, "ERROR", format, arguments, count);
}

uint32_t log_warning_arguments(const char* format, const format_argument* arguments,
                               uint32_t count) {
  return log_counted(severity_counts.warnings, "WARNING", format, arguments, count);
}

uint32_t log_info_arguments(const char* format, const format_argument* arguments, uint32_t count) {
  return log_prefixed("INFO", format, arguments, count);
}

uint32_t log_pass_fail_arguments(uint32_t result, const char* format,
                                 const format_argument* arguments, uint32_t count) {
  return log_prefixed(result == 0 ? "PASSED" : "FAILED", format, arguments, count);
}
