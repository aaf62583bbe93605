#include "src/bkgnd/drivefw/store.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/crc32.h"
#include "src/base/set_bits.h"
#include "src/cache/cache_regions.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/host_time.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_table.h"
#include "src/resource/shram.h"
#include "src/ris/image/reserved_area.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"

constinit std::atomic<uint8_t> ddff_state;
constinit std::atomic<uint32_t> ddff_pending_count;
constinit std::atomic<uint32_t> ddff_done_drives;

namespace {

struct header_copy {
  ddff_header header;
  uint32_t stored_status;  // what the drive had when we last looked or wrote
  bool changed;
};
constinit header_copy copies[MAX_BMIC_DRIVES] = {};  // guarded by the stack lock

constinit std::atomic<bool> header_is_being_changed;

// Keeps two tasks from undoing each other's change between reading a header and writing it.
class header_change_guard {
 public:
  header_change_guard() {
    wait_serving_deferred_work([] { return !header_is_being_changed.exchange(true); });
  }
  ~header_change_guard() { header_is_being_changed = false; }
  header_change_guard(const header_change_guard&) = delete;
  header_change_guard& operator=(const header_change_guard&) = delete;
};

header_copy* active_copy_locked(uint32_t drive) {
  REQUIRE_STACK_LOCK();
  header_copy& copy = copies[drive];
  return ddff_state & ddff_running && copy.header.first.magic == ddff_magic ? &copy : nullptr;
}

// During a search for drives nobody knows where a drive's reserved area begins.
bool store_is_reachable_locked(uint32_t drive) {
  REQUIRE_STACK_LOCK();
  return ddff_drive_is_eligible(drive) && drive_params[drive].blocks != 0 && !discovery_in_progress;
}

uint32_t first_block_crc(const ddff_first_block& first) {
  constexpr uint32_t start = offsetof(ddff_first_block, tool_12);
  return crc32_ieee(reinterpret_cast<const uint8_t*>(&first) + start, sizeof first - start);
}

uint32_t data_crc(const ddff_header_buffer& buffer) {
  const ddff_first_block& first = buffer.header().first;
  return crc32_ieee(buffer.bytes().data() + first.data_offset, first.data_length);
}

uint64_t list_length(const ddff_descriptor& descriptor) {
  return uint64_t{descriptor.instruction_count} * descriptor.instruction_size;
}

bool fixed_blocks_are_intact(const ddff_header& header) {
  return header.first.length == sizeof header.first &&
         header.first.crc == first_block_crc(header.first) &&
         header.first.status_length == sizeof header.state &&
         header.state.length == sizeof header.state &&
         header.first.status_crc == crc32_ieee(&header.state, sizeof header.state);
}

// The list has to lie within what the CRC covers.
bool data_is_intact(const ddff_header_buffer& buffer) {
  const auto& [first, state, descriptor] = buffer.header();
  return descriptor.length == sizeof descriptor &&
         descriptor.instruction_size == sizeof(ddff_instruction) &&
         descriptor.list_offset <= sizeof descriptor &&
         first.data_length == list_length(descriptor) + sizeof descriptor &&
         uint64_t{first.data_offset} + first.data_length <= buffer.bytes().size() &&
         first.data_crc == data_crc(buffer);
}

bool image_lies_in_store(const ddff_first_block& first) {
  return first.image_length != 0 &&
         uint64_t{first.image_offset} + first.image_length <= ddff_store_sectors * block_size;
}

template <size_t length>
int compare(const char (&a)[length], const char (&b)[length]) {
  return memcmp(a, b, length);
}

bool is_meant_for(const drive_inquiry& drive, const ddff_descriptor& request, revision_test test) {
  return compare(request.vendor_id, drive.vendor_id) == 0 &&
         compare(request.product_id, drive.product_id) == 0 &&
         (test == revision_test::skip ||
          compare(request.built_for_revision, drive.product_revision) == 0);
}

bool write_header(uint32_t drive, ddff_header_buffer& buffer) {
  ddff_header& header = buffer.header();
  header.first.data_crc = data_crc(buffer);
  header.first.status_crc = crc32_ieee(&header.state, sizeof header.state);
  header.first.crc = first_block_crc(header.first);
  if (command_failed(ddff_write_reserved(drive, 0, buffer.bytes()))) return false;

  stack_lock_guard lock;
  copies[drive].stored_status = header.state.status;
  if (!copies[drive].changed) copies[drive].header = header;
  return true;
}

bool change_is_allowed(uint32_t from, uint32_t to) {
  constexpr uint32_t waiting = ddff_staged | ddff_pending | ddff_held;
  const auto from_one_of = [from](uint32_t set) { return std::has_single_bit(from) && from & set; };
  if (from == to) return true;
  switch (to) {
    case ddff_staged:
      return from != ddff_flashing;
    case ddff_pending:
      return from_one_of(ddff_staged | ddff_held);
    case ddff_flashing:
    case ddff_held:
      return from == ddff_pending;
    case ddff_cancelled:
      return from_one_of(waiting);
    case ddff_completed:
      return from == ddff_flashing;
    case ddff_failed:
      return from_one_of(waiting | ddff_flashing);
    default:
      return false;
  }
}

void stamp_date_and_time(ddff_status_block& state) {
  const firmware_clock now = host_time_read();
  state.date = now.date;
  state.time = now.seconds / 3600 << 16 | now.seconds / 60 % 60 << 8 | now.seconds % 60;
}

// The whole `word` becomes the status, whatever stands beside the status bits.
bool change_status(uint32_t drive, ddff_status_block& state, uint32_t word,
                   const ddff_failure_record* failure) {
  const uint32_t status = word & ddff_status_mask;
  if (!change_is_allowed(state.status & ddff_status_mask, status)) return false;
  state.status = word;
  if (status & (ddff_cancelled | ddff_completed | ddff_failed)) stamp_date_and_time(state);
  if (status == ddff_flashing) {
    std::ranges::copy(drive_params[drive].inquiry.product_revision, state.revision_before);
  }
  if (status == ddff_failed && failure) state.failure = *failure;
  return true;
}

// Applies the first of the actions that fits the request's status. False when none does.
bool apply_action(uint32_t actions, ddff_header& header) {
  const uint32_t status = header.state.status;
  const bool waits = status == ddff_staged || status == ddff_pending || status == ddff_held;
  if (!waits) return false;
  if (actions & ddff_hold_all && status != ddff_held) {
    header.state.status = ddff_held;
    ddff_state |= ddff_postponed;
  } else if (actions & ddff_release_all && status != ddff_pending) {
    header.state.status = ddff_pending;
  } else if (actions & ddff_cancel_all) {
    header.state.status = ddff_cancelled;
    stamp_date_and_time(header.state);
    ddff_state |= ddff_postponed;
  } else if (actions & ddff_keep_redundancy_for_all) {
    header.descriptor.options = header.descriptor.options | ddff_keep_redundancy;
    ddff_state |= ddff_redundancy_aware;
  } else {
    return false;
  }
  return true;
}

// `change` works on a header, and returns false to leave it as it was.
template <class Change>
ddff_write_result change_request(uint32_t drive, ddff_write_mode mode, revision_test test,
                                 ddff_header_buffer& buffer, Change change) {
  if (!ddff_drive_is_eligible(drive)) return ddff_write_result::no_request;
  if (mode == ddff_write_mode::deferred) {
    stack_lock_guard lock;
    if (header_copy* const copy = active_copy_locked(drive)) {
      if (!change(copy->header)) return ddff_write_result::not_allowed;
      copy->changed = true;
      return ddff_write_result::done;
    }
  }
  header_change_guard guard;
  if (!ddff_read_request_header(drive, buffer, test)) return ddff_write_result::no_request;
  if (!change(buffer.header())) return ddff_write_result::not_allowed;
  return write_header(drive, buffer) ? ddff_write_result::done : ddff_write_result::write_failed;
}

header_copy take_changes(uint32_t drive) {
  stack_lock_guard lock;
  header_copy& copy = copies[drive];
  if (copy.header.state.status == ddff_flashing) {
    change_status(drive, copy.header.state, ddff_failed, nullptr);
  }
  copy.changed = false;
  return copy;
}

}  // namespace

