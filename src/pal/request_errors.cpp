// What the log says about a request that its device has failed.
#include <algorithm>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/base/scsi_codes.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/request_report.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/pal/request_completion.h"
#include "src/parse/command_handler.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t asc_no_medium = 0x3A;

constexpr uint8_t opcode_get_performance = 0xAC;

struct failed_request {
  explicit failed_request(const preq_struct& failed)
      : request(failed),
        cdb(failed.scsi_cdb),
        drive(drive_params[failed.actual_drive]),
        sense(preq_decode_sense(failed)),
        from_host(request_type_of(failed) & req_host),
        check_condition(failed.iop_scsi_status == scsi_check_condition) {}

  bool device_is_a(peripheral_type type) const {
    return drive.non_disk_device_present &&
           (drive.inquiry.peripheral & peripheral_type_mask) == type;
  }
  bool refused() const { return sense.key == sense_illegal_request; }
  bool refused(sense_code why) const { return sense.key == why.key && sense.asc == why.asc; }

  const preq_struct& request;
  const uint8_t* const cdb;
  const drive_params_entry& drive;
  const decoded_sense sense;
  const bool from_host;
  const bool check_condition;
};

bool extended_logging() {
  stack_lock_guard lock;
  return local_nvram_image.hal.more_nvram_flags & more_nvram_flag_logging;
}

// Hosts ask for it again and again; the log tells of the first.
bool filter_get_performance() {
  static uint32_t seen;  // guarded by the stack lock
  stack_lock_guard lock;
  if (seen == 1) debug_printf(0, "Filtering out GET PERFORMANCE for optical device\n");
  seen = std::min(seen + 1, 2u);
  return seen > 1;
}

bool is_usual_for_optical_drive(const failed_request& error) {
  const decoded_sense& sense = error.sense;
  if (sense.key == sense_not_ready && sense.asc == asc_no_medium) {
    return sense.ascq == 1 || sense.ascq == 2;  // the tray is closed, or open
  }
  switch (error.cdb[0]) {
    case SCSI_REPORT_LUNS:
      return error.refused();
    case SCSI_INQUIRY:
      return error.refused(sense_invalid_field) || sense.key == sense_aborted_command;
    case SCSI_MODE_SENSE_6:
      return error.refused(sense_invalid_opcode);
    case opcode_get_performance:
      return error.refused(sense_invalid_field) && filter_get_performance();
    default:
      return false;
  }
}

// True when the request has had all the words that it gets without extended logging.
bool filter_usual_error(const failed_request& error) {
  const preq_struct& request = error.request;
  if (error.device_is_a(peripheral_optical) && is_usual_for_optical_drive(error)) return true;
  if (request.iop_scsi_status == scsi_aborted_with_others) {
    log_physical_request_error(request, request.actual_drive, 1);
    return true;
  }
  return request.iop_scsi_status == scsi_target_reset;
}

bool follows_from_a_reset(const failed_request& error) {
  const uint8_t status = error.request.iop_error;
  if (IoPathVars.bus_reset_occurred &&
      (status == SMGR_ERR_ABORTED || status == SMGR_ERR_BUS_RESET || status == SMGR_ERR_BDR_SENT)) {
    return true;
  }
  return error.sense.key == sense_unit_attention && error.sense.asc == asc_reset_occurred &&
         drive_queues[error.request.actual_drive].tur_after_reset;
}

// A record of another length than the host asked for.
bool is_short_tape_read(const failed_request& error) {
  constexpr uint8_t fixed_blocks = 0x01;
  if (!error.device_is_a(peripheral_tape) || !error.check_condition || !error.from_host)
    return false;
  if (error.request.iop_error == SMGR_ERR_UNDERFLOW) return true;
  return (error.cdb[0] == SCSI_READ_6 || error.cdb[0] == SCSI_READ_16) &&
         !(error.cdb[1] & fixed_blocks) && error.sense.key == sense_none && error.sense.asc == 0 &&
         error.sense.ascq == 0;
}

// The command only asked whether the device has or can something.
bool is_answer_to_a_probe(const failed_request& error) {
  constexpr uint8_t vital_product_data = 0x01;
  constexpr uint8_t page_block_characteristics = 0xB1;
  constexpr uint8_t first_vendor_page = 0xC0;
  constexpr uint8_t page_protocol_specific = 0x18;
  constexpr uint8_t read_capacity_16 = 0x10;
  const uint8_t* const cdb = error.cdb;
  switch (cdb[0]) {
    case SCSI_INQUIRY:
      return error.from_host || (cdb[2] == page_block_characteristics && error.refused()) ||
             (cdb[1] & vital_product_data && cdb[2] >= first_vendor_page &&
              error.refused(sense_invalid_field));
    case SCSI_TEST_UNIT_READY:
      return error.sense.key == sense_not_ready ||
             (error.from_host && error.drive.non_disk_device_present &&
              error.sense.asc == asc_no_medium);
    case SCSI_MODE_SENSE_6:
      return true;
    case SCSI_MODE_SENSE_10:
      return (cdb[2] & 0x3F) == page_protocol_specific;
    case SCSI_SRV_ACTION_IN:
      return (cdb[1] & 0x1F) == read_capacity_16;
    default:
      return false;
  }
}

