// Stripe locks keep operations on the same blocks of a unit apart.
#pragma once

#include <cstdint>

// For the debug command line.
extern uint32_t locked_stripes;           // locks held
extern uint32_t locked_stripe_waiting;    // requests that wait for one
extern uint32_t stripe_lock_fairness_c1;  // requests made to wait behind an earlier waiting one
extern uint32_t stripe_lock_fairness_c2;  // waiters kept waiting behind an earlier one
extern uint32_t stripe_lock_structures;   // locks there are

void stripe_lock_init();
