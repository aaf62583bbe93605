#include "src/cache/lines/allocation.h"

#include <utility>

#include "src/cache/io/request_lines.h"
#include "src/cache/lines/hash_sets.h"
#include "src/tasks/runtime/lockup.h"

namespace {

constexpr uint32_t most_removed_lines = 10;

class lru_list {
 public:
  static lru_list of_read_lines() { return {cache.read_cache_lru, cache.read_cache_mru}; }
  static lru_list of_virtual_lines() { return {cache.virtual_cache_lru, cache.virtual_cache_mru}; }
  static lru_list of(uint32_t line) {
    return is_real_line(line) ? of_read_lines() : of_virtual_lines();
  }

  uint32_t oldest() const { return oldest_; }
  uint32_t newest() const { return newest_; }

  void fill(uint32_t first, uint32_t count) {
    oldest_ = newest_ = no_line;
    for (uint32_t line = first; line < first + count; line++) link(line, newest_, no_line);
  }
  void make_newest(uint32_t line) {
    unlink(line);
    link(line, newest_, no_line);
  }
  void make_oldest(uint32_t line) {
    unlink(line);
    link(line, no_line, oldest_);
  }
  // The lines from the oldest to `last` keep their order, and others have to remain.
  void make_newest_up_to(uint32_t last) {
    cache_line_entry* const table = cache.line_table;
    const uint32_t first = std::exchange(oldest_, table[last].lru_next);
    table[oldest_].lru_prev = no_line;
    table[newest_].lru_next = first;
    table[first].lru_prev = newest_;
    table[last].lru_next = no_line;
    newest_ = last;
  }

 private:
  lru_list(uint32_t& oldest, uint32_t& newest) : oldest_(oldest), newest_(newest) {}

  uint32_t& link_after(uint32_t line) {
    return line == no_line ? oldest_ : cache.line_table[line].lru_next;
  }
  uint32_t& link_before(uint32_t line) {
    return line == no_line ? newest_ : cache.line_table[line].lru_prev;
  }
  void link(uint32_t line, uint32_t older, uint32_t newer) {
    cache.line_table[line].lru_prev = older;
    cache.line_table[line].lru_next = newer;
    link_after(older) = link_before(newer) = line;
  }
  void unlink(uint32_t line) {
    const cache_line_entry& entry = cache.line_table[line];
    REQUIRE_IN_TESTS(link_after(entry.lru_prev) == line && link_before(entry.lru_next) == line,
                     LOCKUP_REQ_INVALID_LIST_TYPE);
    link_after(entry.lru_prev) = entry.lru_next;
    link_before(entry.lru_next) = entry.lru_prev;
  }

  uint32_t& oldest_;
  uint32_t& newest_;
};

void cache_touch_mru(uint32_t line) { lru_list::of(line).make_newest(line); }
void cache_touch_lru(uint32_t line) { lru_list::of(line).make_oldest(line); }

// Lines that were flushed lately come first; then a search that goes on where the last one ended.
uint32_t cache_alloc_write_line() {
  while (cache.clean_line_list_index != 0) {
    const uint32_t line = cache.clean_line_list[--cache.clean_line_list_index];
    if (cache.line_usage[line] == 0) return line;
  }
  uint8_t* const start = cache.write_cache_search_ptr;
  uint8_t* found = std::find(start, cache.usage_write_end_ptr, 0);
  if (found == cache.usage_write_end_ptr) {
    found = std::find(cache.usage_write_begin_ptr, start, 0);
    if (found == start) return no_line;
  }
  cache.write_cache_search_ptr = found + 1;
  return static_cast<uint32_t>(found - cache.line_usage);
}

// The lines that one request takes, in allocated_line_list.
class allocation {
 public:
  explicit allocation(uint32_t wanted) : wanted_(wanted) {}

  void take_write_lines() {
    while (taken_ < wanted_) {
      const uint32_t line = cache_alloc_write_line();
      if (line == no_line) return;
      take(line);
    }
  }

  void take_oldest(lru_list list) {
    const uint32_t last = list.newest();
    for (uint32_t line = list.oldest(); line != no_line && taken_ < wanted_;) {
      const uint32_t next = line == last ? no_line : cache.line_table[line].lru_next;
      if (cache.line_usage[line] == 0) {
        take(line);
        list.make_newest(line);
      }
      line = next;
    }
  }

  // Gives back what it has when that isn't enough.
  bool complete() {
    if (taken_ == wanted_) return true;
    for (uint32_t i = 0; i < taken_; i++) cache.line_usage[cache.allocated_line_list[i]] &= ~Locked;
    return false;
  }

 private:
  void take(uint32_t line) {
    cache.line_usage[line] |= Locked;
    cache.allocated_line_list[taken_++] = line;
  }

