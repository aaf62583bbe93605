/*
 * Grants each unit's block ranges to stripe operations, and makes requests wait whose blocks are
 * held. A request is admitted at once or joins the unit's waiters; the last unlock of a lock
 * returns it to the pool, then grants and schedules the waiters that it held up. A lock on one row
 * of the unit hangs in a chain chosen by the row, a longer one in a chain that every search
 * visits. One spin lock guards the chains, the waiters and the free list, and functions that need
 * it held take the guard as a parameter. Requests are scheduled only after it has been released,
 * since scheduling may unlock stripes in turn.
 */
#include "src/core/stripe_locks/stripe_lock.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/stripe_locks/stripe_lock_table.h"
#include "src/raid/common/pieces.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

spin_lock stripe_lock_spin_lock;
// A lock's handle is its index in this pool, so entries never move; they only change between the
// free list and the chains.
stripe_lock_entry stripe_lock_pool[stripe_lock_count] = {};
stripe_lock_entry* free_lock_list;
unit_stripe_locks stripe_locks_of_unit[unit_count] = {};

uint32_t locked_stripes;
uint32_t locked_stripe_waiting;
uint32_t stripe_lock_fairness_c1;
uint32_t stripe_lock_fairness_c2;
uint32_t stripe_lock_structures;

namespace {

constexpr lockup_place no_free_lock = {"lock_stripe_internal", "stripe_lock", 165};
constexpr lockup_place free_lock_in_use = {"lock_stripe_internal", "stripe_lock", 174};
constexpr lockup_place lock_not_held = {"unlock_stripe", "stripe_lock", 480};
constexpr lockup_place lock_of_other_unit = {"unlock_stripe", "stripe_lock", 483};

struct block_range {
  uint64_t start;
  uint64_t length;

  bool overlaps(const block_range& other) const {
    // Each unsigned difference wraps to a huge number if the other range starts first, so one of
    // the two tests decides. Blocks 100 to 149 against 90 to 109: 90 - 100 wraps, but 100 - 90 =
    // 10 is below 20, so they overlap. Against a range from 150 on, 50 isn't below 50, so
    // neighbours don't.
    return other.start - start < length || start - other.start < other.length;
  }
};

block_range range_of(const preq_struct& request) { return {request.stripe, request.stripe_length}; }
block_range range_of(const stripe_lock_entry& lock) { return {lock.start, lock.length}; }

// A range of a unit, and the rows that it touches.
struct stripe_claim {
  stripe_claim(block_range blocks, uint32_t unit_number, const logical_cfg& layout)
      : range(blocks), unit(unit_number) {
    // A layout with 0 blocks per row would otherwise divide by zero.
    const uint32_t row_blocks = std::max(layout.blocks_per_row, 1u);
    first_row = range.start / row_blocks;
    // With rows of 128 blocks, start 300 and length 100, the first row is 2 and the range begins
    // 44 blocks into it. It reaches 144 blocks from the row's start, so it touches 2 rows. An
    // empty range counts as 1 row, where the division could give 0.
    const uint64_t reach = range.start % row_blocks + range.length;
    rows = reach <= row_blocks ? 1 : (reach + row_blocks - 1) / row_blocks;
  }
  explicit stripe_claim(const preq_struct& request)
      : stripe_claim(range_of(request), unit_number_of(request), *unit_record_of(request)) {}

