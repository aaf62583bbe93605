#include "src/cli/debug_print.h"

#include "project_ostrel/services.h"

uint32_t debug_print_arguments(uint32_t level, const char* format, const format_argument* arguments,
                               uint32_t count) {
  char line[256];
  const uint32_t length = format_text(line, sizeof line, format, arguments, count);
  if (level == 0) OS_debug_print("%s", line);
  return length;
}