  uint32_t wanted_;
  uint32_t taken_ = 0;
};

bool allocate(uint32_t count, line_kind kind) {
  allocation lines(count);
  if (kind == line_kind::marker) {
    lines.take_oldest(lru_list::of_virtual_lines());
  } else if (kind == line_kind::write) {
    if (cache.available_write_lines >= count) lines.take_write_lines();
  } else if (cache.available_read_lines + cache.available_write_lines >= count) {
    const bool borrows = cache.available_read_lines < cache.num_read_cache_lines / 8 &&
                         count < cache.available_write_lines;
    if (!borrows) lines.take_oldest(lru_list::of_read_lines());
    lines.take_write_lines();
  }
  return lines.complete();
}

void forget_data(uint32_t line) {
  cache_line_entry& entry = cache.line_table[line];
  entry.V_bits = entry.I_bits = 0;
  cache_move_line_to_set(line, no_set);
  entry.tag |= tag_number_bits;
}

// Such a line keeps ECCErr, so that nobody takes it again.
void remove_damaged_lines() {
  bool some_are_busy = false;
  for (uint32_t line = 0; line < cache.num_real_cache_lines; line++) {
    const uint8_t usage = cache.line_usage[line];
    some_are_busy |= usage & ECCErr && usage != ECCErr;
    if (usage != ECCErr || !tag_holds_data(cache.line_table[line].tag)) continue;
    forget_data(line);
    cache.line_table[line].tag = free_tag;
    if (++cache.lines_ecc_locked == most_removed_lines) cache.ecc_error_limit_reached = 1;
  }
  if (!some_are_busy) clear_cache_flags(cache_line_needs_removal);
}

// The lines below it will do as this kind.
uint32_t end_of_lines(line_kind kind) {
  if (kind == line_kind::write) return cache.num_write_cache_lines;
  return kind == line_kind::read ? cache.num_real_cache_lines : no_line;
}

void assign(uint32_t line, uint64_t tag) {
  cache_retag_line(line, tag);
  cache_line_entry& entry = cache.line_table[line];
  entry.flags = 0;
  entry.access_count = entry.LC = 0;
  entry.V_bits = entry.I_bits = 0;
  entry.prev_seq = entry.next_seq = no_line;
}

// A line of the wrong kind makes way for the new one.
void retire(uint32_t line) {
  forget_data(line);
  cache.line_usage[line] &= ~Locked;
  cache_touch_lru(line);
}

// Lets a flush gather the lines without looking each one up.
void chain_write_lines(const lreq_struct& request) {
  uint32_t& last = cache.unit[request.unit].last_write_line;
  for (const uint32_t line : lines_of(request)) {
    cache_line_entry& before = cache.line_table[last];
    if (before.tag + 1 == cache.line_table[line].tag) {
      cache.line_table[line].prev_seq = last;
      if (!(cache.line_usage[last] & F_Lock)) before.next_seq = line;
    }
    last = line;
  }
}

// Most reads that miss find none of their lines. They get the oldest markers, which are moved
// together. False: some lines exist, or one of those markers is in use.
bool take_oldest_markers(const lreq_struct& request, std::span<uint32_t> lines) {
  lru_list markers = lru_list::of_virtual_lines();
  uint32_t next = markers.oldest(), last = no_line;
  for (const uint32_t line : lines) {
    if (line != no_line || next == markers.newest() || cache.line_usage[next] != 0) return false;
    last = std::exchange(next, cache.line_table[next].lru_next);
  }
  next = markers.oldest();
  markers.make_newest_up_to(last);
  uint64_t tag = make_tag(request.unit, request.cache_tag);
  for (uint32_t& line : lines) {
    line = std::exchange(next, cache.line_table[next].lru_next);
    cache.line_usage[line] |= Locked;
    assign(line, tag++);
  }
  return true;
}

}  // namespace

bool cache_make_room(lreq_struct& request, uint32_t count, line_kind kind) {
  const std::span<uint32_t> lines(request.cache_index_list, count);
  if (kind == line_kind::marker && take_oldest_markers(request, lines)) return true;
  const uint32_t end = end_of_lines(kind);
  uint32_t missing = 0;
  for (const uint32_t line : lines) {
    if (line < end) continue;
    if (is_real_line(line) && cache.line_usage[line] & ~Locked) return false;
    missing++;
  }
  if (!allocate(missing, kind)) return false;

  const uint32_t* next = cache.allocated_line_list;
  for (uint32_t i = 0; i < count; i++) {
    if (lines[i] < end) {
      if (!is_write_line(lines[i])) cache_touch_mru(lines[i]);
      continue;
    }
    if (lines[i] != no_line) retire(lines[i]);
    lines[i] = *next++;
    assign(lines[i], make_tag(request.unit, request.cache_tag + i));
  }
  if (kind == line_kind::write) chain_write_lines(request);
  return true;
}

uint32_t cache_add_marker(uint32_t unit, uint64_t number) {
  if (!allocate(1, line_kind::marker)) return no_line;
  const uint32_t line = cache.allocated_line_list[0];
  assign(line, make_tag(unit, number));
  cache.line_usage[line] = 0;
  return line;
}

void cache_remove_damaged_lines() {
  const bool reached_before = cache.ecc_error_limit_reached;
  remove_damaged_lines();
  if (cache.ecc_error_limit_reached && !reached_before) evaluate_cache_state();
}

void cache_init_lru_lists() {
  const uint32_t read_lines =
      cache.num_read_cache_lines ? cache.read_cache_end - cache.read_cache_begin + 1 : 0;
  lru_list::of_read_lines().fill(cache.read_cache_begin, read_lines);
  lru_list::of_virtual_lines().fill(cache.virtual_cache_begin, virtual_line_count);
}
