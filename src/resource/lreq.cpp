#include "src/resource/lreq.h"

#include <cstring>
#include <utility>

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/transformation.h"
#include "src/pal/event_task.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/resource/display_guard.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/request_pool.h"
#include "src/scsi_targets/controller/unit_flush.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/intake/pool_share.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

uint32_t alloc_logical_stall_cnt;
interlocked<uint32_t> lreq_sg_free_count;

namespace {

spin_lock pool_lock;
interlocked<uint32_t> flagged_requests;          // changed by the interlocked services
lreq_struct* free_stack[logical_request_count];  // IoPathVars.logical_list_index of them
lreq_struct* reserved[task_count];

struct free_list {
  static spin_lock& lock() { return pool_lock; }
  static uint32_t count() { return IoPathVars.logical_list_index; }
  // The intake reads the count without the lock.
  static void set_count(uint32_t count) { IoPathVars.logical_list_index = count; }

  static void push(lreq_struct* request) {
    free_stack[count()] = request;
    set_count(count() + 1);
  }
  static lreq_struct* pop() {
    set_count(count() - 1);
    return free_stack[count()];
  }
};

constinit request_pool<lreq_struct, free_list> pool;

// The next user sets everything else.
void reset(lreq_struct& request) {
  host_object& host = request.host_object;
  host.type = transport_none;
  host.io_not_counted = 0;
  host.pms_running = 0;
  host.transport.data = nullptr;
  host.transport.addnl_data = nullptr;
  memset(host.transport.specific, 0, sizeof host.transport.specific);
  host.transport.command_status_set = 0;
  request.callback = nullptr;
  request.callback2 = nullptr;
  request.Cache_XOR_Status.flags = 0;
  request.volume_data = nullptr;
  request.private_ = nullptr;
  request.next_part = 0;
  request.block = 0;
  request.request_type = 0;
  request.wake_id = wake_nobody;
  request.single_retries = 0;
  request.time_in_recovery = 0;
  request.transfer.sg = nullptr;
  request.transfer.sg_count = 0;
}

}  // namespace

int32_t lreq_pool_init() {
  lreq_register_commands();
  flagged_requests = 0;
  const uint32_t count = in_crash_mode() ? logical_request_count_crash : logical_request_count;
  const uint64_t size = uint64_t{count} * sizeof(lreq_struct);
  const auto block =
      static_cast<lreq_struct*>(mem_alloc_aligned(LPRAM, false, size, alignof(lreq_struct)));
  if (!block) return -1;
  memset(block, 0, size);
  const std::span<lreq_struct> records(block, count);
  pool.initialise(records);
  for (size_t i = count; i-- > 0;) {
    reset(records[i]);
    free_list::push(&records[i]);
  }
  for (lreq_struct& request : records) {
    request.physical = preq_alloc();
    request.physical->logical = &request;
    request.physical->collected.pre_allocated = 1;
  }
  for (lreq_struct*& request : reserved) {
    request = lreq_alloc();
    request->lreq_flags |= lreq_reserved;
  }
  return 0;
}

lreq_struct* lreq_alloc() { return pool.take_or_wait(alloc_logical_stall_cnt); }
lreq_struct* lreq_alloc_no_wait() { return pool.take(); }

void lreq_free(lreq_struct* request) {
  if (!request) return;
  lreq_uncount_flagged(*request);
  // One that the cache has served ends without the logical completion.
  if (request->request_type & req_listed) expand_request_done(*request);
  request->lreq_flags &= ~(lreq_physical_used | lreq_force_unit_access);
  if (request->transfer.work_buffer) {
    mem_free_sg_list(request->transfer.work_buffer);
    request->transfer.work_buffer = nullptr;
    request->transfer.work_buffer_size = 0;
  }
  if (request->transfer.sg_count > inline_sg_elements) lreq_free_sg_buffer(*request);
  if (auto* const count = std::exchange(request->flush_count, nullptr); count && --*count == 0) {
    wake_flushes();
  }
  if (request->pool_share) give_share_back(*request);
  reset(*request);
  pool.give_back(request);
  if (intake_awaits_request && intake_awaits_request.exchange(0)) wake_parse_task();
}

