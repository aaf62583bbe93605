#include "src/cli/diagnostics/pass_through.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/i2c/i2c_device.h"
#include "project_ostrel/identity.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/diagnostics/requests.h"
#include "src/cli/diagnostics/results.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"

namespace {

constexpr uint8_t diagnostics_revision = 5;

enum diags_request_code : uint16_t {
  request_device_api = 0x80,
  request_carrier_api = 0x81,
  request_cable_api = 0x82,
  request_backplane_api = 0x83,
  request_list_of_tests = 0xD0,
  request_execute = 0xD1,
  request_results = 0xD3,
  request_i2c = 0xD4,
  request_revision = 0xD7,
  request_pci_capability = 0xD8,
  request_verify_cpld = 0xD9,
  request_expander_address = 0xDA,
  request_firmware_revision = 0xDD,
  request_compare_rom = 0xE0,
  request_basecode_version = 0xE1,
  request_ecc_count = 0xEA,
  request_message_counts = 0xEB,
};

// The code stands where other commands have their length.
uint32_t code_of(const lreq_struct& request) { return request.block_count; }

const char* diags_request_type_name(uint32_t code) {
  static constexpr bit_name names[] = {
      {"Diags Device API", request_device_api},
      {"Diags Yarrow Carrier API", request_carrier_api},
      {"Diags Managed Cable API", request_cable_api},
      {"Diags Tarvo Backplane API", request_backplane_api},
      {"Request List of Diags Tests", request_list_of_tests},
      {"Execute Diags", request_execute},
      {"Request Result Table", request_results},
      {"Read/Write I2C", request_i2c},
      {"Read Diags Revision", request_revision},
      {"Read PCIe Capability", request_pci_capability},
      {"Verify CPLD Programming", request_verify_cpld},
      {"Read Expander WWID", request_expander_address},
      {"Read Firmware Revision", request_firmware_revision},
      {"Compare ROM Images", request_compare_rom},
      {"Read Basecode Version", request_basecode_version},
      {"Read Clear ECC", request_ecc_count},
      {"Read Customer Message Counters", request_message_counts},
  };
  return cli_value_name(names, &code, sizeof code, "Unknown");
}

NAMED_FIELD_TABLE(device_request_table, diags_cdb, FIELD(opcode), FIELD(unit),
                  FIELD_AS(param1, "Device Handle"), FIELD_AS(param2, "param1"), FIELD(DiagCall),
                  FIELD_AS(api, "EnclApi"), FIELD_AS(function, "operation"),
                  FIELD_AS(param3, "param2"), FIELD_AS(param4, "param3"));
NAMED_FIELD_TABLE(carrier_request_table, diags_cdb, FIELD(opcode), FIELD(unit), FIELD(param1),
                  FIELD(param2), FIELD(DiagCall), FIELD_AS(api, "YC_Api"), FIELD(function),
                  FIELD(param3));
NAMED_FIELD_TABLE(backplane_request_table, diags_cdb, FIELD(opcode), FIELD(unit), FIELD(param1),
                  FIELD(param2), FIELD(DiagCall), FIELD_AS(api, "TV_Api"), FIELD(function));

// Bits of the sub-tests that a program may choose from.
handler_result reply_list_of_tests(lreq_struct& request) {
  le32 tests[32] = {};
  tests[diag_cache] = 0x3E0;
  if (cache_memory_is_backed()) tests[diag_data_retention] = 0x3;
  tests[diag_links] = 0x6;
  tests[diag_link_patterns] = 0x1F;
  tests[diag_enclosure_led] = 0x51;
  for (uint32_t test = 0; test < std::size(tests); test++) {
    if (tests[test]) {
      debug_printf(0, "TestID=0x%02X Supported Tests=0x%04X\n", test, uint32_t{tests[test]});
    }
  }
  return reply(request, tests, sizeof tests);
}

handler_result reply_revision(lreq_struct& request) {
  const auto major = static_cast<uint8_t>(ctlr_identity.major_version);
  const auto minor = static_cast<uint8_t>(ctlr_identity.minor_version);
  debug_printf(0, "EMBEDDED DIAG VERSION %02X %02X %02X\n", major, minor, diagnostics_revision);
  const uint8_t revision[] = {diagnostics_revision, minor, major, 0};
  return reply(request, revision, sizeof revision);
}

// Both functions' capabilities as they stand in the record.
handler_result reply_pci_capability(lreq_struct& request) {
  constexpr size_t first = offsetof(pci_config_info, express);
  constexpr size_t end = offsetof(pci_config_info, link_status2);
  pci_config_info info = {};
  hal_get_pci_info(&info);
  uint8_t capability[end - first];
  static_assert(sizeof capability == 36);
  memcpy(capability, reinterpret_cast<const uint8_t*>(&info) + first, sizeof capability);
  capability[1] = 0;
  return reply(request, capability, sizeof capability);
}

handler_result read_or_clear_ecc_count(lreq_struct& request) {
  switch (diags_cdb_of(request).function) {
    case 0: {
      const le32 count = corrected_ecc_message_count;
      debug_printf(0, "Number of corrected ecc messages = %u\n", uint32_t{count});
      return reply(request, count);
    }
    case 1:
      debug_printf(0, "Resetting number of corrected ecc messages\n");
      corrected_ecc_message_count = 0;
      return good(request);
    default:
      return refuse_field(request);
  }
}

handler_result reply_message_counts(lreq_struct& request) {
  const uint8_t counts[] = {severity_counts.alerts, severity_counts.errors,
                            severity_counts.warnings};
  return reply(request, counts, sizeof counts);
}

template <class Table>
void print_api_request(const diags_cdb& cdb, const void* data, uint32_t size) {
  constexpr uint32_t shown_bytes = 256;
  cli_print_record(&cdb, sizeof cdb, Table::rows, 0, false);
  // A challenge and its key index can't be told from the carriers' own values.
  constexpr uint8_t generate_authentication = 2;
  if (cdb.api == request_carrier_api && cdb.function == generate_authentication) return;
  if (!data) return cli_hex_dump(nullptr, 0, dump_offset);
  uint8_t shown[shown_bytes];
  const uint32_t length = std::min(size, shown_bytes);
  memcpy(shown, data, length);
  constexpr uint8_t read_registers = 0, any_carrier = 0xD0;
  if (cdb.api == request_carrier_api && cdb.function == read_registers) {
    for (uint32_t i = 0; i < length; i++) {
      if (i2c_is_carrier_secret(any_carrier, i)) shown[i] = 0;
    }
  }
  cli_hex_dump(shown, length, dump_offset);
}

}  // namespace

