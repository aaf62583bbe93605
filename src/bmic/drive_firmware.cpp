#include "src/bmic/drive_firmware.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/block.h"
#include "src/base/intrusive.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/drivefw/store.h"
#include "src/bkgnd/pause.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_params.h"
#include "src/hw/board/board.h"
#include "src/pal/pal_root.h"
#include "src/resource/xrram.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/intake.h"

namespace {

constexpr sense_code sense_no_such_drive = {sense_illegal_request, 0x3A};
constexpr sense_code sense_no_request = {sense_illegal_request, 0x13};
constexpr sense_code sense_immediate_request = {sense_illegal_request, 0x26, 0x01};
constexpr sense_code sense_transformation_pending = {sense_not_ready, 0x04};
constexpr sense_code sense_status_not_written = {sense_medium_error, 0x04};
constexpr sense_code sense_status_not_allowed = {sense_aborted_command, 0x04};
constexpr sense_code sense_status_not_copied = {sense_medium_error, 0x43};

constexpr uint32_t reread_revision = 0x100000;  // in the word of SET_DRIVE_FW_STATUS

// Beside the union of all statuses.
enum summary_bit : uint32_t {
  summary_running = 0x20000,
  summary_trouble_seen = 0x40000,
  summary_redundancy_aware = 0x80000,
};
constexpr uint32_t summary_progress_shift = 24;

struct status_reply {
  ddff_status_block state;
  ddff_descriptor descriptor;
};
static_assert(sizeof(status_reply) == 156);

// The sectors of a segment in the transfer under way; 0: none is. Only the MANAGEMENT task uses
// them.
uint32_t write_segment_sectors;
uint32_t read_segment_sectors;

// Zeroed, in whole blocks of the drive. False when there was no memory.
class data_buffer {
 public:
  data_buffer(uint32_t drive, uint32_t length) {
    length = drive_round_up_to_block(drive, length);
    if (void* const memory = XRRAM_Alloc_No_Wait(length / block_size, &node_)) {
      bytes = {static_cast<uint8_t*>(memset(memory, 0, length)), length};
    }
  }
  ~data_buffer() {
    if (*this) XRRAM_Free(node_);
  }
  data_buffer(const data_buffer&) = delete;
  data_buffer& operator=(const data_buffer&) = delete;

  explicit operator bool() const { return !bytes.empty(); }
  uint32_t length() const { return static_cast<uint32_t>(bytes.size()); }

  std::span<uint8_t> bytes;

