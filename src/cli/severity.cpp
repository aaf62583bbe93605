#include "src/cli/severity.h"

#include "src/cli/debug_print.h"

uint32_t log_prefixed(const char* prefix, const char* format, const format_argument* arguments,
                      uint32_t count) {
  char line[256];
  const uint32_t used = bounded_snprintf(line, sizeof line, "%s: ", prefix);
  format_text(line + used, sizeof line - used, format, arguments, count);
  return debug_printf(0, "%s", line);
}

uint32_t log_alert_arguments(const char* format, const format_argument* arguments, uint32_t count) {
  return log_prefixed("ALERT", format, arguments, count);
}

uint32_t log_error_arguments(const char* format, const format_argument* arguments, uint32_t count) {
  return log_prefixed("ERROR", format, arguments, count);
}

uint32_t log_warning_arguments(const char* format, const format_argument* arguments,
                               uint32_t count) {
  return log_prefixed("WARNING", format, arguments, count);
}

uint32_t log_info_arguments(const char* format, const format_argument* arguments, uint32_t count) {
  return log_prefixed("INFO", format, arguments, count);
}

uint32_t log_pass_fail_arguments(uint32_t result, const char* format,
                                 const format_argument* arguments, uint32_t count) {
  return log_prefixed(result == 0 ? "PASSED" : "FAILED", format, arguments, count);
}
