// One iteration: read through the old layout into the preserved buffer, written through the new
// one.
#include <algorithm>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/expand/steps.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/parse/dispatch.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/memory.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/runtime/task_table.h"

lreq_struct* expand_lreq;

namespace {

constexpr uint32_t most_skips_at_once = 8192;
constexpr uint32_t skips_between_yields = 2048;
constexpr uint32_t most_unreadable_blocks = 8;
constexpr uint32_t usual_request_blocks = 2048;
constexpr uint32_t tail_blocks = 2048;
constexpr uint8_t retries = 3;

uint32_t skipped_iterations;  // only the background task uses it

logical_cfg& layout_for(uint8_t command) {
  return command == BMIC_READ ? ris_previous_unit(xp.unit) : ris_unit(xp.unit);
}

void prepare_request(lreq_struct& request, uint8_t command) {
  request.unit = xp.unit;
  request.command = command;
  request.volume_data = &layout_for(command);
  request.request_type =
      req_unit | req_transformation | req_task_waits | req_own_stripe_locks | req_write_region;
  if (command != BMIC_READ && is_parity_level(request.volume_data->fault_tolerance_mode)) {
    request.request_type |= req_partial_write;
  }
  request.lreq_flags &= ~(lreq_physical_used | lreq_force_unit_access);
  request.status = SMGR_OK;
  request.retry_count = retries;
  request.single_retries = 0;
}

// `position` counts blocks in the buffer. A member that fails under the request asks for another
// try.
uint8_t run_request(uint8_t command, uint64_t block, uint32_t count, uint64_t position) {
  lreq_struct& request = *expand_lreq;
  prepare_request(request, command);
  request.block = block;
  request.block_count = count;
  request.transfer.sg = request.transfer.simple_array;
  request.transfer.sg[0] = {cache_memory_base + xp.buffer + position * block_size,
                            count * block_size, 0};
  request.transfer.sg_count = 1;
  do {
    request.wake_id = static_cast<uint16_t>(current_task());
    dispatch_beside_parse_task(request);
    wait_for_logical_request(request);
  } while (lreq_begin_second_try(request));
  return request.status;
}

// Whole rows, but no more than the RAID levels get from a host.
uint32_t request_blocks(const logical_cfg& layout) {
  return std::max(usual_request_blocks / layout.blocks_per_row, 1u) * layout.blocks_per_row;
}

uint8_t abort_for_read_error(uint64_t block, uint32_t unreadable) {
  debug_printf(0, "%s ABORT U%02u block=0x%08llX expand_ure_count=%u\n", "expand_handle_read_ure",
               xp.unit, block, unreadable);
  return FATAL_ERROR;
}

uint8_t* buffer_block(uint32_t position) { return expand_buffer_memory() + position * block_size; }

// The list is as lasting as the buffer: an iteration that is written again after a power loss must
// not turn these blocks into good ones.
void remember_unreadable(uint32_t position) {
  stack_lock_guard lock;
  memset(buffer_block(position), 0, block_size);
  to_bytes<le32>(buffer_block(position), std::exchange(xp.last_unreadable_block, position + 1));
}

uint8_t expand_handle_read_ure(uint64_t first, uint32_t count, uint32_t& unreadable) {
  for (uint64_t block = first; block < first + count; block++) {
    const uint64_t position = block - xp.current_block;
    const uint8_t status = run_request(BMIC_READ, block, 1, position);
    if (!command_failed(status)) continue;
    if (!(status & UNRECOVERABLE_MEDIUM_ERROR)) return abort_for_read_error(block, unreadable);
    if (unreadable == most_unreadable_blocks) {
      debug_printf(0, "Aborting expansion due to too many URE's in a single sector (%u)\n",
                   most_unreadable_blocks);
      return abort_for_read_error(block, unreadable);
    }
    debug_printf(0, "Expansion encountered URE on U%02u LBA=0x%llX\n", xp.unit, block);
    remember_unreadable(static_cast<uint32_t>(position));
    unreadable++;
  }
  return SMGR_OK;
}

uint8_t transfer_iteration(uint8_t command) {
  uint32_t unreadable = 0;
  const uint32_t most = request_blocks(layout_for(command));
  for (uint32_t done = 0; done < xp.count; done += most) {
    const uint64_t block = xp.current_block + done;
    const uint32_t count = std::min(most, xp.count - done);
    uint8_t status = run_request(command, block, count, done);
    if (command == BMIC_READ && status & UNRECOVERABLE_MEDIUM_ERROR) {
      status = expand_handle_read_ure(block, count, unreadable);
    }
    if (command_failed(status)) return status;
  }
  return SMGR_OK;
}

// Reads of the block must go on failing.
void mark_bad_in_new_layout(uint64_t block) {
  const logical_cfg& layout = ris_unit(xp.unit);
  raid_drive_extents* const extents = raid_methods_of(layout).map_range(layout, block, 1);
  lreq_struct* const owner = lreq_alloc();
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (extents->count[drive] == 0) continue;
    mark_bad_permanently(service_of(layout, drive).reader(), extents->block[drive], 0, 0, *owner);
  }
  lreq_free(owner);
  __mem_free(LPRAM, extents);
}

