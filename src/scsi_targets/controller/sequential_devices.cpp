#include "src/scsi_targets/controller/sequential_devices.h"

#include <cstring>
#include <optional>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/base/scsi_codes.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/parameters.h"
#include "src/encl/common/locations.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/scsi_targets/controller/lun_list.h"

namespace {

constexpr sense_code sense_no_medium = {sense_illegal_request, 0x3A};

// How a command ended, as the host is told.
struct command_result {
  uint8_t iop_error;
  uint8_t scsi_status;
  uint8_t asc;
  uint8_t sense_key;
  le32 information;
  uint8_t ascq;
  uint8_t reserved;
};

template <uint32_t length>
struct inquiry_answer {
  command_result result;
  uint8_t data[length];
};

struct tape_record {
  inquiry_answer<68> standard;
  inquiry_answer<44> serial_number;
  inquiry_answer<36> vendor_page;
};
static_assert(sizeof(tape_record) == 178);

struct tape_inq_reply {
  le32 answer_count;
  inquiry_answer<256> answers[3];
};
static_assert(sizeof(tape_inq_reply) == 802);

// A tape that is busy, maybe for hours, can't be asked. Guarded by the stack lock.
std::optional<tape_record> tape_record_cache[device_count];

// The commands of one caller to one device.
struct conversation {
  uint32_t device;
  lreq_struct* request;
  uint8_t* buffer;

  uint32_t send(uint8_t opcode, uint8_t options, uint32_t length) const {
    return internal_command_with_sense(device, request, opcode, options, nullptr, buffer, length,
                                       nullptr);
  }

  template <uint32_t length>
  void inquire(uint8_t page, inquiry_answer<length>& answer) const {
    internal_sense_result result = {};
    internal_command_with_sense(device, request, SCSI_INQUIRY, page, answer.data, buffer, length,
                                &result);
    answer.result = {result.iop_error,   result.scsi_status, result.asc, result.sense_key,
                     result.information, result.ascq,        0};
  }
};

tape_record tape_record_collect(const conversation& with) {
  constexpr uint8_t serial_number_page = 0x80;
  constexpr uint8_t vendor_page = 0xCC;
  tape_record record = {};
  with.inquire(0, record.standard);
  with.inquire(serial_number_page, record.serial_number);
  if (!drive_is_optical(with.device)) with.inquire(vendor_page, record.vendor_page);
  return record;
}

void tape_record_refresh(const conversation& with) {
  const tape_record record = tape_record_collect(with);
  stack_lock_guard lock;
  tape_record_cache[with.device] = record;
}

std::optional<tape_record> current_record(const conversation& with) {
  if (!drive_is_tape(with.device)) return tape_record_collect(with);
  if (drive_queues[with.device].outstanding == 0) tape_record_refresh(with);
  stack_lock_guard lock;
  return tape_record_cache[with.device];
}

handler_result send_record(lreq_struct& request, const tape_record& record) {
  tape_inq_reply answer = {3, {}};
  memcpy(&answer.answers[0], &record.standard, sizeof record.standard);
  memcpy(&answer.answers[1], &record.serial_number, sizeof record.serial_number);
  memcpy(&answer.answers[2], &record.vendor_page, sizeof record.vendor_page);
  return reply(request, answer);
}

bool answers_inquiry(uint32_t device) {
  const uint8_t type = pal_device(device).DeviceType;
  return drive_params[device].drive_present ||
         (drive_params[device].non_disk_device_present && type != device_EXP &&
          type != device_SES && type != device_SGPIO);
}

// Without these retries a frame lost on the link ends a whole backup.
void enable_transport_layer_retries(const conversation& with) {
  constexpr uint8_t protocol_page = 0x18;
  constexpr uint32_t page_length = 37;
  constexpr uint32_t retries_byte = 14;
  constexpr uint8_t retries_enabled = 0x10;
  constexpr uint8_t vendor_command = 0xC2;
  if (command_failed(with.send(SCSI_MODE_SENSE_6, protocol_page, page_length))) return;
  if (with.buffer[retries_byte] & retries_enabled) return;
  if (drive_params[with.device].krv_vendor_id && !command_failed(with.send(vendor_command, 1, 0))) {
    return;
  }
  with.buffer[retries_byte] |= retries_enabled;
  with.send(SCSI_MODE_SELECT_6, 0, page_length);
}

void log_attachment(uint32_t device) {
  if (!drive_is_direct_attached(device)) return;
  debug_printf(0, "Direct attached SEQUENTIAL_DEVICE drive = %X\n", device);
  if (device_path(device).CtlrPhyMap != 0) return;
  debug_printf(0, "PALMGR.PALDeviceInfo[D%03u].Path[%u].CtlrPhyMap == 0\n", device,
               pal_device(device).ActivePath);
}

// False when the device doesn't tell.
bool count_luns(const conversation& with) {
  constexpr uint32_t report_length = 1032;
  const uint32_t status = with.send(SCSI_REPORT_LUNS, 0, report_length);
  if (!command_failed(status)) {
    drive_params[with.device].lun_cnt =
        static_cast<uint16_t>(from_bytes<be32>(with.buffer) / short_lun_entry_size);
  }
  return !command_failed(status);
}

bool is_non_disk_of_type(uint32_t device, peripheral_type type) {
  return device < device_count && drive_params[device].non_disk_device_present == 1 &&
         (drive_params[device].inquiry.peripheral & peripheral_type_mask) == type;
}

}  // namespace

bool drive_is_tape(uint32_t device) { return is_non_disk_of_type(device, peripheral_tape); }
bool drive_is_optical(uint32_t device) { return is_non_disk_of_type(device, peripheral_optical); }

uint32_t passthru_init_sequential_device(uint32_t device, lreq_struct* request, void* buffer) {
  const conversation with = {device, request, static_cast<uint8_t*>(buffer)};
  drive_params_entry& params = drive_params[device];
  {
    stack_lock_guard lock;
    params.drive_present = 0;
    params.non_disk_device_present = 1;
    params.lun_cnt = 1;
  }
  internal_request_sense(device, request);
  enable_transport_layer_retries(with);
  tape_record_refresh(with);
  encl_set_direct_attached_bay(device, bay_occupancy::if_device_present);
  params.drive_installed = 0;
  log_attachment(device);
  if (drive_is_optical(device)) {
    debug_printf(0, "Dont send report luns and max link rate for optical device\n");
    return 0;
  }
  if (device >= PALMGR.MaxDrivesOnCtlr || !count_luns(with)) return 1;
  drive_read_phy_mode_page(device, request,
                           drive_setup_buffer(with.buffer, drive_setup_buffer_size));
  return 0;
}

handler_result bmic_tape_inq(lreq_struct& request) {
  const uint32_t device = management_cdb_of(request).drive();
  if (device >= device_count) return refuse(request, sense_invalid_field, command_invalid);
  if (!answers_inquiry(device)) return refuse(request, sense_no_medium);

  lreq_struct* const own = lreq_alloc();
  const transfer_buffer buffer(block_size);
  const std::optional<tape_record> record = current_record({device, own, buffer.bytes().data()});
  lreq_free(own);
  return record ? send_record(request, *record) : refuse(request, sense_medium_failed);
}
