#include "src/drive/common/display/test_commands.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>
#include <string_view>

#include "src/base/block.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring.h"
#include "src/resource/xrram.h"
#include "src/tasks/io_path.h"

namespace {

// None, with a line that says why, when the word names no drive of the table.
std::optional<uint32_t> parse_drive(const char* text) {
  const uint64_t number = cli_try_parse_number(text).value_or(UINT32_MAX);
  if (number < MAX_BMIC_DRIVES) return static_cast<uint32_t>(number);
  debug_printf(0, "Invalid D%03u\n", number);
  return {};
}

void call_for_attention(interlocked<uint8_t>& reason) {
  reason = 1;
  drive_attention_flag = 1;
}

}  // namespace

void cli_test_set_predict_fail_drive(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "  Usage: test set_predict_fail_drive <drive>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const std::optional<uint32_t> drive = parse_drive(argv[0]);
  if (!drive) return;
  drive_params_entry& params = drive_params[*drive];
  mp_increment_counter(*drive, mp_predictive_failure_errors);
  params.predictive_failure_save_tray_data = 0;
  if (!(params.smart_supported & smart_is_supported)) {
    log_info("D%03u does not actually support predictive failure\n", *drive);
  }
  call_for_attention(params.predictive_failure_detected);
}

// The call for attention stays: another drive may have made it.
void cli_test_clear_predict_fail_drive(uint32_t argc, char** argv) {
  if (argc != 1) {
    debug_printf(0, "  Usage: test clear_predict_fail_drive <drive>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const std::optional<uint32_t> drive = parse_drive(argv[0]);
  if (!drive) return;
  drive_params_entry& params = drive_params[*drive];
  constexpr uint32_t counter = mp_predictive_failure_errors;
  if (!(params.mp_control_data[counter] & (mp_control_not_maintained | mp_control_string))) {
    mp_set_counter(*drive, counter, mp_copy::lifetime, 0);
  }
  mp_save_drive_log(*drive);
  params.predictive_failure_detected = 0;
  params.predictive_failure_save_tray_data = 0;
  debug_printf(0, "reboot controller ....required\n");
}

void cli_test_ssd_wearout(uint32_t argc, char** argv) {
  if (argc < 2) {
    debug_printf(0, "  Usage: test ssd_wearout <drive> <\"set\"/\"clear\">\n");
    return;
  }
  const std::optional<uint32_t> drive = parse_drive(argv[0]);
  if (!drive) return;
  interlocked<uint8_t>& service_needed = drive_params[*drive].ssd_wearout_service_needed;
  const std::string_view action = argv[1];
  if (action.starts_with("set")) {
    call_for_attention(service_needed);
    debug_printf(0, "Setting ssd_wearout for D%03u\n", *drive);
  } else if (action.starts_with("clear")) {
    service_needed = 0;
    debug_printf(0, "Clearing ssd_wearout for D%03u\n", *drive);
  } else {
    debug_printf(0, "Please enter either \"set\" or \"clear\"\n");
  }
}

namespace {

struct zones_request {
  uint32_t drive;
  uint8_t options;
  uint64_t block;
  uint32_t length;
  bool partial;
};

std::optional<zones_request> parse_zones_request(uint32_t argc, char** argv) {
  constexpr uint64_t longest = 65536;
  uint64_t numbers[5] = {0, 0, 0, block_size, 0};  // in the order of the arguments
  const uint32_t given = argc > std::size(numbers) ? 1 : argc;
  for (uint32_t i = 0; i < given; i++) {
    const std::optional<uint64_t> number = cli_try_parse_number(argv[i]);
    if (!number) return {};
    numbers[i] = *number;
  }
  const auto [drive, options, block, length, partial] = numbers;
  if (given == 0 || drive >= MAX_BMIC_DRIVES || !drive_counts_as_present(drive) || length == 0 ||
      length > longest) {
    return {};
  }
  return zones_request{static_cast<uint32_t>(drive), static_cast<uint8_t>(options), block,
                       static_cast<uint32_t>(length), partial == 1};
}

}  // namespace

void cli_test_report_zones(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  const std::optional<zones_request> request = parse_zones_request(argc, argv);
  if (!request) {
    constexpr const char* lines[] = {
        "test report_zones <drive> <reporting_options> <lba> <length> <partial>",
        "<reporting_options> <lba> <length> <partial> are optional",
        "<reporting_options> defaults to 0",
        "<lba> defaults to 0",
        "<length> defaults to 512",
        "<partial> defaults to 0"};
    for (const char* line : lines) debug_printf(0, "   Usage:  %s\n", line);
    return;
  }
  constexpr uint8_t partial_report = 0x80;
  lreq_struct* const logical = lreq_alloc();
  xrram_node* node;
  void* const buffer = XRRAM_Alloc((request->length + block_size - 1) / block_size, &node, 1);
  memset(buffer, 0, request->length);
  const uint8_t options = request->partial ? request->options | partial_report : request->options;
  const uint32_t result = run_internal_command({.opcode = SCSI_REPORT_ZONES,
                                                .subpage_code = options,
                                                .drive = request->drive,
                                                .buffer = buffer,
                                                .lba = request->block,
                                                .length = request->length,
                                                .logical = logical});
  const preq_struct& sent = *logical->physical;
  for (uint32_t i = 0; i < sizeof sent.scsi_cdb; i++) {
    debug_printf(0, "CDB[%d] = 0x%02x\n", i, sent.scsi_cdb[i]);
  }
  if (command_failed(result) && sent.iop_error != SMGR_ERR_UNDERFLOW) {
    debug_printf(0, "Error failed with iop_error 0x%02x\n", sent.iop_error);
  } else {
    debug_printf(0, "REPORT ZONES data for drive = %d, iop_error = 0x%02x\n", request->drive,
                 sent.iop_error);
    cli_hex_dump(buffer, request->length, dump_offset);
    debug_printf(0, "\n");
  }
  XRRAM_Free(node);
  lreq_free(logical);
}
