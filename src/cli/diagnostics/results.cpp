#include "src/cli/diagnostics/results.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "project_ostrel/locks.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"

uint32_t corrected_ecc_message_count;
uint32_t uncorrectable_ecc_count;

namespace {

constexpr uint32_t result_limit = 16;

// Guarded by the stack lock.
diag_result results[result_limit] = {};
uint16_t diag_result_index;  // those in use

struct memory_information {
  le32 addr;
  le32 exp_data;
  le32 act_data;
};

struct sub_test_name {
  uint8_t test_id;
  uint16_t sub_test_id;
  const char* name;
};
constexpr sub_test_name sub_test_names[] = {
    {diag_memory, 1, "Moving INV Long"},
    {diag_memory, 2, "Moving INV Turbo"},
    {diag_memory, 4, "FBT"},
    {diag_memory, 256, "Check Corr ECC Count"},
    {diag_cache, 32, "LFSR"},
    {diag_cache, 64, "Pattern Fill"},
    {diag_cache, 128, "Walking Ones"},
    {diag_cache, 256, "Walking Zeros"},
    {diag_cache, 512, "Data Inversion"},
    {diag_data_retention, 1, "Data Write"},
    {diag_data_retention, 2, "Verify"},
    {diag_controller_led, 1, "Controller"},
    {diag_controller_led, 2, "All Backplane Specific"},
    {diag_links, 2, "WRC"},
    {diag_links, 4, "WRC Long"},
    {diag_link_patterns, 1, "JTPAT"},
    {diag_link_patterns, 2, "Random"},
    {diag_link_patterns, 4, "JTPAT Random"},
    {diag_link_patterns, 8, "D10_2_HIFREQ"},
    {diag_link_patterns, 16, "JTPAT_D10_2"},
    {diag_enclosure_led, 16, "Reset"},
    {diag_enclosure_led, 32, "Start Expander Backplane LED"},
    {diag_enclosure_led, 64, "Stop"},
    {20, 1, "CJTPAT Pattern"},
    {20, 2, "PRBS Pattern"},
    {20, 3, "CJTPAT Invert Pattern"},
    {20, 4, "PRBS Invert Pattern"},
    {20, 10, "User Pattern"},
};

const char* name_of_sub_test(uint8_t test_id, uint16_t sub_test_id) {
  constexpr uint16_t all = 0xFFFF;
  if (sub_test_id == all) return "All";
  for (const sub_test_name& row : sub_test_names) {
    if (row.test_id == test_id && row.sub_test_id == sub_test_id) return row.name;
  }
  const bool has_option = test_id == diag_controller_led && sub_test_id & 0x0F;
  return has_option ? "Pattern & Option" : "Unknown";
}

const char* name_of_error(uint8_t error) {
  static constexpr bit_name names[] = {{"No Error", 0},
                                       {"Error - Data Mismatch", 1},
                                       {"Error - Data Move Failed", 3},
                                       {"Error - Zero Fill Failed", 4},
                                       {"Error - Data Move Corrupt", 5},
                                       {"Error - Zero Detect", 6},
                                       {"Error - LPRAM ECC Status", 7}};
  return cli_value_name(names, &error, sizeof error, "Error - Unknown");
}

}  // namespace

FIELD_TABLE(memory_information, FIELD(addr), FIELD(exp_data), FIELD(act_data));

namespace {

void print_information(const diag_result& result) {
  const auto bytes = std::as_bytes(std::span(result.information));
  const auto is_set = [](std::byte byte) { return byte != std::byte{0}; };
  if (result.test_id == diag_controller_led || std::ranges::none_of(bytes, is_set)) return;
  if (result.test_id == diag_memory) {
    return cli_print_record(bytes.data(), static_cast<uint32_t>(bytes.size()),
                            field_table<memory_information>::rows, 0, false);
  }
  for (uint32_t i = 0; i < bytes.size(); i++) {
    const auto byte = static_cast<uint32_t>(bytes[i]);
    if (byte) debug_printf(0, "  Info[%u] = 0x%02u = %u\n", i, byte, byte);
  }
}

}  // namespace

void diags_add_result(const diag_result& result) {
  stack_lock_guard lock;
  if (diag_result_index < result_limit) {
    results[diag_result_index++] = result;
  } else {
    log_error("diag_result_index %u is too large, Expected=%u\n", result_limit + 1, result_limit);
  }
}

void diags_print_results() {
  diag_result copy[result_limit];
  uint32_t count;
  {
    stack_lock_guard lock;
    count = diag_result_index;
    std::ranges::copy(results, copy);
  }
  debug_printf(0, "returning %u results\n", count);
  for (const diag_result& result : std::span(copy, count)) {
    debug_printf(0, "Test ID=0x%02X, Subtest ID=0x%04X, Error Code=%u %s - %s %s Test\n",
                 result.test_id, uint32_t{result.sub_test_id}, result.error,
                 name_of_error(result.error), diags_test_class_name(result.test_id),
                 name_of_sub_test(result.test_id, result.sub_test_id));
    print_information(result);
  }
}

void diags_forget_results() {
  stack_lock_guard lock;
  diag_result_index = 0;
}

handler_result diags_return_results(lreq_struct& request) {
  diags_print_results();
  diag_result copy[result_limit];
  uint32_t count;
  {
    stack_lock_guard lock;
    std::ranges::copy(results, copy);
    count = std::exchange(diag_result_index, uint16_t{0});
  }
  return count ? reply(request, copy, count * static_cast<uint32_t>(sizeof(diag_result)))
               : good(request);
}

void diags_hex_dump(const char* title, const void* data, uint32_t length) {
  debug_printf(0, "<%s>\n", title);
  cli_hex_dump(data, length, dump_offset);
}

const char* diags_test_class_name(uint8_t test_id) {
  static constexpr bit_name names[] = {
      {"Memory", diag_memory},
      {"Cache", diag_cache},
      {"Data Retention", diag_data_retention},
      {"SGPIO LED", diag_controller_led},
      {"SAS", diag_links},
      {"SAS Pattern", diag_link_patterns},
      {"Enclosure LED", diag_enclosure_led},
      {"External Loop Back", 16},
      {"Internal Loop Back", 17},
      {"SYS Loop Back", 18},
      {"DIG Loop Back", 19},
      {"ANA Loop Back", 20},
  };
  return cli_value_name(names, &test_id, sizeof test_id, "Unknown");
}

const char* diags_test_id_formatter(const void* value, uint32_t size, uint32_t) {
  const bool is_number = size == 1 || size == 2 || size == 4 || size == 8;
  return diags_test_class_name(is_number ? *static_cast<const uint8_t*>(value) : 0xFF);
}
