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

// When a unit fails, its substitutes are released, too. If nobody has used them since, they still
// have its data: this puts them back to work, and gives a bit for each member that they stand in
// for. If the unit has to wait all the same, they are dismissed again.
uint32_t ris_recall_substitutes(uint32_t unit);
void ris_dismiss_recalled(uint32_t unit, uint32_t members);
