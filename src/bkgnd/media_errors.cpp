#include "src/bkgnd/media_errors.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/reverse_lookup.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/intake/submit.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/timeout_list.h"

namespace {

struct media_error {
  uint32_t drive;
  uint8_t flags;  // media_error_flags; 0: free
  uint64_t block;
  bool tries_for_long;  // the drive did so at its physical block last, or refused a write there

  bool is_in(uint32_t of_drive, uint64_t first, uint64_t count) const {
    return flags & media_error_in_use && drive == of_drive && block - first < count;
  }
  // What can't be read.
  block_run extent() const {
    return flags & media_error_damaged ? physical_block_of(drive, block) : block_run{block, 1};
  }
  bool touches(uint32_t of_drive, const block_run& blocks) const {
    return flags & media_error_in_use && drive == of_drive && extent().overlaps(blocks);
  }
  bool fails_read_of(const block_run& blocks) const {
    return flags & media_error_fails_reads ||
           (flags & media_error_damaged && !extent().contains(blocks));
  }
};

constexpr uint8_t verdict_flags =
    media_error_unfixable | media_error_fails_reads | media_error_marked | media_error_damaged;

// Guards these and the drives' `media_error_count`. Nothing is printed under it.
spin_lock list_lock;
media_error media_error_list[100];
media_error* last_displaced = media_error_list;
bool no_room_reported;

bool has_entries(uint32_t drive) {
  return drive < MAX_BMIC_DRIVES && drive_params[drive].media_error_count != 0;
}

media_error* find(const spin_guard&, auto wanted) {
  media_error* const entry = std::ranges::find_if(media_error_list, wanted);
  return entry == std::end(media_error_list) ? nullptr : entry;
}

// Changes the first entry that is `wanted`, and returns what it was.
std::optional<media_error> change_one(auto wanted, auto change) {
  spin_guard guard(list_lock);
  media_error* const entry = find(guard, wanted);
  if (!entry) return {};
  const media_error before = *entry;
  change(guard, *entry);
  return before;
}

void drive_decrement_media_errors(const spin_guard&, uint32_t drive) {
  interlocked<uint32_t>& count = drive_params[drive].media_error_count;
  if (count) --count;
}

void clear_entry(const spin_guard& guard, media_error& entry) {
  entry.flags = 0;
  no_room_reported = false;
  drive_decrement_media_errors(guard, entry.drive);
}

void media_error_clear_entries(auto wanted) {
  while (const auto was = change_one(wanted, clear_entry)) {
    debug_printf(0, "Clear media error D%03u block=0x%llX flags=0x%X\n", was->drive, was->block,
                 was->flags);
  }
}

bool is_listed_with(media_error_flags flag, uint32_t drive, uint64_t block) {
  if (!has_entries(drive)) return false;
  spin_guard guard(list_lock);
  return find(guard, [=](const media_error& entry) {
    return entry.touches(drive, {block, 1}) && entry.flags & flag;
  });
}

// Most have been written since. It costs little to ask the drive for such a block again.
bool only_waits_for_its_test(const media_error& entry) {
  return !(entry.flags & (verdict_flags | media_error_in_repair)) && !entry.tries_for_long;
}

// The entries that make room take turns, so that the newest ones stay: a rebuild comes across a
// damaged physical block once for each of its blocks, and the drive would try to read it each time.
media_error* find_to_displace(const spin_guard&, auto wanted) {
  media_error* const end = std::end(media_error_list);
  media_error* entry = std::find_if(last_displaced + 1, end, wanted);
  if (entry == end) entry = std::find_if(media_error_list, end, wanted);
  if (entry == end) return nullptr;
  return last_displaced = entry;
}

struct addition {
  enum : uint8_t { nothing_new, no_room, added } outcome;
  std::optional<media_error> displaced = {};
};

addition add(const spin_guard& guard, const media_error& error) {
  media_error* entry = find(
      guard, [&](const media_error& other) { return other.is_in(error.drive, error.block, 1); });
  const uint8_t damage = (entry ? entry->flags | error.flags : error.flags) & media_error_damaged;
  if (entry && !(error.flags & ~entry->flags & media_error_fails_reads)) {
    entry->flags |= error.flags & (media_error_damaged | media_error_marked);
    return {addition::nothing_new};
  }
  addition result = {addition::added};
  if (!entry) entry = find(guard, [](const media_error& other) { return other.flags == 0; });
  if (!entry) {
    entry = find_to_displace(
        guard, [](const media_error& other) { return other.flags & media_error_unfixable; });
    if (!entry) entry = find_to_displace(guard, only_waits_for_its_test);
    if (!entry) {
      return {std::exchange(no_room_reported, true) ? addition::nothing_new : addition::no_room};
    }
    result.displaced = *entry;
  }
  if (entry->flags) drive_decrement_media_errors(guard, entry->drive);
  *entry = error;
  entry->flags |= damage;
  ++drive_params[error.drive].media_error_count;
  return result;
}

// A block that was only marked unreadable fails at once. A drive that tries for long to read a
// damaged one may also have paused: that must not cost the good blocks beside a marked one if there
// is no copy of them. Even with one, a single short try doesn't settle it: the other copy's sector
// may be damaged, too.
constexpr uint32_t longest_pause = 2 * timestamps_per_second;
bool has_tried_for_long(const preq_struct& read) {
  return read.tried_for >
         (has_copies_elsewhere(read.actual_drive) ? timestamps_per_second / 4 : longest_pause);
}

// The latest read of a lost block there failed at once, or the drive has taken a write there since.
// Then it may have paused this time, and the block says nothing about its neighbours. But it hardly
// pauses twice.
bool may_have_paused(uint32_t drive, const block_run& sector) {
  bool is_listed = false;
  spin_guard guard(list_lock);
  for (const media_error& entry : media_error_list) {
    if (!entry.is_in(drive, sector.first, sector.count)) continue;
    if (entry.flags & media_error_damaged || entry.tries_for_long) return false;
    is_listed = true;
  }
  return is_listed;
}

void note_latest_try(uint32_t drive, const block_run& blocks, bool for_long) {
  spin_guard guard(list_lock);
  for (media_error& entry : media_error_list) {
    if (entry.drive == drive && physical_block_of(drive, entry.block).overlaps(blocks))
      entry.tries_for_long = for_long;
  }
}

// The drive writes them next, or has done so: it's too late to say that they can't be read.
bool is_being_written(uint32_t drive, const block_run& blocks) {
  spin_guard guard(outstanding_physicals_lock);
  for (const preq_struct& request : IoPathVars.outstanding_physicals) {
    if (request.actual_drive == drive && is_drive_write(request) &&
        blocks_of(request).overlaps(blocks)) {
      return true;
    }
  }
  return false;
}

// Commands whose effect on the medium we can't follow.
bool may_rewrite_any_block(const preq_struct& request) {
  constexpr uint8_t ata_sanitize = 0xB4;
  constexpr uint8_t ata_zero = 0x44;
  const bool is_long = request.scsi_cdb[0] == SCSI_ATA_PASSTHRU_16;
  const uint8_t command = request.scsi_cdb[is_long ? 14 : 9];
  return command == ata_sanitize || command == ata_zero ||
         (request.transfer.flags & transfer_to_drive && request.transfer.bytes_to_transfer);
}

// The first of the blocks that must not be read, if any.
std::optional<uint64_t> find_declared(uint32_t drive, const block_run& asked, bool any_listed) {
  std::optional<uint64_t> first;
  spin_guard guard(list_lock);
  for (media_error& entry : media_error_list) {
    if (!entry.touches(drive, asked) || !(any_listed || entry.fails_read_of(asked))) continue;
    const uint64_t block = std::max(asked.first, entry.extent().first);
    first = std::min(block, first.value_or(block));
  }
  return first;
}

bool fail_if_declared(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const block_run asked = blocks_of(request);
  // The drive has just told the bypass that it can't read them, and would try for seconds once
  // more. If nothing can stand in for them, the command is repeated, and does ask the drive.
  const bool any_listed = is_second_try(request) && !(request_type_of(request) & req_repeated);
  const std::optional<uint64_t> found = find_declared(drive, asked, any_listed);
  if (!found) return false;

  request.driver_status = FATAL_ERROR;
  request.code.reject_code = reject_none;
  set_block_sense(request, {sense_medium_error, asc_unrecovered_read, ascq_declared_unreadable},
                  *found);
  const uint32_t type = is_bypass(request) ? 0 : request_type_of(request);
  debug_printf(0,
               "Failing read of a listed block, orig=%u op=%u type=0x%08X D%03u block=0x%llX "
               "count=0x%X bad_block=0x%llX\n",
               uint32_t{request.code.originator_code}, request.operation_type, type, drive,
               asked.first, asked.count, *found);
  return true;
}

// The background's repair of one entry.

struct repair {
  media_error& entry;  // others may clear it and use it anew meanwhile: then it isn't in repair
  uint32_t drive;
  uint64_t block;
  uint32_t unit;
  lreq_struct& request;
  void* buffer;

