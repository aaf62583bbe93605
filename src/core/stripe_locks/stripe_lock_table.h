// The state of the stripe locks, for them and for their display.
#pragma once

#include <cstdint>

#include "src/base/intrusive.h"
#include "src/base/unit_number.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/resource/preq.h"

constexpr uint32_t stripe_lock_count = 2184;
constexpr uint32_t row_chain_count = 256;              // a lock within one row: by that row
constexpr uint32_t cross_row_chain = row_chain_count;  // all others

using stripe_lock_chain =
    intrusive_list<stripe_lock_entry, &stripe_lock_entry::next, &stripe_lock_entry::prev>;
using stripe_waiters = intrusive_queue<preq_struct, &preq_struct::next_stripe>;

struct unit_stripe_locks {
  stripe_waiters waiters;  // in the order of their arrival
  stripe_waiters granted;  // that have what they waited for, and are still to be scheduled
  bool being_scheduled;    // by a thread that will look at `granted` again
  stripe_lock_chain STLHashTbl[row_chain_count + 1];
};

// Taken before drive_queue_lock, never after it.
extern spin_lock stripe_lock_spin_lock;
// All guarded by it.
extern stripe_lock_entry stripe_lock_pool[stripe_lock_count];
extern stripe_lock_entry* free_lock_list;
extern unit_stripe_locks stripe_locks_of_unit[unit_count];
