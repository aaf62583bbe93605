// Taking a drive out of service.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct logical_cfg;  // src/ris/logical_cfg.h
struct preq_struct;

// Tools know these numbers. A new reason takes one that is not listed.
enum failure_reason : uint8_t {
  failure_none = 0,
  failure_replacement_too_small = 1,
  failure_writing_configuration = 3,
  failure_fail_drive_command = 4,
  failure_error_task_gave_up = 5,  // also: a parity range could not be regenerated
  failure_resuming_remap = 6,
  failure_timeout = 7,
  failure_request_sense_in_recovery = 8,
  // 9 to 15 and 31: a request failed, and neither an abort nor a reset helped.
  failure_medium_error_1 = 9,
  failure_medium_error_2 = 10,
  failure_not_ready_bad_sense = 11,
  failure_not_ready = 12,
  failure_hardware_error = 13,
  failure_aborted_command = 14,
  failure_write_protected = 15,
  failure_spin_up_in_recovery = 16,
  failure_rebuild_write = 17,
  failure_added_drive_too_small = 18,
  failure_too_many_errors = 19,
  failure_removed = 20,
  failure_init_request_sense = 21,
  failure_init_start_unit = 22,
  failure_inquiry = 23,
  failure_not_a_disk = 24,
  failure_read_capacity = 25,
  failure_invalid_capacity = 26,
  failure_added_drive_request_sense = 27,
  failure_added_drive_start_unit = 28,
  failure_write_after_remap = 29,
  failure_init_recovery = 30,
  failure_deferred_write = 31,
  failure_missing_in_save = 32,  // no answer to the TEST UNIT READY before a save
  failure_wrong_replacement = 33,
  failure_identification = 34,
  failure_mode_pages = 35,
  failure_added_drive_wrong_type = 37,
  failure_replacement_wrong_type = 38,
  failure_protocol_error = 43,
  failure_predictive = 55,
  failure_reported_by_device_layer = 56,
  failure_debug_command = 57,
  failure_media_error_repair = 58,
  failure_missing_phy_link = 67,
  failure_inquiry_identification = 70,
  failure_start_up_sweep = 71,
  failure_too_many_handle_swaps = 72,
  failure_io_freeze_timeout = 73,
  failure_metadata_unreadable = 74,
  failure_no_reason_given = 127,
};

// Their acknowledged writes must not miss the drive while the saved image calls it good.
void hold_writes_to_units_of(uint32_t drive);
// The unit is on its last drives, and this is one of them.
bool unit_needs_drive(const logical_cfg& layout, uint32_t drive);
// The same for any unit.
bool removal_loses_data(uint32_t drive);
// Another drive has a copy of all that units have on this one. Parity isn't a copy: it may be wrong
// after a power cut.
bool has_copies_elsewhere(uint32_t drive);
// If one of its units can't do without the drive, it stays, and their next flushes fail. Else they
// read nothing there until the ERROR task has failed it.
void note_block_lost_in_flush(const preq_struct& flush);
// The drive has lost a block that it had accepted, and stays all the same: so each of its units
// tells the host.
void fail_next_flush_of_units_of(uint32_t drive);
// The request is a flush that has lost a block, and the drive's units can do without it. So it has
// to go: its copy is stale there, and nothing else would tell.
bool flush_spoils_copy(const preq_struct& request);
// Any task, inside or outside the stack lock, which it may leave. `request` is the one that failed,
// or null. The drive's requests are failed, its units evaluated, and the image is saved; an ERROR
// task leaves the save to others.
void fail_device(uint32_t drive, const preq_struct* request, uint8_t reason);
// Logs the event of a failure. fail_device does so if the drive's bay is known by then.
void log_drive_failure(uint32_t drive, uint8_t reason);
// The boxes have been found: sets encl_boxes_are_known, and tells of the drives that failed before,
// with their bays.
void log_failures_of_start();
// A configured drive was pulled unseen, and the one that has its index now is set up already. Only
// the units learn of a failure; the new drive stays in service, and may be reintegrated.
void fail_predecessor_of(uint32_t drive);
// A drive says that it will fail soon.
void predictive_fail_device(uint32_t drive);
// Nothing is wrong with the drive itself: it did not fit the units of its index.
bool drive_failed_as_unfit(uint32_t drive);

enum unit_layouts : uint8_t {
  current_layout = 0x01,
  layout_before_expansion = 0x02,  // only while the unit is in the expansion queue
};
// False without an image, or for a unit or a drive that the image has no room for.
bool ris_set_unit_drive_state(uint32_t unit, uint32_t drive, uint8_t state, uint8_t layouts);
bool ris_mark_drive_failed_everywhere(uint32_t drive);

extern interlocked<uint8_t> verbose_failure;  // a debug setting: print the request that failed
