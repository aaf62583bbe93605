#include "src/raid/common/row_copy.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/raid/common/members.h"
#include "src/raid/common/pieces.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/xrram.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint8_t row_retries = 3;

// The drives to read, and the range of the unit to hold meanwhile.
struct row_plan {
  uint16_t drives[MAX_BMIC_DRIVES];
  uint32_t reads = 0;
  unit_range range;
  uint8_t parity_group;
};

// False: a drive is not in the state that the operation needs.
bool plan_row(const row_operation& operation, row_plan& plan) {
  const logical_cfg& unit = operation.unit;
  const uint32_t position = raid_member_position(unit, operation.target);
  if (position == no_position) return false;
  if (operation.request_type & req_rebuild &&
      unit.drive_state[operation.target] != drive_rebuilding) {
    return false;
  }
  plan.parity_group = raid_parity_group_of_drive(operation.target, unit);
  plan.reads = 0;
  if (operation.source == from_parity_group) {
    for (const uint32_t other : other_group_positions(unit, position)) {
      plan.drives[plan.reads++] = service_of(unit, unit.drive_map[other]).reader();
    }
  } else {
    plan.drives[plan.reads++] = static_cast<uint16_t>(operation.source);
  }
  const auto good = [&unit](uint16_t drive) { return unit.drive_state[drive] == drive_good; };
  if (!std::all_of(plan.drives, plan.drives + plan.reads, good)) return false;
  if (operation.mode != row_mode::write) {
    plan.drives[plan.reads++] = static_cast<uint16_t>(operation.target);
  }
  // A block that can't be read is repaired with the rest of its physical block.
  block_run held = {operation.block, operation.count};
  for (const uint16_t drive : std::span(plan.drives, plan.reads)) {
    held = with_whole_physical_blocks(drive, held, unit);
  }
  plan.range = raid_member_lba_adjust(unit, position, held.first, held.count);
  return true;
}

lreq_struct& take_owner(const row_operation& operation) {
  lreq_struct& owner = *lreq_alloc();
  owner.unit = static_cast<uint8_t>(operation.unit_number);
  owner.volume_data = &operation.unit;
  owner.command = BMIC_READ;
  owner.request_type = operation.request_type;
  owner.retry_count = row_retries;
  owner.status = SMGR_OK;
  owner.fatal_phys_drive = UINT8_MAX;
  owner.block = raid_drive_lba_to_row_lba(operation.block, operation.unit);
  owner.block_count = 0;
  return owner;
}

// A chunk is a chain of reads whose `sequence` is the request that writes or checks their result.
// Returns the first read.
preq_struct* build_chunk(const row_operation& operation, const row_plan& plan, lreq_struct& owner,
                         uint64_t block, uint32_t count) {
  const auto take = [&](uint8_t command, uint32_t drive) -> preq_struct& {
    preq_struct& request = take_physical(owner, ORIG_INTERNAL_COMMAND);
    address_physical(request, command, drive, block, count);
    set_stripe_range(request, plan.range);
    request.parity_group_number = plan.parity_group;
    return request;
  };
  // A single read delivers the result itself.
  const bool accumulates = plan.reads > 1;
  xrram_node* node;
  auto* const result = static_cast<uint8_t*>(
      XRRAM_Alloc(uint64_t{count} * (accumulates ? plan.reads + 1 : 1), &node, plan.reads + 1));
  if (accumulates) zero_blocks(result, count);

  preq_struct& head = take(BMIC_WRITE, operation.target);
  use_buffer(head, result, node);
  head.sequence_count = plan.reads;
  if (operation.mode == row_mode::compare) head.operation_type = ZERO_CHECK_OPERATION;
  if (operation.mode == row_mode::compare_and_locate) {
    head.operation_type = ZERO_CHECK_OPERATION_FIND_MM;
  }

  request_chain reads;
  for (uint32_t i = 0; i < plan.reads; i++) {
    preq_struct& read = take(BMIC_READ, plan.drives[i]);
    use_buffer(read, accumulates ? result + uint64_t{i + 1} * count * block_size : result, node);
    if (accumulates) xor_on_completion(read, result);
    read.sequence = &head;
    sa.current_block[plan.drives[i]] = block;
    reads.append(read);
  }
  return reads.first;
}

// Calls `visit` for the reads of a chunk, then for their head. It may free them.
template <class Visit>
void for_each_request(preq_struct* first_read, Visit visit) {
  preq_struct* const head = first_read->sequence;
  for (preq_struct* next = first_read; next;) visit(*std::exchange(next, next->next_request));
  visit(*head);
}

// A request that has run has released its share of the buffer itself.
void release_chunk(preq_struct* first_read) {
  for_each_request(first_read, [](preq_struct& request) {
    if (xrram_node* node = std::exchange(request.transfer.buffer_index, nullptr)) XRRAM_Free(node);
    preq_free(&request);
  });
}

// The statuses of the chunk's failed requests, together.
uint8_t failures_of(preq_struct* first_read) {
  uint8_t status = 0;
  for_each_request(first_read, [&status](const preq_struct& request) {
    if (has_failed(request)) status |= request.driver_status;
  });
  return status;
}

uint32_t failed_read_result(const row_operation& operation, uint16_t drive) {
  if (!drive_params[drive].drive_present) return row_drive_unusable;
  if (drive == operation.target) return row_target_read_failed;
  rebuild_state.read_err_drive = drive;
  if (operation.request_type & req_rebuild && operation.mode == row_mode::write) {
    mp_increment_counter(drive, mp_recovers_read_failed);
  }
  return row_read_failed;
}