void lreq_free_sg_buffer(lreq_struct& request) {
  logical_transfer& transfer = request.transfer;
  transfer.sg_count = 0;
  if (transfer.sg == transfer.simple_array) return;
  mem_free_sg_list(transfer.sg);
  request.lreq_flags &= ~lreq_sg_attached;
  OS_atomic_increment(&lreq_sg_free_count);
}

preq_struct* lreq_take_embedded_preq(lreq_struct& request) {
  request.lreq_flags |= lreq_physical_used;
  preq_reset(request.physical);
  return request.physical;
}

lreq_struct* get_thread_logical() {
  const uint32_t task = current_task();
  require(task != task_external, LOCKUP_LOGICAL_NOT_FOUND);
  reserved[task]->time_in_recovery = 0;  // it is never freed: its next user begins
  return reserved[task];
}

lreq_struct* lreq_alloc_for_context() {
  switch (current_task()) {
    case task_PAL_EVENT:
      return pal_event_lreq;
    case task_ERROR:
    case task_ERROR_2:
      return recovery().logical;
    default:
      return lreq_alloc();
  }
}

std::span<lreq_struct> lreq_pool_records() { return pool.records(); }

uint32_t lreq_free_count() {
  display_guard guard(pool_lock);
  uint32_t elsewhere = 0;
  pool.gather_for_display([&](uint32_t) { elsewhere++; });
  return IoPathVars.logical_list_index + elsewhere;
}

void lreq_free_positions(uint16_t (&position)[logical_request_count]) {
  memset(position, 0, sizeof position);
  display_guard guard(pool_lock);
  uint16_t place = 0;
  pool.gather_for_display([&](uint32_t number) { position[number] = ++place; });
  for (uint32_t i = IoPathVars.logical_list_index; i-- > 0;) {
    position[free_stack[i] - pool.records().data()] = ++place;
  }
}

bool lreq_begin_second_try(lreq_struct& request) {
  const bool flushes_cache = (request.request_type & (req_flush | req_foreground)) == req_flush;
  if (!request.failed() || request.retry_count == 0) return false;
  if (!(request.status & logical_retry) && !flushes_cache) return false;
  if (request.status & logical_retry_once && request.single_retries++ != 0) return false;

  request.retry_count--;
  request.status = SMGR_ERR_ABORTED;  // a good status, which a try that succeeds leaves as it is
  request.next_part = 0;
  request.request_type &= ~req_cache_retry;
  request.request_type |= req_repeated;
  if (request.lreq_flags & lreq_force_unit_access) request.command = BMIC_WRITE_TO_MEDIA;
  request.lreq_flags &= ~lreq_physical_used;
  return true;
}

void lreq_count_as_flagged(lreq_struct& request) {
  request.counted_as_flagged = 1;
  OS_atomic_increment(&flagged_requests);
}

void lreq_uncount_flagged(lreq_struct& request) {
  if (!request.counted_as_flagged) return;
  request.counted_as_flagged = 0;
  OS_atomic_decrement(&flagged_requests);
}

uint32_t lreq_count_in_use_flagged() { return flagged_requests; }

void lreq_set_sense(lreq_struct* request, uint16_t command_status, uint32_t residual, uint8_t key,
                    uint8_t asc, uint8_t ascq) {
  if (!request) return;
  host_set_command_status(request->host_object, command_status,
                          command_status == command_success ? 0 : residual);
  if (command_status == command_success) return;
  if (command_status == command_underrun) {
    host_get_sense_buffer(request->host_object, scsi_good, 0);
    request->status = SMGR_OK;
    return;
  }
  uint8_t* const sense =
      host_get_sense_buffer(request->host_object, scsi_check_condition, fixed_sense_length);
  if (sense) {
    sense[0] = 0x70;
    sense[2] = key;
    memset(sense + 3, 0, 4);
    sense[7] = 10;
    sense[12] = asc;
    sense[13] = ascq;
  }
  request->status = SMGR_ERR_AUTO;
}