  bool still_wanted() const {
    spin_guard guard(list_lock);
    return entry.flags & media_error_in_repair;
  }

  uint32_t run(internal_command_desc command) const {
    command.logical = &request;
    return run_internal_command(command);
  }

  // With the unit in the request, a failure goes through the recovery, which rewrites the block
  // from the redundancy and asks for another try.
  bool read_with_recovery() const {
    internal_command_desc read = drive_read_command(drive, block, buffer, block_size);
    read.options = option_keep_unit;
    uint32_t status = run(read);
    if (status & RETRY && !(status & UNRECOVERABLE_MEDIUM_ERROR)) status = run(read);
    return !command_failed(status);
  }

  bool write_back_and_verify() const {
    if (command_failed(run(drive_write_command(drive, block, buffer, block_size)))) {
      // A unit rather keeps a bad block than lose one of its last drives.
      if (drive_params[drive].drive_present && !removal_loses_data(drive)) {
        fail_device(drive, request.physical, failure_media_error_repair);
      }
      return false;
    }
    return !command_failed(run({.opcode = SCSI_SYNC_CACHE_10, .drive = drive})) &&
           !command_failed(run(drive_read_command(drive, block, buffer, block_size)));
  }

  bool block_is_good_again() const {
    if (!read_with_recovery()) return false;
    // No lock keeps the host's direct writes away, and ours could undo one of them.
    const bool direct_path = drive_params[drive].accel_io_path_enabled || aio_unit_enabled[unit];
    if (direct_path || !still_wanted()) return true;
    return write_back_and_verify();
  }
};

void end_repair(media_error& entry, bool repaired) {
  const auto is_ours = [&](const media_error& other) {
    return &other == &entry && other.flags & media_error_in_repair;
  };
  if (!repaired)
    change_one(is_ours,
               [](const spin_guard&, media_error& ours) { ours.flags |= media_error_unfixable; });
  media_error_clear_entries([&](const media_error& other) {
    return is_ours(other) && !(other.flags & media_error_unfixable);
  });
}

void repair_under_stripe_lock(const repair& work, const drive_block_owner& owner) {
  logical_cfg& unit = *owner.layout;
  work.request.unit = static_cast<uint8_t>(owner.unit_number);
  work.request.volume_data = &unit;
  const uint32_t row_length = std::max<uint32_t>(unit.num_parity_groups, 1) * unit.blocks_per_row;
  const uint16_t lock = lock_stripe_range_wait(raid_drive_lba_to_row_lba(work.block, unit),
                                               row_length, owner.unit_number, work.request);
  const bool repaired = work.block_is_good_again();
  unlock_stripe(owner.unit_number, lock);
  end_repair(work.entry, repaired);
}

void repair_entry(media_error& entry, const media_error& error, const drive_block_owner& owner) {
  if (owner.layout->blocks_per_row == 0) return end_repair(entry, false);
  interlocked<int32_t>& locking_unit = IoPathVars.background_stripe_lock_unit;
  const int32_t previous = locking_unit;
  locking_unit = static_cast<int32_t>(owner.unit_number);
  // Requests from before this moment may hold no lock. The next idle cycle tries again.
  if (outstanding_logical_io() == 0) {
    lreq_struct* const request = lreq_alloc();
    const transfer_buffer buffer(block_size);
    repair_under_stripe_lock(
        {entry, error.drive, error.block, owner.unit_number, *request, buffer.bytes().data()},
        owner);
    lreq_free(request);
  }
  locking_unit = previous;
}

}  // namespace

