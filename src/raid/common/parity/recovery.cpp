// What the ERROR task does with parity: any strip of a row is the XOR of the others.
#include <algorithm>
#include <cstring>
#include <optional>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/rebuild.h"
#include "src/cli/print/debug_print.h"
#include "src/core/read_write_cdb.h"
#include "src/core/scatter_gather.h"
#include "src/core/sense_data.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/drive_params.h"
#include "src/parse/error_task.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/error_resolution.h"
#include "src/parse/recovery/long_tries.h"
#include "src/parse/recovery/media_repair.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/raid/common/members.h"
#include "src/raid/common/parity/operations.h"
#include "src/raid/common/parity/piece.h"
#include "src/raid/common/raid5.h"
#include "src/raid/common/redundancy.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/runtime/lockup.h"

namespace {

constexpr uint32_t regeneration_attempts = 2;
constexpr uint32_t store_attempts = 3;

uint32_t recovered_xor_reads;  // guarded by the stack lock

struct regeneration_outcome {
  uint8_t status = FATAL_ERROR;
  bool met_medium_error = false;
};

bool serves_blocks(const logical_cfg& unit, uint32_t drive, uint32_t member, uint64_t first,
                   uint32_t count) {
  return unit.drive_state[drive] == drive_good ||
         rebuild_is_past_locked(unit, drive, member, first, count);
}

// Empty when one of the other members has no drive with its blocks.
request_chain build_member_reads(const preq_struct& failed, const logical_cfg& unit,
                                 uint32_t position) {
  const uint32_t count = cdb_blocks(failed);
  request_chain reads;
  for (const uint32_t other : other_group_positions(unit, position)) {
    const uint16_t member = unit.drive_map[other];
    const uint16_t drive = service_of(unit, member).reader();
    if (!serves_blocks(unit, drive, member, cdb_lba(failed), count)) return {};
    preq_struct& read = *recovery().member[reads.length];
    preq_reset(&read);
    clear_physical(read, *recovery().logical, ORIG_INTERNAL_COMMAND);
    address_physical(read, BMIC_READ, drive, cdb_lba(failed), count);
    use_buffer(read, recovery().area + reads.length * count * block_size, nullptr);
    reads.append(read);
  }
  return reads;
}

// Leaves the failed request's data at the start of the recovery area.
regeneration_outcome regenerate_range(const preq_struct& failed, uint32_t unit_number,
                                      logical_cfg& unit, uint32_t position) {
  regeneration_outcome outcome;
  for (uint32_t i = 0; i < regeneration_attempts && command_failed(outcome.status); i++) {
    const request_chain reads = build_member_reads(failed, unit, position);
    if (reads.length == 0) break;
    run_recovery_reads(reads, failed, unit_number, unit);

    outcome.status = 0;
    const void* strips[recovery_member_requests];
    const void** strip = strips;
    for (const preq_struct* read = reads.first; read; read = read->next_request) {
      *strip++ = reinterpret_cast<const void*>(read->transfer.sg[0].address);
      if (!has_failed(*read)) continue;
      outcome.status |= read->driver_status;
      outcome.met_medium_error |= preq_decode_sense(*read).key == sense_medium_error;
    }
    if (command_failed(outcome.status)) continue;
    HalDmaSoftParity(recovery().area, {strips, reads.length}, cdb_blocks(failed) * block_size);
  }
  return outcome;
}

bool reports_medium_error(const preq_struct& failed) {
  return has_sense_data(failed) && preq_decode_sense(failed).key == sense_medium_error;
}

// The first block that the drive couldn't read, if it says so.
std::optional<uint64_t> named_block(const preq_struct& failed, block_run asked) {
  if (!reports_medium_error(failed)) return {};
  const decoded_sense sense = preq_decode_sense(failed);
  if (sense.valid && asked.contains(sense.information)) return sense.information;
  if (asked.count == 1) return asked.first;
  return {};
}

// New parity will count on this data, and the old one may not fit it.
bool makes_parity_anew(const preq_struct& read, const logical_cfg& unit) {
  return read.sequence && is_drive_write(*read.sequence) &&
         !raid5_parity_is_trusted(*read.logical, unit);
}

// The write that the read belongs to replaces the blocks next, so they only go into the new parity.
// With regenerated ones that is right whatever the old parity was.
bool is_replaced_next(const preq_struct& read) {
  for (const preq_struct* next = read.sequence; next; next = next->next_request) {
    if (is_drive_write(*next) && next->drive == read.drive &&
        blocks_of(*next).contains(blocks_of(read))) {
      return true;
    }
  }
  return false;
}

// The parity may not be initialised yet, or be wrong after a power cut. So only what the member
// can't read is taken from it, though a scratch may take minutes: the rest replaces its regenerated
// data in the recovery area. False: some blocks are still regenerated ones.
bool prefer_readable_blocks(const preq_struct& failed, const logical_cfg& unit, bool try_each) {
  const block_run all = blocks_of(failed);
  if (!try_each && (!reports_medium_error(failed) || all.count == 1)) return false;
  uint8_t* const scratch = recovery().area + all.count * block_size;
  // The drive that failed the read may have been replaced since, and may be while we wait.
  const uint16_t drive = service_of(unit, failed.drive).reader();
  const auto read = [&](block_run run) {
    if (command_failed(drive_read_run(drive, run, scratch))) return false;
    memcpy(recovery().area + (run.first - all.first) * block_size, scratch, run.count * block_size);
    return true;
  };
  std::optional<uint64_t> bad;
  if (drive == failed.actual_drive) bad = named_block(failed, all);
  uint32_t most = all.count;
  uint32_t regenerated = 0;
  block_run skipped = {};  // the latest of them, side by side
  for (uint64_t block = all.first; block < all.end();) {
    if (block == bad) {
      if (skipped.end() != block) skipped = {block, 0};
      skipped.count++;
      regenerated++;
      block++;
      continue;
    }
    uint64_t end = bad && *bad > block ? *bad : all.end();
    // Bad blocks often lie side by side, and may take the drive long. Asked for one physical block,
    // it surely names the right one.
    if (skipped.count && skipped.end() == block) {
      end = std::min(end, physical_block_of(drive, block).end());
    }
    const block_run run = {block, std::min(static_cast<uint32_t>(end - block), most)};
    if (drive != service_of(unit, failed.drive).reader() ||
        !serves_blocks(unit, drive, failed.drive, run.first, run.count)) {
      return false;
    }
    if (read(run)) {
      block = run.end();
      most = all.count;
      continue;
    }
    if (!reports_medium_error(*recovery().own)) return false;  // the drive has worse trouble
    const std::optional<uint64_t> named = named_block(*recovery().own, run);
    if (!named) {
      most = run.count / 2;
      continue;
    }
    // Asked for many blocks, the drive may have named a good one in front of this bad one.
    if (skipped.count && !physical_block_of(drive, skipped.first).contains(*named)) {
      if (read(skipped)) regenerated -= skipped.count;
      skipped = {};
    }
    bad = named;
  }
  return regenerated == 0;
}

// Puts the data where the drive would have put it. The read's completion follows, and XORs the data
// if it has to.
bool deliver_regenerated_data(preq_struct& failed) {
  const physical_transfer& transfer = failed.transfer;
  const uint32_t bytes = cdb_blocks(failed) * block_size;
  if (failed.xor_read && ++recovered_xor_reads < 100 && recovered_xor_reads % 10 == 0) {
    debug_printf(0, "\nRRP: XOR path. failed=%p, cnt=%d\n", &failed, recovered_xor_reads);
  }
  if (transfer.sg_count == 1 && transfer.host_sg_flags == 0) {
    memcpy(reinterpret_cast<void*>(transfer.sg[0].address), recovery().area, bytes);
    return true;
  }
  return copy_sg_data(*failed.logical, recovery().area, bytes, transfer.sg_offset, copy_to_list) ==
         0;
}

void fail_unless_needed(uint32_t drive, failure_reason reason) {
  if (drive_params[drive].drive_present && !drive_is_gone(drive) && !removal_loses_data(drive)) {
    fail_device(drive, nullptr, reason);
  }
}

// A drive takes no write that covers only a part of a damaged physical block. So those at both ends
// are first repaired whole.
repair_result store_regenerated_data(preq_struct& read, logical_cfg& unit, uint32_t drive) {
  constexpr uint32_t most_damaged_ends = 2;
  const physical_transfer& transfer = read.transfer;
  const internal_command_desc write =
      drive_write_command(drive, cdb_lba(read), reinterpret_cast<void*>(transfer.sg[0].address),
                          transfer.bytes_to_transfer);
  for (uint32_t repairs = 0;; repairs++) {
    if (!command_failed(internal_command_retry(write, store_attempts))) {
      return repair_result::repaired;
    }
    const std::optional<uint64_t> damaged = named_block(*recovery().own, blocks_of(read));
    if (!damaged || repairs == most_damaged_ends) return repair_result::failed;
    const repair_result result =
        recover_media_error(drive, *damaged, read, read.logical->unit, unit);
    if (result != repair_result::repaired) return result;
  }
}

// False: the drive is gone, and nobody knows yet whether it comes back with what it had; or a unit
// can't do without it; or the rest of a damaged physical block is lost.
bool store_or_give_drive_up(preq_struct& read, logical_cfg& unit, uint32_t drive) {
  const uint8_t state = unit.drive_state[drive];
  if (state != drive_good && state != drive_rebuilding) return true;
  const repair_result result = store_regenerated_data(read, unit, drive);
  if (result != repair_result::failed) return result == repair_result::repaired;
  fail_unless_needed(drive, failure_error_task_gave_up);
  return unit.drive_state[drive] == drive_failed;
}

// Where the old parity doesn't fit, the member may hold something else than what that has given for
// it. So it takes this data, or it goes.
bool member_takes_regenerated_data(preq_struct& read, logical_cfg& unit) {
  const member_service service = service_of(unit, read.drive);
  // Otherwise the member gets the data when it is rebuilt.
  if (!serves_blocks(unit, service.reader(), read.drive, cdb_lba(read), cdb_blocks(read)))
    return true;
  return store_or_give_drive_up(read, unit, service.substitute) &&
         (service.substitute == service.member ||
          store_or_give_drive_up(read, unit, service.member));
}

// A read of a lost member, for a write, met a bad block on another one. The write may be the very
// thing that heals it, so it goes ahead, with its parity made block by block.
void let_write_overwrite_bad_block(const preq_struct& failed) {
  preq_struct* const write = failed.sequence;
  if (failed.iop_error != SMGR_ERR_NOT_SENT || failed.code.originator_code != ORIG_HOST_IO) return;
  if (!write || !is_drive_write(*write)) return;
  write->operation_type = RECOVER_OPERATION;
  debug_printf(0, "RRP: URE overwrite handling triggered\n");
}

bool is_member(const logical_cfg& unit, uint32_t drive) {
  return std::ranges::count(unit.members(), drive) != 0;
}

// A spare may take a lost member's place in the unit at any time. The writes keep the old name.
bool is_written_to_member(const logical_cfg& unit, const preq_struct* writes, uint32_t member,
                          uint64_t block, uint64_t& address) {
  uint32_t name = member;
  if (!service_of(unit, member).has_data()) {
    for (const preq_struct* write = writes; write; write = write->next_request) {
      if (!is_member(unit, write->drive)) name = write->drive;
    }
  }
  return is_block_in_write_sequence(name, block, writes, address);
}

// False: the chain writes no such block.
bool xor_pending_data(const logical_cfg& unit, const preq_struct* writes, uint32_t member,
                      uint64_t block) {
  uint64_t address;
  if (!is_written_to_member(unit, writes, member, block, address)) return false;
  const bool bus_address = writes->transfer.host_sg_flags != 0;
  HalDmaSoftXor(recovery().buffer,
                bus_address ? OS_phys_to_virt(address) : reinterpret_cast<void*>(address),
                block_size);
  return true;
}

uint8_t xor_stored_data(const logical_cfg& unit, uint32_t member, uint64_t block) {
  const uint16_t drive = service_of(unit, member).reader();
  if (!serves_blocks(unit, drive, member, block, 1)) return FATAL_ERROR;
  return drive_read_block(drive, block, block_read::xor_into_buffer);
}

uint8_t modify_old_parity(const logical_cfg& unit, uint32_t position, uint64_t block,
                          const preq_struct* writes) {
  const uint16_t drive = service_of(unit, unit.drive_map[position]).reader();
  if (media_error_fails_reads_of(drive, block)) return FATAL_ERROR;
  uint8_t status = drive_read_block(drive, block);
  for (const uint32_t other : other_group_positions(unit, position)) {
    const uint16_t member = unit.drive_map[other];
    if (!command_failed(status) && xor_pending_data(unit, writes, member, block)) {
      status = xor_stored_data(unit, member, block);
    }
  }
  return status;
}

// The new parity by read-modify-write, for a row whose bad block is not among the written ones.
uint8_t regenerate_parity_sector_using_bow(uint32_t drive, uint64_t block, const logical_cfg& unit,
                                           const preq_struct* writes) {
  const uint32_t position = raid_member_position(unit, drive);
  if (position == no_position) return FATAL_ERROR;  // a spare has just taken its place
  const uint64_t row = (block - unit.offset_to_data) / unit.strip_size;
  if (position % unit.drives_per_parity_group != get_parity_drive_index(unit, row)) {
    debug_printf(0, "RPSUBOW: Didn't find drive in volume!!\n");
    lock_up(LOCKUP_UNEXPECTED_PROGRAM_ERROR,
            {"regenerate_parity_sector_using_bow", "src/raid/common/parity", __LINE__});
  }
  uint8_t status = FATAL_ERROR;
  for (uint32_t i = 0; i < regeneration_attempts && command_failed(status); i++) {
    status = modify_old_parity(unit, position, block, writes);
  }
  return status;
}

// Parity that is not known must not be read later, nor what the drive has instead of it. False: it
// is not known, or the drive doesn't take it.
bool store_parity_block(const logical_cfg& unit, uint32_t drive, uint64_t block, bool known) {
  if (unit.drive_state[drive] == drive_failed) return known;
  if (known && !command_failed(drive_write_block(drive, block))) return true;
  if (drive_params[drive].drive_present &&
      command_failed(mark_bad_permanently(drive, block, 0, 0, *recovery().logical)) &&
      drive_params[drive].drive_present) {
    fail_device(drive, nullptr, failure_error_task_gave_up);
  }
  return false;
}

// Such a block lives on in the parity alone.
bool writes_to_lost_member(const logical_cfg& unit, const preq_struct* writes, uint64_t block) {
  return std::ranges::any_of(unit.members(), [&](uint16_t member) {
    uint64_t address;
    return !service_of(unit, member).has_data() &&
           is_written_to_member(unit, writes, member, block, address);
  });
}

// Nobody judges the drives by the commands of this task. One that doesn't answer would cost each of
// the blocks some seconds.
void give_silent_drive_up(uint32_t since) {
  constexpr uint32_t longest_silence = 30 * ticks_per_second;
  const preq_struct& last = *recovery().own;
  const bool is_silent = last.iop_error == SMGR_ERR_SEL_TMO || last.iop_error == SMGR_ERR_CMD_TMO;
  if (is_silent && OS_time_get() - since >= longest_silence) {
    fail_unless_needed(last.actual_drive, failure_timeout);
  }
}

// The new parity of a block, into the recovery buffer. The recovery began at this time.
uint8_t obtain_parity_block(const preq_struct& parity_write, logical_cfg& unit, uint64_t block,
                            uint32_t began) {
  const uint32_t member = parity_write.drive;
  preq_struct* const writes = parity_write.sequence;
  const uint8_t status =
      regen_sector_parity(member, block, parity_write.parity_group_number, unit, writes);
  if (!command_failed(status)) return status;
  give_silent_drive_up(began);
  return regenerate_parity_sector_using_bow(member, block, unit, writes);
}

// A spare that has taken the place of the parity's drive gets the parity when it is rebuilt.
bool needs_parity(const preq_struct& parity_write, const logical_cfg& unit, uint64_t block) {
  uint64_t address;
  return is_member(unit, parity_write.drive) &&
         is_block_in_write_sequence(any_drive_of_sequence, block, parity_write.sequence, address);
}

// Marks the blocks whose parity can't be had. Many solid-state disks can't do that: found out
// before anything is written, it costs the write and not the drive.
bool drive_refuses_mark(const preq_struct& parity_write, logical_cfg& unit, uint32_t began) {
  constexpr uint32_t long_try = 10 * ticks_per_second;
  const uint32_t drive = ris_drive_for(parity_write.drive);
  const block_run range = blocks_of(parity_write);
  for (uint64_t block = range.first; block < range.end(); block++) {
    const uint32_t asked_at = OS_time_get();
    if (!needs_parity(parity_write, unit, block) ||
        !command_failed(obtain_parity_block(parity_write, unit, block, began))) {
      continue;
    }
    // Once the command's time is spent, nobody finds out which sector is bad. So each of its blocks
    // would take as long, and other units may wait for this task.
    if (OS_time_get() - asked_at >= long_try && !time_is_left_for(parity_write) &&
        unit_needs_drive(unit, drive)) {
      return true;
    }
    if (command_failed(mark_bad_permanently(drive, block, 0, 0, *recovery().logical))) {
      return drive_params[drive].drive_present;
    }
  }
  return false;
}

// The data writes follow. One whose drive is lost by then would count as done, but beside a lost
// block the parity can't stand in for it.
void expect_data_on_drives(const preq_struct& parity_write, const logical_cfg& unit) {
  for (preq_struct* write = parity_write.sequence; write; write = write->next_request) {
    write->collected.needs_its_drive = service_of(unit, write->drive).has_data();
  }
}

// Returns the status of the regeneration.
uint8_t rewrite_parity_block(const preq_struct& parity_write, logical_cfg& unit, uint64_t block,
                             uint32_t began) {
  const uint32_t member = parity_write.drive;
  const uint8_t status = obtain_parity_block(parity_write, unit, block, began);

  // A member and its substitute both get it, and marking a block overwrites the recovery buffer.
  uint8_t parity[block_size];
  memcpy(parity, recovery().buffer, block_size);
  bool stored = store_parity_block(unit, ris_drive_for(member), block, !command_failed(status));
  if (ris_drive_for(member) != member) {
    memcpy(recovery().buffer, parity, block_size);
    stored &= store_parity_block(unit, member, block, !command_failed(status));
  }

  // The data writes go on all the same: the parity of the other blocks counts on them.
  if (!stored && writes_to_lost_member(unit, parity_write.sequence, block)) {
    stack_lock_guard lock;
    parity_write.logical->status |= logical_fatal;
  }
  return status;
}

}  // namespace

