// "show cache": the control block, the units, and statistics of lines and sets.
#include <algorithm>

#include "src/base/set_bits.h"
#include "src/cache/cache.h"
#include "src/cache/debug/displays.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"

namespace {

constexpr bit_name cache_flag_names[] = {
    {"Valid", cache_valid},
    {"Memory configured", cache_memory_configured},
    {"Read cache configured", cache_read_configured},
    {"Write cache configured", cache_write_configured},
    {"Fastboot logging on", cache_fastboot_logging},
    {"Power up flush", cache_flushing_after_power_up},
    {"Temporarily suspended for internal use", cache_suspended},
    {"Line needs removal", cache_line_needs_removal},
    {"Catastrophic cache failure", cache_failed_catastrophically},
    {"Waiting for buffers to flush", cache_waiting_for_buffers},
    {"Fatal DMA encountered", cache_fatal_dma},
};
constexpr bit_name dont_post_names[] = {
    {"Large Request", dont_post_large_request},
    {"Unable to flush", dont_post_unable_to_flush},
    {"Non-blocking flush results in Write cache disabling", dont_post_non_blocking_flush},
    {"Write Cache Off", dont_post_write_cache_off},
    {"Backup power source is offline", dont_post_backup_power_offline},
    {"Posted data is being written out", dont_post_while_written_out},
};

}  // namespace

// The units have their own display; the long lists are scratch space.
FIELD_TABLE(
    cache_control, FIELD(enabled), FIELD(shutdown_occurred), FIELD(flush_requests_pending),
    FIELD(max_flushes_to_send), FIELD(flush_lines_outstanding), FIELD(num_reqs_to_wake_flush),
    FIELD(task_wait_status), FIELD(fastboot_lines_to_read),
    FIELD(cache_flags).bits(cache_flag_names), FIELD(dont_post_bits).bits(dont_post_names),
    FIELD(dma_requests_pending), FIELD(line_table), FIELD(line_usage), FIELD(first_set_entry),
    FIELD(dirty_q_alloc_aligned), FIELD(total_cache_lines), FIELD(num_real_cache_lines),
    FIELD(num_write_cache_lines), FIELD(write_cache_begin), FIELD(write_cache_end),
    FIELD(available_write_lines), FIELD(simple_dirty_list_length), FIELD(vol_max_write_cache_lines),
    FIELD(usage_write_begin_ptr), FIELD(usage_write_end_ptr), FIELD(write_cache_search_ptr),
    FIELD(clean_line_list_index), FIELD(clean_line_list), FIELD(num_read_cache_lines),
    FIELD(available_read_lines), FIELD(read_cache_begin), FIELD(read_cache_end),
    FIELD(read_cache_mru), FIELD(read_cache_lru), FIELD(num_virtual_cache_lines),
    FIELD(virtual_cache_begin), FIELD(virtual_cache_end), FIELD(virtual_cache_mru),
    FIELD(virtual_cache_lru), FIELD(num_status_lines), FIELD(first_status_line),
    FIELD(last_status_line), FIELD(battery_backed_cache_begin), FIELD(cache_active_volumes),
    FIELD_AS(flush_retry_q.head, "Flush_Retry_QHead"), FIELD(flush_volume),
    FIELD(last_pwrite_configured_unit), FIELD(disable_flush_task),
    FIELD(cache_has_been_invalidated), FIELD(flush_using_dirty_q), FIELD(priority_flush),
    FIELD(flush_sleeping), FIELD(flush_wait_for_post), FIELD(flush_threshold_shift_factor),
    FIELD(flush_read_requests_pending), FIELD(lines_perm_locked),
    FIELD(abandoned_flush_count_total), FIELD(flush_sleep_count_total),
    FIELD(flush_fatal_error_count), FIELD(flash_flush_total), FIELD(priority_flush_line_busy_total),
    FIELD(pfl_in), FIELD(pfl_out), FIELD(retries_ready), FIELD(retry_write_volume),
    FIELD(retries_queued), FIELD(retry_wait_total),
    FIELD_AS(cache_ready_q.head, "cache_ready_q_head"), FIELD(ready_queue_depth),
    FIELD(ready_queued_total), FIELD(ready_retries_executed_total), FIELD(inline_req_line_waiting),
    FIELD(inline_wait_total), FIELD(read_ahead_requests_pending), FIELD(deep_read_ahead_total),
    FIELD(read_ahead_fatal_error_count), FIELD(waiting_for_sg_structure),
    FIELD(fastboot_ris_logical), FIELD(fastboot_log_host_req_limit),
    FIELD(fastboot_prevent_addl_ra_threshold), FIELD(fastboot_read_ahead_index),
    FIELD(fastboot_read_ahead_offset), FIELD(lines_ecc_locked), FIELD(disable_code),
    FIELD(cache_failed_lite), FIELD(flush_disable), FIELD(initialized), FIELD(dual_parity_error),
    FIELD(parity_write_error), FIELD(valid_data_found_at_reset), FIELD(ecc_error_limit_reached),
    FIELD(possible_obsolete_cache_data), FIELD(obsolete_data_discarded),
    FIELD(data_loss_not_batteries), FIELD(data_loss_dead_batteries),
    FIELD(wrong_configuration_signature), FIELD(trying_to_config), FIELD(unknown_disable),
    FIELD(not_enough_memory), FIELD(cache_size_changed), FIELD(set_config_was_issued),
    FIELD(valid_data_from_red_ctlr), FIELD(cache_test_in_pogress), FIELD(Qboundry_override),
    FIELD(dirtyq_unsorted), FIELD(dirtyq_sorted), FIELD(big_block_bypass_limit),
    FIELD(non_blocking_flush));

