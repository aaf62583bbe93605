#include "src/scsi_targets/controller/pass_through.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <span>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/base/management_codes.h"
#include "src/bmic/csmi.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/scatter_gather.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_table.h"
#include "src/parse/management_task.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/scsi_targets/controller/lun_address.h"
#include "src/scsi_targets/controller/optical_opcodes.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/scsi_targets/controller/sequential_devices.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/io_path.h"

namespace {

struct ssp_status {
  uint8_t connection_status;
  uint8_t reserved[3];
  uint8_t data_present;  // 2: sense data
  uint8_t scsi_status;
  be16 sense_length;
  uint8_t sense[260];
};
static_assert(sizeof(ssp_status) == csmi_ssp_data_offset - csmi_ssp_status_offset);

bool is_csmi(const lreq_struct& request, uint32_t code) {
  return request.command == BMIC_CSMI_PASS_THRU && csmi_control_of(request) == code;
}

host_lun_info lun_info_of(const lreq_struct& request) {
  const host_transport_row& transport = IoPathVars.transport;
  const bool known = request.host_object.type == transport.identifier && transport.lun_info;
  return known ? transport.lun_info(request.host_object) : host_lun_info{};
}

lun_address_kind parse_volume_address(const volume_lun_address& address, passthru_target& target) {
  target = {.device = device_count, .lun = 0, .path = device_path_count};
  const uint32_t unit = (address.unit_high & 0x3F) << 8 | address.unit;
  return address.bus_id || unit > unit_count ? lun_address_kind::invalid
                                             : lun_address_kind::logical_volume;
}

bool sends_data(uint32_t device, const uint8_t* cdb) {
  constexpr uint8_t ata_from_device = 0x08;
  constexpr uint8_t sanitize_overwrite = 0x01;
  const uint8_t opcode = cdb[0];
  if (drive_is_optical(device) ? optical_sends_data(opcode)
                               : scsi_opcode_table[opcode].flags & scsi_data_out) {
    return true;
  }
  if (opcode == SCSI_ATA_PASSTHRU_12 || opcode == SCSI_ATA_PASSTHRU_16) {
    return !(cdb[2] & ata_from_device);
  }
  return opcode == SCSI_SANITIZE && (cdb[1] & 0x1F) == sanitize_overwrite;
}

uint32_t adapter_transfer_flags(const lreq_struct& request) {
  const uint8_t direction = request.host_object.transport.data->command_list->type >> 6;
  return direction == 1 ? transfer_to_drive : direction == 2 ? transfer_from_drive : 0u;
}

uint32_t timeout_in_seconds(uint32_t coded) {
  constexpr uint32_t long_timeouts = 1u << 26;  // in `host_request`: large values count hours
  constexpr uint32_t one_hour = 0xFD20;
  const bool hours = cfg_table && cfg_table->host_request & long_timeouts && coded >= one_hour;
  return hours ? (coded - one_hour + 1) * 3600 : coded;
}

uint8_t task_attribute(uint8_t of_host) {
  constexpr uint8_t head_of_queue = 5;
  constexpr uint8_t ordered = 6;
  return of_host == head_of_queue ? 1 : of_host == ordered ? 2 : 0;
}

// None for a list that no drive can be given: too long, or with an empty element before its end.
std::optional<uint32_t> usable_length(const lreq_struct& request) {
  uint64_t length = 0;
  bool ended = false;
  for (const scatter_gather_element& element :
       std::span(request.transfer.sg, request.transfer.sg_count)) {
    if (ended && element.length) return {};
    ended = element.length == 0;
    length += element.length;
  }
  if (length > UINT32_MAX) return {};
  return static_cast<uint32_t>(length);
}

// Request and reply are two places in the host's one buffer.
bool set_smp_list(preq_struct& physical, uint32_t request_length) {
  physical.p_request_type = platform_SMP;
  physical_transfer& transfer = physical.transfer;
  transfer.sg_count = transfer.bytes_to_transfer = 0;
  const PAL_DEVICE_INFO& device = pal_device(physical.drive);
  if (physical.scsi_cdb[0] != SMP_REQUEST_OPCODE || device.DeviceType != device_EXP) return true;

  const logical_transfer& list = physical.logical->transfer;
  if (list.sg_count == 0 || list.sg[0].address == sg_no_memory ||
      list.sg[0].length < csmi_smp_reply_offset + csmi_smp_reply_length ||
      request_length > csmi_smp_reply_offset - csmi_smp_request_offset) {
    return false;
  }
  const auto add = [&](uint32_t offset, uint32_t length) {
    transfer.sg[transfer.sg_count++] = {list.sg[0].address + offset, length, 0};
    transfer.bytes_to_transfer += length;
  };
  if (device.Flags & device_bidirectional_sg) add(csmi_smp_request_offset, request_length);
  add(csmi_smp_reply_offset, csmi_smp_reply_length);
  return true;
}

bool set_list(preq_struct& physical, uint32_t csmi_length) {
  const lreq_struct& request = *physical.logical;
  if (is_csmi(request, csmi_send_smp)) return set_smp_list(physical, csmi_length);
  const std::optional<uint32_t> length = usable_length(request);
  if (!length) return false;
  physical_transfer& transfer = physical.transfer;
  transfer.sg_offset = transfer.sg_count = 0;
  transfer.bytes_to_transfer = *length;
  if (is_csmi(request, csmi_send_ssp)) {
    transfer.sg_offset = std::min(*length, csmi_ssp_data_offset);
    transfer.bytes_to_transfer = std::min(csmi_length, *length - transfer.sg_offset);
  }
  if (transfer.bytes_to_transfer) build_sg(physical, transfer.bytes_to_transfer, 0, 0);
  return true;
}

void describe_command(preq_struct& physical, lreq_struct& request, const passthru_target& target,
                      const passthru_command& command) {
  physical.logical = &request;
  physical.drive = physical.actual_drive = static_cast<uint16_t>(target.device);
  physical.scsi_lun = target.lun;
  physical.path = target.path;
  physical.code = {.stripe_operation = 0, .originator_code = ORIG_PASS_THROUGH, .reject_code = 0};
  physical.operation_type = DISK_OPERATION;
  physical.q_type = task_attribute(request.q_type);
  memcpy(physical.scsi_cdb, command.cdb, sizeof physical.scsi_cdb);
  physical.cdb_length = std::min<uint8_t>(command.cdb_length, sizeof physical.scsi_cdb);
  physical.timeout_seconds = timeout_in_seconds(command.timeout);
  // A tape has moved on when a command fails: only the host can know what to repeat.
  physical.retry_count = drive_is_tape(target.device) ? 0 : usual_retry_count;
  physical.reset_count = 0;
  if (command.to_adapter) {
    physical.p_request_type = platform_adapter;
    physical.transfer.flags = adapter_transfer_flags(request);
  } else {
    physical.transfer.flags =
        sends_data(target.device, command.cdb) ? transfer_to_drive : transfer_from_drive;
  }
  const bool host_memory = request.request_type & req_host && !command.list_in_stack_memory;
  physical.transfer.host_sg_flags = host_memory ? UINT64_MAX : 0;
}

// A drive begins anew with new firmware, and so with its defaults.
bool may_turn_cache_on(const preq_struct& request) {
  const uint8_t* const cdb = request.scsi_cdb;
  return cdb[0] == SCSI_MODE_SELECT_6 || cdb[0] == SCSI_MODE_SELECT_10 || is_firmware_download(cdb);
}

callback_result note_cache_on(lreq_struct*, void* drive, uint8_t) {
  drive_expect_cache_on(*static_cast<drive_params_entry*>(drive));
  return callback_result::answer_host;
}

handler_result queue_as_cache_turns_on(lreq_struct& request) {
  preq_struct& physical = *request.physical;
  drive_prepare_for_own_cache(physical.actual_drive);
  request.callback = note_cache_on;
  request.private_ = &drive_params[physical.actual_drive];
  queue_drive_request(physical);
  return handler_result::kept;
}

}  // namespace

