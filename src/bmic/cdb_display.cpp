#include "src/bmic/cdb_display.h"

#include <bit>
#include <cstring>

#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/parse/management_commands.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"

namespace {

struct shown_management_cdb {
  uint8_t opcode;
  uint8_t parameters[5];
  uint8_t cmd;
  uint8_t more_parameters[9];
};
struct shown_inquiry_cdb {
  uint8_t opcode;
  uint8_t Evpd;
  uint8_t PageCode;
  be16 AllocationLength;
  uint8_t Control;
  uint8_t unused[10];
};
struct shown_cdb {
  uint8_t opcode;
  uint8_t parameters[15];
};

}  // namespace

FIELD_TABLE(shown_management_cdb, FIELD(opcode).suffix(scsi_opcode_name),
            FIELD_AS(parameters, "cdb").as_block(), FIELD(cmd).suffix(bmic_command_name),
            FIELD_AS(more_parameters, "cdb").as_block());
FIELD_TABLE(shown_inquiry_cdb, FIELD(opcode).suffix(scsi_opcode_name), FIELD(Evpd), FIELD(PageCode),
            FIELD(AllocationLength), FIELD(Control));
FIELD_TABLE(shown_cdb, FIELD(opcode).suffix(scsi_opcode_name),
            FIELD_AS(parameters, "cdb").as_block());

namespace {

template <class Shown>
void show_as(const uint8_t (&cdb)[16], uint32_t depth) {
  cli_print_record(std::bit_cast<Shown>(cdb), depth, true);
}

template <class Table>
const char* name_in(const Table& table, const void* code) {
  const char* name = table[*static_cast<const uint8_t*>(code)].name;
  return name ? name : "";
}

}  // namespace

const char* bmic_command_name(const void* code, uint32_t, uint32_t) {
  return name_in(bmic_command_table, code);
}

const char* scsi_opcode_name(const void* opcode, uint32_t, uint32_t) {
  return name_in(scsi_opcode_table, opcode);
}

void bmic_cdb_show(const uint8_t (&cdb)[16], uint32_t depth) {
  switch (cdb[0]) {
    case SCSI_BMIC_DATA_IN:
    case SCSI_BMIC_DATA_OUT:
      return show_as<shown_management_cdb>(cdb, depth);
    case SCSI_INQUIRY:
      return show_as<shown_inquiry_cdb>(cdb, depth);
    default:
      return show_as<shown_cdb>(cdb, depth);
  }
}

const char* bmic_cdb_field_show(const void* field, uint32_t size, uint32_t depth) {
  uint8_t cdb[16];
  debug_printf(0, "%*sCmdCdb = \n", 2 * depth + 1, "");
  if (size < sizeof cdb) {
    log_error("field size %u is too small for CMDCDB %u.", size, sizeof cdb);
    cli_hex_dump(field, size, 0);
    return nullptr;
  }
  memcpy(cdb, field, sizeof cdb);
  bmic_cdb_show(cdb, depth + 1);
  return nullptr;
}