 private:
  xrram_node* node_ = nullptr;
};

uint32_t transfer_length(const management_cdb& cdb) { return from_bytes<be16>(&cdb.byte[7]); }

struct segment {
  bool is_first;
  uint32_t sector;           // in the store
  uint32_t sectors_to_keep;  // the segment size for those that follow
};

// Only the last segment may be shorter, so only it needs the size of the others. None for a
// segment that doesn't lie in the store.
std::optional<segment> locate_segment(const management_cdb& cdb, uint32_t remembered) {
  const uint32_t count = cdb[3];
  const uint32_t number = cdb[4];
  if (number == 0 || number > count || transfer_length(cdb) == 0) return std::nullopt;
  const uint32_t own = drive_round_up_to_block(cdb.drive(), transfer_length(cdb)) / block_size;
  const uint32_t usual = number == 1 || remembered == 0 ? own : remembered;
  const bool is_last = number == count;
  const uint32_t sector = (number - 1) * (is_last ? usual : own);
  if (sector + own > ddff_store_sectors) return std::nullopt;
  return segment{.is_first = number == 1, .sector = sector, .sectors_to_keep = is_last ? 0 : usual};
}

// The length field ends at FFFFh, which stands for 64 KiB: take what there is of the last block.
bool fetch_segment(lreq_struct& request, uint32_t stated_length, data_buffer& buffer) {
  uint32_t fetched;
  if (!fetch_available(request, buffer.bytes.data(), buffer.length(), fetched)) return false;
  if (fetched < stated_length) refuse(request, sense_transfer_failed);
  return fetched >= stated_length;
}

bool is_immediate_request(const data_buffer& buffer) {
  return from_bytes<ddff_header>(buffer.bytes.data()).descriptor.options & ddff_immediate;
}

bool refresh_revision(uint32_t drive) {
  drive_inquiry inquiry;
  if (!ddff_read_inquiry(drive, inquiry)) return false;
  stack_lock_guard lock;
  char(&recorded)[4] = drive_params[drive].inquiry.product_revision;
  if (std::ranges::equal(recorded, inquiry.product_revision)) {
    log_info("Drive FW version unchanged (%.4s = %.4s)\n", recorded, inquiry.product_revision);
  } else {
    log_info("Drive FW version updated from %.4s to %.4s\n", recorded, inquiry.product_revision);
    std::ranges::copy(inquiry.product_revision, recorded);
  }
  return true;
}

handler_result ddff_set_drive_fw_status(lreq_struct& request, uint32_t drive, uint32_t word) {
  if (word & reread_revision) {
    if (refresh_revision(drive)) return good(request);
    log_error("Unable to update drive firmware version\n");
    return refuse(request, sense_medium_failed);
  }
  ddff_header_buffer buffer;
  if (ddff_blocked_by_transformation() || !buffer) return refuse(request, sense_medium_failed);
  if (word & ddff_status_mask && !ddff_drive_is_eligible(drive)) {
    return refuse(request, sense_no_such_drive);
  }
  ddff_write_result result = ddff_status_select_drives(word, buffer);
  if (result == ddff_write_result::done) {
    result = ddff_status_write(drive, word, nullptr, ddff_write_mode::deferred, buffer);
  }
  switch (result) {
    case ddff_write_result::write_failed:
      return refuse(request, sense_status_not_written);
    case ddff_write_result::no_request:
      return refuse(request, sense_no_request);
    case ddff_write_result::not_allowed:
      return refuse(request, sense_status_not_allowed);
    default:
      return good(request);
  }
}

bool ddff_sense_status_drive(uint32_t drive, ddff_header_buffer& buffer, status_reply& reply) {
  if (!ddff_drive_is_eligible(drive)) return false;
  if (const std::optional<ddff_header> copy = ddff_copy_of(drive)) {
    buffer.header() = *copy;
  } else if (!ddff_read_request_header(drive, buffer, revision_test::skip)) {
    return false;
  }
  reply = {buffer.header().state, buffer.header().descriptor};
  return true;
}

uint32_t summary_of_copies() {
  uint32_t summary = summary_running;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (const auto copy = ddff_copy_of(drive)) summary |= copy->state.status & ddff_status_mask;
  }
  return ddff_state & ddff_redundancy_aware ? summary | summary_redundancy_aware : summary;
}

uint32_t summary_of_drives(ddff_header_buffer& buffer) {
  const ddff_header& header = buffer.header();
  uint32_t summary = summary_redundancy_aware;
  for (const uint32_t drive : set_bits(ddff_eligible_drives())) {
    if (!ddff_read_request_header(drive, buffer, revision_test::skip)) continue;
    uint32_t status = header.state.status;
    if (status == ddff_pending && !(header.descriptor.options & ddff_keep_redundancy)) {
      summary &= ~summary_redundancy_aware;
    }
    if (status == ddff_flashing) {
      status = ddff_failed;
      ddff_status_write(drive, status, nullptr, ddff_write_mode::write_through, buffer);
    }
    summary |= status & ddff_status_mask;
  }
  if (summary & summary_redundancy_aware) {
    ddff_state |= ddff_redundancy_aware;
  } else {
    ddff_state &= static_cast<uint8_t>(~ddff_redundancy_aware);
  }
  return summary;
}

uint32_t ddff_sense_status_all(ddff_header_buffer& buffer) {
  uint32_t summary = ddff_state & ddff_running ? summary_of_copies() : summary_of_drives(buffer);
  if (ddff_state & ddff_trouble_seen) summary |= summary_trouble_seen;
  const uint32_t pending = ddff_pending_count;
  const uint32_t done = ddff_done_count();
  const uint32_t percent = pending != 0 && done <= pending ? done * 100 / pending : 100;
  return summary | percent << summary_progress_shift;
}

// Guarded by the stack lock. Tools ask every few seconds, and each time all drives are read: one
// that doesn't answer must hold up nobody else.
intrusive_queue<lreq_struct, &lreq_struct::next_for_parse> status_requests;

lreq_struct* take_status_request() {
  stack_lock_guard lock;
  // Whoever pauses the background for a configuration change may be waiting for it.
  if (background_pause_requested_by_kx && !stopped) return nullptr;
  return status_requests.pop_front();
}