lun_address_kind passthru_parse_lun_address(const uint8_t* bytes, passthru_target& target) {
  physical_lun_address address;
  memcpy(&address, bytes, sizeof address);
  if (address.level_1.mode() == lun_mode_volume) {
    return parse_volume_address(std::bit_cast<volume_lun_address>(address), target);
  }
  const uint32_t device = address.device_index();
  if (address.level_1.mode() == lun_mode_logical_unit || address.level_1.bus() != 0 ||
      device >= device_count) {
    return lun_address_kind::invalid;
  }
  const bool is_controller = device == controller_lun_index;
  const uint32_t paths = is_controller ? 1 : device_path_count;
  if ((is_controller && address.lun) || (address.has_path() && address.path() >= paths)) {
    return lun_address_kind::invalid;
  }
  target = {.device = device,
            .lun = address.lun,
            .path = address.has_path() ? address.path() : pal_device(device).ActivePath};
  return lun_address_kind::physical_device;
}

passthru_verdict passthru_target_allowed(lreq_struct& request, uint32_t device, uint32_t path) {
  if (device >= device_count) return passthru_verdict::refused;
  stack_lock_guard lock;  // the entry may just be filled for a device that arrives
  const PAL_DEVICE_INFO& info = pal_device(device);
  if (info.DeviceType == device_SGPIO) return passthru_verdict::refused;
  if (drive_or_non_disk_present(device)) {
    const bool takes_smp = !drive_params[device].drive_present && info.DeviceType == device_EXP;
    const bool fits = takes_smp == is_csmi(request, csmi_send_smp) && has_path(info, path);
    return fits ? passthru_verdict::allowed : passthru_verdict::refused;
  }
  // A drive that is of no use to the arrays may still be the host's business.
  if (!IoPathVars.connectors_all_raid && is_drive_type(info.DeviceType) &&
      !(info.DevState & DevState::HOT_REMOVED)) {
    return passthru_verdict::allowed;
  }
  refuse(request, sense_no_such_unit);
  return passthru_verdict::answered;
}

