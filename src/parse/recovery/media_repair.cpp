#include "src/parse/recovery/media_repair.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/media_errors.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/reserved_area.h"
#include "src/drive/common/write_cache.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/parse/error_task.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/parse/recovery/error_resolution.h"
#include "src/parse/recovery/long_tries.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/parse/recovery/sector_locks.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/raid/common/raid_methods.h"
#include "src/raid/common/redundancy.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/timeout_ladder.h"

namespace {

constexpr uint32_t most_listed_blocks = std::extent_v<decltype(ris_remap::block_to_remap)>;
constexpr uint64_t nothing_saved = UINT64_MAX;  // in `block_saved`
constexpr uint32_t command_attempts = 3;
constexpr uint32_t rewrite_attempts = 8;

// The unit of the latest repair. Guarded by the stack lock.
std::optional<uint32_t> last_repaired_unit;

ris_remap& remap() { return global_ris->array.remap; }

bool is_read(uint8_t opcode) { return opcode == SCSI_READ_10 || opcode == SCSI_READ_16; }

// The search for the first bad block.

// With read-ahead the drive would fail reads of good blocks for the bad one behind them.
void set_read_ahead(uint32_t drive, bool allowed) {
  interlocked<uint8_t>& status = drive_params[drive].write_cache_status;
  if (allowed) {
    status &= ~disable_read_ahead_requested;
  } else {
    status |= disable_read_ahead_requested;
  }
  drive_set_write_cache(drive, {recovery().work_buffer, recovery_work_sectors * block_size},
                        recovery().logical);
}

bool block_is_unrecovered(uint32_t drive, uint64_t block) {
  const uint8_t status = internal_command_retry(
      drive_read_command(drive, block, recovery().work_buffer, drive_block_size(drive)), 1);
  const decoded_sense sense = preq_decode_sense(*recovery().own);
  return command_failed(status) && sense.key == sense_medium_error &&
         sense.asc == asc_unrecovered_read;
}

std::optional<uint64_t> read_block_by_block(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const uint64_t first = cdb_lba(request);
  const uint64_t end = first + cdb_blocks(request);
  for (uint64_t block = first; block < end && drive_params[drive].drive_present; block++) {
    if (block_is_unrecovered(drive, block)) return block;
    if (time_is_left_for(request)) continue;
    debug_printf(0,
                 "D%03u took too long to find LBA of 1st unrecovered error so returning without "
                 "finding it; start=0x%llx, curr=0x%llx, end=0x%llx\n",
                 drive, first, block, end);
    break;
  }
  return {};
}

// The reassign method: the drive gives the blocks new places, and gets their saved data back.

struct reassignment {
  uint32_t drive;
  logical_cfg& unit;
  uint8_t parity_group;
  bool restores_data;  // only a read leaves data to be restored: a write brings its own
  uint64_t first;      // of the range in which further bad blocks are believed
  uint64_t last;
  uint32_t listed;  // entries of `block_to_remap`
};

uint32_t saved_copy_sector(uint32_t entry) { return reserved_saved_blocks + entry; }

uint8_t read_saved_copy(uint32_t drive, uint32_t entry, void* buffer) {
  return ris_read_drive_region(drive, saved_copy_sector(entry), drive_block_size(drive), buffer,
                               recovery_take_own_request(), *recovery().logical, ris_read::plain);
}

// Into the recovery buffer.
bool obtain_block(const reassignment& repair, uint64_t block) {
  if (!command_failed(drive_read_block(repair.drive, block))) return true;
  const auto regenerate = raid_methods_of(repair.unit).regenerate_sector;
  return regenerate && !command_failed(regenerate(repair.drive, block, repair.parity_group,
                                                  repair.unit, nullptr));
}

// Once the image says so, a start after a power cut writes the copy into the unit unseen: it has to
// be on the medium first, and right.
bool save_copy(uint32_t drive, uint32_t entry) {
  const uint32_t length = drive_block_size(drive);
  const internal_command_desc flush = {.opcode = SCSI_SYNC_CACHE_10, .drive = drive};
  return !command_failed(ris_write_drive_region(drive, saved_copy_sector(entry), length,
                                                recovery().buffer, *recovery().logical)) &&
         !command_failed(internal_command_retry(flush, command_attempts)) &&
         !command_failed(read_saved_copy(drive, entry, recovery().work_buffer)) &&
         memcmp(recovery().work_buffer, recovery().buffer, length) == 0;
}

// False when the data of the newest listed block can't be had, or can't be kept.
bool save_pending_block(const reassignment& repair) {
  const uint32_t entry = repair.listed - 1;
  const uint64_t block = remap().block_saved[entry];
  if (block != nothing_saved && !(obtain_block(repair, block) && save_copy(repair.drive, entry))) {
    return false;
  }
  remap().bad_blocks = static_cast<uint16_t>(repair.listed);
  save_ris();
  return true;
}

uint8_t send_reassign_blocks(const reassignment& repair) {
  constexpr uint8_t long_lba = 0x02;
  constexpr uint32_t header_length = 4;
  // Other drives reassign a block by themselves when it is written.
  if (!drive_speaks_scsi(repair.drive)) return 0;
  const bool long_list = drive_params[repair.drive].blocks > UINT32_MAX;
  uint8_t* const list = recovery().work_buffer;
  uint32_t length = header_length;
  for (const uint64_t block : std::span(remap().block_to_remap, repair.listed)) {
    if (long_list) {
      to_bytes<be64>(list + length, block);
    } else {
      to_bytes<be32>(list + length, static_cast<uint32_t>(block));
    }
    length += long_list ? 8 : 4;
  }
  to_bytes<be32>(list, length - header_length);
  return internal_command_retry({.opcode = SCSI_REASSIGN_BLOCKS,
                                 .drive = repair.drive,
                                 .options = long_list ? long_lba : uint8_t{0},
                                 .buffer = list,
                                 .length = length},
                                1);
}

// False for a block that the drive has no business to name.
bool list_further_block(reassignment& repair, uint64_t block) {
  if (block < repair.first || block > repair.last) return false;
  media_error_mark_fixed(repair.drive, block, 1);
  uint64_t* const list = remap().block_to_remap;
  uint64_t* const end = list + repair.listed;
  uint64_t* const place = std::lower_bound(list, end, block);
  if (place != end && *place == block) return false;
  std::copy_backward(place, end, end + 1);
  *place = block;
  remap().block_saved[repair.listed++] = repair.restores_data ? block : nothing_saved;
  return true;
}

// A block that doesn't get its data back must not serve whatever it holds now. False when any
// didn't.
bool rewrite_listed_bad_blocks(uint32_t drive) {
  bool all_rewritten = true;
  for (uint32_t entry = 0; entry < remap().bad_blocks; entry++) {
    const uint64_t block = remap().block_saved[entry];
    if (block == nothing_saved) continue;
    if (command_failed(read_saved_copy(drive, entry, recovery().buffer)) ||
        command_failed(drive_write_block(drive, block))) {
      all_rewritten = false;
      mark_bad_permanently(drive, block, 0, 0, *recovery().logical);
    }
  }
  return all_rewritten;
}

repair_result rewrite_and_report(uint32_t drive, repair_result if_rewritten) {
  return rewrite_listed_bad_blocks(drive) ? if_rewritten : repair_result::failed;
}

// The drive may meet further bad blocks while it moves the listed ones; each joins the list.
repair_result reassign_listed_blocks(reassignment& repair) {
  while (true) {
    if (remap().bad_blocks < repair.listed && !save_pending_block(repair)) {
      media_error_mark_unfixable(repair.drive, remap().block_saved[repair.listed - 1]);
      return rewrite_and_report(repair.drive, repair_result::data_lost);
    }
    if (!command_failed(send_reassign_blocks(repair))) {
      return rewrite_and_report(repair.drive, repair_result::repaired);
    }
    const decoded_sense sense = preq_decode_sense(*recovery().own);
    if (sense.key != sense_medium_error || !asc_names_bad_block(sense.asc)) {
      return repair_result::failed;
    }
    if (repair.listed == most_listed_blocks) {
      return rewrite_and_report(repair.drive, repair_result::data_lost);
    }
    if (!list_further_block(repair, sense.information)) return repair_result::failed;
  }
}

// The rewrite method: the drive reassigns a physical block when it is written whole.

// Into the regeneration buffer, by presenting the blocks to the RAID level as a read that failed.
uint8_t regenerate_run(const preq_struct& failed, block_run run, uint64_t bad_block,
                       logical_cfg& unit) {
  const auto recover_read = raid_methods_of(unit).recover_read;
  const uint32_t position = raid_member_position(unit, failed.actual_drive);
  if (!recover_read || position == no_position) return FATAL_ERROR;

  preq_struct& read = *recovery().second;
  recovery_copy_request(read, failed);
  recovery_release_copy(read);
  read.logical = failed.logical;
  read.drive = unit.drive_map[position];
  read.block = run.first;
  set_block_sense(read, {sense_medium_error, asc_unrecovered_read, 0}, bad_block);
  read.driver_status = FATAL_ERROR;
  build_cdb(SCSI_READ_10, read, run.first, run.count, transfer_own_buffer);
  const uint32_t length = run.count * drive_block_size(failed.actual_drive);
  read.transfer.sg[0] = {reinterpret_cast<uint64_t>(recovery().regeneration_buffer), length, 0};
  read.transfer.sg_count = 1;
  read.transfer.sg_offset = 0;
  read.transfer.bytes_to_transfer = length;
  read.transfer.buffer_size = length / block_size;
  bool redundant_write = false;
  recover_read(read, failed.logical->unit, unit, redundant_write);
  return read.driver_status;
}

uint8_t regenerate_block(const preq_struct& failed, uint64_t block, logical_cfg& unit) {
  const auto regenerate = raid_methods_of(unit).regenerate_sector;
  if (!regenerate) return FATAL_ERROR;
  const uint32_t drive = failed.actual_drive;
  const uint8_t status = regenerate(drive, block, failed.parity_group_number, unit, nullptr);
  memcpy(recovery().regeneration_buffer, recovery().buffer, drive_block_size(drive));
  return status;
}

// The physical block if it may be written whole, else the bad block alone. An issuer that locks its
// stripes itself is only known to hold the blocks that it asked for.
block_run blocks_to_rewrite(const preq_struct& failed, uint64_t bad_block,
                            const logical_cfg& unit) {
  const uint32_t drive = failed.actual_drive;
  const block_run whole = physical_block_of(drive, bad_block);
  const block_run used = without_blocks_behind(unit, whole);
  const bool fits =
      whole.count * drive_block_size(drive) <= regeneration_buffer_sectors * block_size &&
      may_be_written_whole(drive, whole, unit);
  const bool is_safe =
      !(request_type_of(failed) & req_own_stripe_locks) || blocks_of(failed).contains(used);
  return fits && is_safe ? whole : block_run{bad_block, 1};
}

// Into the regeneration buffer. Narrows `run` to the bad block itself when only that can be had.
uint8_t obtain_run(const preq_struct& failed, uint64_t bad_block, block_run& run,
                   logical_cfg& unit) {
  const uint32_t drive = failed.actual_drive;
  uint8_t status = FATAL_ERROR;
  const bool drive_could_read_it = preq_decode_sense(failed).key == sense_recovered_error;
  // Asked for many blocks, a drive may name a good one in front of the bad one. That mustn't be
  // made from parity, which may be wrong after a power cut.
  const bool may_be_good = is_drive_read(failed) && is_parity_level(unit.fault_tolerance_mode) &&
                           !media_error_fails_reads_of(drive, bad_block);
  if (drive_could_read_it || may_be_good) {
    status =
        internal_command_retry(drive_read_command(drive, run.first, recovery().regeneration_buffer,
                                                  run.count * drive_block_size(drive)),
                               command_attempts);
  }
  if (command_failed(status) && run.count > 1) {
    zero_blocks(recovery().regeneration_buffer, run.count);  // for those behind the unit's end
    status = regenerate_run(failed, without_blocks_behind(unit, run), bad_block, unit);
  }
  if (command_failed(status)) {
    run = {bad_block, 1};
    status = regenerate_block(failed, bad_block, unit);
  }
  return status;
}

// After a write of a repair has failed. The drive's units wait for the repair, so there are no
// more tries if the drive hangs. Beside a read it may only have tried for long to read that.
bool hangs_at_writes(uint32_t drive) {
  const preq_struct& write = *recovery().own;
  return write.iop_error == SMGR_ERR_CMD_TMO && !(write.abort_on_timeout & preq_beside_read) &&
         keeps_timing_out_alone(drive) && !removal_loses_data(drive);
}

repair_result write_bad_listed_sectors(const preq_struct& failed, uint64_t bad_block,
                                       logical_cfg& unit) {
  constexpr const char* function = "write_bad_listed_sectors";
  const uint32_t drive = failed.actual_drive;
  block_run run = blocks_to_rewrite(failed, bad_block, unit);
  if (!is_drive_read(failed)) {
    const bool brings_all = blocks_of(failed).contains(run);
    if (brings_all || !is_drive_write(failed)) return repair_result::repaired;
  }
  if (unit.fault_tolerance_mode >= raid_method_table.size()) return repair_result::failed;
  sector_locks rest;
  switch (rest.take(failed, unit, run)) {
    case rest_of_sector::at_rest:
      break;
    case rest_of_sector::being_written:
      return repair_result::postponed;
    case rest_of_sector::damaged_elsewhere:
      return repair_result::data_lost;
  }
  const uint32_t whole = run.count;
  uint8_t status = obtain_run(failed, bad_block, run, unit);
  const bool obtained = !command_failed(status);
  const bool was_damaged = media_error_is_damage(drive, bad_block);  // the write clears that
  for (uint32_t attempt = 0; obtained && attempt < rewrite_attempts; attempt++) {
    if (!drive_params[drive].drive_present) break;  // the next drive there may have other data
    status =
        internal_command_retry(drive_write_command(drive, run.first, recovery().regeneration_buffer,
                                                   run.count * drive_block_size(drive)),
                               command_attempts);
    if (!command_failed(status)) {
      media_error_mark_fixed(drive, bad_block, 1);
      remap().remapped_blocks[drive]++;
      return repair_result::repaired;
    }
    if (hangs_at_writes(drive)) break;
  }
  debug_printf(0, "%s: pblock %s failed D%03u block=0x%llX bad_block=0x%llx count=%u status=%08X\n",
               function, obtained ? "write" : "regen", drive, run.first, bad_block, run.count,
               status);
  if (obtained && run.count == whole) return repair_result::failed;
  // The drive may want the whole physical block, some of which is lost. Then that is as bad as
  // before, and the drive would try for as long to read it.
  const bool is_refused = obtained && preq_decode_sense(*recovery().own).key == sense_medium_error;
  if (was_damaged && is_refused) {
    // Always in the same entry: the repair of one block would clear the entry of another, and the
    // background would try them in turn for ever.
    media_error_log_add(drive, physical_block_of(drive, bad_block).first,
                        media_error_fails_reads | media_error_damaged | media_error_unfixable);
  }
  media_error_mark_unfixable(drive, bad_block);
  return repair_result::data_lost;
}

bool takes_rewrite_method(uint32_t drive) {
  // Without REASSIGN BLOCKS there is no moment at which the drive has lost the block's data.
  if (!drive_speaks_scsi(drive)) return true;
  // The image on the drives may still point to the saved copy of the last repair, which the other
  // method would overwrite.
  if (last_repaired_unit && ris_writes_are_held(*last_repaired_unit)) return true;
  if (pal_device(drive).DeviceType == device_SAS &&
      drive_get_phy_rate_limit(drive, 0) == link_rate_12) {
    return true;
  }
  return drive_block_size(drive) == 4096 && (drive_is_held_4k(drive) || drive_is_held_zoned(drive));
}

repair_result reassign_described_blocks(uint8_t opcode, logical_cfg& cfg, uint64_t first,
                                        uint64_t last, uint32_t parity_group) {
  reassignment repair = {.drive = remap().drive_to_remap,
                         .unit = cfg,
                         .parity_group = static_cast<uint8_t>(parity_group),
                         .restores_data = is_read(opcode),
                         .first = first,
                         .last = last,
                         .listed = std::max<uint32_t>(remap().bad_blocks, 1)};
  // At a start the record comes from the drives.
  const auto in_range = [=](uint64_t block) {
    return block == nothing_saved || (block >= first && block <= last);
  };
  const bool sound = std::ranges::all_of(std::span(remap().block_saved, repair.listed), in_range);

  const repair_result result = sound ? reassign_listed_blocks(repair) : repair_result::data_lost;
  if (result == repair_result::repaired) {
    remap().remapped_blocks[repair.drive] += static_cast<uint16_t>(repair.listed);
  }
  return result;
}

// Resumed after newer writes to the block, the repair would bring its old data back.
void end_repair(uint32_t unit) {
  remap().remap_interrupted = 0;
  last_repaired_unit = unit;
  ris_hold_writes_until_saved(unit);
  save_ris();
}

}  // namespace