  block_range range;
  uint32_t unit;
  uint64_t first_row;
  uint64_t rows;
};

// Rows that are far apart can share a chain, so being in it proves nothing: the blocks themselves
// are compared.
stripe_lock_entry* find_stripe_lock_in_chain(const stripe_claim& claim, uint64_t chain) {
  stripe_lock_entry* lock = stripe_locks_of_unit[claim.unit].STLHashTbl[chain].head;
  while (lock && !range_of(*lock).overlaps(claim.range)) lock = lock->next;
  return lock;
}

stripe_lock_entry* find_stripe_lock(const spin_guard&, const stripe_claim& claim) {
  if (locked_stripes == 0) return nullptr;
  // A lock over several rows is only in this chain, so it must be searched whichever rows are
  // claimed.
  stripe_lock_entry* lock = find_stripe_lock_in_chain(claim, cross_row_chain);
  // A claim with more rows than there are chains would come round to the same ones again; each is
  // searched once.
  const uint64_t chains = std::min<uint64_t>(claim.rows, row_chain_count);
  for (uint64_t i = 0; !lock && i < chains; i++) {
    lock = find_stripe_lock_in_chain(claim, (claim.first_row + i) % row_chain_count);
  }
  return lock;
}

// `unlock_count` is the number of unlock_stripe() calls that the lock takes until it is released.
// The caller must have made sure that no other lock overlaps the claim.
uint16_t take_lock(const spin_guard&, const stripe_claim& claim, uint8_t unlock_count,
                   lreq_struct* owner) {
  if (!free_lock_list) lock_up(LOCKUP_LOCK_LIST_EMPTY, no_free_lock, "free_lock_list != NULL");
  stripe_lock_entry& lock = *free_lock_list;
  require(lock.unlock_count == 0, LOCKUP_REQ_INVALID_STRIPE_TO_UNLOCK, free_lock_in_use);
  free_lock_list = lock.next;
  locked_stripes++;
  lock.unit = static_cast<uint8_t>(claim.unit);
  lock.in_use = 1;
  lock.unlock_count = unlock_count;
  lock.start = claim.range.start;
  lock.length = static_cast<uint32_t>(claim.range.length);
  lock.owner = owner;
  // Kept for the release: the unit's layout may have changed by then.
  lock.chain = claim.rows == 1 ? claim.first_row % row_chain_count : cross_row_chain;
  stripe_locks_of_unit[claim.unit].STLHashTbl[lock.chain].push_back(lock);
  return lock.index;
}

// Whichever request of the chain, or of its later steps, pays an unlock needs the handle.
void take_lock_for_chain(const spin_guard& guard, preq_struct& first, const stripe_claim& claim) {
  const uint16_t handle = take_lock(guard, claim, first.unlock_count, first.logical);
  // The outer loop follows the later steps, the inner one the requests of each step. A step whose
  // `sequence` points to itself is the last, and without that test the loop would never end.
  for (preq_struct* step = &first; step; step = step->sequence == step ? nullptr : step->sequence) {
    for (preq_struct* request = step; request; request = request->next_request) {
      request->stripe_index = handle;
    }
  }
}

// Accepts null, for a request that waits behind another waiter and not for a lock, and a lock
// without an owner.
void boost_lock_holder_priority(const stripe_lock_entry* lock) {
  if (!lock || !lock->owner || !is_boostable(*lock->owner)) return;
  mark_boosted(*lock->owner);
  boost_queued_requests_of(*lock->owner);
}

// A stripe operation that waits in front of `until`, null for the end, wants blocks of the range.
bool earlier_operation_waits(const stripe_waiters& waiters, const preq_struct* until,
                             const block_range& range) {
  for (const preq_struct* waiter = waiters.head; waiter != until; waiter = waiter->next_stripe) {
    if (waiter->code.stripe_operation && range_of(*waiter).overlaps(range)) return true;
  }
  return false;
}

// False: the request has joined the waiters.
bool admit(const spin_guard& guard, preq_struct& request, const stripe_claim& claim,
           uint32_t request_type) {
  stripe_waiters& waiters = stripe_locks_of_unit[claim.unit].waiters;
  const stripe_lock_entry* in_the_way = nullptr;
  // Waiters are checked before locks. If A holds the blocks and B waits for them, C queues behind
  // B even if A's lock no longer covers what C wants. `in_the_way` then stays null and nobody is
  // boosted.
  if (earlier_operation_waits(waiters, nullptr, claim.range)) {
    stripe_lock_fairness_c1++;
  } else if (in_the_way = find_stripe_lock(guard, claim); !in_the_way) {
    if (request.code.stripe_operation) take_lock_for_chain(guard, request, claim);
    return true;
  }
  waiters.push_back(request);
  locked_stripe_waiting++;
  // A host or boosted request shouldn't wait for work of low priority, so the holder is raised
  // too.
  if (request_type & (req_host | req_boosted)) boost_lock_holder_priority(in_the_way);
  return false;
}

// True: the waiter may go, and has its lock if it needs one. One that stays behind an earlier
// waiter is looked at again when that one unlocks.
bool grant(const spin_guard& guard, preq_struct& waiter, const stripe_waiters& waiters) {
  const stripe_claim claim(waiter);
  // The freed range may be only part of what the waiter wants, so another lock can still stop it.
  // A boosted waiter passes its boost on to that holder.
  if (const stripe_lock_entry* in_the_way = find_stripe_lock(guard, claim)) {
    if (request_type_of(waiter) & req_boosted) boost_lock_holder_priority(in_the_way);
    return false;
  }
  // A request that takes no lock may go as soon as no lock is in its way; unlike in admit(),
  // earlier waiters don't hold it back.
  if (!waiter.code.stripe_operation) return true;
  if (earlier_operation_waits(waiters, &waiter, claim.range)) {
    stripe_lock_fairness_c2++;
    return false;
  }
  // Taken during the walk over the waiters, so that those further back already run into this lock.
  take_lock_for_chain(guard, waiter, claim);
  return true;
}

[[gnu::noinline]] void grant_stripe_lock_waiters(const spin_guard& guard, unit_stripe_locks& locks,
                                                 const block_range& freed) {
  // The list is unlinked through the predecessor. With A, B and C waiting and B granted, `before`
  // stays at A, so that C can be removed after A.
  preq_struct* before = nullptr;
  for (preq_struct& waiter : locks.waiters) {
    // Waiters outside the freed range are passed over: this release can't have unblocked them.
    if (range_of(waiter).overlaps(freed) && grant(guard, waiter, locks.waiters)) {
      locks.granted.push_back(*locks.waiters.remove_after(before));
      locked_stripe_waiting--;
    } else {
      before = &waiter;
    }
  }
}

stripe_waiters take_granted(unit_stripe_locks& locks) {
  spin_guard guard(stripe_lock_spin_lock);
  // The flag changes under the same guard that empties the list. A release that grants more either
  // comes before this and is taken along, or finds the flag cleared and starts a loop of its own.
  locks.being_scheduled = !locks.granted.empty();
  return locks.granted.take_all();
}

// A request whose member is lost ends within its scheduling, and releases its lock to the next one.
// That release leaves the next one to this loop: a thousand writes to one block would nest.
[[gnu::noinline]] void schedule_granted(unit_stripe_locks& locks) {
  for (stripe_waiters granted; !(granted = take_granted(locks)).empty();) {
    while (preq_struct* request = granted.pop_front()) schedule_physical_requests(request);
  }
}

[[gnu::noinline]] void release_lock(stripe_lock_entry& lock) {
  // Fetched while the entry is still ours. Once it is back on the free list it may be taken for
  // another unit.
  unit_stripe_locks& locks = stripe_locks_of_unit[lock.unit];
  {
    spin_guard guard(stripe_lock_spin_lock);
    // Must come before the waiters are looked at, or they would still find this lock in their way.
    locks.STLHashTbl[lock.chain].remove(lock);
    locked_stripes--;
    lock.in_use = 0;
    // Back on the free list before any grant, so that even with an otherwise empty pool the next
    // waiter can have it.
    lock.next = std::exchange(free_lock_list, &lock);
    if (locks.waiters.empty()) return;
    // range_of() makes a copy, and it has to: the first grant may take this very entry and
    // overwrite its range while the walk still compares with it.
    grant_stripe_lock_waiters(guard, locks, range_of(lock));
    // If another call is already scheduling for this unit, it finds the new grants in its next
    // round.
    if (locks.granted.empty() || std::exchange(locks.being_scheduled, true)) return;
  }
  schedule_granted(locks);
}

std::optional<stripe_conflict> try_lock(const stripe_claim& claim, uint8_t unlock_count,
                                        lreq_struct* owner, uint16_t& handle) {
  spin_guard guard(stripe_lock_spin_lock);
  // Only locks are checked, not waiters, so a caller that tries can get ahead of those who queue.
  // `handle` is written only on success.
  const stripe_lock_entry* in_the_way = find_stripe_lock(guard, claim);
  if (in_the_way) return stripe_conflict{in_the_way->owner, in_the_way->index};
  handle = take_lock(guard, claim, unlock_count, owner);
  return std::nullopt;
}

}  // namespace

