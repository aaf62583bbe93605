#include "src/cli/queue_display.h"

#include <algorithm>
#include <cstring>

#include "src/cache/cache.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/core/bypass/direct_path_state.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/queue_depth.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/stripe_locks/stripe_lock_table.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/parse/error_task.h"
#include "src/resource/display_guard.h"
#include "src/task_management/tmf_list.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/timeout_list.h"

uint32_t queue_watch_interval;

namespace {

constexpr int32_t of_each_request = -1;  // in place of a drive
constexpr uint32_t watched_types = req_host | req_boosted;
static_assert(watched_types == 0x40001);

// Which requests of a list are printed.
struct selection {
  static constexpr uint32_t every_request = 1;

  uint32_t now;
  uint32_t threshold;      // every_request, or the age that the oldest must have at least
  uint32_t type_mask = 0;  // 0: the oldest may be of any type

  bool all() const { return threshold == every_request; }
  bool considers(uint32_t request_type) const {
    return all() || type_mask == 0 || request_type & type_mask;
  }
};

// Ages are known while the request log and the statistics are on.
uint32_t start_of(const lreq_struct& request, uint32_t now) {
  const uint32_t type = request.request_type;
  const host_object& host = request.host_object;
  if ((type & (req_host | req_recovery)) == req_host && host.transport.data && host.pms_running) {
    return host.pms_time_stamp;
  }
  return request.lreq_log_enabled ? request.start_time : now;
}

uint32_t age_of(const lreq_struct* request, uint32_t now) {
  return request ? now - start_of(*request, now) : 0;
}

uint32_t longest_list() {
  return static_cast<uint32_t>(preq_pool_records().size() + preq_bypass_records().size());
}

// `print(request, depth, age)` for what the selection asks for. Stops after more requests than
// there are, should a list be a ring.
template <class Request, class Next, class Owner, class Print>
void walk(const Request* head, Next next, Owner owner, const selection& wanted, Print print) {
  const Request* oldest = nullptr;
  uint32_t oldest_age = 0, depth = 0;
  for (const Request* at = head; at && depth <= longest_list(); at = next(*at)) {
    if (cli_abort_output) return;
    depth++;
    const lreq_struct* const logical = owner(*at);
    if (!wanted.considers(logical ? logical->request_type : 0)) continue;
    const uint32_t age = age_of(logical, wanted.now);
    if (wanted.all()) print(*at, depth, age);
    if (oldest && age <= oldest_age) continue;
    oldest = at;
    oldest_age = age;
  }
  if (oldest && !wanted.all() && oldest_age >= wanted.threshold) print(*oldest, depth, oldest_age);
}

constexpr auto along(preq_struct* preq_struct::*link) {
  return [link](const preq_struct& request) { return request.*link; };
}

template <class Next>
void queue_walk_physical(const char* name, int32_t drive, const preq_struct* head, Next next,
                         const selection& wanted, bool timed = false) {
  walk(
      head, next, [](const preq_struct& request) { return request.logical; }, wanted,
      [&](const preq_struct& request, uint32_t depth, uint32_t age) {
        const lreq_struct* const logical = request.logical;
        const dma_xfer_status& moves = request.wcxc_transfer_status;
        debug_printf(
            0,
            "   * %s[D%03u] depth=%-2u preq=%p(op=0x%02X blk=0x%09llX c=0x%03X) lreq(U%02u "
            "blk=0x%09llX req_type=0x%X) DMA(f=0x%X sc=%u status_ptr=%p) T=%u.%05u TO=%u\n",
            name, drive == of_each_request ? request.actual_drive : static_cast<uint32_t>(drive),
            depth, &request, request.scsi_cdb[0], cdb_lba(request), cdb_blocks(request),
            logical ? unit_number_of(request) : 0, logical ? logical->block : 0,
            request_type_of(request), moves.flags, request.transfer.sg_count, &moves,
            age / timestamps_per_second, age % timestamps_per_second,
            timed ? request.timeout_value - heartbeat_seconds.load() : 0);
      });
}

void queue_walk_logical(const char* name, const lreq_struct* head, const selection& wanted) {
  walk(
      head, [](const lreq_struct& request) { return request.next_retry; },
      [](const lreq_struct& request) { return &request; }, wanted,
      [&](const lreq_struct& request, uint32_t depth, uint32_t age) {
        debug_printf(0,
                     "   * %s depth=%-2u, LR=0x%p(op=0x%02X b=0x%09llX c=0x%03X t=0x%X) DMA(f=0x%X "
                     "sc=%u) T=%u.%05u\n",
                     name, depth, &request, request.command, request.block, request.block_count,
                     request.request_type, request.Cache_XOR_Status.flags,
                     request.Cache_XOR_Status.sequence_count, age / timestamps_per_second,
                     age % timestamps_per_second);
      });
}

void queue_show_cache_retries(const selection& wanted) {
  constexpr const char* names[wait_reason_count] = {"Fl_Lock", "RA_Lock", "DMALock", "Wrt_RAM"};
  for (uint32_t i = 0; i < wait_reason_count; i++) {
    const lreq_struct* const head = cache.retry_q[i].head;
    if (!head && !cache.retries_queued[i]) continue;
    debug_printf(0, "   cache.retry_q_head[%s](lreq *) = 0x%p, cache.retries_queued[%s] = %u\n",
                 names[i], head, names[i], cache.retries_queued[i]);
    char name[32];
    bounded_snprintf(name, sizeof name, "cache_rt[%s]", names[i]);
    queue_walk_logical(name, head, wanted);
  }
}

// Only the oldest of each unit, even for "show queues all".
void queue_show_unit_write_retries(uint32_t now) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    char name[32];
    bounded_snprintf(name, sizeof name, "   cache_rt_wr[U%02u]", unit);
    queue_walk_logical(name, cache.unit[unit].write_retry_q.head,
                       {now, queue_watch_interval, watched_types});
  }
}