ddff_header_buffer::ddff_header_buffer(uint32_t length) {
  if (void* const memory = SHRAM_Alloc_No_Wait(length)) {
    bytes_ = {static_cast<uint8_t*>(memory), length};
  }
}

ddff_header_buffer::~ddff_header_buffer() {
  if (*this) SHRAM_Free(bytes_.data());
}

std::span<const ddff_instruction> ddff_header_buffer::instructions() const {
  const uint8_t* const list =
      bytes_.data() + header().first.data_offset + header().descriptor.list_offset;
  return {reinterpret_cast<const ddff_instruction*>(list), header().descriptor.instruction_count};
}

bool ddff_drive_is_eligible(uint32_t drive) {
  stack_lock_guard lock;
  return drive < std::min<uint32_t>(PALMGR.MaxDrivesOnCtlr, MAX_BMIC_DRIVES) &&
         drive_params[drive].drive_present && !drive_is_host_side(drive);
}

bool ddff_read_inquiry(uint32_t drive, drive_inquiry& inquiry) {
  return drive < MAX_BMIC_DRIVES && drive_params[drive].drive_present &&
         !command_failed(internal_command_with_sense(drive, nullptr, SCSI_INQUIRY, 0, &inquiry,
                                                     nullptr, sizeof inquiry, nullptr)) &&
         inquiry.additional_length > 2;
}

