// What the debug command line shows of logical requests.
#include "src/base/block.h"
#include "src/bmic/cdb_display.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/logs/request_log.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/status_names.h"
#include "src/core/scatter_gather.h"
#include "src/resource/lreq.h"
#include "src/tasks/intake/host_transport.h"

namespace {

// Too large for a kernel stack; the debug command line runs one command at a time.
uint16_t free_position[logical_request_count];

constexpr uint32_t shown_sg_elements = 128;

// The command line may name any address: only records of the pool are looked at.
const lreq_struct* find_record(uint64_t address) {
  for (const lreq_struct& request : lreq_pool_records()) {
    if (reinterpret_cast<uintptr_t>(&request) == address) return &request;
  }
  return nullptr;
}

void cli_show_lreq_struct(uint32_t argc, char** argv) {
  const uint64_t address = argc ? cli_parse_number(argv[0]) : 0;
  const lreq_struct* const request = find_record(address);
  if (request) return lreq_print(*request, true);
  if (argc && address == 0) {
    debug_printf(0, "ptr is NULL\n");
  } else {
    debug_printf(0, " Usage: show lreq_struct <address of logical request>\n");
  }
}

void cli_lreq_show_fields(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, " Usage: lreq show_fields <lreq pointer>\n");
    return;
  }
  const uint64_t address = cli_parse_number(argv[0]);
  if (const lreq_struct* request = find_record(address)) return lreq_print(*request, false);
  debug_printf(0, "Invalid lreq pointer: %p\n", address);
  debug_printf(0, " Usage: lreq show_fields <lreq pointer>\n");
}

constexpr cli_cmd_entry commands[] = {
    {"lreq", nullptr, "show_log", cli_show_lreq, "Show lreq log"},
    {"lreq", nullptr, "show_fields", cli_lreq_show_fields,
     "Show lreq fields for a particular lreq"},
    {"show", nullptr, "lreq_struct", cli_show_lreq_struct,
     "Display data structure of logical request"},
};

void print_element(uint32_t depth, const char* list, uint32_t index,
                   const scatter_gather_element& element) {
  debug_printf(0, "%*s %s[%d]: Address -- 0x%x%08x, Count -- %u\n", 2 * depth, "", list, index,
               element.address >> 32, element.address, element.length);
}

// Such a record holds only what the pool gave it: `wake_id` and its own physical request.
bool never_used(const lreq_struct& request) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&request);
  const auto inside = [](size_t at, size_t field, size_t size) { return at - field < size; };
  for (size_t at = 0; at < sizeof request; at++) {
    if (bytes[at] && !inside(at, offsetof(lreq_struct, wake_id), sizeof request.wake_id) &&
        !inside(at, offsetof(lreq_struct, physical), sizeof request.physical)) {
      return false;
    }
  }
  return true;
}

void print_list_kind(const lreq_struct& request) {
  const logical_transfer& transfer = request.transfer;
  if (!transfer.sg) return;
  if (transfer.sg_count > inline_sg_elements) {
    debug_printf(0, " %08p (Allocated)", transfer.sg);
  } else {
    debug_printf(0, " %08p %s", transfer.sg,
                 transfer.sg == transfer.simple_array ? "(Simple)" : "(Host)");
  }
}

const char* lreq_print_transfer(const void* field, uint32_t size, uint32_t depth) {
  if (size < sizeof(logical_transfer)) {
    debug_printf(0, "field size %u is too small for struct logical_transfer %u.\n", size,
                 sizeof(logical_transfer));
    cli_hex_dump(field, size, 0);
    return nullptr;
  }
  const auto& transfer = *static_cast<const logical_transfer*>(field);
  debug_printf(0, "%*sSG Pointers: sg 0x%08X simple_array 0x%08X\n", 2 * depth, "",
               reinterpret_cast<uintptr_t>(transfer.sg),
               reinterpret_cast<uintptr_t>(transfer.simple_array));
  debug_printf(0, "%*sSG Count: %u\n", 2 * depth, "", transfer.sg_count);
  for (uint32_t i = 0; i < transfer.sg_count && i < shown_sg_elements; i++) {
    if (cli_abort_output) break;
    const scatter_gather_element* const listed = transfer.sg ? &transfer.sg[i] : nullptr;
    const scatter_gather_element* const own =
        i < inline_sg_elements ? &transfer.simple_array[i] : nullptr;
    if (own) print_element(depth, "simple_array", i, *own);
    if (listed && listed != own &&
        !(own && listed->address == own->address && listed->length == own->length)) {
      print_element(depth, "sg", i, *listed);
    }
  }
  return nullptr;
}

}  // namespace