handler_result diags_pass_thru(lreq_struct& request) {
  good(request);
  switch (code_of(request)) {
    case request_device_api:
      return diags_device_api(request);
    case request_carrier_api:
      return diags_yc_api(request);
    case request_cable_api:
      return diags_mancab_api(request);
    case request_backplane_api:
      return diags_tarvo_api(request);
    case request_list_of_tests:
      return reply_list_of_tests(request);
    case request_execute:
      return diags_queue_execute(request);
    case request_results:
      return diags_return_results(request);
    case request_i2c:
      return diags_read_write_i2c(request);
    case request_revision:
      return reply_revision(request);
    case request_pci_capability:
      return reply_pci_capability(request);
    case request_verify_cpld:
      return good(request);
    case request_ecc_count:
      return read_or_clear_ecc_count(request);
    case request_message_counts:
      return reply_message_counts(request);
    default:
      debug_printf(0, "INVALID DIAGS CODE: 0x%02X\n", code_of(request));
      return refuse_field(request);
  }
}

void diags_print_request(const lreq_struct& request, const void* data, uint32_t size) {
  const diags_cdb cdb = diags_cdb_of(request);
  const uint32_t code = code_of(request);
  debug_printf(0, "Diags Type = 0x%x - %s", code, diags_request_type_name(code));
  debug_printf(0, "\n");
  const auto* const bytes = static_cast<const uint8_t*>(data);
  switch (code) {
    case request_device_api:
      return print_api_request<device_request_table>(cdb, data, size);
    case request_carrier_api:
      return print_api_request<carrier_request_table>(cdb, data, size);
    case request_backplane_api:
      return print_api_request<backplane_request_table>(cdb, data, size);
    case request_cable_api:
      return diags_mancab_print_request(cdb, data, size);
    case request_list_of_tests:
      return cli_hex_dump(data, std::min(size, 128u), dump_offset);
    case request_execute:
      debug_printf(0, "Number of Tests = %u\n", cdb.function);
      diags_print_results();
      return diags_forget_results();
    case request_i2c:
      return diags_print_i2c_request(cdb, data, size);
    case request_revision:
      return cli_hex_dump(data, std::min(size, 4u), dump_offset);
    case request_message_counts:
      debug_printf(0, "Since reset: %u alerts, %u errors, %u warnings\n", bytes[0], bytes[1],
                   bytes[2]);
  }
}
