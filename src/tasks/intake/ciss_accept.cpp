// How a host command becomes a logical request.
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "src/cli/print/severity.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/resource/lreq.h"
#include "src/scsi_targets/controller/unit_attention.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/host_sg_list.h"
#include "src/tasks/intake/unit_cdb.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t host_command = req_host | req_host_addresses;
constexpr uint32_t host_unit_command = host_command | req_unit;

constexpr uint8_t physical_device_command = 0x91;
constexpr uint8_t no_command = 0xFF;
constexpr uint8_t first_other_bmic_unit = 128;
constexpr uint8_t type_command = 0;
constexpr uint8_t type_message = 1;
constexpr uint8_t simple_task = 4;

// What the host is told of an invalid command: the offset of the offending field in the command
// list, and in the low byte the field's size.
constexpr uint16_t refused_lun = 0x0C08;
constexpr uint16_t refused_request_type = 0x1501;
constexpr uint16_t refused_bmic_unit = 0x1901;

// The first half of a LUN address.
struct lun_word {
  uint32_t value;
  bool is_device() const { return value & 0x3FFF0000; }
  bool is_controller() const { return value < 0x40000000; }
};

lun_word lun_word_of(const CommandList_struct& list) { return {from_bytes<le32>(&list.lun[0])}; }

bool bmic_unit_allowed(const lreq_struct& request) {
  return request.unit < unit_count || request.unit >= first_other_bmic_unit ||
         request.command == BMIC_NOTIFY_ON_EVENT || request.command == BMIC_FIRMWARE_DEBUG;
}

// Management commands in their usual form: the opcodes 26h and 27h, sent to the controller.
bool decode_bmic(ciss_cmd& command, lreq_struct& request) {
  const uint8_t(&cdb)[16] = request.CmdCdb;
  request.unit = cdb[1];
  request.command = cdb[6];
  request.block = from_bytes<be32>(&cdb[2]);
  request.block_count = from_bytes<be16>(&cdb[7]);
  request.request_type = reads_or_writes(request.command) ? host_unit_command : host_command;
  if (bmic_unit_allowed(request)) return true;
  ciss_refuse_command(command, refused_bmic_unit, request.unit, "Invalid BMIC unit");
  return false;
}

// C0h and C1h: a management command in a long CDB.
void decode_long_bmic(lreq_struct& request) {
  const uint8_t(&cdb)[16] = request.CmdCdb;
  request.request_type = host_command;
  request.command = cdb[1];
  request.block = from_bytes<be32>(&cdb[4]);
  request.block_count = from_bytes<be32>(&cdb[8]);
}

bool decode_controller_command(ciss_cmd& command, lreq_struct& request) {
  const uint8_t opcode = request.CmdCdb[0];
  if (opcode == SCSI_BMIC_DATA_IN || opcode == SCSI_BMIC_DATA_OUT) {
    return decode_bmic(command, request);
  }
  if (is_long_management(opcode)) {
    decode_long_bmic(request);
    const bool allowed =
        request.command == BMIC_NOTIFY_ON_EVENT || request.command == BMIC_ASYNC_EVENT_NOTIFY;
    if (!allowed) request.command = no_command;
    return true;
  }
  request.command = BMIC_SCSI_OP;
  request.request_type = host_command | req_controller_lun;
  return true;
}

void decode_unit_command(const CommandList_struct& list, lreq_struct& request) {
  request.unit = list.lun[0];
  if (is_long_management(request.CmdCdb[0])) return decode_long_bmic(request);
  const unit_cdb cdb = decode_unit_cdb(request.CmdCdb);
  request.request_type = host_unit_command;
  request.command = cdb.command;
  request.block = cdb.block;
  request.block_count = cdb.block_count;
}

// Everything but plain commands to units. False: the command is refused.
bool ciss_validate_command(ciss_cmd& command, lreq_struct& request) {
  const CommandList_struct& list = *command.command_list;
  const lun_word lun = lun_word_of(list);
  const uint8_t type = list.type & 7;
  request.unit = controller_unit;

  if (lun.is_device()) {
    request.command = physical_device_command;
    request.request_type = host_command | req_physical_device;
    return true;
  }
  if (type == type_message) {
    request.command = BMIC_MESSAGE_REQ;
    request.request_type = host_command | req_message;
    return true;
  }
  if (!lun.is_controller()) {
    ciss_refuse_command(command, refused_lun, lun.value, "Invalid LUN");
    return false;
  }
  if (list.lun[7] & 0x3F) {
    request.command = BMIC_SCSI_OP;
    request.request_type = host_command | req_peripheral;
    lreq_count_as_flagged(request);
    return true;
  }
  if (type != type_command) {
    ciss_refuse_command(command, refused_request_type, type, "Invalid CISS ReqType");
    return false;
  }
  return decode_controller_command(command, request);
}

void take_over(ciss_cmd& command, lreq_struct& request) {
  const CommandList_struct& list = *command.command_list;
  request.host_object.type = transport_ciss;
  request.host_object.transport.data = &command;
  request.status = SMGR_OK;
  request.retry_count = 3;
  request.lreq_flags = 0;
  request.block_count = 0;
  request.fatal_phys_drive = 0xFF;
  const uint8_t attribute = list.type >> 3 & 7;
  request.q_type =
      IoPathVars.connectors_all_hba && attribute > simple_task ? attribute : simple_task;
  request.msix_vector = list.reply_queue;
  memcpy(request.CmdCdb, list.cdb, sizeof request.CmdCdb);
}

bool must_report_attention(const lreq_struct& request) {
  return IoPathVars.ua_support && (IoPathVars.PendingUA_Actions || request.unit >= unit_count);
}

// For a diagnostic option: a READ(10) is answered good without being done.
bool completes_unseen(const ciss_cmd& command) {
  return IoPathVars.diags_options & diags_complete_reads &&
         command.command_list->cdb[0] == SCSI_READ_10 && !came_through_mailbox(&command);
}

// False: the command is refused or answered.
bool decode(ciss_cmd& command, lreq_struct& request) {
  const CommandList_struct& list = *command.command_list;
  if (!ciss_build_sg_list(command, request)) return false;
  if (is_unit_command(list)) {
    decode_unit_command(list, request);
    if (must_report_attention(request) && report_unit_attention(request)) return false;
  } else if (!ciss_validate_command(command, request)) {
    return false;
  }
  if (!covers_its_blocks(command, request)) return false;
  return !IoPathVars.validate_command_list || validate_command_list_sg(command, request);
}

void ciss_print_bad_command(const ciss_cmd& command, const char* text) {
  const auto high = [](uint64_t value) { return static_cast<uint32_t>(value >> 32); };
  const auto low = [](uint64_t value) { return static_cast<uint32_t>(value); };
  const auto address = reinterpret_cast<uint64_t>(command.host_address);
  const uint64_t tag = command.command_list->tag;
  log_alert("BAD Command: %s (CL=0x%08p HA=0x%X%08X Tag=0x%X%08X)\n", text, &command, high(address),
            low(address), high(tag), low(tag));
}

}  // namespace

lreq_struct* ciss_accept_command(ciss_cmd& command) {
  command.bad_request = 0;
  command.error = {};
  if (completes_unseen(command)) return nullptr;

  lreq_struct* request = lreq_alloc();
  take_over(command, *request);
  if (decode(command, *request)) return request;
  lreq_free(request);
  return nullptr;
}

void ciss_refuse_command(ciss_cmd& command, uint16_t code, uint32_t value, const char* text) {
  command.bad_request = bad_request_refused;
  command.error.more_code = code;
  command.error.more_value = value;
  ciss_print_bad_command(command, text);
}
