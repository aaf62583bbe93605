#include "src/cache/flush/gathering.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "src/base/management_codes.h"
#include "src/cache/cache.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/flush/dirty_runs.h"
#include "src/cache/flush/selection.h"
#include "src/cache/lines/hash_sets.h"
#include "src/cache/state/memory_map.h"
#include "src/raid/common/geometry.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t flush_retries = 3;
constexpr uint32_t smallest_aligned_strip = 128;  // blocks
constexpr uint32_t partial_write_penalty_limit = 1000;

class flush_builder {
 public:
  explicit flush_builder(uint32_t line)
      : unit_number_(tag_unit(cache.line_table[line].tag)),
        unit_(cache.unit[unit_number_]),
        layout_(ris_unit(unit_number_)),
        first_(line) {}

  bool build(lreq_struct& request) {
    align();
    take_first_line();
    if (!reads_ && first_run_.reaches_end()) gather();
    const uint32_t passed =
        flush_option(cache_cfg_cursor_follows_gathered_lines) ? count_ : span_left_;
    flush_cursor[unit_number_] = number_of(first_) + passed - 1;
    if (is_worth_waiting_for_more()) {
      abandon();
      return false;
    }
    settle_last_fillers();
    describe(request);
    lock_lines(request);
    return true;
  }

 private:
  static cache_line_entry& entry(uint32_t line) { return cache.line_table[line]; }
  static uint64_t number_of(uint32_t line) { return tag_number(entry(line).tag); }
  std::span<const uint32_t> lines() const { return {cache.flush_line_list, count_}; }

  uint32_t offset_in_span(uint64_t number) const {
    if (unit_.parity_unit) return static_cast<uint32_t>(number % span_);
    return layout_.strip_size >= smallest_aligned_strip ? number & unit_.strip_line_mask : 0;
  }

  // A flush that can start where the span does may become a full stripe.
  void align() {
    uint32_t offset = offset_in_span(number_of(first_));
    if (offset > 0) {
      const uint64_t start = number_of(first_) - offset;
      met_stripe_lock_ = !cache.priority_flush && unit_.flush_reqs != 0 &&
                         flush_option(cache_cfg_abandon_flush_at_stripe_lock) &&
                         line_is_stripe_locked(make_tag(unit_number_, start));
      const uint32_t line = cache_find_line(unit_number_, start);
      if (is_real_line(line) && cache.line_usage[line] & Dirty_ && !line_is_busy(line)) {
        first_ = line;
        offset = 0;
      }
    }
    span_left_ = offset < span_ ? span_ - offset : 1;
  }

  dirty_run run_of(uint32_t line, bool from_line_start) const {
    if (fillers_allowed_ && entry(line).V_bits == all_blocks) add_dirty_blocks(line, all_blocks);
    if (writes_go_through_) return find_dirty_block(line, clean_blocks::none);
    return find_dirty_block(
        line, from_line_start ? clean_blocks::between_and_before_runs : clean_blocks::between_runs);
  }

  void add(uint32_t line, uint32_t blocks) {
    if (entry(line).flags & Priority) cache.priority_flush = 1;
    cache.flush_line_list[count_++] = line;
    blocks_ += blocks;
  }

  void take_first_line() {
    first_run_ = run_of(first_, unit_.parity_unit && entry(first_).seq_write);
    reads_ =
        first_run_.fragmented && !writes_go_through_ && !flush_option(cache_cfg_no_flush_reads);
    add(first_, first_run_.length);
  }

  bool is_filler(uint32_t line) const {
    const bool starts_strip = (number_of(line) & unit_.strip_line_mask) == 0;
    return fillers_allowed_ && is_write_line(line) && entry(line).V_bits == all_blocks &&
           !(cache.line_usage[line] & (Dirty_ | Stuck_ | ECCErr)) &&
           (unit_.parity_unit || !starts_strip);
  }

  bool would_spoil_full_strip(const dirty_run& run) const {
    return flush_option(cache_cfg_end_flush_at_full_stripe) && unit_.parity_unit &&
           run.fragmented && blocks_ == layout_.strip_size;
  }

  void gather() {
    for (uint32_t line = first_; count_ < span_left_;) {
      line = following_line(line);
      if (line == no_line || line_is_busy(line)) return;
      if (is_filler(line)) {
        add(line, blocks_per_line);
        fillers_++;
        continue;
      }
      if (!(cache.line_usage[line] & (Dirty_ | Stuck_))) return;
      const dirty_run run = run_of(line, true);
      if (run.start != 0 || would_spoil_full_strip(run)) return;
      if (cache.line_usage[line] & Stuck_) try_again(line);
      cache_add_filler_lines();
      add(line, run.length);
      if (!run.reaches_end()) return;
    }
  }

  static void try_again(uint32_t stuck) {
    cache.line_usage[stuck] = (cache.line_usage[stuck] & ~Stuck_) | Dirty_;
    cache.lines_perm_locked--;
    dirtyq_append_simple(stuck);
  }

  // The fillers at the end of the list become dirty lines.
  void cache_add_filler_lines() {
    for (const uint32_t line : lines().last(fillers_)) {
      cache_status_lines[line].tag = entry(line).tag;
      add_dirty_blocks(line, all_blocks);
      entry(line).seq_write = 1;
      entry(line).flags |= Fl_Clean;
      cache.line_usage[line] |= Dirty_;
      cache.available_write_lines--;
      dirtyq_append_simple(line);
    }
    fillers_ = 0;
  }