namespace {

uint64_t cached_units() {
  uint64_t units = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_unit(unit).volume_state == volume_UNUSED || cache.unit[unit].cache_off) continue;
    units |= uint64_t{1} << unit;
  }
  return units;
}

void print_units() {
  debug_printf(0, "\n     seq_w_trend  saw_w_trend  seq_r_trend  acc_flush_lat  disable_DPW\n");
  for (const uint32_t number : set_bits(cached_units())) {
    const cache_unit& unit = cache.unit[number];
    debug_printf(0, "U%02u:%11u  %11d  %11d  %13u  %11u\n", number, unit.seq_w_trend, -1, -1,
                 unit.acc_flush_lat, unit.disable_DPW);
  }
  debug_printf(0,
               "\n     simple_dq_len  sorted_dq_len  flush_reqs  active?  wc_hog?  retry_q_len\n");
  for (const uint32_t number : set_bits(cached_units())) {
    const cache_unit& unit = cache.unit[number];
    debug_printf(0, "U%02u:%13u  %13u  %10u  %7u  %7u  %11u\n", number, unit.simple_dq_len,
                 unit.sorted_dq_len, unit.flush_reqs, unit.active,
                 unit.dirty_lines() > cache.vol_max_write_cache_lines, unit.retry_q_len);
  }
}

uint64_t units_with_lines() {
  uint64_t units = 0;
  for (const cache_line_entry& entry : std::span(cache.line_table, cache.total_cache_lines)) {
    if (tag_unit(entry.tag) < unit_count) units |= uint64_t{1} << tag_unit(entry.tag);
  }
  return units;
}

void print_bit_counts(const bit_name* names, uint32_t (*bits_of)(uint32_t line)) {
  bool has_header = false;
  for (const uint32_t unit : set_bits(units_with_lines())) {
    if (cli_abort_output) return;
    uint32_t counts[shown_line_bits] = {};
    for (uint32_t line = 0; line < cache.total_cache_lines; line++) {
      if (tag_unit(cache.line_table[line].tag) != unit) continue;
      for (const uint32_t bit : set_bits(bits_of(line) & 0xFF)) counts[bit]++;
    }
    if (std::ranges::max(counts) == 0) continue;
    if (!std::exchange(has_header, true)) {
      debug_printf(0, "\n  ");
      for (const bit_name& bit : std::span(names, shown_line_bits)) {
        debug_printf(0, " %9s", bit.name);
      }
      debug_printf(0, "\n");
    }
    debug_printf(0, "U%02u:", unit);
    for (const uint32_t count : counts) debug_printf(0, count ? "%8u  " : "       -  ", count);
    debug_printf(0, "\n");
  }
}

// Counts the lines in which a bitmap has any block.
struct line_census {
  uint32_t lines = 0;
  uint32_t whole_lines = 0;
  uint64_t lowest_block = 0;
  uint64_t highest_block = 0;

