#include "src/resource/preq.h"

#include <cstring>
#include <utility>

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/locks.h"
#include "src/resource/display_guard.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/request_pool.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

uint32_t alloc_physical_stall_cnt;
interlocked<uint32_t> preq_sg_free_count;

namespace {

// Stands for the logical request of bypass requests: log lines read its unit and request type.
lreq_struct marker;

std::span<preq_struct> allocate(uint32_t count) {
  const uint64_t size = uint64_t{count} * sizeof(preq_struct);
  const auto block =
      static_cast<preq_struct*>(mem_alloc_aligned(LPRAM, false, size, alignof(preq_struct)));
  if (!block) return {};
  memset(block, 0, size);
  return {block, count};
}

struct free_list {
  static spin_lock& lock() { return IoPathVars.physical_req_lock; }
  static uint32_t count() { return IoPathVars.physicals_for_alloc_remaining; }
  // Others read the count without the lock.
  static void set_count(uint32_t count) { IoPathVars.physicals_for_alloc_remaining = count; }

  static void push(preq_struct* request) {
    request->next.free = std::exchange(IoPathVars.physical_pool, request);
    set_count(count() + 1);
  }
  static preq_struct* pop() {
    set_count(count() - 1);
    return std::exchange(IoPathVars.physical_pool, IoPathVars.physical_pool->next.free);
  }
};

constinit request_pool<preq_struct, free_list> pool;

// A list of more elements than the request has room for lies outside of it. Copies of the request
// may share it; each has its own for the platform layer.
[[gnu::cold, gnu::noinline]] void free_long_list(physical_transfer& transfer) {
  void* own = nullptr;
  void* platform;
  {
    stack_lock_guard guard;
    if (transfer.sg_count <= preq_sg_elements) return;
    shared_sg_list* const list = transfer.sg_ptr;
    platform = transfer.PAL_sg_ptr;
    transfer.sg_ptr = nullptr;
    transfer.PAL_sg_ptr = nullptr;
    transfer.sg_count = 0;
    if (list && list->shares != 0) {
      OS_atomic_decrement(&list->shares);
    } else if (list) {
      OS_atomic_increment(&preq_sg_free_count);
      own = list;
    }
  }
  if (own) mem_free_sg_list(own);
  if (platform) __mem_free(SHRAM, platform);
}

}  // namespace

int32_t preq_pool_init() {
  const std::span<preq_struct> records =
      allocate(in_crash_mode() ? physical_request_count_crash : physical_request_count);
  if (records.empty()) return -1;
  pool.initialise(records);
  for (size_t i = records.size(); i-- > 0;) free_list::push(&records[i]);
  if (in_crash_mode()) return 0;

  const std::span<preq_struct> bypass = allocate(bypass_request_count);
  IoPathVars.physicalsforbypass = bypass.data();
  if (bypass.empty()) return -1;
  memcpy(&marker, "DEADLREQ", 8);
  for (preq_struct& request : bypass) {
    request.collected.pre_allocated = 1;
    request.unlock_count = 1;
    request.code.originator_code = ORIG_BYPASS;
    request.logical = &marker;
  }
  return 0;
}

preq_struct* preq_alloc() { return pool.take_or_wait(alloc_physical_stall_cnt); }
preq_struct* preq_alloc_no_wait() { return pool.take(); }

preq_struct* alloc_physical_startup() {
  preq_struct* const request = preq_alloc_no_wait();
  require(request, LOCKUP_MEM_ALLOC_PHYSICAL_STARTUP);
  return request;
}

void preq_free(preq_struct* request) {
  if (!request) return;
  if (request->transfer.sg_count > preq_sg_elements) free_long_list(request->transfer);
  if (request->collected.pre_allocated) return;
  preq_reset(request);
  pool.give_back(request);
}

void preq_reset(preq_struct* request) {
  if (!request) return;
  request->next_request = nullptr;
  request->sequence = nullptr;
  request->transfer.host_sg_flags = 0;
  request->transfer.flags = 0;
  request->scsi_lun = 0;
  request->p_request_type = 0;
  request->q_type = 0;
  request->priority = 0;
  request->wcxc_transfer_status.status = 0;
  request->wcxc_transfer_status.flags = 0;
  request->wcxc_transfer_status.sequence_count = 0;
  request->wcxc_transfer_status.callback = nullptr;
  request->driver_status = 0;
  request->transfer.buffer_index = nullptr;
  request->xor_multiply_count = 0;
  request->xor_read = 0;
  request->xor_xfer_flags = 0;
}

std::span<preq_struct> preq_pool_records() { return pool.records(); }

std::span<preq_struct> preq_bypass_records() {
  preq_struct* const first = IoPathVars.physicalsforbypass;
  return {first, first ? bypass_request_count : 0};
}

void preq_free_positions(uint16_t (&position)[physical_request_count]) {
  memset(position, 0, sizeof position);
  display_guard guard(IoPathVars.physical_req_lock);
  uint16_t place = 0;
  pool.gather_for_display([&](uint32_t number) { position[number] = ++place; });
  for (const preq_struct* request = IoPathVars.physical_pool; request;
       request = request->next.free) {
    position[request - pool.records().data()] = ++place;
  }
}

uint32_t preq_free_count() {
  display_guard guard(IoPathVars.physical_req_lock);
  uint32_t elsewhere = 0;
  pool.gather_for_display([&](uint32_t) { elsewhere++; });
  return IoPathVars.physicals_for_alloc_remaining + elsewhere;
}

lreq_struct* bypass_marker() { return &marker; }
