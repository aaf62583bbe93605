#include "src/tasks/intake/pool_share.h"

#include <utility>

#include "hal_ostrel/hw/adapter_table.h"
#include "src/base/intrusive.h"
#include "src/base/set_bits.h"
#include "src/parse/dispatch.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/xrram.h"
#include "src/ris/state/arrays.h"
#include "src/scsi_targets/controller/unit_flush.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/io_path.h"

namespace {

// Both pools are counted as one, in physical requests: so many sectors count as one as there are
// for each. Every logical request has a physical one of its own, which is in no pool.
uint32_t pool_size = physical_request_count - logical_request_count;
uint32_t sectors_for_each = 64;
static_assert(most_for_a_part >= (physical_request_count - logical_request_count) / 8);

// Units don't share cache lines.
struct alignas(64) unit_share {
  interlocked<uint32_t> held;
  intrusive_queue<lreq_struct, &lreq_struct::next_for_parse> waiting;  // for the PARSE task
};
constinit unit_share shares[unit_count] = {};
constinit interlocked<uint32_t> held_by_all{0};
interlocked<uint64_t> waiting_units;  // changed by the PARSE task
interlocked<uint8_t> came_free;

bool leaves_enough(uint32_t unit) {
  uint32_t held_by_array = 0;
  for (const uint32_t each : set_bits(array_units[unit])) held_by_array += shares[each].held;
  return held_by_array + held_by_all + most_for_a_part <= pool_size;
}

void note_free_share() {
  if (!came_free.exchange(1)) wake_parse_task();
}

[[gnu::cold, gnu::noinline]] bool keep_waiting(lreq_struct& request) {
  const bool is_first = !waiting_units;
  have_flushes_wait_for(request);
  shares[request.unit].waiting.push_back(request);
  waiting_units |= uint64_t{1} << request.unit;
  // What was given back while none was waiting has woken nobody.
  if (is_first && leaves_enough(request.unit)) note_free_share();
  return true;
}

// Null: none of this unit waits, or it has all that it may have.
lreq_struct* take_waiting(uint32_t unit) {
  unit_share& share = shares[unit];
  if (share.waiting.empty() || !leaves_enough(unit)) return nullptr;
  lreq_struct* const first = share.waiting.pop_front();
  if (share.waiting.empty()) waiting_units &= ~(uint64_t{1} << unit);
  return first;
}

}  // namespace

// Some tasks have taken their own part for good, and the background takes one now and then.
void share_pools() {
  if (in_crash_mode()) return;  // one client writes one command after the other
  pool_size = preq_free_count();
  sectors_for_each = (XRRAM_Free_Sectors() - max_bkgnd_transfer_blocks()) / pool_size;
}

bool wait_for_share(lreq_struct& request) {
  if (!(request.request_type & req_unit) || request.block_count == 0) return false;
  // A cached read that goes on holds lines that others wait for, the PARSE task among them.
  if (request.request_type & req_cache) return false;
  if (request.unit >= unit_count) return false;
  if (shares[request.unit].waiting.empty() && leaves_enough(request.unit)) return false;
  return keep_waiting(request);
}

[[gnu::noinline]] void dispatch_waiting_for_share() {
  static uint32_t last_served;
  if (!came_free.exchange(0)) return;
  // One request of each unit in turn. Else the first units would have all that comes free.
  for (uint64_t units = waiting_units; units != 0;) {
    last_served = first_bit_from(last_served + 1, units);
    if (lreq_struct* const request = take_waiting(last_served)) {
      dispatch_logical_request(*request);
      units = waiting_units;
    } else {
      units &= ~(uint64_t{1} << last_served);
    }
  }
}

bool some_share_came_free() { return came_free; }

void count_in_share(lreq_struct& request, uint32_t physicals, uint32_t sectors) {
  if (!(request.request_type & (req_host | req_verify_read))) return;
  const uint32_t taken = physicals + sectors / sectors_for_each;
  if (taken == 0) return;
  request.pool_share += taken;
  shares[request.unit].held += taken;
  held_by_all += taken;
}

void give_share_back(lreq_struct& request) {
  const uint32_t taken = std::exchange(request.pool_share, 0);
  if (taken == 0) return;  // as are the controller's requests, which belong to no unit
  shares[request.unit].held -= taken;
  held_by_all -= taken;
  if (waiting_units) note_free_share();
}