  // Fillers are worth writing when they bring a stripe near to being full.
  void settle_last_fillers() {
    if (unit_.parity_unit && count_ >= span_ / 2) return cache_add_filler_lines();
    count_ -= fillers_;
    blocks_ -= fillers_ * blocks_per_line;
  }

  // Counted in lines, and compared with blocks all the same: only very short flushes wait.
  uint32_t size_worth_waiting_for() const {
    constexpr uint32_t least_room = 64;
    constexpr uint32_t ample_room = 1024;
    if (unit_.seq_w_trend < trend_partly_sequential) return 0;
    const uint32_t room = 2 * cache.available_write_lines;
    if (unit_.seq_w_trend >= trend_mostly_sequential || room > ample_room) return span_;
    return room < least_room ? 0 : room;
  }

  bool is_worth_waiting_for_more() const {
    if (cache.priority_flush || reads_) return false;
    if (blocks_ >= std::min(size_worth_waiting_for(), layout_.blocks_per_row)) return false;
    return met_stripe_lock_ || std::ranges::any_of(lines(), [](uint32_t line) {
             return !(entry(line).flags & FSkipped);
           });
  }

  void abandon() const {
    cache.abandoned_flush_count_total++;
    for (const uint32_t line : lines()) entry(line).flags |= FSkipped;
  }

  // The parity is made from the lines themselves, and the drives write from them: that saves a
  // copy, but new data for the lines has to wait.
  bool uses_partial_write_mode() const {
    if (!unit_.parity_unit || facts_of(layout_.fault_tolerance_mode).parity_strips != 1)
      return false;
    const uint8_t options = global_ris->ctlr.cache.cache_cfg_flags;
    return options & cache_cfg_always_partial_write_mode ||
           (unit_.disable_DPW < partial_write_penalty_limit &&
            !(options & cache_cfg_no_partial_write_mode));
  }

  // The request comes from the pool with what its last user left in it.
  void describe(lreq_struct& request) const {
    request.unit = static_cast<uint8_t>(unit_number_);
    request.command = reads_ ? BMIC_READ : BMIC_WRITE;
    request.status = SMGR_OK;
    request.retry_count = flush_retries;
    request.lreq_flags = 0;
    request.q_type = 0;
    request.fatal_phys_drive = 0xFF;
    request.request_type = req_unit | req_flush | req_write_region;
    if (cache.priority_flush) request.request_type |= req_boosted;
    if (uses_partial_write_mode()) request.request_type |= req_partial_write;
    memset(request.CmdCdb, 0, sizeof request.CmdCdb);
    request.volume_data = &layout_;
    request.xrram_buffer_index = nullptr;
    request.next_retry = nullptr;
    request.Cache_XOR_Status = {};
    request.cache_fill_req = nullptr;
    request.code_path_debug = 0;
    request.med_err_retry_cnt = 0;

    request.cache_tag = number_of(first_);
    request.set = tag_set(entry(first_).tag);
    request.first_line_index = first_;
    request.line_count = count_;
    if (reads_) return setup_flush_request(request, first_);
    request.first_offset = static_cast<uint8_t>(first_run_.start);
    request.block = request.cache_tag * blocks_per_line + first_run_.start;
    request.block_count = blocks_;
  }

  void lock_lines(const lreq_struct& request) const {
    uint16_t flags = request.request_type & req_partial_write ? NoNewWrt : 0;
    if (reads_) flags = NoNewWrt | FRd_Pend | (cache.priority_flush ? Priority : 0);
    for (const uint32_t line : lines()) {
      cache.line_usage[line] |= F_Lock;
      dirtyq_remove(line);
      entry(line).flags = (entry(line).flags & Fl_Clean) | flags;
    }
  }

  const uint32_t unit_number_;
  cache_unit& unit_;
  logical_cfg& layout_;
  const uint32_t span_ = std::clamp(unit_.flush_span, 1u, max_flush_lines);
  // While a write is on its way past the cache, a clean block may be older than the drives'.
  const bool writes_go_through_ = IoPathVars.active_write_thru_cache_vol != 0;
  const bool fillers_allowed_ = !writes_go_through_ && !flush_option(cache_cfg_no_filler_lines);

  uint32_t first_;
  dirty_run first_run_;
  uint32_t span_left_ = 1;  // lines, the first included
  bool met_stripe_lock_ = false;
  bool reads_ = false;  // the gaps of the first line have to be read before it is written
  uint32_t count_ = 0;
  uint32_t blocks_ = 0;
  uint32_t fillers_ = 0;  // clean lines at the end of the list
};

}  // namespace

bool build_flush(lreq_struct& request, uint32_t line) { return flush_builder(line).build(request); }

uint32_t following_line(uint32_t line) {
  cache_line_entry& entry = cache.line_table[line];
  // A line that has lost its data leaves its set, and may keep its tag.
  if (is_real_line(entry.next_seq) && cache.line_table[entry.next_seq].tag == entry.tag + 1 &&
      cache.line_table[entry.next_seq].Set != no_set) {
    return entry.next_seq;
  }
  const uint32_t next = cache_find_line(tag_unit(entry.tag), tag_number(entry.tag) + 1);
  if (!is_real_line(next)) return no_line;
  entry.next_seq = next;
  cache.line_table[next].prev_seq = line;
  return next;
}