void show_oldest_lock(uint32_t unit, const stripe_lock_chain& chain, const selection& wanted) {
  walk(
      static_cast<const stripe_lock_entry*>(chain.head),
      [](const stripe_lock_entry& lock) { return lock.next; },
      [](const stripe_lock_entry& lock) { return lock.owner; }, wanted,
      [&](const stripe_lock_entry& lock, uint32_t depth, uint32_t age) {
        if (!lock.owner) return;
        const lreq_struct& owner = *lock.owner;
        debug_printf(0,
                     "   * %s[U%02u] depth=%-2u, SL(b=0x%09llX c=0x%04X) LR(op=0x%02X b=0x%09llX "
                     "c=0x%03X t=0x%X) T=%u.%05u\n",
                     "st_lock", unit, depth, lock.start, lock.length, owner.command, owner.block,
                     owner.block_count, owner.request_type, age / timestamps_per_second,
                     age % timestamps_per_second);
      });
}

void queue_show_oldest_logicals(const selection& wanted) {
  debug_printf(0, "\nOldest waiting logicals:\n");
  display_guard guard(stripe_lock_spin_lock);
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    const unit_stripe_locks& locks = stripe_locks_of_unit[unit];
    for (const stripe_lock_chain& chain : locks.STLHashTbl) show_oldest_lock(unit, chain, wanted);
    queue_walk_physical("st_wait", of_each_request, locks.waiters.head,
                        along(&preq_struct::next_stripe), wanted);
  }
}

template <class Queue>
uint32_t length_of(const Queue& queue) {
  uint32_t length = 0;
  for (const preq_struct* at = queue.head; at && length < longest_list(); at = at->elevator_down) {
    length++;
  }
  return length;
}

void queue_show_drive_depths() {
  bool titled = false;
  display_guard guard(drive_queue_lock);
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const drive_queue_struct& queue = drive_queues[drive];
    const uint32_t outstanding = queue.outstanding;
    const uint32_t queued = queue.queued;
    if (!outstanding && !queued && !queue.tur_after_reset) continue;
    if (!titled) {
      debug_printf(0, "\nPhysical drive queue depths:\n");
      debug_printf(0,
                   "     !Outst (int  re-Q elev spill hostR lowP) Outst (hostR HoQ huge reset "
                   "limit)  DState\n");
      debug_printf(0,
                   "     ---------------------------------------- "
                   "---------------------------------- --------\n");
    }
    titled = true;
    debug_printf(0, "D%03u %6u  %4u %4u %4u %5u %5u %4u  %5u  %5u %3u %4u %5u %5u  0x%08X\n", drive,
                 queued, length_of(queue.int_q), queue.requeued != nullptr, length_of(queue.elev_q),
                 length_of(queue.spil_q), 0, length_of(queue.lowP_q), outstanding, 0, 0,
                 queue.long_timeout_outstanding, queue.tur_after_reset,
                 drive_params[drive].qdepth_limit, pal_device(drive).DevState);
  }
}

