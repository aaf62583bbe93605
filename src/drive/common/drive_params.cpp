#include "src/drive/common/drive_params.h"

#include "src/cli/print/field_printer.h"

const char* drive_print_write_cache_status(const void* field, uint32_t, uint32_t depth) {
  static constexpr const char* bits[] = {"write_cache_was_enabled", "write_cache_is_enabled",
                                         "write_cache_changeable",  "disable_read_ahead_requested",
                                         "disable_read_ahead",      "is_status_valid",
                                         "is_status_initialized",   "error_on_get_status"};
  uint32_t status = *static_cast<const uint8_t*>(field);
  for (const char* name : bits) {
    cli_print_part(name, status & 1, depth);
    status >>= 1;
  }
  return nullptr;
}

const char* cli_fmt_form_factor(const void* field, uint32_t, uint32_t depth) {
  const uint8_t code = *static_cast<const uint8_t*>(field);
  cli_print_part("nominal_form_factor", code & 0xF, depth);
  cli_print_part("reserved", code >> 4, depth);
  return nullptr;
}

const char* drive_bandwidth_test_name(const void*, uint32_t, uint32_t) { return "Unknown"; }