void raid5_recover_read(preq_struct& failed, uint32_t unit_number, logical_cfg& unit,
                        bool& redundant_write) {
  if (is_drive_write(failed)) return recover_redundant_write(failed, unit, redundant_write);
  failed.driver_status = FATAL_ERROR;
  const uint32_t position = raid_member_position(unit, failed.drive);
  if (!is_drive_read(failed) || position == no_position) return;
  const uint32_t needed = cdb_blocks(failed) * unit.primary_drive_count;
  if (needed > recovery_area_sectors) {
    debug_printf(0, "RRP: Insufficient recovery buffer size for RAID 5 regen! (%u > %u)\n",
                 needed * block_size, recovery_area_sectors * block_size);
    return;
  }
  // A write to the row meanwhile would leave old data beside new parity. It takes the whole row, so
  // a lock on any part keeps it away.
  REQUIRE_IN_TESTS(
      stripe_is_locked(unit_number, unit, raid_drive_lba_to_row_lba(cdb_lba(failed), unit),
                       raid_blocks_per_member_row(unit)),
      LOCKUP_REQ_INVALID_INTERNAL);
  const regeneration_outcome outcome = regenerate_range(failed, unit_number, unit, position);
  if (!command_failed(outcome.status)) {
    const bool parity_follows = makes_parity_anew(failed, unit);
    const bool is_settled =
        is_replaced_next(failed) || prefer_readable_blocks(failed, unit, parity_follows);
    if (deliver_regenerated_data(failed) &&
        (!parity_follows || is_settled || member_takes_regenerated_data(failed, unit))) {
      failed.driver_status = NON_FATAL_ERROR;
    }
    return;
  }
  failed.driver_status = outcome.status;
  recovery().member_medium_error |= outcome.met_medium_error;
  if (outcome.met_medium_error) let_write_overwrite_bad_block(failed);
}

