#include "src/cache/lines/hash_sets.h"

#include "src/cache/cache.h"
#include "src/tasks/runtime/lockup.h"

namespace {

inline void leave_set(uint32_t line) {
  cache_line_entry& entry = cache.line_table[line];
  if (entry.Set == no_set) return;
  if (entry.prev_in_set != no_line) {
    cache.line_table[entry.prev_in_set].NextInSet = entry.NextInSet;
  } else {
    uint32_t& head = cache.first_set_entry[tag_table(entry.tag)][entry.Set];
    REQUIRE_IN_TESTS(head == line, LOCKUP_REQ_INVALID_LIST_TYPE);
    head = entry.NextInSet;
  }
  if (entry.NextInSet != no_line) cache.line_table[entry.NextInSet].prev_in_set = entry.prev_in_set;
  entry.NextInSet = entry.prev_in_set = no_line;
  entry.Set = no_set;
}

inline void enter_set(uint32_t line, uint16_t set) {
  cache_line_entry& entry = cache.line_table[line];
  uint32_t& head = cache.first_set_entry[tag_table(entry.tag)][set];
  entry.Set = set;
  entry.NextInSet = head;
  if (head != no_line) cache.line_table[head].prev_in_set = line;
  head = line;
}

}  // namespace

uint32_t cache_find_line(uint32_t unit, uint64_t number) {
  const uint64_t tag = make_tag(unit, number);
  uint32_t line = cache.first_set_entry[tag_table(tag)][tag_set(tag)];
  while (line != no_line && cache.line_table[line].tag != tag) {
    line = cache.line_table[line].NextInSet;
  }
  return line;
}

void cache_move_line_to_set(uint32_t line, uint16_t set) {
  leave_set(line);
  if (set != no_set) enter_set(line, set);
}

void cache_retag_line(uint32_t line, uint64_t tag) {
  leave_set(line);
  cache.line_table[line].tag = tag;
  enter_set(line, tag_set(tag));
}