void media_error_list_init() { OS_spin_lock_init(&list_lock); }

void log_media_error(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  if (request.code.originator_code == ORIG_PASS_THROUGH) return;
  if (!is_drive_read(request) && !is_drive_write(request)) return;
  const decoded_sense sense = preq_decode_sense(request);
  if (sense.key != sense_medium_error || !sense.valid || !asc_names_bad_block(sense.asc)) return;
  if (drive >= MAX_BMIC_DRIVES) return;

  const uint32_t count = cdb_blocks(request);
  if (sense.information - cdb_lba(request) >= count) {
    log_error("%s block=0x%08llX count=0x%04X invalid info 0x%08llX\n", "log_media_error",
              cdb_lba(request), count, sense.information);
    return;
  }
  const block_run sector = physical_block_of(drive, sense.information);
  // If the drive names another one, it has read those in front of it: they were written since.
  const bool names_first = sense.information == std::max(cdb_lba(request), sector.first);
  const bool tries_for_long = is_drive_write(request) || has_tried_for_long(request);
  const bool is_damage =
      is_drive_read(request) && tries_for_long && names_first && !may_have_paused(drive, sector);
  const bool is_outdated = is_drive_read(request) && is_being_written(drive, sector);
  if (is_outdated && tries_for_long) return media_error_log_add(drive, sense.information, 0);
  // A SATA drive names the right block for sure only when it has read nothing else.
  const bool reads_ahead = !(drive_params[drive].write_cache_status & disable_read_ahead);
  const bool certain =
      !is_outdated &&
      (pal_device(drive).DeviceType == device_SAS || (count == 1 && !reads_ahead) ||
       (is_damage && sector.contains(blocks_of(request)) &&
        (request.tried_for > longest_pause || media_error_is_damage(drive, sense.information))));
  media_error_log_add(
      drive, sense.information,
      (certain ? media_error_fails_reads : 0) | (is_damage ? media_error_damaged : 0));
  note_latest_try(drive, sector, tries_for_long);
}

