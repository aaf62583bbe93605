#include "src/bmic/cli_bmic.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/bkgnd/surface/records.h"
#include "src/bmic/box_information.h"
#include "src/bmic/clear_config.h"
#include "src/bmic/component_information.h"
#include "src/bmic/controller_parameters.h"
#include "src/bmic/device_rescan.h"
#include "src/bmic/fault_injection.h"
#include "src/bmic/feature_pages.h"
#include "src/bmic/firmware_debug.h"
#include "src/bmic/flush_cache.h"
#include "src/bmic/identify_controller.h"
#include "src/bmic/identify_drive.h"
#include "src/bmic/media_faults.h"
#include "src/bmic/nvram_pass_through.h"
#include "src/bmic/performance_statistics.h"
#include "src/bmic/subsystem_information.h"
#include "src/cache/host_requests.h"
#include "src/cache/state/cache_commands.h"
#include "src/cli/command_line.h"
#include "src/cli/diagnostics/pass_through.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/monitoring/host_records.h"
#include "src/hw/oob_msg/kivo_status.h"
#include "src/parse/dispatch.h"
#include "src/parse/management_commands.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/ris/commands/config_buffer.h"
#include "src/ris/commands/unit_replies.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t buffer_size = 0xC000;

// What the data of a management command looks like, and what it needs in its block value.
struct command_data {
  management_code code;
  uint32_t block = 0;
  const field_desc* table = nullptr;
  uint32_t size = 0;  // of the record
  void (*show)(const lreq_struct& request, const void* data, uint32_t size) = nullptr;
};
template <class Record>
constexpr command_data with_record(management_code code, uint32_t block = 0) {
  return {.code = code, .block = block, .table = field_table<Record>::rows, .size = sizeof(Record)};
}
using data_display = void (*)(const lreq_struct& request, const void* data, uint32_t size);
constexpr command_data with_display(management_code code, data_display show, uint32_t block = 0) {
  return {.code = code, .block = block, .show = show};
}

constexpr command_data known_data[] = {
    with_record<id_unit_reply>(BMIC_ID_UNIT),
    with_record<unit_status_reply>(BMIC_SENSE_UNIT_STATUS),
    with_record<config_buffer>(BMIC_SENSE_CONFIG),
    with_record<config_buffer>(BMIC_SET_CONFIG),
    with_record<config_buffer>(BMIC_SENSE_ORIG_CONFIG),
    with_record<config_buffer>(BMIC_SPLIT_RESYNC),
    with_record<surface_settings>(BMIC_SET_SURFACE_ANALYSIS_CONFIG),
    with_record<surface_reply>(BMIC_SENSE_SURFACE),
    with_record<host_monitoring_delay>(BMIC_SET_MP_DELAY),
    with_record<host_monitoring_record>(BMIC_MON_PERF, 0x200),
    with_record<host_error_log>(BMIC_DRV_ERRLOG),
    with_record<id_ctlr_reply>(BMIC_ID_CTLR),
    with_display(BMIC_ID_PHYS_DRIVE, id_phys_drive_field_show),
    with_record<ctlr_params>(BMIC_SENSE_CTLR_PARAMS),
    with_record<ctlr_params>(BMIC_SET_CTLR_PARAMS),
    with_record<blink_record>(BMIC_BLINK_DRIVE_LEDS),
    with_record<blink_record>(BMIC_SENSE_BLINKING),
    with_record<cache_config_header>(BMIC_SET_CACHE),
    with_record<sense_cache_reply>(BMIC_SENSE_CACHE),
    with_record<flush_parameters>(BMIC_FLUSH_CACHE),
    with_display(BMIC_KIVO_INIT, kivo_status_buffer_show, 0x77F0000),
    with_display(BMIC_SYSTEM_COMPONENT_INFORMATION, component_info_show, 0xFFFF0000),
    with_display(BMIC_SENSE_FEATURES, show_sense_feature_buffer, 0xFFFFFFFF),
    with_display(BMIC_SENSE_BUS_PARAMS, sense_bus_parameters_show),
    with_record<subsystem_reply>(BMIC_SENSE_SUBSYS),
    with_display(BMIC_PMS_READ, pms_record_show_entry, 0xC00),
    with_record<bad_sector_parameters>(BMIC_MARK_BAD_SECTOR),
    with_record<fault_injection_parameters>(BMIC_INJECT_FAULTS),
    with_record<clear_parameters>(BMIC_CLEAR_CONFIG),
    with_record<device_management_parameters>(BMIC_PERFORM_DEVICE_MANAGEMENT),
    with_display(BMIC_FIRMWARE_DEBUG, firmware_debug_show),
    with_display(BMIC_I2C_NVRAM_PASSTHRU, i2c_nvram_passthru_show),
    {.code = BMIC_DIAGS_PASS_THRU,
     .table = field_table<diag_test_entry>::rows,
     .size = sizeof(diag_test_entry),
     .show = diags_print_request},
};