handler_result passthru_build_request(lreq_struct& request, const passthru_target& target,
                                      const passthru_command& command) {
  IoPathVars.stop_background_bs = 1;
  preq_struct& physical = *lreq_take_embedded_preq(request);
  describe_command(physical, request, target, command);
  if (!set_list(physical, command.csmi_length)) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  request.request_type |= req_own_timeout;
  request.physical_count = 1;
  if (!(request.request_type & req_task_waits)) request.wake_id = wake_nobody;
  if (!command.to_adapter && drive_params[target.device].drive_spin_state != drive_spinning &&
      command.cdb[0] != SCSI_START_UNIT) {
    spin_drive(target.device, spin_direction::up);
  }
  if (!command.to_adapter && target.device < MAX_BMIC_DRIVES && may_turn_cache_on(physical)) {
    return leave_to_management_task(request, queue_as_cache_turns_on);
  }
  queue_drive_request(physical);
  return handler_result::kept;
}

handler_result bmic_scsi_op(lreq_struct& request) {
  const host_lun_info host = lun_info_of(request);
  uint8_t address[sizeof(physical_lun_address)];
  to_bytes<le64>(address, host.lun);
  passthru_target target;
  if (passthru_parse_lun_address(address, target) != lun_address_kind::physical_device ||
      std::bit_cast<physical_lun_address>(address).level_2.mode() != lun_mode_peripheral) {
    return refuse(request, sense_no_such_unit, command_invalid);
  }
  switch (passthru_target_allowed(request, target.device, target.path)) {
    case passthru_verdict::allowed:
      return passthru_build_request(request, target,
                                    {request.CmdCdb, host.cdb_length, host.timeout});
    case passthru_verdict::answered:
      return handler_result::done;
    default:
      return refuse(request, sense_invalid_parameter, command_invalid);
  }
}

handler_result bmic_pal_pass_thru(lreq_struct& request) {
  constexpr uint32_t root_at = 11;
  if (request.host_object.type != transport_ciss) {
    debug_printf(0, "%s: only supported with CISS\n", __func__);
    request.status = SMGR_ERR_AUTO;
    return handler_result::done;
  }
  const uint32_t root = request.CmdCdb[root_at];
  if (root >= pal_root_limit) return refuse(request, sense_invalid_field, command_invalid);
  const host_lun_info host = lun_info_of(request);
  return passthru_build_request(request, {pal_roots[root].DevIndex, 0, 0},
                                {.cdb = request.CmdCdb,
                                 .cdb_length = host.cdb_length,
                                 .timeout = host.timeout,
                                 .to_adapter = true});
}

void csmi_ssp_status_block(lreq_struct& request, uint8_t scsi_status, const uint8_t* sense,
                           uint32_t sense_length) {
  constexpr uint8_t sense_data_present = 2;
  if (!is_csmi(request, csmi_send_ssp)) return;
  // The frame has come back; what the device says of the command is in the block.
  request.status = SMGR_OK;
  host_set_command_status(request.host_object, command_success, 0);
  ssp_status status = {};
  status.scsi_status = scsi_status;
  if (sense && sense_length) {
    const auto length = static_cast<uint16_t>(std::min<uint32_t>(sense_length, UINT8_MAX));
    status.data_present = sense_data_present;
    status.sense_length = length;
    memcpy(status.sense, sense, length);
  }
  copy_sg_data(request, &status, sizeof status, csmi_ssp_status_offset,
               copy_to_list | copy_by_processor);
}
