// Log lines with a severity in front.
#pragma once

#include <atomic>

#include "src/cli/print/format.h"

// Lines since start; each count stops at 255.
struct severity_counters {
  std::atomic<uint8_t> alerts;
  std::atomic<uint8_t> errors;
  std::atomic<uint8_t> warnings;
};
extern severity_counters severity_counts;

uint32_t log_alert_arguments(const char* format, const format_argument* arguments, uint32_t count);
uint32_t log_error_arguments(const char* format, const format_argument* arguments, uint32_t count);
uint32_t log_warning_arguments(const char* format, const format_argument* arguments,
                               uint32_t count);
uint32_t log_info_arguments(const char* format, const format_argument* arguments, uint32_t count);
uint32_t log_pass_fail_arguments(uint32_t result, const char* format,
                                 const format_argument* arguments, uint32_t count);

template <class... Arguments>
uint32_t log_alert(const char* format, const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return log_alert_arguments(format, list, sizeof...(arguments));
}
template <class... Arguments>
uint32_t log_error(const char* format, const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return log_error_arguments(format, list, sizeof...(arguments));
}
template <class... Arguments>
uint32_t log_warning(const char* format, const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return log_warning_arguments(format, list, sizeof...(arguments));
}
template <class... Arguments>
uint32_t log_info(const char* format, const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return log_info_arguments(format, list, sizeof...(arguments));
}
// "PASSED: " when result is 0, else "FAILED: ".
template <class... Arguments>
uint32_t log_pass_fail(uint32_t result, const char* format, const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return log_pass_fail_arguments(result, format, list, sizeof...(arguments));
}