bool is_no_fault(const failed_request& error) {
  const bool reserved = error.request.iop_error == SMGR_ERR_COMPLETION &&
                        error.request.iop_scsi_status == scsi_reservation_conflict;
  return reserved || follows_from_a_reset(error) || is_short_tape_read(error) ||
         is_answer_to_a_probe(error);
}

// Where the host fills the drive's queue itself, a full one is common.
bool is_rate_limited(const failed_request& error) {
  return error.request.iop_scsi_status == scsi_task_set_full &&
         (error.drive.accel_io_path_enabled ||
          request_type_of(error.request) & req_physical_device);
}

// The 1st, 3rd, 7th, 15th and so on.
bool full_queue_is_worth_a_line() {
  static uint32_t unreported;  // both guarded by the stack lock
  static uint32_t threshold = 1;
  stack_lock_guard lock;
  if (++unreported < threshold) return false;
  unreported = 0;
  if (threshold * 2 != 0) threshold *= 2;
  return true;
}

void print_range(const failed_request& error) {
  const bool unreadable =
      error.sense.key == sense_medium_error && error.sense.asc == asc_unrecovered_read;
  if (!unreadable && !error.refused(sense_out_of_range)) return;
  const preq_struct& request = error.request;
  char range[48];
  switch (error.cdb[0] >> 5) {  // the group of an opcode tells the length of its CDB
    case 0:
      bounded_snprintf(range, sizeof range, " LBA=0x%X", uint16_t{from_bytes<be16>(error.cdb + 2)});
      break;
    case 1:
    case 2:
    case 4:
      bounded_snprintf(range, sizeof range, " LBA=0x%llX Cnt=0x%X", cdb_lba(request),
                       cdb_blocks(request));
      break;
    case 5:
      bounded_snprintf(range, sizeof range, " LBA=0x%X", cdb_lba(request));
      break;
    default:
      return;
  }
  if (unreadable) {
    debug_printf(0, "%s\n", range);
  } else {
    debug_printf(0, "%s DrvCap=0x%llX %s=0x%llX\n", range, error.drive.blocks,
                 has_long_cdb(request) ? "LBA" : "MetaLBA", error.drive.metadata_start);
  }
}

// The host may have named any length.
uint32_t cdb_bytes(const preq_struct& request) {
  return std::min<uint32_t>(request.cdb_length, sizeof request.scsi_cdb);
}

void print_cdb(const char* title, const preq_struct& request) {
  debug_printf(0, title);
  cli_hex_dump(request.scsi_cdb, cdb_bytes(request), dump_offset | dump_no_text);
}

void print_kcq(const decoded_sense& sense) {
  debug_printf(0, " KCQ=%1X:%02X:%02X\n", sense.key, sense.asc, sense.ascq);
}

// Collects text, so that other threads' lines don't cut a dump into bytes.
class dump_text {
 public:
  ~dump_text() { flush(); }

  template <class... Arguments>
  void add(const char* format, const Arguments&... arguments) {
    constexpr uint32_t long_enough = 100;
    length_ += bounded_snprintf(text_ + length_, sizeof text_ - length_, format, arguments...);
    if (length_ > long_enough) flush();
  }

 private:
  void flush() {
    if (std::exchange(length_, 0)) debug_printf(verbose_failure ? 0 : 1, "%s", text_);
  }

  char text_[256];
  uint32_t length_ = 0;
};

}  // namespace

void PAL_API_LogRequestError(preq_struct& request) {
  const failed_request error(request);
  const bool extended = extended_logging();
  if (!extended && filter_usual_error(error)) return;
  const bool dump_first = error.check_condition && error.sense.key != sense_not_ready &&
                          (!error.drive.non_disk_device_present || !error.from_host || extended);
  if (dump_first) PAL_API_DumpSense(request);
  if (is_no_fault(error)) return;

  const bool rate_limited = is_rate_limited(error);
  if (!rate_limited || full_queue_is_worth_a_line()) {
    log_physical_request_error(request, request.actual_drive, 0);
  }
  const bool bad_cdb = error.check_condition && error.refused() && request.cdb_length;
  if (error.check_condition) {
    print_kcq(error.sense);
    print_range(error);
    if (bad_cdb) print_cdb(" Bad CDB:\n", request);
  } else if (!rate_limited) {
    debug_printf(0, "\n");
  }

  if (!extended) return;
  if (!bad_cdb) {
    print_cdb(" CDB:\n", request);
    debug_printf(0, "\n");
  }
  if (!error.check_condition) print_kcq(error.sense);
  if (error.check_condition && !dump_first) PAL_API_DumpSense(request);
  debug_printf(0, "\n");
}

void PAL_API_DumpSense(const preq_struct& request) {
  constexpr uint32_t bytes_per_line = 28;
  dump_text text;
  text.add("Drive SN: %.40s\n", drive_params[request.actual_drive].serial_number);
  if (request.cdb_length) text.add("CDB=0x");
  for (uint32_t i = 0; i < cdb_bytes(request); i++) text.add("%02X", request.scsi_cdb[i]);
  text.add("\nCC Sense Data--");
  for (uint32_t i = 0; i < sense_length; i++) {
    if (i % bytes_per_line == 0) text.add("\n%02X:", i);
    text.add(" %02X", sense_bytes(request)[i]);
  }
  text.add("\n");
}