const command_data& data_of(uint8_t code) {
  static constexpr command_data unknown = {};
  for (const command_data& row : known_data) {
    if (row.code == code) return row;
  }
  return unknown;
}

struct cdb_record {
  uint8_t cdb[16];
};

}  // namespace

FIELD_TABLE(cdb_record, FIELD(cdb));

namespace {

// The word at the start of the line.
struct command_word {
  const char* text;
  bool management() const { return text[0] == 'b'; }
  bool hex() const { return strchr(text, '_') != nullptr; }

  const char* name_of(uint32_t code) const {
    return management() ? bmic_command_table[code].name : scsi_opcode_table[code].name;
  }
  command_handler handler_of(uint32_t code) const {
    return management() ? bmic_command_table[code].handler : scsi_opcode_table[code].handler;
  }
  bool is_built(uint32_t code) const {
    return handler_of(code) != (management() ? bmic_invalid_command : scsi_invalid_command);
  }
  // As management_data: scsi_flags has the same bits for the directions.
  uint8_t data_direction(uint32_t code) const {
    return (management() ? bmic_command_table[code].flags : scsi_opcode_table[code].flags) &
           management_both_ways;
  }
};

struct arguments {
  uint32_t count = 0;
  char** words = nullptr;
};

bool is_management(uint8_t opcode) {
  return opcode == SCSI_BMIC_DATA_IN || opcode == SCSI_BMIC_DATA_OUT;
}

bool brings_data(const lreq_struct& request) {
  const uint8_t opcode = request.CmdCdb[0];
  if (opcode == SCSI_BMIC_DATA_OUT) {
    return bmic_command_table[request.command].data() == management_both_ways;
  }
  return opcode == SCSI_BMIC_DATA_IN ||
         (!is_management(opcode) && scsi_opcode_table[opcode].flags & scsi_data_in);
}

cdb_record cli_bmic_build_cdb(uint8_t code) {
  const bool from_host = bmic_command_table[code].flags & management_from_host;
  cdb_record result = {.cdb = {from_host ? SCSI_BMIC_DATA_OUT : SCSI_BMIC_DATA_IN}};
  const be32 block = data_of(code).block;
  memcpy(&result.cdb[2], &block, sizeof block);
  result.cdb[6] = code;
  return result;
}

cdb_record scsi_cdb(uint8_t opcode) {
  cdb_record result = {.cdb = {opcode}};
  constexpr be16 inquiry_length = 56;
  constexpr be32 report_length = buffer_size;
  if (opcode == SCSI_INQUIRY) memcpy(&result.cdb[3], &inquiry_length, sizeof inquiry_length);
  if (opcode == SCSI_CISS_REPORT_LOG_LUNS || opcode == SCSI_CISS_REPORT_PHYS_LUNS) {
    memcpy(&result.cdb[6], &report_length, sizeof report_length);
  }
  return result;
}

// False after a message about what is wrong.
bool apply_to_cdb(const arguments& given, cdb_record& cdb) {
  return cli_parse_params(given.count, given.words, nullptr, &cdb, field_table<cdb_record>::rows,
                          true) == 0;
}

// Handlers read either the CDB or what the intake makes of it, so both must say the same.

void decode_management_cdb(lreq_struct& request, const cdb_record& cdb) {
  memcpy(request.CmdCdb, cdb.cdb, sizeof request.CmdCdb);
  request.unit = cdb.cdb[1];
  request.command = cdb.cdb[6];
  request.block = from_bytes<be32>(&cdb.cdb[2]);
  request.block_count = from_bytes<be16>(&cdb.cdb[7]);
}

void encode_management_cdb(lreq_struct& request) {
  const be32 block = static_cast<uint32_t>(request.block);
  const be16 count = static_cast<uint16_t>(request.block_count);
  request.CmdCdb[1] = request.unit;
  memcpy(&request.CmdCdb[2], &block, sizeof block);
  memcpy(&request.CmdCdb[7], &count, sizeof count);
  if (const uint64_t upper = request.block >> 32) {  // of a drive's number
    request.CmdCdb[9] = static_cast<uint8_t>(upper);
  }
}

// Fills the request from its CDB and the arguments; `data` is null for a command that takes none.
bool cli_bmic_parse_fields(lreq_struct& request, const cdb_record& cdb, void* data,
                           const arguments& given, bool ignore_unknown) {
  decode_management_cdb(request, cdb);
  if (cli_parse_params(given.count, given.words, &request, data, data_of(request.command).table,
                       ignore_unknown)) {
    return false;
  }
  if (request.unit >= unit_count) request.unit = 0;
  encode_management_cdb(request);
  request.request_type = req_task_waits;
  return true;
}

bool make_management_request(lreq_struct& request, uint8_t code, void* buffer,
                             const arguments& given) {
  cdb_record cdb = cli_bmic_build_cdb(code);
  if (!apply_to_cdb(given, cdb)) return false;
  if (const uint8_t other = cdb.cdb[6]; other != code) {
    cdb = cli_bmic_build_cdb(other);
    if (!apply_to_cdb(given, cdb)) return false;
  }
  const bool takes_data = cdb.cdb[0] == SCSI_BMIC_DATA_OUT;
  return cli_bmic_parse_fields(request, cdb, takes_data ? buffer : nullptr, given, false);
}

// For the command that reads what another one is about to set: of the arguments only the address
// counts.
bool make_sense_request(lreq_struct& request, uint8_t code, const arguments& given) {
  const cdb_record built = cli_bmic_build_cdb(code);
  cdb_record cdb = built;
  if (!apply_to_cdb(given, cdb)) return false;
  cdb.cdb[0] = built.cdb[0];
  cdb.cdb[6] = code;
  return cli_bmic_parse_fields(request, cdb, nullptr, given, true);
}

bool make_scsi_request(lreq_struct& request, uint8_t opcode, const arguments& given) {
  cdb_record cdb = scsi_cdb(opcode);
  if (!apply_to_cdb(given, cdb)) return false;
  memcpy(request.CmdCdb, cdb.cdb, sizeof request.CmdCdb);
  const scsi_opcode& row = scsi_opcode_table[opcode];
  if (row.handler != dispatch_read_write) {
    request.command = BMIC_SCSI_OP;
  } else {
    request.command = row.flags & scsi_data_out ? BMIC_WRITE : BMIC_READ;
  }
  request.unit = controller_unit;
  if (cli_parse_params(given.count, given.words, &request, nullptr, nullptr, false)) return false;
  if (request.unit < unit_count) {
    request.request_type = req_task_waits | req_unit;
  } else {
    request.unit = 0;
    request.request_type = req_task_waits | req_controller_lun;
  }
  return true;
}

// Handlers answer into these; they never belong to the host's commands.
CommandList_struct debug_list;
ciss_cmd debug_command;

void attach(lreq_struct& request, void* buffer, uint32_t length = buffer_size) {
  debug_list = {};
  debug_command = {.command_list = &debug_list, .host_address = &debug_list};
  request.host_object.type = transport_ciss;
  request.host_object.transport.data = &debug_command;
  request.status = SMGR_OK;
  request.retry_count = 3;
  request.single_retries = 0;
  request.lreq_flags = 0;
  request.fatal_phys_drive = 0xFF;
  request.block_count = 0;
  request.transfer.sg = request.transfer.simple_array;
  request.transfer.sg_count = 1;
  request.transfer.simple_array[0] = {reinterpret_cast<uint64_t>(buffer), length, 0};
}

// The tests that the request has queued run in this task, too.
void run_diagnostics(const lreq_struct& request) {
  constexpr uint32_t execute_tests = 0xD1;
  if (request.command != BMIC_DIAGS_PASS_THRU || request.block_count != execute_tests) return;
  // While it runs tests this task isn't at rest. Whoever needs that waits for its acknowledgement.
  debug_request_in_progress = 0;
  // Nobody else runs them, however late the list is queued and whatever holds the tests up.
  constexpr uint32_t most_reports = 10;
  for (uint32_t tries = 0;; tries++) {
    diags_run_queue();
    if (request.wake_id != current_task()) return;
    if (tries < most_reports) {
      debug_printf(0, "waiting for diag commands before processing, count=%u\n", tries);
    }
    OS_thread_sleep(2);
  }
}

void bmic_dump_data_buffer(const lreq_struct& request, const void* buffer, bool hex) {
  const command_data& data = data_of(request.command);
  // Their displays leave out what nobody may see.
  const bool has_secrets =
      request.command == BMIC_DIAGS_PASS_THRU || request.command == BMIC_I2C_NVRAM_PASSTHRU;
  if (is_management(request.CmdCdb[0]) && (!hex || has_secrets)) {
    if (data.show) return data.show(request, buffer, buffer_size);
    if (data.table) return cli_print_record(buffer, data.size, data.table, 1, false);
  }
  const auto length =
      reads_or_writes(request.command)
          ? request.block_count * block_size
          : static_cast<uint32_t>(strnlen(static_cast<const char*>(buffer), buffer_size));
  if (length == 0) {
    debug_printf(0, "   Data buffer is NULL\n");
    return;
  }
  debug_printf(0, "   Data buffer:\n");
  cli_hex_dump(buffer, length, dump_offset);
}

// Has the PARSE task do it, and waits.
void carry_out(lreq_struct& request) {
  request.wake_id = static_cast<uint16_t>(current_task());
  if (queue_debug_request(request)) {
    run_diagnostics(request);
    wait_for_logical_request(request);
    // Only the host's own writes pass through the cache.
    if (request.command == BMIC_WRITE && request.unit < unit_count)
      drop_clean_cache_blocks(request);
    debug_request_in_progress = 0;
  } else {
    request.status = SMGR_ERR_AUTO;
  }
}

// False when it failed.
bool run(lreq_struct& request) {
  if (reads_or_writes(request.command) && request.block_count > buffer_size / block_size) {
    request.block_count = buffer_size / block_size;
  }
  carry_out(request);
  debug_printf(0, "   Command=0x%02X opcode=0x%02X U%02u block=0x%llX count=0x%X status=0x%02X\n",
               request.command, request.CmdCdb[0], request.unit, request.block, request.block_count,
               request.status);
  if (!request.failed()) return true;
  debug_printf(0, "   Command 0x%X FAILED!\n", request.command);
  return false;
}

// Reads what a command that sets something is about to change. Its address is the same.
bool sense_current_values(uint8_t code, void* buffer, const arguments& given) {
  lreq_struct* request = lreq_alloc();
  attach(*request, buffer);
  const bool good = make_sense_request(*request, code, given) && run(*request);
  lreq_free(request);
  return good;
}

void cli_bmic_issue(const command_word& word, uint8_t code, void* buffer, const arguments& given) {
  lreq_struct* request = lreq_alloc();
  attach(*request, buffer);
  bool made;
  if (word.management()) {
    made = make_management_request(*request, code, buffer, given);
  } else if (is_management(code)) {
    made = make_management_request(*request, 0, buffer, given);  // the arguments have the command
  } else {
    made = make_scsi_request(*request, code, given);
  }
  if (made && run(*request) && brings_data(*request)) {
    bmic_dump_data_buffer(*request, buffer, word.hex());
  }
  lreq_free(request);
}

void run_command(const command_word& word, uint8_t code, const arguments& given) {
  // Drives move the data of reads and writes, and the arguments can make any command one.
  void* buffer = __mem_alloc(SHRAM, false, buffer_size);
  if (!buffer) {
    debug_printf(0, "  MEMORY ALLOCATION FAILED\n");
    return;
  }
  memset(buffer, 0, buffer_size);
  const uint8_t paired = word.management() ? bmic_command_table[code].paired() : 0;
  if (!paired || sense_current_values(paired, buffer, given)) {
    cli_bmic_issue(word, code, buffer, given);
  }
  __mem_free(SHRAM, buffer);
}

void run_all(const command_word& word) {
  for (uint32_t code = 0; code < 256 && !cli_abort_output; code++) {
    const bool waits = word.management() && code == BMIC_NOTIFY_ON_EVENT;
    if (!word.is_built(code) || word.data_direction(code) != management_to_host || waits) continue;
    debug_printf(0, "\n### '%s %s' ###\n", word.text, word.name_of(code));
    run_command(word, static_cast<uint8_t>(code), {});
  }
}

void show_usage(const command_word& word) {
  debug_printf(0, "   Usage:  %s <cmd_code> [field_name=<value>]...\n", word.text);
  debug_printf(0, "     cmd codes include (or use #):\n");
  for (uint32_t code = 0; code < 256; code++) {
    if (!word.is_built(code)) continue;
    const char* name = word.name_of(code);
    debug_printf(0, "       (0x%02X) %s\n", code, name ? name : "");
  }
  cli_show_request_options();
}

void cli_bmic_list_fields(const command_word& word, uint8_t code) {
  const command_data& data = data_of(code);
  if (!word.management()) {
    debug_printf(0, "  No input field options for SCSI/CISS commands\n");
  } else if (data.table && bmic_command_table[code].flags & management_from_host) {
    debug_printf(0, "Input fields for 0x%x %s\n", code, word.name_of(code));
    cli_print_field_paths(data.table, nullptr);
  } else {
    debug_printf(0, "  No input field options for BMIC command 0x%x %s\n", code,
                 word.name_of(code));
  }
  cli_show_request_options();
  cli_print_field_paths(field_table<cdb_record>::rows, "  ");
}

bool same_name(const char* typed, const char* name) {
  for (; *typed && *name; typed++, name++) {
    const char lower =
        *name >= 'A' && *name <= 'Z' ? static_cast<char>(*name + ('a' - 'A')) : *name;
    if (*typed != lower) return false;
  }
  return *typed == *name;
}

constexpr uint32_t unknown_code = 256;

uint32_t find_command(const command_word& word, const char* text) {
  for (uint32_t code = 0; code < 256; code++) {
    const char* name = word.name_of(code);
    if (name && same_name(text, name)) return code;
  }
  // Any other word counts as 0, too.
  const bool is_number = text[0] >= '0' && text[0] <= '9';
  const uint64_t code = is_number ? cli_parse_number(text) : unknown_code;
  return code < 256 && word.name_of(static_cast<uint32_t>(code)) ? static_cast<uint32_t>(code)
                                                                 : unknown_code;
}

}  // namespace

void cli_bmic(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  const command_word word = {argv[0]};
  if (argc < 2) return show_usage(word);
  const bool asks_for_fields = argc > 2 && cli_is_help_word(argv[2]);
  if (strcmp(argv[1], "all") == 0) {
    if (!asks_for_fields) return run_all(word);
    debug_printf(0, "  No extra input parameters for running All commands\n");
    return;
  }
  const uint32_t code = find_command(word, argv[1]);
  if (code == unknown_code) {
    debug_printf(0, "   Unknown %s command %s\n", word.text, argv[1]);
  } else if (asks_for_fields) {
    cli_bmic_list_fields(word, static_cast<uint8_t>(code));
  } else {
    run_command(word, static_cast<uint8_t>(code), {argc - 2, argv + 2});
  }
}

bool cli_bmic_run(management_code code, const void* parameters, uint32_t length) {
  lreq_struct& request = *lreq_alloc();
  attach(request, const_cast<void*>(parameters), length);
  decode_management_cdb(request, cli_bmic_build_cdb(code));
  request.request_type = req_task_waits;
  carry_out(request);
  const bool good = !request.failed();
  lreq_free(&request);
  return good;
}
