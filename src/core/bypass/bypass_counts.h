// How many commands the bypass took and refused, by processor, unit and drive. The counts take no
// lock, so they may miss some.
#pragma once

#include <cstdint>

// A refused command that is no read counts as a write.
enum bypass_count : uint32_t { bypassed_read, bypassed_write, refused_read, refused_write };

void count_bypassed(bypass_count which, uint32_t unit, uint32_t drive);
// The second drive of a mirror write.
void count_bypassed_copy(uint32_t drive);
void count_refused(bypass_count which, uint32_t unit);

void print_bypass_counts(bool clear);
