#include "src/task_management/message_request.h"

#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/bkgnd/pause.h"
#include "src/bmic/controller_reset.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/scsi_targets/controller/lun_address.h"
#include "src/scsi_targets/controller/pass_through.h"
#include "src/task_management/task_management.h"
#include "src/task_management/tmf_list.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/host_io_drain.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/timeout_list.h"

using namespace DevState;

namespace {

enum message_opcode : uint8_t {
  message_task_management = 0,
  message_reset = 1,
  message_scan = 2,
  message_no_op = 3,
};

enum task_function : uint8_t {
  abort_task = 0,
  abort_task_set = 1,
  clear_aca = 2,
  clear_task_set = 3,
  query_task = 4,
  query_task_set = 5,
  query_async_event = 6,
};

enum message_reset_type : uint8_t {
  reset_the_controller = 0,
  reset_a_bus = 1,
  reset_target = 3,
  reset_lun = 4,
  reset_nexus = 5,
};

enum scan_type : uint8_t { scan_all = 0, scan_bus = 1, scan_target = 3, scan_lun = 4 };

// Bits of `task_management_support`; from tmf_first_function on one for each task_function.
enum tmf_support : uint32_t {
  tmf_supported = 1u << 0,
  tmf_nexus_reset_supported = 1u << 2,
  tmf_first_function = 1u << 3,
  tmf_tags_are_masked = 1u << 16,
  tmf_lun_reset_supported = 1u << 17,
};

// In place of a command status: whoever has the request now completes it.
constexpr uint16_t handed_on = 15;

struct message {
  lreq_struct& request;
  const CommandList_struct& list;
  uint8_t opcode = list.cdb[0];
  uint8_t type = list.cdb[1];
  physical_lun_address address = std::bit_cast<physical_lun_address>(list.lun);

