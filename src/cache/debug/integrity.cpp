// Checks the line table and the hash sets against each other.
#include <algorithm>

#include "src/cache/cache.h"
#include "src/cache/cli_cache.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/resource/memory.h"

namespace {

bool check_is_running;  // guarded by the stack lock; a lock-up during a check displays the cache

// Finds equal tags by chains of its own, since the cache's are what is in doubt.
class tag_register {
 public:
  tag_register() : heads_(allocate(bucket_count)), next_(allocate(cache.total_cache_lines)) {
    if (usable()) std::fill_n(heads_, bucket_count, no_line);
  }
  ~tag_register() {
    if (heads_) __mem_free(LPRAM, heads_);
    if (next_) __mem_free(LPRAM, next_);
  }
  tag_register(const tag_register&) = delete;
  tag_register& operator=(const tag_register&) = delete;

  bool usable() const { return heads_ && next_; }

  // False when a line that was added before has the same tag.
  bool add(uint32_t line) {
    const uint64_t tag = cache.line_table[line].tag;
    uint32_t& head = heads_[tag % bucket_count];
    bool unique = true;
    for (uint32_t other = head; other != no_line; other = next_[other]) {
      if (cache.line_table[other].tag != tag) continue;
      debug_printf(0, "***Line 0x%X has DUPLICATE TAG vs line 0x%X!\n", line, other);
      dump(line);
      dump(other);
      unique = false;
    }
    next_[line] = std::exchange(head, line);
    return unique;
  }

 private:
  static constexpr uint32_t bucket_count = sets_per_table * hash_table_count;

  static uint32_t* allocate(uint32_t count) {
    return static_cast<uint32_t*>(__mem_alloc(LPRAM, false, count * sizeof(uint32_t)));
  }
  static void dump(uint32_t line) {
    debug_printf(0, " cache_table[0x%X] =\n", line);
    cli_hex_dump(&cache.line_table[line], sizeof(cache_line_entry), dump_offset);
  }

  uint32_t* heads_;
  uint32_t* next_;
};

// Calls visit(line) for each line of the chain. False when the chain doesn't end.
template <class Visit>
bool walk_chain(uint32_t table, uint32_t set, Visit visit) {
  uint32_t length = 0;
  for (uint32_t line = cache.first_set_entry[table][set]; line != no_line;
       line = cache.line_table[line].NextInSet) {
    if (++length > cache.total_cache_lines) {
      debug_printf(0, "***Set 0x%X contains more than 0x%X entries!\n", set,
                   cache.total_cache_lines);
      return false;
    }
    visit(line);
  }
  return true;
}

bool line_is_in_its_set(uint32_t line) {
  const cache_line_entry& entry = cache.line_table[line];
  const uint16_t set = tag_set(entry.tag);
  if (entry.Set != set) {
    debug_printf(0, "***SET=0x0%X in line=0x%X table entry does not match TAG!\n", entry.Set, line);
  }
  bool listed = false;
  const bool ends =
      walk_chain(tag_table(entry.tag), set, [&](uint32_t member) { listed |= member == line; });
  if (!listed) debug_printf(0, "***Line 0x%X not listed in SET 0x%X!\n", line, set);
  return entry.Set == set && listed && ends;
}

bool chain_is_sound(uint32_t table, uint32_t set) {
  bool sound = true;
  uint32_t before = no_line;
  const bool ends = walk_chain(table, set, [&](uint32_t line) {
    const cache_line_entry& entry = cache.line_table[line];
    if (entry.Set != set) {
      debug_printf(0, "***SET 0x%X contains line=0x%X which indicates SET=0x%X!\n", set, line,
                   entry.Set);
      sound = false;
    }
    if (entry.prev_in_set != std::exchange(before, line)) {
      debug_printf(0, "***SET 0x%X, line=0x%X, has incorrect prev pointer = 0x%X\n", set, line,
                   entry.prev_in_set);
      sound = false;
    }
  });
  return sound && ends;
}

bool tables_are_sound(bool abortable) {
  const auto aborted = [abortable] { return abortable && cli_abort_output; };
  tag_register tags;
  if (!tags.usable()) {
    debug_printf(0, " Failed to allocate memory for duplicate tag check (sorry)\n");
  }
  debug_printf(0, "Checking cache integrity... ");
  const uint32_t start = OS_timestamp();
  bool sound = true;
  for (uint32_t line = 0; line < cache.total_cache_lines && !aborted(); line++) {
    if (cache.line_table[line].V_bits == 0) continue;
    if (tags.usable()) sound &= tags.add(line);
    sound &= line_is_in_its_set(line);
  }
  for (uint32_t set = 0; set < sets_per_table && !aborted(); set++) {
    for (uint32_t table = 0; table < hash_table_count; table++) sound &= chain_is_sound(table, set);
  }
  if (sound && !aborted()) debug_printf(0, "OK\n");
  debug_printf(0, "Time to run=%uus\n", (OS_timestamp() - start) * 10);
  return sound;
}

}  // namespace

bool cache_integrity_check(bool abortable) {
  stack_lock_guard lock;
  if (cache.total_cache_lines == 0 || std::exchange(check_is_running, true)) return false;
  const bool sound = tables_are_sound(abortable);
  check_is_running = false;
  return !sound;
}