handler_result sense_status(lreq_struct& request) {
  const management_cdb cdb = management_cdb_of(request);
  ddff_header_buffer header;
  data_buffer buffer(cdb.drive(), transfer_length(cdb));
  if (!header || !buffer) return refuse(request, sense_medium_failed);
  // Tools ask drive 0 for the summary, whether or not there is one with a request.
  status_reply status = {};
  if (!ddff_sense_status_drive(cdb.drive(), header, status) && cdb.drive() != 0) {
    return refuse(request, sense_medium_failed);
  }
  status.state.summary = ddff_sense_status_all(header);
  memcpy(buffer.bytes.data(), &status, sizeof status);
  reply(request, buffer.bytes.data(), buffer.length());
  return request.failed() ? refuse(request, sense_status_not_copied) : handler_result::done;
}

// On other boards the drives are there without a phy being turned on.
bool host_has_yet_to_enable_phys() {
  return hw_board.requires_host_to_configure_SAS_phys && pal_roots[0].PhyEnable == 0;
}

}  // namespace

handler_result bmic_write_drive_fw_update(lreq_struct& request) {
  const management_cdb cdb = management_cdb_of(request);
  if (!ddff_drive_is_eligible(cdb.drive())) return refuse(request, sense_no_such_drive);
  if (ddff_blocked_by_transformation()) return refuse(request, sense_transformation_pending);
  const std::optional<segment> place = locate_segment(cdb, write_segment_sectors);
  if (!place) return refuse(request, sense_invalid_field);

  data_buffer buffer(cdb.drive(), transfer_length(cdb));
  if (!buffer) return refuse(request, sense_medium_failed);
  if (!fetch_segment(request, transfer_length(cdb), buffer)) return handler_result::done;
  if (place->is_first && is_immediate_request(buffer)) {
    log_error("Immediate Brisen requests are not supported.\n");
    return refuse(request, sense_immediate_request, command_invalid);
  }
  if (command_failed(ddff_write_reserved(cdb.drive(), place->sector, buffer.bytes))) {
    return refuse(request, sense_medium_failed);
  }
  write_segment_sectors = place->sectors_to_keep;
  return good(request);
}

handler_result bmic_read_drive_fw_update(lreq_struct& request) {
  const management_cdb cdb = management_cdb_of(request);
  const uint32_t drive = cdb.drive();
  if (!ddff_drive_is_eligible(drive)) return refuse(request, sense_no_such_drive, command_invalid);
  const std::optional<segment> place = locate_segment(cdb, read_segment_sectors);
  if (!place) return refuse(request, sense_invalid_field);

  ddff_header_buffer header(2 * drive_round_up_to_block(drive, 1));
  if (!header) return refuse(request, sense_medium_failed);
  if (!ddff_read_request_header(drive, header, revision_test::make)) {
    return refuse(request, sense_no_request);
  }
  data_buffer buffer(drive, transfer_length(cdb));
  if (!buffer || command_failed(ddff_read_reserved(drive, place->sector, buffer.bytes))) {
    return refuse(request, sense_medium_failed);
  }
  read_segment_sectors = place->sectors_to_keep;
  return reply(request, buffer.bytes.data(), buffer.length());
}

handler_result bmic_set_drive_fw_status(lreq_struct& request) {
  le32 word;
  if (!fetch(request, word, sense_status_not_copied)) return handler_result::done;
  return ddff_set_drive_fw_status(request, management_cdb_of(request).drive(), word);
}

handler_result bmic_sense_drive_fw_status(lreq_struct& request) {
  if (host_has_yet_to_enable_phys()) return refuse(request, sense_no_such_drive, command_invalid);
  wait_serving_deferred_work([] { return ddff_state & ddff_scanned || threads_stop_requested; });
  // While the background flashes drives, their states are in memory. It also is the debug command
  // line, which would wait for itself.
  if (ddff_state & ddff_running || !(request.request_type & req_host)) return sense_status(request);
  stack_lock_guard lock;
  if (stopped) return refuse(request, sense_medium_failed);
  exclude_from_outstanding(request);
  status_requests.push_back(request);
  return handler_result::kept;
}

void ddff_answer_status_requests() {
  while (lreq_struct* const request = take_status_request()) {
    // Nobody would hear of the end of a command to a disabled adapter.
    stopped ? refuse(*request, sense_medium_failed) : sense_status(*request);
    logical_request_complete(request);
  }
}
