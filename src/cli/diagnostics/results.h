// What the embedded diagnostics have found, until the host reads it.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/parse/command_handler.h"

enum diag_test : uint8_t {
  diag_memory = 1,
  diag_cache = 2,
  diag_data_retention = 3,
  diag_controller_led = 5,
  diag_links = 8,
  diag_link_patterns = 12,
  diag_enclosure_led = 15,
};

enum diag_error : uint8_t {
  diag_passed = 0,
  diag_data_mismatch = 1,
  diag_fill_failed = 4,
  diag_corrected_errors = 7,
  diag_memory_errors = 9,
  diag_backup_not_ready_2 = 11,
  diag_backup_not_ready_3 = 12,
  diag_backup_not_ready_1 = 13,
  diag_cache_in_use = 0x32,
  diag_pattern_fill_failed = 0x34,
  diag_pattern_check_failed = 0x35,
  diag_no_lfsr = 0x37,
  diag_no_memory = 0x3D,
  diag_cut_short = 0x3E,  // by a stop or a sleep: it neither passed nor found anything
  diag_no_drive = 0x84,
  diag_write_failed = 0x85,
  diag_read_failed = 0x86,
  diag_compare_failed = 0x87,
  diag_cache_too_small = 0x99,
  diag_invalid_test = 0xFF,
};

// As the host receives it.
struct diag_result {
  uint8_t test_id;  // diag_test
  uint8_t error;    // diag_error
  le16 sub_test_id;
  le32 information[8];  // the test knows what it means
};
static_assert(sizeof(diag_result) == 36);

// Beyond the 16th, results are dropped.
void diags_add_result(const diag_result& result);
void diags_print_results();
void diags_forget_results();
handler_result diags_return_results(lreq_struct& request);

// Memory errors since the last reset of the counts. Nothing on this controller counts any.
extern uint32_t corrected_ecc_message_count;
extern uint32_t uncorrectable_ecc_count;

void diags_hex_dump(const char* title, const void* data, uint32_t length);
const char* diags_test_class_name(uint8_t test_id);
// Formatter of a `test_id` field.
const char* diags_test_id_formatter(const void* value, uint32_t size, uint32_t depth);
