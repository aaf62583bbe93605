#include "src/tasks/intake/ciss_transport.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "hal_ostrel/hw/hal_api.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/bypass/bypass.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/request_status.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/intake/submit.h"
#include "src/tasks/io_path.h"

namespace {

using command_queue = decltype(IoPathVars.cmd_request_q);

// Guarded by cmd_list_spin_lock, like the next four. A free record has no command list.
bool takes_no_more_commands;
ciss_cmd* ciss_cmd_records;
ciss_cmd* ciss_cmd_free_stack[ciss_cmd_count];
uint32_t ciss_cmd_free_count;
uint32_t last_number;

void write_error_information(CommandList_struct& list, const error_information& error) {
  if (void* buffer = OS_map_command_buffer(list.tag, command_error_buffer, 0)) {
    memcpy(buffer, &error, std::min<size_t>(list.error_length, sizeof error));
  }
  list.tag |= tag_error_written;
}

void fill_sense(error_information& error, sense_key key, uint8_t asc) {
  error.scsi_status = scsi_check_condition;
  error.sense_length = fixed_sense_length;
  error.sense[0] = 0x70;
  error.sense[2] = key;
  error.sense[7] = 10;
  error.sense[12] = asc;
}

void print_bad_request(const CommandList_struct& list) {
  const auto word = [](const uint8_t* bytes) { return uint32_t{from_bytes<be32>(bytes)}; };
  log_alert("BadReq:CDB0-15=0x%08X%08X%08X%08X,LUN=0x%08X%08X\n", word(&list.cdb[0]),
            word(&list.cdb[4]), word(&list.cdb[8]), word(&list.cdb[12]),
            uint32_t{from_bytes<le32>(&list.lun[4])}, uint32_t{from_bytes<le32>(&list.lun[0])});
}

uint32_t ciss_complete_request(host_transport_data& transport) {
  ciss_cmd& command = *transport.data;
  if (came_through_mailbox(&command)) {
    kivo_return_ownership();
    return 0;
  }
  if (command.bad_request) BadReq(command);
  ciss_complete_command(command);
  OS_atomic_decrement(&IoPathVars.cmds);
  return 0;
}

void ciss_set_command_status(host_transport_data& transport, uint16_t status, uint32_t residual) {
  transport.data->error.command_status = status;
  transport.data->error.residual = residual;
  transport.command_status_set = 1;
}

uint8_t* ciss_get_sense_buffer(host_transport_data& transport, uint8_t status, uint8_t length) {
  if (status == scsi_check_condition && length == 0) length = fixed_sense_length;
  error_information& error = transport.data->error;
  error.scsi_status = status;
  error.sense_length = std::min<uint8_t>(length, sizeof error.sense);
  return error.sense;
}

void ciss_get_error_summary(const host_transport_data& transport, host_error_summary& summary) {
  const ciss_cmd& command = *transport.data;
  if (!command.bad_request) return;
  const error_information& error = command.error;
  summary = {.residual = error.residual,
             .command_status = error.command_status,
             .sense_key = error.sense[2],
             .asc = error.sense[12],
             .ascq = error.sense[13]};
}

error_information stopped_for_good() {
  error_information error = {};
  error.command_status = command_target_status;
  fill_sense(error, sense_hardware_error, 0x43);
  return error;
}

void answer_unqueued(CommandList_struct& command, const error_information& error) {
  write_error_information(command, error);
  ciss_hand_back(command.tag);
}

void queue_for_parse(CommandList_struct& command, command_queue& queue) {
  ciss_cmd* record = nullptr;
  bool was_idle = false;
  bool comes_too_late;
  {
    spin_guard lock(IoPathVars.cmd_list_spin_lock);
    comes_too_late = takes_no_more_commands;
    if (ciss_cmd_free_count && !comes_too_late) {
      record = ciss_cmd_free_stack[--ciss_cmd_free_count];
      record->command_list = &command;
      record->host_address = &command;
      record->is_second_try = &queue == &IoPathVars.second_tries;
      record->resumes = host_resumes;
      record->number = ++last_number;
      // During a sleep most of the queue stays where it is.
      was_idle = queue.empty() || IoPathVars.sas_io_is_halted;
      queue.push_back(*record);
    }
  }
  if (was_idle) wake_parse_task();
  if (record) return;
  if (comes_too_late) return answer_unqueued(command, stopped_for_good());

  debug_printf(0, "SubmitCissRequestNoByPass: Failed to get ciss cmd!!\n");
  error_information error = {};
  error.command_status = command_no_record;
  answer_unqueued(command, error);
}

host_lun_info ciss_get_lun_info(const host_object& object) {
  const CommandList_struct& list = *object.transport.data->command_list;
  return {
      .lun = from_bytes<le64>(list.lun), .timeout = list.timeout, .cdb_length = list.cdb_length};
}

bool ciss_host_supports_aio() {
  return cfg_table && cfg_table->active_transport & active_direct_path;
}

uint32_t ciss_max_commands() { return cfg_table ? cfg_table->max_commands : 0; }

uint32_t ciss_transport_init() {
  void* block = __mem_alloc(LPRAM, true, ciss_cmd_count * sizeof(ciss_cmd) + 31);
  if (!block) return 1;
  auto* records = reinterpret_cast<ciss_cmd*>((reinterpret_cast<uintptr_t>(block) + 31) & ~31ull);
  ciss_cmd_records = records;
  OS_spin_lock_init(&IoPathVars.cmd_list_spin_lock);
  for (uint32_t i = 0; i < ciss_cmd_count; i++) {
    records[i] = {};
    ciss_cmd_free_stack[i] = &records[i];
  }
  ciss_cmd_free_count = ciss_cmd_count;
  ciss_fill_cfg_table();
  ciss_setup_cfg_table();
  return 0;
}

}  // namespace