// Each entry of the list names one at a lower position. One that doesn't ends the walk: the memory
// was spoilt.
void mark_unreadable_blocks() {
  uint32_t limit = xp.count;
  for (uint32_t entry = xp.last_unreadable_block; entry != 0 && entry <= limit;) {
    const uint32_t position = limit = entry - 1;
    mark_bad_in_new_layout(xp.current_block + position);
    entry = from_bytes<le32>(buffer_block(position));
  }
}

void forget_unreadable_blocks() {
  stack_lock_guard lock;
  xp.last_unreadable_block = 0;
}

void finish_step() {
  stack_lock_guard lock;
  xp.step++;
  expand_checkpoint();
}

// The write destroys what the read has fetched, so the record says in between that only the buffer
// has it. The write may be the first to a zone of the new layout, which the image has to know.
uint8_t move_iteration() {
  if (xp.step == expand_to_read) {
    forget_unreadable_blocks();
    const uint8_t status = transfer_iteration(BMIC_READ);
    if (command_failed(status)) return status;
    finish_step();
  }
  if (xp.step == expand_to_write) {
    const uint8_t status = transfer_iteration(BMIC_WRITE_TO_MEDIA);
    if (command_failed(status)) return status;
    mark_unreadable_blocks();
    if (ris_writes_are_held(xp.unit)) save_ris();
    finish_step();
  }
  return SMGR_OK;
}

// The record is stored before any host write can reach the blocks in their new place: a repeated
// iteration would undo it.
void advance() {
  stack_lock_guard lock;
  xp.step = expand_to_read;
  xp.blocks_left_to_expand -= xp.count;
  if (xp.direction_up) {
    xp.current_block += xp.count;
  } else {
    xp.current_block -= std::min<uint64_t>(xp.iteration_block_count, xp.current_block);
  }
  xp.count =
      static_cast<uint32_t>(std::min<uint64_t>(xp.iteration_block_count, xp.blocks_left_to_expand));
  xp.current_ending_block = xp.current_block + xp.count - 1;
  expand_checkpoint();
}

// Requests that come later wait in the mapping. Only when the earlier ones are over do the zones
// tell whether the iteration was ever written.
void await_old_requests() {
  stack_lock_guard lock;
  while (expand_old_request_overlaps_locked()) sleep_ticks(1);
}

bool iteration_is_unused() {
  stack_lock_guard lock;
  const logical_cfg& old_layout = ris_previous_unit(xp.unit);
  const uint8_t flags = ris_drive_cfg_flags();
  if (xp.step != expand_to_read || flags & drive_cfg_transformation_skips_no_zones ||
      old_layout.no_write_yet_zones == 0 ||
      ris_unit(xp.unit).surface.control & surface_rebuild_skips_no_zones) {
    return false;
  }
  uint16_t unused = old_layout.no_write_yet_zones;
  if (!(flags & drive_cfg_zones_by_writes)) unused &= old_layout.no_access_yet_zones;
  return !(raid_region_mask(old_layout, xp.current_block, xp.count) & ~unused);
}

// The skipped rows get no parity. A restart must not forget that.
void skip_iteration() {
  stack_lock_guard lock;
  logical_cfg& layout = ris_unit(xp.unit);
  const bool is_first = !(layout.unit_flags & unit_transformation_skipped_zones);
  layout.unit_flags |= unit_transformation_skipped_zones;
  layout.surface.control |= surface_restart;
  layout.surface.status &= ~surface_initialised;
  layout.surface.block = layout.offset_to_data;
  if (is_first) save_ris();
  advance();
}

// The layout tells the lock which rows the range has.
uint16_t lock_range(uint8_t command, uint64_t block, uint32_t count) {
  prepare_request(*expand_lreq, command);
  return lock_stripe_range_wait(block, count, xp.unit, *expand_lreq);
}

}  // namespace

uint8_t expand_transfer() {
  for (uint32_t skips = 0; skips < most_skips_at_once && xp.blocks_left_to_expand; skips++) {
    await_old_requests();
    if (iteration_is_unused()) {
      skip_iteration();
      if (++skipped_iterations % skips_between_yields == 0) OS_thread_relinquish();
      continue;
    }
    const uint16_t lock = lock_range(BMIC_READ, xp.current_block, xp.count);
    const uint8_t status = move_iteration();
    if (!command_failed(status)) advance();
    unlock_stripe(xp.unit, lock);
    return status;
  }
  return SMGR_OK;
}

void expand_clear_tail() {
  const uint64_t end = ris_unit(xp.unit).blocks_on_volume;
  const uint64_t old_end = ris_previous_unit(xp.unit).blocks_on_volume;
  if (end <= old_end || xp.buffer_size_in_512_blocks == 0) return;
  const auto length = static_cast<uint32_t>(std::min<uint64_t>(end - old_end, tail_blocks));
  const uint32_t piece = std::min(length, xp.buffer_size_in_512_blocks);
  memset(expand_buffer_memory(), 0, piece * block_size);

  for (uint64_t block = end - length; block < end; block += piece) {
    const auto count = static_cast<uint32_t>(std::min<uint64_t>(piece, end - block));
    const uint16_t lock = lock_range(BMIC_WRITE_TO_MEDIA, block, count);
    const uint8_t status = run_request(BMIC_WRITE_TO_MEDIA, block, count, 0);
    unlock_stripe(xp.unit, lock);
    if (command_failed(status) || cache_error_status & uncorrectable_ecc_error) {
      return;
    }
  }
}