bool find_first_unrecovered_lba(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const decoded_sense sense = preq_decode_sense(request);
  // A SATA drive that fails the second try as well may have named the wrong block.
  const bool doubtful =
      sense.key == sense_aborted_command ||
      (pal_device(drive).DeviceType == device_SATA && request_type_of(request) & req_repeated);
  if (sense.valid && !doubtful) return true;
  if (is_drive_write(request) || sense.asc != asc_unrecovered_read ||
      sense.ascq == ascq_declared_unreadable) {
    return sense.valid;
  }

  set_read_ahead(drive, false);
  const std::optional<uint64_t> block = read_block_by_block(request);
  set_read_ahead(drive, true);
  if (!block) return sense.valid;
  set_block_sense(request, {sense.key, sense.asc, sense.ascq}, *block);
  log_alert("PR 0x%08p D%03u Unrecovered read LBA=0x%llX\n", &request, drive, *block);
  return true;
}

repair_result recover_media_error(uint32_t drive, uint64_t block, preq_struct& request,
                                  uint32_t unit, logical_cfg& cfg) {
  stack_lock_guard lock;
  if (takes_rewrite_method(drive)) return write_bad_listed_sectors(request, block, cfg);
  ris_remap& record = remap();
  record.remap_interrupted = 1;
  record.remap_interrupted_unit = static_cast<uint8_t>(unit);
  record.remap_interrupted_expand_old_unit = &cfg != &ris_unit(unit);
  record.drive_to_remap = static_cast<uint16_t>(drive);
  record.block_to_remap[0] = block;
  record.block_saved[0] = is_drive_read(request) ? block : nothing_saved;
  record.bad_blocks = 0;

  const uint32_t first_snapshot = ris_next_snapshot();
  const uint64_t first = cdb_lba(request);
  const repair_result result =
      reassign_described_blocks(request.scsi_cdb[0], cfg, first, first + cdb_blocks(request) - 1,
                                request.parity_group_number);
  if (result == repair_result::repaired || ris_next_snapshot() != first_snapshot) {
    end_repair(unit);
  } else {
    // No image tells a start of it. A lost block is tried again in each pass of a surface scan.
    record.remap_interrupted = 0;
  }
  return result;
}