uint32_t chunk_result(const row_operation& operation, const preq_struct* first_read) {
  uint32_t result = 0;
  for (const preq_struct* read = first_read; read; read = read->next_request) {
    if (has_failed(*read)) result |= failed_read_result(operation, read->actual_drive);
  }
  if (result || !has_failed(*first_read->sequence)) return result;
  return operation.mode == row_mode::write ? row_write_failed : row_differs;
}

// A rebuild is cut up so that host requests can come in between.
uint32_t chunk_blocks(const row_operation& operation, const row_plan& plan) {
  if (!(operation.request_type & req_rebuild)) return operation.count;
  const uint32_t bytes = operation.count * block_size;
  const uint32_t piece = rebuild_throttle_transfer_size(bytes, operation.target, plan.reads + 1);
  return std::min(piece / block_size, largest_usual_transfer);
}

// Returns row_result_bits. The owner's status says whether another try may help.
uint32_t attempt_row(const row_operation& operation, lreq_struct& owner) {
  row_plan plan;
  if (!plan_row(operation, plan)) return row_drive_unusable;

  // Everything is allocated before the range is locked: the writes that queue up behind the lock
  // may empty the pools.
  preq_struct* first_reads[most_rebuild_transfer_pieces];
  uint32_t chunk_count = 0;
  const uint32_t step = chunk_blocks(operation, plan);
  for (uint32_t done = 0; done < operation.count; done += step) {
    first_reads[chunk_count++] = build_chunk(operation, plan, owner, operation.block + done,
                                             std::min(step, operation.count - done));
  }
  const std::span chunks(first_reads, chunk_count);

  uint32_t result = 0;
  const uint16_t lock =
      lock_stripe_range_wait(plan.range.start, plan.range.length, operation.unit_number, owner);
  row_plan now;
  if (plan_row(operation, now) && std::equal(now.drives, now.drives + now.reads, plan.drives)) {
    owner.physical_count = chunk_count * (plan.reads + 1);
    for (preq_struct* chunk : chunks) schedule_physical_requests(chunk);
    wait_for_internal_commands(owner);
  } else {
    result = row_drive_unusable;  // the drives changed during the wait
  }
  unlock_stripe(operation.unit_number, lock);

  for (preq_struct* chunk : chunks) {
    result |= chunk_result(operation, chunk);
    release_chunk(chunk);
  }
  return result;
}

// `block` is the first of its range, on the members.
void report_sub_operation(uint32_t unit_number, uint64_t block, bool clean) {
  {
    stack_lock_guard lock;
    surface_unit_record& scan = sa.vol[unit_number];
    scan.consistency_counter = clean ? scan.consistency_counter + 1 : 0;
    if (!clean) {
      scan.error_encountered = 1;
      scan.operation_end = std::min(scan.operation_end, block);
    }
  }
  surface_request_complete(unit_number);
}

callback_result row_operation_done(lreq_struct* owner, void* chunk, uint8_t status) {
  auto* const first_read = static_cast<preq_struct*>(chunk);
  const bool clean = status == SMGR_OK && !failures_of(first_read);
  const uint32_t unit_number = owner->unit;
  const uint64_t block = cdb_lba(*first_read);
  release_chunk(first_read);
  lreq_free(owner);
  report_sub_operation(unit_number, block, clean);
  return callback_result::taken_over;
}

}  // namespace

row_operation rebuild_row(uint32_t source) {
  return {.unit_number = rebuild_state.rebuild_unit,
          .unit = *rebuild_cfg,
          .target = rebuild_state.drive_rebuilding,
          .source = source,
          .block = rebuild_state.large_current_block,
          .count = rebuild_state.count,
          .mode = rebuild_state.just_check ? row_mode::compare : row_mode::write,
          .request_type = req_rebuild};
}

uint32_t run_row_operation(const row_operation& operation) {
  lreq_struct& owner = take_owner(operation);
  owner.wake_id = static_cast<uint16_t>(current_task());
  uint32_t result = attempt_row(operation, owner);
  // The ERROR task asks for a retry when it has repaired a block, or given a drive up.
  while (lreq_begin_second_try(owner)) result = attempt_row(operation, owner);
  lreq_free(&owner);
  if (result & row_drive_unusable) return row_drive_unusable;
  return result & row_write_failed ? row_write_failed : result;
}

uint32_t start_row_operation(const row_operation& operation) {
  row_plan plan;
  if (!plan_row(operation, plan)) {
    report_sub_operation(operation.unit_number, operation.block, false);
    return row_drive_unusable;
  }
  lreq_struct& owner = take_owner(operation);
  preq_struct* const first_read =
      build_chunk(operation, plan, owner, operation.block, operation.count);
  owner.physical_count = plan.reads + 1;
  owner.callback = row_operation_done;
  owner.private_ = first_read;
  request_chain head;
  head.append(*first_read->sequence);
  start_chain(*first_read, head, stripe_order::hold_lock);
  return 0;
}

void zero_check_dma_done(void* request) {
  auto& check = *static_cast<preq_struct*>(request);
  check.driver_status = check.wcxc_transfer_status.status <= dma_non_fatal_error ? 0 : FATAL_ERROR;
  physical_post_process(check);
}
