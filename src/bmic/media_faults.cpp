#include "src/bmic/media_faults.h"

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/random.h"
#include "src/bkgnd/pause.h"
#include "src/bmic/fault_injection.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/raid/common/reverse_lookup.h"
#include "src/resource/lreq.h"
#include "src/tasks/io_path.h"

interlocked<uint8_t> corrupt_background_media;

namespace {

enum class marking_result : uint8_t { marked, failed, no_stripe, stripe_is_locked };
enum class stripe_wait : uint8_t { give_up, wait };

// Under the lock of the stripe that the block belongs to, so that no write is under way there.
marking_result mark_block(uint32_t drive, uint64_t block, uint32_t length, uint32_t offset,
                          stripe_wait patience) {
  lreq_struct& owner = *lreq_alloc();
  drive_block_owner unit;
  uint32_t position = no_position;
  unit_range row = {};
  {
    stack_lock_guard lock;
    unit = find_volume_by_drive_lba(drive, block);
    if (unit.layout) position = raid_member_position(*unit.layout, drive);
    if (position != no_position) row = raid_member_lba_adjust(*unit.layout, position, block, 1);
  }
  marking_result result = marking_result::marked;
  uint16_t handle = 0;
  if (unit.being_moved || (unit.layout && row.length == 0)) {
    result = marking_result::no_stripe;
  } else if (unit.layout) {
    owner.volume_data = unit.layout;
    if (patience == stripe_wait::wait) {
      handle = lock_stripe_range_wait(row.start, row.length, unit.unit_number, owner);
    } else if (const std::optional<stripe_conflict> holder =
                   try_lock_stripe_range(row.start, row.length, unit.unit_number, owner, handle)) {
      result = marking_result::stripe_is_locked;
    }
  }
  if (result == marking_result::marked) {
    if (command_failed(mark_bad_permanently(drive, block, length, offset, owner))) {
      result = marking_result::failed;
    }
    if (unit.layout) unlock_stripe(unit.unit_number, handle);
  }
  lreq_free(&owner);
  return result;
}

// False after a line that says why.
bool can_be_marked(const bad_sector_parameters& wanted, uint64_t block) {
  constexpr const char* name = "bmic_mark_bad_sector";
  const uint32_t drive = wanted.drive;
  if (drive >= PALMGR.MaxDrivesOnCtlr) {
    log_error("%s: bad drive index (%u >= %u)\n", name, drive, PALMGR.MaxDrivesOnCtlr);
    return false;
  }
  if (wanted.offset + wanted.bytes_to_invert > block_size) {
    log_error("%s: D%03u block=0x%08llX bytes to invert invalid (%u+%u > %u)\n", name, drive, block,
              uint32_t{wanted.offset}, uint32_t{wanted.bytes_to_invert}, block_size);
    return false;
  }
  if (!drive_params[drive].drive_present) {
    log_error("%s: target drive (D%03u) is not present\n", name, drive);
    return false;
  }
  if (block >= drive_params[drive].blocks) {
    log_error("%s: D%03u has no block 0x%08llX\n", name, drive, block);
    return false;
  }
  return true;
}

// Now and then two that are close to each other, as on a damaged medium.
uint64_t choose_block(uint64_t blocks) {
  constexpr uint32_t reach = 1024;
  static random_numbers random;
  static uint64_t previous;  // 0: none
  if (previous == 0) {
    previous = random.next(OS_timestamp());
    return previous % blocks;
  }
  uint64_t distance;
  do {
    distance = random.next(OS_timestamp()) % (2 * reach);
  } while (distance == reach);
  return (std::exchange(previous, 0) + distance - reach) % blocks;
}

}  // namespace

handler_result bmic_mark_bad_sector(lreq_struct& request) {
  constexpr uint8_t long_block_number = 0x01;
  bad_sector_parameters wanted;
  if (!fetch(request, wanted, sense_medium_failed)) return handler_result::done;
  uint64_t block = wanted.block;
  if (!(management_cdb_of(request)[2] & long_block_number)) block = static_cast<uint32_t>(block);
  if (!can_be_marked(wanted, block)) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  const background_rest rest;
  const marking_result result =
      mark_block(wanted.drive, block, wanted.bytes_to_invert, wanted.offset, stripe_wait::give_up);
  if (result == marking_result::no_stripe) {
    log_warning("%s: desired stripe is invalid or expanding\n", "bmic_mark_bad_sector");
  } else if (result == marking_result::stripe_is_locked) {
    log_warning("%s: desired stripe is already locked\n", "bmic_mark_bad_sector");
  }
  return result == marking_result::marked ? good(request) : refuse(request, sense_medium_failed);
}

void inject_background_media_corruption() {
  constexpr uint32_t inverted_bytes = 255;
  corrupt_background_media = 0;
  if (!(IoPathVars.error_types & inject_media_errors)) return;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    const uint64_t blocks = drive_params[drive].blocks;
    if (!drive_params[drive].drive_present || blocks == 0) continue;
    if (stack_lock_guard lock; !fault_parameters.selects(drive)) continue;
    mark_block(drive, choose_block(blocks), inverted_bytes, 0, stripe_wait::wait);
  }
}
