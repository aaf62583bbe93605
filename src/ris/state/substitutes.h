// When a spare that stands in for a member is no longer needed.
#pragma once

#include <cstdint>

struct logical_cfg;

// For the evaluation of a unit, under the stack lock: releases the substitutes that the layout can
// do without, and fails a member that is only rebuilt to fail again. That leaves the lock.
void ris_review_substitutes(logical_cfg& layout);
// For a unit that is deleted or laid out anew: its members' substitutes are free again unless
// another unit relies on them.
void ris_release_substitutes_of(uint32_t unit);