void stripe_lock_init() {
  OS_spin_lock_init(&stripe_lock_spin_lock);
  free_lock_list = nullptr;
  // Filled from the last index down, so that the list starts with entry 0.
  for (uint16_t index = stripe_lock_count; index-- > 0;) {
    stripe_lock_entry& lock = stripe_lock_pool[index];
    lock.index = index;
    lock.next = std::exchange(free_lock_list, &lock);
  }
  stripe_lock_structures = stripe_lock_count;
}

stripe_grant lock_stripe_for_request(preq_struct& request) {
  const stripe_claim claim(request);
  const uint32_t type = request_type_of(request);
  spin_guard guard(stripe_lock_spin_lock);
  return admit(guard, request, claim, type) ? stripe_grant::granted : stripe_grant::queued;
}

void lock_stripe_and_schedule(preq_struct& request) {
  // A queued request is scheduled by the release that grants it, perhaps before this returns.
  // Don't touch it after the call.
  if (lock_stripe_for_request(request) == stripe_grant::granted)
    schedule_physical_requests(&request);
}

std::optional<stripe_conflict> try_lock_stripe_range(uint64_t start, uint32_t length, uint32_t unit,
                                                     lreq_struct& owner, uint16_t& handle) {
  return try_lock(stripe_claim({start, length}, unit, *owner.volume_data), 1, &owner, handle);
}