  void count(uint64_t tag, uint32_t blocks) {
    if (blocks == 0) return;
    const uint64_t block = tag_number(tag) * blocks_per_line;
    lowest_block = lines++ ? std::min(lowest_block, block) : block;
    highest_block = std::max(highest_block, block);
    whole_lines += blocks == all_blocks;
  }
};

void print_line_census() {
  debug_printf(0,
               "\n     valid  valid32  dirty  dirty32  min_Valid_LBA  max_Valid_LBA  min_Dirty_LBA "
               " max_Dirty_LBA\n");
  for (const uint32_t unit : set_bits(units_with_lines())) {
    if (cli_abort_output) return;
    line_census valid, dirty;
    for (const cache_line_entry& entry : std::span(cache.line_table, cache.total_cache_lines)) {
      if (tag_unit(entry.tag) != unit) continue;
      valid.count(entry.tag, entry.V_bits);
      dirty.count(entry.tag, entry.D_bits);
    }
    if (valid.lines == 0) continue;
    debug_printf(0, "U%02u:%6u %8u %6u %8u  0x%011llX  0x%011llX  0x%011llX  0x%011llX\n", unit,
                 valid.lines, valid.whole_lines, dirty.lines, dirty.whole_lines, valid.lowest_block,
                 valid.highest_block, dirty.lowest_block, dirty.highest_block);
  }
}

// Tells of lines that don't belong there. A chain that loops ends the count, too.
uint32_t chain_length(uint32_t table, uint32_t set) {
  uint32_t length = 0;
  for (uint32_t line = cache.first_set_entry[table][set];
       line != no_line && length <= cache.total_cache_lines; length++) {
    const cache_line_entry& entry = cache.line_table[line];
    if (entry.Set != set || (tag_holds_data(entry.tag) && tag_set(entry.tag) != set)) {
      log_error("Cache line index %u indicates set=%u, found in set=%u & calc_set=%u!\n", line,
                entry.Set, set, tag_set(entry.tag));
    }
    line = entry.NextInSet;
  }
  return length;
}

void print_set_statistics() {
  constexpr uint32_t all_sets = sets_per_table * hash_table_count;
  uint32_t chains = 0, in_sets = 0;
  struct {
    uint32_t set, table, length;
  } busiest = {};
  for (uint32_t set = 0; set < sets_per_table; set++) {
    if (cli_abort_output) return;
    for (uint32_t table = 0; table < hash_table_count; table++) {
      const uint32_t length = chain_length(table, set);
      chains += length != 0;
      in_sets += length;
      if (length > busiest.length) busiest = {set, table, length};
    }
  }
  const uint32_t total = cache.total_cache_lines;
  const auto without_set = static_cast<uint32_t>(
      std::ranges::count(std::span(cache.line_table, total), no_set, &cache_line_entry::Set));
  debug_printf(0, "\nNUM_SETS                       = %u\n", all_sets);
  debug_printf(0, "Sets with lines                = %u\n", chains);
  debug_printf(0, "total_lines_in_sets            = %u (of %u total lines)\n", in_sets, total);
  debug_printf(0, "lines_without_set              = %u\n", without_set);
  debug_printf(0, "average_set_depth              = %u\n", (in_sets + all_sets / 2) / all_sets);
  if (chains != 0) {
    debug_printf(0, "average_set_depth_with_lines   = %u\n", (in_sets + chains / 2) / chains);
  }
  debug_printf(0, "busiest_set                    = %u [%u hash table] (%u lines)\n", busiest.set,
               busiest.table, busiest.length);
  if (without_set != total - in_sets) log_alert("Inconsistent # of lines in sets!\n");
}

}  // namespace

void print_cache_summary(uint32_t, char**) {
  stack_lock_guard lock;
  cli_print_record(cache);
  if (global_ris) {
    debug_printf(0, "  DirtyQLength (total)             = %u\n", dirtyq_length());
    debug_printf(0, "  DirtyQPriorityLinesWaiting?      = %u\n",
                 cache.pfl_in != cache.pfl_out && dirtyq_length() != 0);
    if (global_ris->array.logical_drive_count != 0 && !cli_abort_output) print_units();
  }
  if (!cache_has(cache_memory_configured)) return;
  print_bit_counts(line_usage_names,
                   [](uint32_t line) -> uint32_t { return cache.line_usage[line]; });
  print_bit_counts(line_flag_names,
                   [](uint32_t line) -> uint32_t { return cache.line_table[line].flags; });
  print_line_census();
  print_set_statistics();
}
