// Finds lines by their tags. The caller holds the stack lock.
#pragma once

#include <cstdint>

// The line that holds this line number of the unit, or no_line.
uint32_t cache_find_line(uint32_t unit, uint64_t number);
// Takes the line out of its chain and, unless `set` is no_set, puts it at the head of that set in
// the table of its tag. A chained line keeps its tag, which tells the table.
void cache_move_line_to_set(uint32_t line, uint16_t set);
// Gives the line another tag, and moves it to that tag's set.
void cache_retag_line(uint32_t line, uint64_t tag);