void show_drive_pointers() {
  bool titled = false;
  display_guard guard(drive_queue_lock);
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const drive_queue_struct& queue = drive_queues[drive];
    if (queue.outstanding == 0) continue;
    if (!titled) {
      debug_printf(0, "\nPhysical drive queue pointers (HEX):\n");
      debug_printf(0,
                   "     int_q_hd int_q_tl re-Q     elv_q_hd elv_q_tl spl_q_hd spl_q_tl low_q_hd "
                   "low_q_tl timer_hd timer_tl\n");
      debug_printf(0,
                   "     -------- -------- -------- -------- -------- -------- -------- -------- "
                   "-------- -------- --------\n");
    }
    titled = true;
    debug_printf(0, "D%03u %8p %8p %8p %8p %8p %8p %8p %8p %8p %8p %8p\n", drive, queue.int_q.head,
                 queue.int_q.tail, queue.requeued, queue.elev_q.head, queue.elev_q.tail,
                 queue.spil_q.head, queue.spil_q.tail, queue.lowP_q.head, queue.lowP_q.tail,
                 queue.timers.head, queue.timers.tail);
  }
}

void queue_show_oldest_physicals(const selection& wanted) {
  debug_printf(0, "\nOldest waiting physicals:\n");
  display_guard guard(drive_queue_lock);
  for (uint32_t i = 0; i < std::min<uint32_t>(PALMGR.MaxDrivesOnCtlr, MAX_BMIC_DRIVES); i++) {
    const auto drive = static_cast<int32_t>(i);
    const drive_queue_struct& queue = drive_queues[i];
    constexpr auto link = along(&preq_struct::elevator_down);
    queue_walk_physical(" int_q", drive, queue.int_q.head, link, wanted);
    queue_walk_physical("re-Q'd", drive, queue.requeued, link, wanted);
    queue_walk_physical("elev_q", drive, queue.elev_q.head, link, wanted);
    queue_walk_physical("spil_q", drive, queue.spil_q.head, link, wanted);
    queue_walk_physical("lowP_q", drive, queue.lowP_q.head, link, wanted);
  }
}

// The host reaches drives only through the bypass, whose commands are in the drives' queues: this
// path of its own has none.
void queue_show_aio_outstanding() {
  if (!host_supports_aio()) return;
  bool titled = false;
  for (uint32_t drive = 0; drive < std::min<uint32_t>(PALMGR.MaxDrivesOnCtlr, MAX_BMIC_DRIVES);
       drive++) {
    const drive_params_entry& params = drive_params[drive];
    if (!params.drive_present || !params.accel_io_path_enabled) continue;
    if (!titled) {
      debug_printf(0, "\nPhysical drive accelerated I/O path outstanding command:\n");
      debug_printf(0, "--------------------------------------------------------\n");
    }
    titled = true;
    bool first = true;
    for (uint32_t path = 0; path < device_path_count; path++) {
      if (!(pal_device(drive).PathPresentMap >> path & 1)) continue;
      if (first) {
        debug_printf(0, "D%03u p%u = %4u\n", drive, path, 0);
      } else {
        debug_printf(0, "     p%u = %4u\n", path, 0);
      }
      first = false;
    }
  }
}

void show_pointer(const char* label, const void* pointer) {
  debug_printf(0, "   %s = 0x%p\n", label, pointer);
}

void show_outstanding_physicals(const char* name, const selection& wanted) {
  display_guard guard(outstanding_physicals_lock);
  queue_walk_physical(name, of_each_request, IoPathVars.outstanding_physicals.head,
                      along(&preq_struct::next_outst), wanted, true);
}