FIELD_TABLE(lreq_struct, FIELD(unit), FIELD(command), FIELD(status).suffix(request_status_name),
            FIELD(retry_count), FIELD(lreq_flags), FIELD(lreq_log_enabled), FIELD(q_type),
            FIELD(fatal_phys_drive), FIELD(request_type),
            FIELD(host_object).printed_by(print_host_object), FIELD(physical), FIELD(callback),
            FIELD(callback2), FIELD(CmdCdb).as_block().printed_by(bmic_cdb_field_show),
            FIELD(block), FIELD(block_count), FIELD(physical_count), FIELD(volume_data),
            FIELD(xrram_buffer_index), FIELD(next_retry), FIELD(next_outst), FIELD(prev_outst),
            FIELD(Cache_XOR_Status), FIELD(cache_fill_req), FIELD(cache_tag), FIELD(set),
            FIELD(first_line_index), FIELD(line_count), FIELD(cache_index_list),
            FIELD(org_host_block), FIELD(org_host_count), FIELD(org_line_count),
            FIELD(cache_line_waiting), FIELD(org_offset), FIELD(sg_save_index), FIELD(first_offset),
            FIELD(wake_id), FIELD(code_path_debug), FIELD(med_err_retry_cnt), FIELD(next_for_parse),
            FIELD_AS(private_, "private"), FIELD(private2), FIELD(start_time), FIELD(msix_vector),
            FIELD(transfer).printed_by(lreq_print_transfer));
NAMED_FIELD_TABLE(lreq_short_table, lreq_struct, FIELD(unit), FIELD(command),
                  FIELD(status).suffix(request_status_name), FIELD(retry_count),
                  FIELD(lreq_log_enabled), FIELD(fatal_phys_drive), FIELD(request_type),
                  FIELD(host_object.transport.data), FIELD(callback), FIELD(block),
                  FIELD(block_count), FIELD(physical_count), FIELD(wake_id),
                  FIELD(transfer).printed_by(lreq_print_transfer));

void lreq_register_commands() { cli_register_commands(commands); }

void lreq_print(const lreq_struct& request, bool short_form) {
  debug_printf(0, "Logical request %p\n", &request);
  cli_print_record(&request, sizeof request,
                   short_form ? lreq_short_table::rows : field_table<lreq_struct>::rows, 1, false);
}

void check_sg_data(uint32_t mode) {
  lreq_free_positions(free_position);
  uint32_t analyzed = 0;
  uint32_t skipped = 0;
  uint32_t errors = 0;
  const std::span<lreq_struct> records = lreq_pool_records();
  for (size_t i = 0; i < records.size() && !cli_abort_output; i++) {
    const lreq_struct& request = records[i];
    const bool is_free = free_position[i] != 0;
    if (mode > 1 || (mode == 1 && !is_free) || never_used(request)) continue;
    const scatter_gather_element* const list = request.transfer.sg;
    if (!list || (is_free && list != request.transfer.simple_array) ||
        !(request.request_type & (req_controller_lun | req_unit))) {
      skipped++;
      continue;
    }
    analyzed++;
    if (sg_data_length(request) != uint64_t{request.block_count} * block_size) {
      debug_printf(0, "%s() error LREQ=%p\n", __func__, &request);
      lreq_print(request, false);
      errors++;
    }
  }
  debug_printf(0, "Logicals Qualified (analyzed + skipped)=%i (%i + %i).  Errors=%i.\n",
               analyzed + skipped, analyzed, skipped, errors);
}

void cli_show_lreq_pool(uint32_t, char**) {
  lreq_free_positions(free_position);
  const std::span<lreq_struct> records = lreq_pool_records();
  debug_printf(0, "Logical Request Pool (size=%u)\n", records.size());
  debug_printf(0, " Idx %-*s Free Vol %-*s ReqType  %-*s Op", 16, "Ptr", 16, "PReqPtr", 16,
               "CmdList");
  debug_printf(0, " L-Block          Count    PhysC DMAf DMAsc Stat Flg");
  debug_printf(0, " %-*s (Type)\n", 16, "SGDesc");
  uint32_t free = 0;
  for (size_t i = 0; i < records.size() && !cli_abort_output; i++) {
    const lreq_struct& request = records[i];
    if (free_position[i]) free++;
    debug_printf(0, "%4u %08p %4u U%02u %08p %08X %08p %02X", i, &request, free_position[i],
                 request.unit, request.physical, request.request_type,
                 request.host_object.transport.data, request.command);
    debug_printf(0, " %016llX %08X %04X  %04X %04X  %02X   %02X ", request.block,
                 request.block_count, request.physical_count, request.Cache_XOR_Status.flags,
                 request.Cache_XOR_Status.sequence_count, request.status, request.lreq_flags);
    print_list_kind(request);
    debug_printf(0, "\n");
  }
  debug_printf(0, "Allocated: %u\nFree: %u\n", records.size() - free, free);
}