repair_result pblock_regen(uint8_t opcode, uint32_t unit, logical_cfg& cfg, uint64_t first,
                           uint64_t last, uint32_t parity_group) {
  stack_lock_guard lock;
  const repair_result result = reassign_described_blocks(opcode, cfg, first, last, parity_group);
  end_repair(unit);
  return result;
}

void handle_ure_overwrite(preq_struct& request) {
  const lreq_struct& parent = *request.logical;
  const logical_cfg* unit = parent.volume_data;
  if (request.code.originator_code != ORIG_HOST_IO || !unit) return;
  if (unit->volume_state == volume_FAILED) return;
  if (parent.command != BMIC_WRITE && parent.command != BMIC_WRITE_TO_MEDIA) return;
  if (!is_parity_level(unit->fault_tolerance_mode)) return;
  preq_struct* const write = request.sequence;
  if (!is_drive_read(request) || !write || !is_drive_write(*write)) return;

  const bool unreadable = preq_decode_sense(request).key == sense_medium_error;
  if (write->operation_type == DISK_OPERATION) {
    debug_printf(0, "QPSR: URE overwrite handling triggered.\n");
    write->operation_type = RECOVER_OPERATION_POTENTIAL;
  } else if (write->operation_type < RECOVER_OPERATION) {
    return;
  }
  if (unreadable) write->operation_type = RECOVER_OPERATION;
  request.driver_status = NON_FATAL_ERROR;
}