const host_transport_row ciss_transport = {
    .identifier = transport_ciss,
    .accept = ciss_accept_command,
    .complete = ciss_complete_request,
    .set_command_status = ciss_set_command_status,
    .get_sense_buffer = ciss_get_sense_buffer,
    .get_error_summary = ciss_get_error_summary,
    .initialise = ciss_transport_init,
    .shut_down = nullptr,
    .heartbeat = nullptr,
    .notify = nullptr,
    .lun_info = ciss_get_lun_info,
    .stack_ready = nullptr,
    .supports_direct_path = ciss_host_supports_aio,
    .max_commands = ciss_max_commands,
};

void ciss_hand_back(uint64_t tag) {
  void* adapter = reinterpret_cast<void*>(host_adapter.context);
  HOST_complete_command(adapter, static_cast<uint32_t>(tag));
}

void SubmitCissRequest(CommandList_struct* command, uint64_t, uint64_t, uint64_t) {
  if (IoPathVars.diags_options & diags_complete_everything) {
    ciss_hand_back(command->tag);
  } else if (!bypass_submit(*command)) {
    SubmitCissRequestNoByPass(command);
  }
}

void SubmitCissRequestNoByPass(CommandList_struct* command) {
  queue_for_parse(*command, IoPathVars.cmd_request_q);
}

void submit_second_try(CommandList_struct& command) {
  queue_for_parse(command, IoPathVars.second_tries);
}

void ciss_refuse_commands_for_good() {
  bypass_stop();
  const auto next = [] {
    spin_guard lock(IoPathVars.cmd_list_spin_lock);
    takes_no_more_commands = true;
    return IoPathVars.cmd_request_q.pop_front();
  };
  while (ciss_cmd* command = next()) {
    command->error = stopped_for_good();
    ciss_complete_command(*command);
  }
}

bool is_second_try(const preq_struct& request) {
  if (request.code.originator_code != ORIG_HOST_IO || !request.logical) return false;
  const host_object& host = request.logical->host_object;
  return host.type == transport_ciss && host.transport.data->is_second_try;
}

bool ciss_search_commands(bool (*test)(const CommandList_struct& list, const void* context),
                          const void* context) {
  if (!ciss_cmd_records) return false;
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  return std::ranges::any_of(std::span(ciss_cmd_records, ciss_cmd_count),
                             [=](const ciss_cmd& command) {
                               return command.command_list && test(*command.command_list, context);
                             });
}

bool ciss_holds_older_command(const ciss_cmd& command) {
  const auto unit_of = [](const ciss_cmd& each) {
    return uint32_t{from_bytes<le32>(each.command_list->lun)};
  };
  // A second try is numbered anew.
  const auto is_older = [&command](const ciss_cmd& other) {
    return other.is_second_try || static_cast<int32_t>(other.number - command.number) < 0;
  };
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  return std::ranges::any_of(
      std::span(ciss_cmd_records, ciss_cmd_count), [&](const ciss_cmd& other) {
        return other.command_list && unit_of(other) == unit_of(command) && is_older(other);
      });
}

host_object host_object_of(ciss_cmd& command) {
  host_object object = {};
  object.type = transport_ciss;
  object.transport.data = &command;
  return object;
}

void BadReq(ciss_cmd& command) {
  if (command.error.command_status) return;
  if (command.bad_request & (bad_request_invalid | bad_request_invalid_printed)) {
    command.error.command_status = command_invalid;
    if (command.bad_request & bad_request_invalid_printed) print_bad_request(*command.command_list);
  } else if (command.bad_request & bad_request_data_transfer) {
    command.error.command_status = command_target_status;
    fill_sense(command.error, sense_medium_error, 0x11);
  }
}

void ciss_complete_command(ciss_cmd& command) {
  CommandList_struct& list = *command.command_list;
  if (command.error.command_status) write_error_information(list, command.error);
  const uint64_t tag = list.tag;
  {
    spin_guard lock(IoPathVars.cmd_list_spin_lock);
    command.command_list = nullptr;
    ciss_cmd_free_stack[ciss_cmd_free_count++] = &command;
  }
  // Another command may have the record by now.
  ciss_hand_back(tag);
}