uint8_t regen_sector_parity(uint32_t drive, uint64_t block, uint8_t, logical_cfg& unit,
                            preq_struct* pending_writes) {
  const uint32_t position = raid_member_position(unit, drive);
  if (position == no_position || !in_member_extent(unit, block)) return FATAL_ERROR;
  if (!pending_writes && read_block_from_twin(unit, position, drive, block)) return 0;
  zero_blocks(recovery().buffer, 1);
  uint8_t status = 0;
  for (const uint32_t other : other_group_positions(unit, position)) {
    const uint16_t member = unit.drive_map[other];
    if (xor_pending_data(unit, pending_writes, member, block)) continue;
    status = xor_stored_data(unit, member, block);
    if (command_failed(status)) break;
  }
  return status;
}

void raid5_regenerate_parity_range(preq_struct& parity_write) {
  if (!is_drive_write(parity_write) || parity_write.drive != parity_write.parity_drive) return;
  logical_cfg& unit = *parity_write.logical->volume_data;
  expect_data_on_drives(parity_write, unit);
  const uint64_t first = cdb_lba(parity_write);
  const uint32_t count = cdb_blocks(parity_write);
  debug_printf(0, "RPS: Regenerating parity, D%03u 0x%llX/%04X\n", parity_write.actual_drive, first,
               count);
  const uint32_t began = OS_time_get();
  const bool is_refused = drive_refuses_mark(parity_write, unit, began);
  const uint64_t end = is_refused ? first : first + count;
  uint8_t status = 0;
  for (uint64_t block = first; block < end && unit.volume_state != volume_FAILED; block++) {
    if (needs_parity(parity_write, unit, block)) {
      status |= rewrite_parity_block(parity_write, unit, block, began);
    }
  }
  const bool has_failed = is_refused || unit.volume_state == volume_FAILED;
  parity_write.driver_status = has_failed ? FATAL_ERROR : NON_FATAL_ERROR;
  // A drive that is just being pulled refuses everything. Once its removal has been dealt with, the
  // write does without it.
  const bool is_gone = is_refused && drive_is_gone(ris_drive_for(parity_write.drive));
  if (is_gone && unit.volume_state != volume_FAILED) parity_write.driver_status |= RETRY;
  debug_printf(0, "RPS: status=0x%02X driver_status=0x%02X\n", status, parity_write.driver_status);
}
