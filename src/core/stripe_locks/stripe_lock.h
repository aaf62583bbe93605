// Stripe locks keep operations on the same blocks of a unit apart. Ranges are in blocks of the
// unit.
#pragma once

#include <cstdint>
#include <optional>

#include "project_ostrel/services.h"
#include "src/base/interlocked.h"
#include "src/cli/print/field_desc.h"

struct logical_cfg;  // src/ris/logical_cfg.h
struct lreq_struct;  // src/resource/lreq.h
struct preq_struct;  // src/resource/preq.h

struct stripe_lock_entry {
  uint8_t unit;
  uint8_t in_use;
  uint16_t index;                      // the handle: `stripe_index` of a request
  interlocked<uint32_t> unlock_count;  // unlocks still owed
  uint32_t length;
  uint16_t chain;  // of its unit's hash table
  uint64_t start;
  lreq_struct* owner;
  stripe_lock_entry* next;
  stripe_lock_entry* prev;
};
FIELD_TABLE(stripe_lock_entry, FIELD(unit), FIELD(in_use), FIELD(index), FIELD(unlock_count),
            FIELD(length), FIELD(start), FIELD(owner), FIELD(next), FIELD(prev));

void stripe_lock_init();

enum class stripe_grant : uint8_t {
  granted,  // the caller schedules the chain
  queued,   // it is scheduled when its turn has come, and may be gone already
};
// For the first request of a chain, with `stripe`, `stripe_length` and, if it is a stripe
// operation, `unlock_count` set.
[[nodiscard]] stripe_grant lock_stripe_for_request(preq_struct& request);
// Asks for the lock and, if it is granted, schedules the chain.
void lock_stripe_and_schedule(preq_struct& request);

// The lock that was in the way, as it was then: it may have been released and reused since.
struct stripe_conflict {
  const lreq_struct* owner;
  uint16_t handle;
};
// Locks the range, or returns the lock that somebody has on blocks of it. `handle` gets the new
// lock, with one unlock owed. The layout is the owner's `volume_data`. It overtakes the requests
// that wait for a lock: they may wait for one that the caller's request holds.
std::optional<stripe_conflict> try_lock_stripe_range(uint64_t start, uint32_t length, uint32_t unit,
                                                     lreq_struct& owner, uint16_t& handle);
// For a task: queues up with the requests that want blocks of the range, and waits outside the
// stack lock. Those that come later wait for the task. Returns the handle.
uint16_t lock_stripe_range_wait(uint64_t start, uint32_t length, uint32_t unit, lreq_struct& owner);

// Somebody holds a lock on blocks of the range.
bool stripe_is_locked(uint32_t unit, const logical_cfg& layout, uint64_t start, uint32_t length);

// Pays one unlock. The last one releases the range. Those that waited for it are scheduled in here,
// or by a thread that is already scheduling others of the unit.
void unlock_stripe(uint32_t unit, uint16_t handle);

// Boosts the requests that wait for blocks of the range, and the holders of what they wait for.
void boost_stripe_lock_waiters(uint32_t unit, uint64_t start, uint64_t end);

// For the debug command line; guarded by stripe_lock_spin_lock.
extern uint32_t locked_stripes;           // locks held
extern uint32_t locked_stripe_waiting;    // requests that wait for one
extern uint32_t stripe_lock_fairness_c1;  // requests made to wait behind an earlier waiting one
extern uint32_t stripe_lock_fairness_c2;  // waiters kept waiting behind an earlier one
extern uint32_t stripe_lock_structures;   // locks there are
