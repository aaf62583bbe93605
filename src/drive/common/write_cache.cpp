#include "src/drive/common/write_cache.h"

#include <algorithm>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/cache.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/queue_depth.h"
#include "src/core/sense_data.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/pal/device_table.h"
#include "src/resource/alloc_waiters.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/mode_pages.h"
#include "src/tasks/runtime/task_table.h"

namespace {

bool turn_is_taken[MAX_BMIC_DRIVES];  // guarded by the stack lock

bool status_has(uint32_t drive, uint8_t bit) {
  return drive_params[drive].write_cache_status & bit;
}

void set_status(uint32_t drive, uint8_t bits, bool on) {
  interlocked<uint8_t>& status = drive_params[drive].write_cache_status;
  if (on) {
    status |= bits;
  } else {
    status &= ~bits;
  }
}

// True even beside a substitute that still serves: no rebuild will fill the drive once more.
bool is_good_in_a_unit(uint32_t drive) {
  for (uint32_t unit = 0; global_ris && unit < unit_count; unit++) {
    if (ris_drive_is_member(drive, unit) && ris_unit(unit).drive_state[drive] == drive_good)
      return true;
    if (ris_drive_is_old_member(drive, unit) &&
        ris_previous_unit(unit).drive_state[drive] == drive_good)
      return true;
  }
  return false;
}

bool drive_write_cache_wanted(uint32_t drive) {
  if (IoPathVars.diags_options & diags_refresh_write_caches) {
    return !drive_cache_is_on(drive);
  }
  if (IoPathVars.expand_running && ris_drive_is_configured(drive, xp.unit)) return false;
  if (ris_drive_cfg_flags() & drive_cfg_write_caches_on) return true;
  if (ris_drive_cfg_flags() & drive_cfg_write_caches_off) return false;
  // A power cut may take what the cache holds, so no unit may rely on the drive yet.
  return rebuild_may_use_cache_locked(drive) && !is_good_in_a_unit(drive);
}

bool is_known_to_be_set(uint32_t drive, bool want) {
  if (!status_has(drive, is_status_valid) || drive_is_host_side(drive)) return false;
  if (status_has(drive, disable_read_ahead_requested) != status_has(drive, disable_read_ahead)) {
    return false;
  }
  return drive_cache_is_on(drive) == want || !status_has(drive, write_cache_changeable);
}

bool read_state(uint32_t drive, lreq_struct* request, mode_page& page) {
  if (command_failed(read_mode_page(drive, request, mode_caching, mode_current, page))) {
    log_error("D%03u failed get the cache mode page\n", drive);
    set_status(drive, is_status_valid | write_cache_changeable, false);
    // Nobody will ask again, and a cache that may be on has to be flushed.
    set_status(drive, error_on_get_status | write_cache_is_enabled, true);
    return false;
  }
  set_status(drive, write_cache_is_enabled, page.flags & caching_write_cache);
  set_status(drive, is_status_valid, !drive_is_host_side(drive));
  return true;
}

// `page` is the caching page as the drive has it. True when it was changed.
bool change_state(uint32_t drive, lreq_struct* request, mode_page& page, bool want) {
  const bool was_on = page.flags & caching_write_cache;
  const bool on = status_has(drive, write_cache_changeable) ? want : was_on;
  const bool no_read_ahead = status_has(drive, disable_read_ahead_requested);
  set_status(drive, disable_read_ahead, no_read_ahead);

  const auto flags = static_cast<uint8_t>(
      (page.flags & ~(caching_write_cache | caching_no_read_ahead)) |
      (on ? caching_write_cache : 0) | (no_read_ahead ? caching_no_read_ahead : 0));
  if (std::exchange(page.flags, flags) == flags) return false;

  // Another task's flush must not skip the drive while the command is under way.
  if (on) set_status(drive, write_cache_is_enabled, true);
  const bool sent = !command_failed(write_mode_page(drive, request, mode_save::no, page));
  const bool obeyed = sent && (on || !was_on || drive_says_cache_is_off(drive, request, page));
  set_status(drive, write_cache_is_enabled, obeyed ? on : was_on);
  if (!sent) {
    log_error("D%03u failed to change drive write cache\n", drive);
    set_status(drive, is_status_valid | write_cache_changeable, false);
  }
  return sent;
}

bool set_in_turn(uint32_t drive, std::span<uint8_t> buffer, lreq_struct* request) {
  // A reset may have brought the drive's default back.
  if (drive_queues[drive].recheck_write_cache.exchange(0)) {
    set_status(drive, is_status_valid, false);
  }
  const drive_params_entry& entry = drive_params[drive];
  if (!entry.drive_present || status_has(drive, error_on_get_status)) return false;
  const bool first_time = !status_has(drive, is_status_initialized);
  if (!first_time && in_hd_cert_mode()) return false;

  const bool want = !(entry.bad_drive_fw_flags & firmware_no_write_cache) &&
                    status_has(drive, write_cache_changeable) && drive_write_cache_wanted(drive);
  if (is_known_to_be_set(drive, want)) return false;

  const bool was_on = drive_cache_is_on(drive);
  const transfer_buffer memory(buffer, sizeof(mode_page));
  auto& page = page_in<mode_page>(memory.bytes());
  if (!read_state(drive, request, page)) return false;
  set_status(drive, is_status_initialized, true);

  const bool changed = ris_drive_is_configured(drive)
                           ? change_state(drive, request, page, want)
                           : first_time || drive_cache_is_on(drive) != was_on;
  if (changed) update_drive_queue_depth(drive);
  return changed;
}

bool is_relied_on(const logical_cfg& unit, uint32_t drive) {
  return drive < MAX_BMIC_DRIVES && unit.drive_state[drive] == drive_good;
}

uint32_t synchronize_one(uint32_t drive) {
  constexpr uint32_t tries = 2;
  lreq_struct& request = *get_thread_logical();
  uint32_t status = 0;
  for (uint32_t i = 0; i < tries; i++) {
    status =
        run_internal_command({.opcode = SCSI_SYNC_CACHE_10, .drive = drive, .logical = &request});
    if (!command_failed(status)) break;
    // The drive doesn't know the command.
    if (preq_decode_sense(*request.physical).key == sense_illegal_request) return 0;
  }
  return status;
}

}  // namespace

