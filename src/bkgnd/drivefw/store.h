// The firmware requests on the drives: reading, checking, and changing their status. The host's
// commands and the background's flash both come through here.
#pragma once

#include <atomic>
#include <bit>
#include <cstdint>
#include <optional>
#include <span>

#include "src/bkgnd/drivefw/request.h"
#include "src/drive/common/reserved_area.h"

struct drive_inquiry;  // src/drive/common/drive_params.h

constexpr uint32_t ddff_store_sectors = reserved_monitoring_log - reserved_firmware_store;

enum ddff_state_bit : uint8_t {
  ddff_scanned = 0x01,
  ddff_postponed = 0x02,  // no further drive is started in this life
  ddff_running = 0x04,    // status changes go to the copies in memory first
  ddff_redundancy_aware = 0x08,
  ddff_trouble_seen = 0x10,  // an invalid image, a failed flash, or a status that was not stored
};
extern std::atomic<uint8_t> ddff_state;
// Both are written by the background task.
extern std::atomic<uint32_t> ddff_pending_count;  // drives with usable requests, and those done
extern std::atomic<uint32_t> ddff_done_drives;    // a bit for each whose flash has ended
inline uint32_t ddff_done_count() {
  return static_cast<uint32_t>(std::popcount(ddff_done_drives.load()));
}

// The start of a request, in memory that a drive can transfer into. False when there is none.
class ddff_header_buffer {
 public:
  static constexpr uint32_t usual_length = 4096;
  explicit ddff_header_buffer(uint32_t length = usual_length);
  ~ddff_header_buffer();
  ddff_header_buffer(const ddff_header_buffer&) = delete;
  ddff_header_buffer& operator=(const ddff_header_buffer&) = delete;

  explicit operator bool() const { return bytes_.data() != nullptr; }
  std::span<uint8_t> bytes() const { return bytes_; }
  ddff_header& header() const { return *reinterpret_cast<ddff_header*>(bytes_.data()); }
  // Of a request that has passed ddff_read_request_header.
  std::span<const ddff_instruction> instructions() const;

 private:
  std::span<uint8_t> bytes_;
};

// The drive is present, and not left to the host. Takes any index.
bool ddff_drive_is_eligible(uint32_t drive);
// Asks the drive, which may have new firmware by now.
bool ddff_read_inquiry(uint32_t drive, drive_inquiry& inquiry);
uint32_t ddff_eligible_drives();  // a bit for each
// A transformation without backup power is pending: requests are neither taken nor flashed.
bool ddff_blocked_by_transformation();

// `sector` counts from the start of the store; the transfer must lie within it. The result is a
// driver_status. What has been written is on the medium.
uint8_t ddff_read_reserved(uint32_t drive, uint32_t sector, std::span<uint8_t> buffer);
uint8_t ddff_write_reserved(uint32_t drive, uint32_t sector, std::span<const uint8_t> data);

// True when the drive holds an intact request that is meant for it. Otherwise the buffer has what
// was read, or zeros.
enum class revision_test : uint8_t { make, skip };
bool ddff_read_request_header(uint32_t drive, ddff_header_buffer& buffer, revision_test test);
// The request is pending, and would bring the drive a revision that it may get.
bool ddff_request_is_valid(uint32_t drive, const ddff_header& header);

enum class ddff_write_result : uint8_t { done, write_failed, no_request, not_allowed };
// While the flash runs, a change that is `deferred` stays in the drive's copy, if there is one.
enum class ddff_write_mode : uint8_t { deferred, write_through };

ddff_write_result ddff_status_write(uint32_t drive, uint32_t status,
                                    const ddff_failure_record* failure, ddff_write_mode mode,
                                    ddff_header_buffer& buffer);

// The host has just told the time, which the clock may have lacked when the flashes of this life
// ended: their requests get it as the time of their end.
void ddff_stamp_ended_flashes();

// What the host may ask for all requests at once, beside a status in the same word.
enum ddff_action : uint32_t {
  ddff_hold_all = 0x10000,
  ddff_release_all = 0x20000,
  ddff_cancel_all = 0x40000,
  ddff_keep_redundancy_for_all = 0x80000,
};
ddff_write_result ddff_status_select_drives(uint32_t actions, ddff_header_buffer& buffer);

// The copies of the headers in memory, which spare a drive other commands during its flash.

// None unless the flash runs and has seen a request on the drive.
std::optional<ddff_header> ddff_copy_of(uint32_t drive);
// Takes a header just read as the drive's copy, unless that has a change which the drive lacks.
// Returns the copy.
ddff_header ddff_keep_copy(uint32_t drive, const ddff_header& header);
// Staged and held requests become pending, in their copies only.
void ddff_release_copies();
uint32_t ddff_changed_copies();  // a bit for each drive
// Brings the drive's request in line with its copy, and returns the copy. A flash that the copy
// doesn't know to have ended counts as failed.
ddff_header ddff_write_back(uint32_t drive, ddff_header_buffer& buffer);
// Ends the flash of this life. False while a copy is still to be written back.
bool ddff_retire_copies();