void media_error_log_add(uint32_t drive, uint64_t block, uint8_t flags) {
  if (drive >= MAX_BMIC_DRIVES || !drive_params[drive].drive_present) return;
  if (block >= drive_params[drive].blocks) {
    debug_printf(0, "LBB not logging block 0x%llX since D%03u only has 0x%llX blocks (MEF=0x%X)\n",
                 block, drive, drive_params[drive].blocks, flags);
    return;
  }
  flags &= media_error_given_flags;
  const media_error error = {drive, static_cast<uint8_t>(flags | media_error_in_use), block};
  const addition result = [&] {
    spin_guard guard(list_lock);
    return add(guard, error);
  }();
  if (result.displaced) {
    debug_printf(0, "Re-used CNF media log entry, was for D%03u block=0x%llX\n",
                 result.displaced->drive, result.displaced->block);
  }
  if (result.outcome == addition::added) {
    debug_printf(0, "Logging media error, D%03u block=0x%llX flags=0x%X\n", drive, block,
                 error.flags);
  } else if (result.outcome == addition::no_room) {
    debug_printf(0, "NO ROOM to log media error, D%03u block=0x%llX flags=0x%X\n", drive, block,
                 flags);
    debug_printf(0, "(NO ROOM logging paused)\n");
  }
}

bool media_error_fail_listed_read(preq_struct& request) {
  if (!has_entries(request.actual_drive)) return false;
  switch (request.scsi_cdb[0]) {
    case SCSI_WRITE_10:
    case SCSI_WR_VERIFY_10:
    case SCSI_WRITE_16:
    case SCSI_WR_VERIFY_16:
      media_error_mark_fixed(request.actual_drive, cdb_lba(request), cdb_blocks(request));
      return false;
    case SCSI_ATA_PASSTHRU_12:
    case SCSI_ATA_PASSTHRU_16:
      if (may_rewrite_any_block(request)) media_error_clear_drive(request.actual_drive);
      return false;
    case SCSI_READ_10:
    case SCSI_VERIFY_10:
    case SCSI_READ_16:
    case SCSI_VERIFY_16:
      return request.code.originator_code != ORIG_PASS_THROUGH && fail_if_declared(request);
    default:
      return false;
  }
}

