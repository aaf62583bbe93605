// Rebuilding the data of drives that were replaced.
//
// A drive counts as rebuilt only after its cache is flushed. If it fails before that, its rebuild
// begins anew.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/interlocked.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

struct logical_cfg;

constexpr uint16_t no_rebuild_drive = 1024;

// How far a rebuild has got. The configuration image keeps one as a checkpoint.
struct rebuild_record {
  uint8_t rebuild_unit;
  uint16_t drive_rebuilding;
  uint16_t source_drive;  // none: the data comes from all other members
  uint16_t main_drive;
  uint16_t mirror_drive;
  uint16_t spare_drive;
  uint16_t mirror_spare_drive;
  uint16_t spare_building;        // the drive is a spare that stands in for a member
  uint16_t spare_replaced_drive;  // that member
  uint16_t read_err_drive;        // could not be read, which ended the rebuild
  uint32_t hot_plugs;             // of the drive, when the rebuild began
  uint32_t count;                 // blocks of a transfer
  uint32_t just_check;
  uint32_t consistency_counter;
  uint32_t start_time;
  uint64_t reserved;
  uint64_t large_current_block;
  uint64_t big_blocks_left_to_rebuild;
};
static_assert(offsetof(rebuild_record, hot_plugs) == 20);
static_assert(offsetof(rebuild_record, large_current_block) == 48);
static_assert(sizeof(rebuild_record) == 64);
FIELD_TABLE(rebuild_record, FIELD(rebuild_unit), FIELD(drive_rebuilding), FIELD(source_drive),
            FIELD(main_drive), FIELD(mirror_drive), FIELD(spare_drive), FIELD(mirror_spare_drive),
            FIELD(spare_building), FIELD(spare_replaced_drive), FIELD(read_err_drive),
            FIELD(hot_plugs), FIELD(count), FIELD(just_check), FIELD(consistency_counter),
            FIELD(start_time), FIELD(large_current_block), FIELD(big_blocks_left_to_rebuild));

// The rebuild that runs while IoPathVars.rebuild_running is set, and the layout it works on. The
// BKGND task changes these two, and holds the stack lock for what the I/O path reads. Others do so
// under that lock: rebuild_forget_drive_locked, and REORDER_UNITS while the background rests.
extern rebuild_record rebuild_state;
extern logical_cfg* rebuild_cfg;

// In more_cfg_flags: a rebuild starts only when the host asks for it.
constexpr uint32_t manual_rebuild_mode = 1 << 2;
extern interlocked<uint8_t> rebuild_needed;
extern uint32_t rebuild_units_to_check;             // not yet searched for the next rebuild
extern interlocked<uint8_t> manual_rebuild_forced;  // the host asked for it

// Goes on with the rebuild that the last stop interrupted.
void rebuild_resume();
// One step of the running rebuild, or the first one of the next.
void rebuild();
// For a clean stop, when the host's I/O and the background rest for good: the next start goes on
// from the position that the image has now. The caller saves it.
void rebuild_keep_position();
// True for the drive that is being rebuilt, but not while the image on the drives has the rebuild's
// position: a start after a power cut trusts all data before that, so none of it may be in the
// drive's cache.
bool rebuild_may_use_cache_locked(uint32_t drive);
void rebuild_show_progress();
handler_result bmic_start_rebuild(lreq_struct& request);
// For a drive that misses writes from now on, since it has failed or no longer stands in for a
// member: whatever a rebuild has written to it is void. The caller saves the image.
void rebuild_forget_drive_locked(uint32_t drive);
// The unit has a rebuilt drive that the image on the drives doesn't call good yet: after a power
// cut it would be rebuilt again.
bool rebuild_is_unsaved_locked(uint32_t unit);
// The running rebuild fills the drive for this member of the unit, and has passed these blocks: the
// unit will read them from the drive as they are now.
bool rebuild_is_past_locked(const logical_cfg& unit, uint32_t drive, uint32_t member,
                            uint64_t first, uint32_t count);

// For the RAID levels, when they choose the drives of a rebuild.

// The drive waits for its data, and its last rebuild did not end at an unreadable source.
bool rebuild_may_choose(const logical_cfg& unit, uint32_t drive);
// Notes the member whose drives the level considers next.
void rebuild_consider(uint32_t member);
// `target` is the member or its substitute; `source` may be no_rebuild_drive.
void rebuild_choose(uint32_t target, uint32_t member, uint32_t source);