// Steady writers never leave a gap for a task that only tries now and then. So it queues up like
// them. Nor does it overtake them: a write that waits may name a member that a spare has replaced
// since, and a rebuild that went first would leave the spare without its data.
uint16_t lock_stripe_range_wait(uint64_t start, uint32_t length, uint32_t unit,
                                lreq_struct& owner) {
  preq_struct& request = take_physical(owner, ORIG_INTERNAL_COMMAND);
  request.operation_type = LOCK_OPERATION;
  request.code.stripe_operation = 1;
  request.unlock_count = 1;
  set_stripe_range(request, {start, length});
  owner.unit = static_cast<uint8_t>(unit);
  // With `block` equal to `start`, boost_stripe_lock_waiters() below finds this waiter among those
  // that overlap the range.
  owner.block = start;
  owner.wake_id = static_cast<uint16_t>(current_task());
  // The wake-up and the count must be set before the lock is asked for: once the request is
  // queued, another task can grant it at any time.
  owner.physical_count = 1;
  if (lock_stripe_for_request(request) == stripe_grant::queued) {
    // The host's commands may soon wait behind this request.
    rebuild_make_way();
    boost_stripe_lock_waiters(unit, start, start + length);
    wait_for_internal_commands(owner);
    // The boost was for the wait; the work that follows under the lock goes on at its own
    // priority.
    owner.request_type &= ~req_boosted;
  }
  // Filled in by take_lock_for_chain() in both cases, at once or during the wait. Read it before
  // the request is freed.
  const uint16_t handle = request.stripe_index;
  preq_free(&request);
  return handle;
}

bool stripe_is_locked(uint32_t unit, const logical_cfg& layout, uint64_t start, uint32_t length) {
  const stripe_claim claim({start, length}, unit, layout);
  spin_guard guard(stripe_lock_spin_lock);
  // The answer holds only for the moment: without a lock of the caller's own, the range can be
  // taken as soon as the guard is gone.
  return find_stripe_lock(guard, claim) != nullptr;
}

void unlock_stripe(uint32_t unit, uint16_t handle) {
  // A handle that isn't held, or that belongs to another unit, stops the controller, since
  // releasing a stranger's lock would let two operations at the same blocks.
  require(handle < stripe_lock_count && stripe_lock_pool[handle].in_use,
          LOCKUP_REQ_INVALID_STRIPE_TO_UNLOCK, lock_not_held);
  stripe_lock_entry& lock = stripe_lock_pool[handle];
  require(lock.unit == unit, LOCKUP_REQ_INVALID_STRIPE_TO_UNLOCK, lock_of_other_unit);
  // Several requests can share a lock: with a count of 3, the first two calls only count down and
  // the third releases it. The atomic step makes sure that just one caller sees 0.
  if (OS_atomic_decrement(&lock.unlock_count) == 0) release_lock(lock);
}

void boost_stripe_lock_waiters(uint32_t unit, uint64_t start, uint64_t end) {
  const block_range wanted = {start, end - start};
  spin_guard guard(stripe_lock_spin_lock);
  for (preq_struct& waiter : stripe_locks_of_unit[unit].waiters) {
    lreq_struct& owner = *waiter.logical;
    // Compares the whole range of the logical request, not just the stripe range of this waiter. A
    // bypass request has no logical request and is skipped.
    if (is_bypass(waiter) || !wanted.overlaps({owner.block, owner.block_count})) continue;
    // The mark outlasts this call: if the waiter meets yet another lock in grant(), that holder is
    // boosted as well.
    mark_boosted(owner);
    boost_lock_holder_priority(find_stripe_lock(guard, stripe_claim(waiter)));
  }
}