write_cache_turn::write_cache_turn(uint32_t drive) : drive_(drive) {
  const bool may_wait = !has_own_memory(current_task());
  stack_lock_guard lock;
  while (turn_is_taken[drive] && may_wait) sleep_ticks(1);
  taken_ = !std::exchange(turn_is_taken[drive], true);
  if (!taken_) drive_queues[drive].recheck_write_cache = 1;
}

write_cache_turn::~write_cache_turn() {
  stack_lock_guard lock;
  if (taken_) turn_is_taken[drive_] = false;
}

bool drive_says_cache_is_off(uint32_t drive, lreq_struct* request, mode_page& page) {
  return !command_failed(read_mode_page(drive, request, mode_caching, mode_current, page)) &&
         !(page.flags & caching_write_cache);
}

bool unit_needs_flushes(const logical_cfg& unit) {
  return std::ranges::any_of(unit.members(), [&unit](uint16_t member) {
    const uint32_t drives[] = {member, ris_drive_for(member)};
    return std::ranges::any_of(drives, [&unit](uint32_t drive) {
      return is_relied_on(unit, drive) && drive_cache_is_on(drive);
    });
  });
}

bool drive_set_write_cache(uint32_t drive, std::span<uint8_t> buffer, lreq_struct* request) {
  if (drive >= MAX_BMIC_DRIVES) return false;
  stack_lock_guard lock;
  const write_cache_turn turn(drive);
  if (!turn) return false;
  bool changed = false;
  do {
    changed |= set_in_turn(drive, buffer, request);
  } while (drive_queues[drive].recheck_write_cache);
  if (changed) scsi_tell_of_caching_changes();
  return changed;
}

void drive_set_write_cache_all() {
  const transfer_buffer buffer(sizeof(mode_page));
  stack_lock_guard lock;
  for (uint32_t drive = 0; drive <= PALMGR.MaxDriveIndex && drive < MAX_BMIC_DRIVES; drive++) {
    if (drive_params[drive].drive_present) drive_set_write_cache(drive, buffer.bytes());
  }
}

void drive_prepare_for_cfg_flags(uint32_t flags) {
  if (flags & ~ris_drive_cfg_flags() & drive_cfg_write_caches_on &&
      cache_has(cache_write_configured)) {
    write_out_posted_data();
  }
}

void drive_prepare_for_own_cache(uint32_t drive) {
  stack_lock_guard lock;
  drive_expect_cache_on(drive_params[drive]);
  if (cache_has(cache_write_configured) && ris_drive_is_configured(drive)) write_out_posted_data();
}

void drive_recheck_write_cache() {
  stack_lock_guard lock;
  // While one drive is asked, others may be reset, and this can't be queued again until it returns.
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr;) {
    const bool is_due = drive_counts_as_present(drive) && drive_queues[drive].recheck_write_cache;
    if (is_due) drive_set_write_cache(drive);
    drive = is_due ? 0 : drive + 1;
  }
}

uint32_t drive_synchronize_cache(uint32_t drive) {
  stack_lock_guard lock;
  if (drive >= PALMGR.MaxDrivesOnCtlr) return status_refused;
  return drive_cache_is_on(drive) ? synchronize_one(drive) : 0;
}

void array_synchronize_member_caches(uint32_t unit) {
  stack_lock_guard lock;
  // The image may change while a drive is waited for.
  for (uint32_t i = 0; global_ris && i < ris_unit(unit).physical_drive_count; i++) {
    const uint32_t drive = ris_drive_for(ris_unit(unit).drive_map[i]);
    if (drive >= PALMGR.MaxDrivesOnCtlr) continue;
    drive_synchronize_cache(drive);
    drive_set_write_cache(drive);
  }
}