void show_heads(const selection& wanted) {
  {
    spin_guard lock(IoPathVars.cmd_list_spin_lock);  // hosts submit even after a lock-up
    show_pointer("cmd_request_q_head    (list *)", IoPathVars.cmd_request_q.head);
    show_pointer("cmd_request_q_tail    (list *)", IoPathVars.cmd_request_q.tail);
  }
  show_pointer("Retry_QHead           (lreq *)", IoPathVars.retry_q.head);
  show_pointer("queued_for_dispatch   (lreq *)", IoPathVars.queued_for_dispatch.head);
  show_pointer("cache_ready_q_head    (lreq *)", cache.cache_ready_q.head);
  show_pointer("Flush_Retry_QHead     (lreq *)", cache.flush_retry_q.head);
  show_pointer("quiesce_wait_logical  (lreq *)", quiesce_wait_logical);
  show_pointer("using_old_cfg_expand  (lreq *)", nullptr);
  show_pointer("wait_physical_head    (preq *)", wait_physical.head);
  show_pointer("wait_physical_tail    (preq *)", wait_physical.tail);
  queue_walk_physical(
      "wait_p", of_each_request, wait_physical.head,
      [](const preq_struct& request) { return request.next.wait_dma; }, wanted);
  {
    display_guard guard(outstanding_physicals_lock);
    show_pointer("outstanding_physicals (preq *)", IoPathVars.outstanding_physicals.head);
  }
  show_outstanding_physicals("outst_phys", wanted);
  show_pointer("recover_q_head        (preq *)", recover_q.head);
  queue_walk_physical("recover_q", of_each_request, recover_q.head,
                      along(&preq_struct::next_recover), wanted);
  for (const preq_struct* active : active_recover_request) {
    if (active) show_pointer("active_recover_request(preq *)", active);
  }
  show_pointer("Phys_CompleteQHead    (preq *)", IoPathVars.phys_completeq.head);
  queue_walk_physical("compl_q", of_each_request, IoPathVars.phys_completeq.head,
                      along(&preq_struct::next_complete), wanted);
}

void show_unit_queues() {
  bool titled = false;
  display_guard guard(stripe_lock_spin_lock);
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    const unit_stripe_locks& locks = stripe_locks_of_unit[unit];
    const cache_unit& cached = cache.unit[unit];
    const uint32_t host_requests = IoPathVars.io_vars[unit].active_host_request_count;
    const bool has_locks = !std::ranges::all_of(locks.STLHashTbl, &stripe_lock_chain::empty);
    if (!host_requests && !cached.retry_q_len && !cached.flush_reqs && !has_locks &&
        locks.waiters.empty() && cached.write_retry_q.empty()) {
      continue;
    }
    if (!titled) {
      debug_printf(0, "\nLogical unit queues:\n");
      debug_printf(0, "    ActHostReqs CacheRetries FlushReqs  STLHashTbl STWaitHead RtWRamHead\n");
      debug_printf(0, "    ----------- ------------ ---------  ---------- ---------- ----------\n");
    }
    titled = true;
    debug_printf(0, "U%02u %11u %12u %9u  0x%08p 0x%08p 0x%08p\n", unit, host_requests,
                 cached.retry_q_len, cached.flush_reqs, has_locks ? locks.STLHashTbl : nullptr,
                 locks.waiters.head, cached.write_retry_q.head);
  }
}

uint32_t time_of_display() { return lockup_code ? lockup_time : OS_timestamp(); }

}  // namespace

void queue_watch(uint32_t now) {
  const selection old_ones = {now, queue_watch_interval, watched_types};
  queue_show_cache_retries({now, queue_watch_interval});
  queue_show_unit_write_retries(now);
  queue_show_oldest_logicals({now, queue_watch_interval});
  show_outstanding_physicals("QW:outs_phys", old_ones);
  queue_walk_physical("QW:recover_q", of_each_request, recover_q.head,
                      along(&preq_struct::next_recover), old_ones);
  queue_show_oldest_physicals(old_ones);
}

void cli_show_queues(uint32_t argc, char** argv) {
  show_queues(argc == 1 && strcmp(argv[0], "all") == 0);
}

void show_queues(bool all) {
  {
    stack_lock_guard lock;
    const bool ages_are_known = IoPathVars.pms_running && IoPathVars.lrequest_log_enabled;
    const selection wanted = {time_of_display(), all ? selection::every_request : 0};
    show_heads(wanted);
    queue_show_cache_retries(wanted);
    queue_show_unit_write_retries(wanted.now);
    show_unit_queues();
    if (all || ages_are_known) queue_show_oldest_logicals(wanted);
    queue_show_drive_depths();
    show_drive_pointers();
    if (all || ages_are_known) queue_show_oldest_physicals(wanted);
    if (!ages_are_known) {
      debug_printf(0,
                   "(* Oldest request & elapsed time calculation requires lreq logging & PMS to be "
                   "enabled)\n");
    }
  }
  queue_show_aio_outstanding();
  tmf_list_show(0, nullptr);
}
