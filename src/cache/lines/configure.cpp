// Builds the line table and its sets for given sizes of the two regions.
#include <algorithm>
#include <bit>

#include "src/cache/cache.h"
#include "src/cache/config_changes.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/allocation.h"
#include "src/cache/lines/invalidation.h"
#include "src/cache/lines/unit_parameters.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/memory.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

cache_control cache;
spin_lock cache_lock;

namespace {

template <class Element>
bool allocate_table(Element*& table, uint32_t count) {
  table = static_cast<Element*>(mem_alloc_aligned(LPRAM, false, count * sizeof(Element), 32));
  return table != nullptr;
}

template <class Element>
void release_table(Element*& table) {
  if (table) __mem_free(LPRAM, reinterpret_cast<void**>(table)[-1]);
  table = nullptr;
}

bool allocate_tables() {
  const uint32_t real = cache.num_real_cache_lines;
  if (!allocate_table(cache.line_table, real + virtual_line_count) ||
      !allocate_table(cache.line_usage, real + virtual_line_count) ||
      !allocate_table(cache.clean_line_list, clean_line_list_size) ||
      !allocate_table(cache.dirty_q_alloc_aligned, real)) {
    return false;
  }
  debug_printf(0, "DirtyQ: numLines=0x%04X, MemBytes=%u\n", real,
               real * uint32_t{sizeof(dirtyq_node)});
  for (uint32_t*& table : cache.first_set_entry) {
    if (!allocate_table(table, sets_per_table)) return false;
  }
  return true;
}

bool provide_tables() {
  if (cache_has(cache_memory_configured) || allocate_tables()) return true;
  release_cache_tables();
  return false;
}

// Each region must hold the longest list of lines. The sizes may come from the drives.
bool sizes_fit(uint32_t read_memory, uint32_t write_memory) {
  if (read_memory > read_region_mib() || write_memory > write_region_mib()) return false;
  const uint32_t read_lines = read_memory * lines_per_mib;
  const uint32_t write_lines = write_memory * lines_per_mib;
  return (read_lines == 0 || read_lines >= line_list_size) &&
         (write_lines == 0 || write_lines >= line_list_size);
}

bool leaves_some_unit(const uint32_t (&disabled)[8]) {
  return (disabled[0] & disabled[1]) != UINT32_MAX;
}

void lay_out_regions(uint32_t read_lines, uint32_t write_lines) {
  const uint32_t real = cache.num_real_cache_lines;
  cache.num_write_cache_lines = cache.available_write_lines = write_lines;
  cache.battery_backed_cache_begin = cache.write_cache_begin = 0;
  cache.write_cache_end = write_lines ? write_lines - 1 : 0;
  cache.usage_write_begin_ptr = cache.write_cache_search_ptr = cache.line_usage;
  cache.usage_write_end_ptr = cache.line_usage + write_lines;
  cache.clean_line_list_index = 0;

  cache.num_read_cache_lines = cache.available_read_lines = read_lines;
  cache.read_cache_begin = read_lines ? write_lines : 0;
  // The last real line is never a read line.
  cache.read_cache_end = read_lines ? std::min(write_lines + read_lines, real - 1) - 1 : 0;

  cache.num_virtual_cache_lines = virtual_line_count;
  cache.total_cache_lines = real + virtual_line_count;
  cache.virtual_cache_begin = real;
  cache.virtual_cache_end = cache.total_cache_lines - 1;
}

void clear_lines() {
  for (uint32_t line = 0; line < cache.total_cache_lines; line++) {
    cache.line_table[line] = {.tag = free_tag,
                              .NextInSet = no_line,
                              .next_seq = no_line,
                              .Set = no_set,
                              .prev_seq = no_line,
                              .prev_in_set = no_line,
                              .lru_prev = no_line,
                              .lru_next = no_line,
                              .dq_prev = line,
                              .dq_next = line};
    cache.line_usage[line] = 0;
  }
  for (uint32_t* table : cache.first_set_entry) std::fill_n(table, sets_per_table, no_line);
  cache_init_lru_lists();
  dirtyq_init(cache.num_real_cache_lines, cache.dirty_q_alloc_aligned);
  cache.lines_perm_locked = cache.lines_ecc_locked = 0;
}

void reserve_status_lines() {
  for (uint32_t line = 0; line < cache.num_status_lines; line++) {
    cache.line_usage[line] = Locked;
    if (uint32_t& available = available_lines_beside(line)) available--;
  }
}

void rebuild(uint32_t read_lines, uint32_t write_lines) {
  // In a module that has grown, the data that it kept begins where the old size has put it.
  if (write_lines != 0) cache_place_status_lines(write_lines);
  lay_out_regions(read_lines, write_lines);
  clear_lines();
  reserve_status_lines();
  clear_cache_flags(cache_valid | cache_read_configured | cache_write_configured |
                    cache_made_read_only);
  set_cache_flags(cache_memory_configured | (read_lines ? cache_read_configured : 0u) |
                  (write_lines ? cache_write_configured : 0u));
  cache.shutdown_occurred = 0;
  cache.max_flushes_to_send = 1023;
  cache.inline_req_line_waiting = no_line;
  cache.dont_post_bits = write_lines ? 0 : dont_post_write_cache_off;
  // The available write lines, shifted by it, are a level below flush_threshold_levels.
  cache.flush_threshold_shift_factor =
      static_cast<uint8_t>(std::bit_width(write_lines / flush_threshold_levels));
  for (cache_unit& unit : cache.unit) unit.last_write_line = cache.write_cache_begin;
  cache_set_unit_flush_params();
  wake_cache_waiters(1u << wait_for_space);
}

}  // namespace

bool cache_set_unit_disable_map(const uint32_t (&disabled)[8]) {
  stack_lock_guard lock;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    cache.unit[unit].cache_off = map_has(disabled, unit);
  }
  return leaves_some_unit(disabled);
}

bool configure_cache(uint32_t read_memory, uint32_t write_memory, const uint32_t (&disabled)[8]) {
  debug_printf(0, "Configuring cache: Write=%u MiB, Read=%u MiB\n", write_memory, read_memory);
  stack_lock_guard lock;
  if (!leaves_some_unit(disabled) || !sizes_fit(read_memory, write_memory)) return false;
  if (!cache.trying_to_config && !cache.disable_flush_task && !vacate_cache(true)) {
    return false;
  }
  wait_cache_activity(any_unit);
  if (!provide_tables()) return false;
  cache_set_unit_disable_map(disabled);
  rebuild(read_memory * lines_per_mib, write_memory * lines_per_mib);
  return true;
}

void release_cache_tables() {
  stack_lock_guard lock;
  wait_cache_activity(any_unit);
  clear_cache_flags(cache_memory_configured | cache_read_configured | cache_write_configured);
  dirtyq_init(0, nullptr);
  release_table(cache.line_table);
  release_table(cache.line_usage);
  release_table(cache.clean_line_list);
  release_table(cache.dirty_q_alloc_aligned);
  for (uint32_t*& table : cache.first_set_entry) release_table(table);
  cache.total_cache_lines = 0;
}