uint32_t ddff_eligible_drives() {
  stack_lock_guard lock;
  uint32_t drives = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (ddff_drive_is_eligible(drive)) drives |= 1u << drive;
  }
  return drives;
}

bool ddff_blocked_by_transformation() {
  stack_lock_guard lock;
  return backup_power_state == backup_power_short && IoPathVars.expand_needed;
}

uint8_t ddff_read_reserved(uint32_t drive, uint32_t sector, std::span<uint8_t> buffer) {
  lreq_struct& request = *lreq_alloc();
  uint8_t status = FATAL_ERROR;
  if (stack_lock_guard lock; store_is_reachable_locked(drive)) {
    status = ris_read_drive_region(drive, reserved_firmware_store + sector,
                                   static_cast<uint32_t>(buffer.size()), buffer.data(),
                                   *lreq_take_embedded_preq(request), request, ris_read::plain);
  }
  lreq_free(&request);
  return status;
}

uint8_t ddff_write_reserved(uint32_t drive, uint32_t sector, std::span<const uint8_t> data) {
  lreq_struct& request = *lreq_alloc();
  uint8_t status = FATAL_ERROR;
  if (stack_lock_guard lock; store_is_reachable_locked(drive)) {
    status = ris_write_drive_region(drive, reserved_firmware_store + sector,
                                    static_cast<uint32_t>(data.size()), data.data(), request);
  }
  lreq_free(&request);
  // The next reader is the next start, and a flash that was cut off must not be repeated.
  if (command_failed(status)) return status;
  return command_failed(drive_synchronize_cache(drive)) ? uint8_t{FATAL_ERROR} : status;
}

bool ddff_read_request_header(uint32_t drive, ddff_header_buffer& buffer, revision_test test) {
  const ddff_header& header = buffer.header();
  std::ranges::fill(buffer.bytes(), 0);
  if (command_failed(ddff_read_reserved(drive, 0, buffer.bytes()))) {
    std::ranges::fill(buffer.bytes(), 0);
    return false;
  }
  if (header.first.magic != ddff_magic) return false;
  if (list_length(header.descriptor) + header.descriptor.list_offset + header.first.data_offset >
      buffer.bytes().size()) {
    debug_printf(0, "DDFF: D%03u: Request is larger than default sectors\n", drive);
    return false;
  }
  return fixed_blocks_are_intact(header) && data_is_intact(buffer) &&
         image_lies_in_store(header.first) &&
         is_meant_for(drive_params[drive].inquiry, header.descriptor, test);
}

bool ddff_request_is_valid(uint32_t drive, const ddff_header& header) {
  const ddff_descriptor& request = header.descriptor;
  if (drive >= MAX_BMIC_DRIVES || header.state.status != ddff_pending ||
      compare(request.format_version, ddff_version) > 0) {
    return false;
  }
  const int order = compare(request.target_revision, drive_params[drive].inquiry.product_revision);
  return order > 0 ||
         request.options & (order == 0 ? ddff_allow_same_revision : ddff_allow_lower_revision);
}