void media_error_mark_fixed(uint32_t drive, uint64_t block, uint32_t count) {
  if (!has_entries(drive)) return;
  const block_run written = {block, count};
  note_latest_try(drive, written, false);
  const auto is_written = [=](const media_error& entry) {
    return entry.touches(drive, written) && entry.flags & verdict_flags;
  };
  const auto forget_verdict = [](const spin_guard&, media_error& entry) {
    entry.flags &= ~verdict_flags;
  };
  while (const auto was = change_one(is_written, forget_verdict)) {
    debug_printf(0, "Marking media error fixed (will re-test in bkgnd), D%03u block=0x%llX\n",
                 drive, was->block);
  }
}

void media_error_mark_unfixable(uint32_t drive, uint64_t block) {
  if (!has_entries(drive)) return;
  // A block has one entry at the most.
  const auto marked = change_one(
      [=](const media_error& entry) {
        return entry.is_in(drive, block, 1) && !(entry.flags & media_error_unfixable);
      },
      [](const spin_guard&, media_error& entry) { entry.flags |= media_error_unfixable; });
  if (marked) {
    debug_printf(0, "Marking unfixable media error D%03u block=0x%llX print_count=%u\n", drive,
                 block, 1);
  }
}

void media_error_clear_drive(uint32_t drive) {
  if (!has_entries(drive)) return;
  media_error_clear_entries(
      [=](const media_error& entry) { return entry.is_in(drive, 0, UINT64_MAX); });
}

std::optional<uint64_t> media_error_first_in(uint32_t drive, uint64_t first, uint64_t end) {
  if (!has_entries(drive)) return {};
  std::optional<uint64_t> found;
  spin_guard guard(list_lock);
  for (const media_error& entry : media_error_list) {
    if (!(entry.flags & media_error_in_use) || entry.drive != drive) continue;
    const block_run bad = entry.extent();
    if (bad.end() <= first || bad.first >= found.value_or(end)) continue;
    found = std::max(first, bad.first);
  }
  return found;
}

bool media_error_fails_reads_of(uint32_t drive, uint64_t block) {
  return is_listed_with(media_error_fails_reads, drive, block);
}

bool media_error_stands(uint32_t drive, uint64_t block) {
  if (!has_entries(drive)) return false;
  spin_guard guard(list_lock);
  return find(guard, [=](const media_error& entry) {
    return entry.touches(drive, {block, 1}) &&
           (entry.flags & media_error_fails_reads || entry.tries_for_long);
  });
}

bool media_error_is_damage(uint32_t drive, uint64_t block) {
  return is_listed_with(media_error_damaged, drive, block);
}

bool media_error_is_marked(uint32_t drive, uint64_t block) {
  if (!has_entries(drive)) return false;
  spin_guard guard(list_lock);
  return find(guard, [=](const media_error& entry) {
    return entry.is_in(drive, block, 1) && entry.flags & media_error_marked;
  });
}

void media_error_repair() {
  media_error* next = media_error_list;
  const auto is_fixable = [&](const media_error& entry) {
    return &entry >= next && entry.flags & media_error_in_use &&
           !(entry.flags & media_error_unfixable);
  };
  const auto begin_repair = [&](const spin_guard&, media_error& entry) {
    entry.flags |= media_error_in_repair;
    next = &entry + 1;
  };
  while (const auto error = change_one(is_fixable, begin_repair)) {
    if (!drive_params[error->drive].drive_present) {
      return media_error_clear_entries(
          [&](const media_error& entry) { return entry.is_in(error->drive, 0, UINT64_MAX); });
    }
    const drive_block_owner owner = find_volume_by_drive_lba(error->drive, error->block);
    if (owner.layout && !expand_unit_is_queued(owner.unit_number)) {
      return repair_entry(next[-1], *error, owner);
    }
  }
}

void media_error_list_show(uint32_t, char**) {
  uint32_t total = 0;
  {
    spin_guard guard(list_lock);
    for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
      total += drive_params[drive].media_error_count;
    }
  }
  debug_printf(0, "CHKBLK media_error_count=%u\n", total);
  if (total == 0) return;
  debug_printf(0, "Drive              Block Flags\n");
  debug_printf(0, "----- ------------------ ----\n");
  for (const media_error& listed : media_error_list) {
    const media_error entry = [&] {
      spin_guard guard(list_lock);
      return listed;
    }();
    if (entry.flags)
      debug_printf(0, " D%03u 0x%016llX 0x%02X\n", entry.drive, entry.block, entry.flags);
  }
  debug_printf(0, "\n");
}