  uint32_t path() const { return address.has_path() ? address.path() : the_active_path; }
  uint32_t number() const { return from_bytes<be16>(&list.cdb[6]); }
};

bool is_supported(uint32_t functions) {
  return cfg_table && (cfg_table->task_management_support & functions) == functions;
}

// Task management

struct device_in_message {
  uint32_t device;
  uint32_t path;
  uint8_t lun;
};

bool function_is_allowed(uint8_t function, const device_in_message& at) {
  if (function > query_async_event || !is_supported(tmf_supported | tmf_first_function << function))
    return false;
  const bool of_task_sets =
      function == abort_task_set || function == clear_task_set || function == query_task_set;
  return !of_task_sets || drive_params[at.device].non_disk_device_present ||
         (drive_params[at.device].drive_present && at.lun == 0 &&
          is_drive_type(pal_device(at.device).DeviceType));
}

// A mask of 0 stands for the whole tag.
uint64_t tag_mask() {
  uint64_t mask = 0;
  if (is_supported(tmf_tags_are_masked)) {
    mask = uint64_t{cfg_table->task_management_tag_masks[1]} << 32 |
           cfg_table->task_management_tag_masks[0];
  }
  return mask ? mask : UINT64_MAX;
}

struct wanted_tag {
  uint64_t mask = tag_mask();
  uint64_t tag;
  explicit wanted_tag(const message& message)
      : tag(from_bytes<le64>(&message.list.cdb[4]) & mask) {}
  bool matches(const CommandList_struct& list) const { return (list.tag & mask) == tag; }
};

// The command at the device that the tag names, or null. It may end at any time.
preq_struct* msgreq_find_tag(uint32_t device, const wanted_tag& wanted) {
  spin_guard lock(outstanding_physicals_lock);
  for (preq_struct& request : IoPathVars.outstanding_physicals) {
    if (request.actual_drive != device || request.code.originator_code != ORIG_PASS_THROUGH) {
      continue;
    }
    const host_object& host = request.logical->host_object;
    if (host.type == transport_ciss && wanted.matches(*host.transport.data->command_list)) {
      return &request;
    }
  }
  return nullptr;
}

// The host must not use a buffer again that a command may still write to. So a command that the
// stack has, wherever it waits, is only aborted when the device has said so.
uint16_t abort_one_task(const message& message, const device_in_message& at) {
  const wanted_tag wanted(message);
  if (wanted.tag == 0) return command_invalid;
  if (preq_struct* const found = msgreq_find_tag(at.device, wanted)) {
    const uint32_t status =
        PAL_API_AbortTask(at.device, at.path, found->scsi_lun, &found->PALPhyReq);
    return status == pal_success ? command_success : command_unabortable;
  }
  const bool held = ciss_holds_command([&](const CommandList_struct& list) {
    return &list != &message.list && wanted.matches(list);
  });
  if (held) return command_unabortable;
  debug_printf(0, "TAG not match D%03u! :", at.device);
  return command_success;
}

bool has_commands_of_host(const message& message, uint32_t device) {
  return ciss_holds_command([&](const CommandList_struct& list) {
    passthru_target target;
    return &list != &message.list && (list.type & 7) == 0 &&
           passthru_parse_lun_address(list.lun, target) == lun_address_kind::physical_device &&
           target.device == device && device != controller_lun_index;
  });
}

uint16_t end_task_set(const message& message, const device_in_message& at) {
  const uint32_t status = message.type == abort_task_set
                              ? PAL_API_AbortTaskSet(at.device, at.path, at.lun)
                              : PAL_API_ClearTaskSet(at.device, at.path, at.lun);
  return status == pal_success && !has_commands_of_host(message, at.device) ? command_success
                                                                            : command_abort_failed;
}

// Waits until the device layer has ended the function. Its response is 0 unless the root has one.
uint16_t msgreq_wait_drive_flag(uint32_t device, uint32_t running, uint8_t response) {
  constexpr uint32_t tries = 49, between_tries = 10;
  constexpr uint8_t function_succeeded = 0x08;
  for (uint32_t i = 0; i < tries; i++) {
    if (!device_is(device, running)) {
      return response & ~function_succeeded ? command_tmf_failed : command_success;
    }
    sleep_ticks(between_tries);
  }
  return command_timed_out;
}

uint16_t not_queried(const char* function, const device_in_message& at) {
  debug_printf(0, "%s returned UNSUCCESSFUL: D%03u p=%u U%02u\n", function, at.device, at.path,
               at.lun);
  return command_success;
}

// A root may answer long after the wait is over.
uint8_t query_response;

uint16_t query_one_task(const message& message, const device_in_message& at) {
  preq_struct* const found = msgreq_find_tag(at.device, wanted_tag(message));
  if (!found) {
    debug_printf(0, "Tag not found D%03u\n", at.device);
    return command_success;
  }
  query_response = 0;
  if (PAL_API_QueryTask(at.device, at.path, &found->PALPhyReq, &query_response) != pal_success) {
    return not_queried("PAL_API_QueryTask", at);
  }
  const uint16_t status = msgreq_wait_drive_flag(at.device, QUERY_TASK_PENDING, query_response);
  host_get_sense_buffer(message.request.host_object, query_response, 0);
  return status;
}

uint16_t query_whole_task_set(const device_in_message& at) {
  if (PAL_API_QueryTaskSet(at.device, at.path, at.lun) != pal_success) {
    return not_queried("PAL_API_QueryTaskSet", at);
  }
  return msgreq_wait_drive_flag(at.device, QUERY_TS_PENDING, 0);
}

uint16_t query_events(const message& message, const device_in_message& at) {
  constexpr uint8_t fixed_format = 0x70, additional_length = 10;
  const PAL_DEVICE_PATH path = device_path(at.device, at.path);
  const PAL_ROOT* const root = PALMGR.PALRootPtr[path.RootIndex];
  PAL_API_SetDeviceState(at.device, QUERY_ASYNC_EVENT_PENDING);
  if (!root->QueryAsyncEvent || root->QueryAsyncEvent(path.RootIndex, path.Handle) != pal_success) {
    PAL_API_ClearDeviceState(at.device, QUERY_ASYNC_EVENT_PENDING);
    return not_queried("PAL_API_QueryAsyncEvent", at);
  }
  const uint16_t status = msgreq_wait_drive_flag(at.device, QUERY_ASYNC_EVENT_PENDING, 0);
  host_object& host = message.request.host_object;
  if (uint8_t* sense = host_get_sense_buffer(host, scsi_good, fixed_sense_length)) {
    memset(sense, 0, fixed_sense_length);
    sense[0] = fixed_format;
    sense[7] = additional_length;
  }
  return status;
}

uint16_t msgreq_task_management(const message& message) {
  device_in_message at = {message.address.device_index(), message.path(), message.address.lun};
  if (at.device > sgpio_device || !drive_or_non_disk_present(at.device)) return command_invalid;
  const PAL_DEVICE_INFO& device = pal_device(at.device);
  at.path = path_number(device, at.path);
  if (message.address.has_path() && message.address.path() >= device_path_count) {
    return command_invalid;
  }
  // The end of a function on an unused path is never reported, and the device would wait for it.
  if (!has_path(device, at.path)) return command_invalid;
  if (!function_is_allowed(message.type, at)) return command_invalid;
  switch (message.type) {
    case abort_task:
      return abort_one_task(message, at);
    case abort_task_set:
    case clear_task_set:
      return end_task_set(message, at);
    case clear_aca:
      debug_printf(0, "FAILED: CLEAR ACA not implemented\n");
      return command_invalid;
    case query_task:
      return query_one_task(message, at);
    case query_task_set:
      return query_whole_task_set(at);
    case query_async_event:
      return query_events(message, at);
    default:
      log_alert("FAILED: Illegal TMF Type=0x%X\n", message.type);
      return command_invalid;
  }
}

// Resets

uint16_t MsgReq_ScsiReset(const message& message) {
  const uint32_t number = message.number();  // from 1; 0: the first bus there is
  if (number > PALMGR.PALRootCount) return command_invalid;
  if (PALMGR.PALRootCount == 0) return command_success;
  const uint32_t root = number ? number - 1 : 0;
  debug_printf(0, "vScsiReset: Adapter %u bus reset on SCSI_RESET\n", root);
  if (PAL_API_ResetAllPorts(root) != pal_success) {
    debug_printf(0,
                 number ? "FAILED: vScsiReset: PAL_API_ResetAllPorts for one bus=%u\n"
                        : "FAILED: vScsiReset: PAL_API_ResetAllPorts for bus=%u\n",
                 root);
    lock_up(LOCKUP_SMGR_RESET_BUS_ERROR);
  }
  return end_host_commands(&message.request) ? command_success : command_timed_out;
}

// When it was sent, the request may be gone already.
uint16_t status_of(tmf_result result, lreq_struct& request) {
  switch (result) {
    case tmf_result::sent:
      return handed_on;
    case tmf_result::done:
    case tmf_result::already_running:
      return command_success;
    default:
      request.status = SMGR_ERR_AUTO;
      return command_invalid;
  }
}

tmf_result reset_nexus_of(lreq_struct& request, uint32_t device, uint32_t path) {
  if (device < device_count && pal_device(device).DeviceType == device_SATA) {
    PAL_API_ClearDeviceState(device, TO_IT_NEXUS_RESET);
    return host_device_reset(&request, device, path);
  }
  if (device >= device_count) return tmf_result::rejected;
  path = path_number(pal_device(device), path);
  if (!tmf_device_valid(device, path)) return tmf_result::rejected;
  tmf_entry* entry;
  const tmf_storage storage =
      tmf_store_request(&request, device, tmf_whole_device, path, tmf_it_nexus_reset, &entry);
  const bool runs =
      storage == tmf_storage::merged || storage == tmf_storage::not_stored_but_running;
  const uint32_t status =
      runs ? uint32_t{pal_reset_busy} : PAL_API_DeviceITNexusReset(device, path);
  return tmf_send_result(status, device, tmf_whole_device, tmf_it_nexus_reset, entry);
}

uint16_t vScsiReset(const message& message) {
  lreq_struct& request = message.request;
  const uint32_t device =
      message.address.level_2.bus() ? message.address.device_index() : message.number();
  const uint32_t path = message.path();
  const bool path_is_possible = path <= the_active_path;
  switch (message.type) {
    case reset_the_controller:
      bmic_reset_controller(request);
      return command_timed_out;  // else it doesn't come back
    case reset_a_bus:
      return MsgReq_ScsiReset(message);
    case reset_target:
      if (!path_is_possible) return command_invalid;
      return status_of(host_device_reset(&request, device, path), request);
    case reset_lun:
      if (!path_is_possible || !is_supported(tmf_supported | tmf_lun_reset_supported)) {
        return command_invalid;
      }
      return status_of(
          host_lun_reset(&request, lun_addressing::device, device, path, message.address.lun),
          request);
    case reset_nexus:
      if (!path_is_possible || !is_supported(tmf_supported | tmf_nexus_reset_supported)) {
        return command_invalid;
      }
      return status_of(reset_nexus_of(request, device, path), request);
    default:
      debug_printf(0, "FAILED: vScsiReset: Bad reset type=%u\n", message.type);
      return command_invalid;
  }
}

// Only its reset is obeyed.
handler_result message_to_unit(const message& message) {
  if (message.opcode != message_reset || message.type != reset_lun) {
    return refuse(message.request, sense_no_such_unit, command_invalid);
  }
  const auto address = std::bit_cast<volume_lun_address>(message.list.lun);
  const uint32_t unit = (address.unit_high & 0x3F) << 8 | address.unit;
  const tmf_result result =
      host_lun_reset(&message.request, lun_addressing::logical_unit, 0, 0, unit);
  if (result == tmf_result::sent) return handler_result::kept;
  return result == tmf_result::done ? good(message.request)
                                    : refuse(message.request, sense_no_such_unit);
}

// Scans

// The host may hold hot-plug events back, or all devices may be disabled: then nothing may change.
uint16_t MsgReq_ScanAll() {
  if (disable_hotplug_events || !devices_enabled || !startup_discovery_done) return command_success;
  const rest_limit limit;
  if (!limit.wait_until([] { return !IoPathVars.bus_reset_occurred; })) return command_timed_out;
  debug_printf(0, "%s: Scanning devices\n", __func__);
  const rescan_result result = rescan_devices();
  if (result == rescan_result::failed) debug_printf(0, "Scanning devices failed; aborting...\n");
  return result == rescan_result::refused ? command_timed_out : command_success;
}

uint16_t scan(uint8_t type) {
  switch (type) {
    case scan_all:
      return MsgReq_ScanAll();
    case scan_bus:
      debug_printf(0, "MsgReq_ScanSpecifiedBus NOT IMPLEMENTED YET\n");
      return command_invalid;
    case scan_target:
      debug_printf(0, "MsgReq_ScanTarget NOT IMPLEMENTED YET\n");
      return command_invalid;
    case scan_lun:
      debug_printf(0, "MsgReq_ScanLun NOT IMPLEMENTED YET\n");
      return command_invalid;
    default:
      return command_invalid;
  }
}

uint16_t carry_out(const message& message) {
  switch (message.opcode) {
    case message_task_management:
      return msgreq_task_management(message);
    case message_reset:
      return vScsiReset(message);
    case message_scan:
      return scan(message.type);
    case message_no_op:
      return command_success;
    default:
      return command_invalid;
  }
}

handler_result report_failure(const message& message, uint16_t status) {
  log_error("Failed Message Request: Opcode=0x%02X Message_type=0x%02X status=0x%02X\n",
            message.opcode, message.type, status);
  host_object& host = message.request.host_object;
  ciss_refuse_command(*host.transport.data, message_request_failed, message.opcode,
                      "Message Request failed");
  host_set_command_status(host, status, 0);
  return handler_result::done;
}

}  // namespace

bool is_device_scan(const lreq_struct& request) {
  if (!(request.request_type & req_message)) return false;
  const uint8_t(&cdb)[16] = request.CmdCdb;
  return cdb[0] == message_scan && cdb[1] == scan_all;
}

handler_result bmic_message_req(lreq_struct& request) {
  if (!(request.request_type & req_message) || request.host_object.type != transport_ciss) {
    request.status = SMGR_ERR_AUTO;
    return handler_result::done;
  }
  const message message = {request, *request.host_object.transport.data->command_list};
  if (message.address.level_1.mode() == lun_mode_volume) return message_to_unit(message);
  host_set_command_status(request.host_object, command_success, 0);
  const uint16_t status = carry_out(message);
  if (status == handed_on) return handler_result::kept;
  return status == command_success ? handler_result::done : report_failure(message, status);
}