ddff_write_result ddff_status_write(uint32_t drive, uint32_t status,
                                    const ddff_failure_record* failure, ddff_write_mode mode,
                                    ddff_header_buffer& buffer) {
  if (!(status & ddff_status_mask)) return ddff_write_result::done;
  const bool has_ended = status & (ddff_completed | ddff_failed);
  const revision_test test = has_ended ? revision_test::skip : revision_test::make;
  return change_request(drive, mode, test, buffer, [&](ddff_header& header) {
    return change_status(drive, header.state, status, failure);
  });
}

ddff_write_result ddff_status_select_drives(uint32_t actions, ddff_header_buffer& buffer) {
  actions &= ddff_hold_all | ddff_release_all | ddff_cancel_all | ddff_keep_redundancy_for_all;
  if (!actions) return ddff_write_result::done;
  for (const uint32_t drive : set_bits(ddff_eligible_drives())) {
    const ddff_write_result result =
        change_request(drive, ddff_write_mode::deferred, revision_test::make, buffer,
                       [actions](ddff_header& header) { return apply_action(actions, header); });
    if (result == ddff_write_result::write_failed) return result;
  }
  return ddff_write_result::done;
}

void ddff_stamp_ended_flashes() {
  ddff_header_buffer buffer;
  if (!buffer) return;
  const auto stamp = [](ddff_header& header) {
    if (!(header.state.status & (ddff_completed | ddff_failed))) return false;
    stamp_date_and_time(header.state);
    return true;
  };
  for (const uint32_t drive : set_bits(ddff_done_drives)) {
    change_request(drive, ddff_write_mode::write_through, revision_test::skip, buffer, stamp);
  }
}

std::optional<ddff_header> ddff_copy_of(uint32_t drive) {
  stack_lock_guard lock;
  const header_copy* const copy = active_copy_locked(drive);
  return copy ? std::optional(copy->header) : std::nullopt;
}

ddff_header ddff_keep_copy(uint32_t drive, const ddff_header& header) {
  stack_lock_guard lock;
  header_copy& copy = copies[drive];
  if (!copy.changed) copy = {.header = header, .stored_status = header.state.status};
  return copy.header;
}

// What the host has asked for during the pass is on its way to the drive, and stays as it is.
void ddff_release_copies() {
  stack_lock_guard lock;
  for (header_copy& copy : copies) {
    if (!copy.changed) apply_action(ddff_release_all, copy.header);
  }
}

uint32_t ddff_changed_copies() {
  stack_lock_guard lock;
  uint32_t drives = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (copies[drive].changed) drives |= 1u << drive;
  }
  return drives;
}

// The drive may report its new revision by now. Another status than we left, or another image,
// means that the host has stored a new request meanwhile.
ddff_header ddff_write_back(uint32_t drive, ddff_header_buffer& buffer) {
  const header_copy copy = take_changes(drive);
  const auto bring_in_line = [&copy](ddff_header& header) {
    if (header.state.status != copy.stored_status ||
        header.first.image_crc != copy.header.first.image_crc) {
      return false;
    }
    header.state = copy.header.state;
    header.descriptor.options = copy.header.descriptor.options;
    return true;
  };
  const ddff_write_result result = change_request(drive, ddff_write_mode::write_through,
                                                  revision_test::skip, buffer, bring_in_line);
  // The host may have been told that the change was made. So the summary has to show trouble.
  if (result == ddff_write_result::write_failed || result == ddff_write_result::no_request) {
    debug_printf(0, "DDFF: D%03u: Status 0x%X could not be stored\n", drive,
                 uint32_t{copy.header.state.status});
    ddff_state |= ddff_trouble_seen;
  }
  return copy.header;
}

bool ddff_retire_copies() {
  stack_lock_guard lock;
  if (ddff_changed_copies()) return false;
  ddff_state &= ddff_scanned | ddff_trouble_seen;
  return true;
}
