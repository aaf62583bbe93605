#include "src/bmic/performance_statistics.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/bmic/performance_counts.h"
#include "src/cache/cache.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/state/memory_map.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/core/stripe_locks/stripe_lock_table.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/xrram.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

pms_counts counts;  // many threads count at once, without a common lock

struct unit_positions {
  interlocked<uint64_t> read;
  interlocked<uint64_t> write;
};
unit_positions next_blocks[unit_count] = {};          // where the unit's last read and write ended
interlocked<uint32_t> volume_flags[unit_count] = {};  // as vol_flags
interlocked<uint32_t> last_completions[MAX_BMIC_DRIVES] = {};  // 0 when nothing is outstanding
uint32_t last_update;                                          // guarded by the stack lock

// Whether the host has commands here can change between a look at their number and a note of the
// time, so both happen under this lock.
spin_lock busy_lock;
bool busy;
uint32_t busy_start;

template <class Number>
void add(Number& sum, Number number) {
  __atomic_fetch_add(&sum, number, __ATOMIC_RELAXED);
}
void count(uint32_t& counter) { add(counter, 1u); }
void raise(uint32_t& maximum, uint32_t value) {
  uint32_t seen = __atomic_load_n(&maximum, __ATOMIC_RELAXED);
  while (seen < value && !__atomic_compare_exchange_n(&maximum, &seen, value, true,
                                                      __ATOMIC_RELAXED, __ATOMIC_RELAXED)) {
  }
}

bool is_write(const lreq_struct& request) {
  return request.command == BMIC_WRITE || request.command == BMIC_WRITE_TO_MEDIA;
}

// 0 for one block, 1 for two, 2 for up to four, and so on; the last has no limit.
uint32_t bucket_of(uint32_t blocks) {
  return std::min<uint32_t>(static_cast<uint32_t>(std::bit_width(blocks - 1)),
                            pms_size_buckets - 1);
}

uint32_t zone_of(const lreq_struct& request) {
  const uint32_t shift = volume_flags[request.unit] >> 1 & 63;
  return static_cast<uint32_t>(std::min<uint64_t>(request.block >> shift, pms_zone_buckets - 1));
}

bool crosses_strip(const lreq_struct& request, const logical_cfg& unit) {
  const uint32_t length = request.block_count, strip = unit.strip_size;
  return length > 1 && length <= strip && request.block % strip > strip - length;
}

// True when the request begins where the one before ended.
bool follows(interlocked<uint64_t>& next_block, const lreq_struct& request) {
  return next_block.exchange(request.block + request.block_count) == request.block;
}

// Ends the stretch and begins the next one, so that each is added once.
void add_busy_time() {
  const uint32_t now = OS_timestamp();
  if (busy) add(counts.sums.busy_time, uint64_t{now - busy_start});
  busy_start = now;
  busy = IoPathVars.cmds != 0;
}

// Calls use(live, other) for every number of the counts.
template <class Use>
void for_each_number(pms_counts& other, Use use) {
  auto* const live_words = reinterpret_cast<uint32_t*>(&counts.record);
  auto* const other_words = reinterpret_cast<uint32_t*>(&other.record);
  for (size_t i = 0; i < sizeof(pms_record) / sizeof(uint32_t); i++) {
    use(live_words[i], other_words[i]);
  }
  auto* const live_sums = reinterpret_cast<uint64_t*>(&counts.sums);
  auto* const other_sums = reinterpret_cast<uint64_t*>(&other.sums);
  for (size_t i = 0; i < sizeof(pms_sums) / sizeof(uint64_t); i++) {
    use(live_sums[i], other_sums[i]);
  }
}

void forget_maximum(uint32_t& live, uint32_t& reported) {
  write_interlocked(live, 0u);
  reported = 0;
}

}  // namespace

void pms_init() { OS_spin_lock_init(&busy_lock); }

void pms_copy_counts(pms_counts& copy) {
  if (IoPathVars.pms_running) pms_host_idle();
  stack_lock_guard lock;  // the samples are taken under it
  for_each_number(copy, [](auto& live, auto& word) { word = read_interlocked(live); });
}

void pms_forget(pms_counts& reported) {
  stack_lock_guard lock;
  pms_record& live = counts.record;
  pms_record& record = reported.record;
  forget_maximum(live.max_outstanding_comm_lists, record.max_outstanding_comm_lists);
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    pms_volume_record& volume = live.volumes[unit];
    forget_maximum(volume.max_read_latency, record.volumes[unit].max_read_latency);
    forget_maximum(volume.max_write_latency, record.volumes[unit].max_write_latency);
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    pms_drive_record& of_drive = live.drives[drive];
    forget_maximum(of_drive.max_queue_depth, record.drives[drive].max_queue_depth);
    forget_maximum(of_drive.max_request_latency, record.drives[drive].max_request_latency);
    forget_maximum(of_drive.max_wait_betw_completions,
                   record.drives[drive].max_wait_betw_completions);
  }
  for_each_number(reported, [](auto& number, auto& told) {
    __atomic_fetch_sub(&number, told, __ATOMIC_RELAXED);
  });
}

void pms_clear() {
  {
    stack_lock_guard lock;
    for_each_number(counts, [](auto& number, auto&) { write_interlocked(number, {}); });
    for (unit_positions& next : next_blocks) next.read = next.write = 0;
    for (interlocked<uint32_t>& time : last_completions) time = 0;
    last_update = OS_timestamp();
    spin_guard transition(busy_lock);
    busy_start = last_update;
    busy = IoPathVars.cmds != 0;
  }
  pms_set_unit_lba_shift();
}

void pms_advance_interval() {
  constexpr uint32_t tenth = timestamps_per_second / 10;
  stack_lock_guard lock;
  const uint32_t now = OS_timestamp();
  add(counts.record.sample_interval, (now - last_update + tenth / 2) / tenth);
  last_update = now;
}

uint32_t pms_active_requests(uint32_t unit) {
  return IoPathVars.io_vars[unit].active_host_request_count;
}

uint32_t pms_volume_flags(uint32_t unit) { return volume_flags[unit]; }

void pms_take_sample(pms_record& record) {
  stack_lock_guard lock;
  record.free_physical_reqs += preq_free_count();
  record.free_logical_reqs += lreq_free_count();
  record.free_total_xbuf_sectors += XRRAM_Free_Sectors();
  record.free_largest_xbuf_sectors += XRRAM_Largest_Free();
  record.free_write_cache_sectors += cache.available_write_lines * blocks_per_line;
  record.dirty_queue_length += dirtyq_length();
  spin_guard stripes(stripe_lock_spin_lock);
  record.locked_stripes += locked_stripes;
  record.locked_stripe_waiting += locked_stripe_waiting;
}

void pms_periodic_update() {
  pms_advance_interval();
  if (!IoPathVars.pms_running) return;
  pms_host_idle();  // no stretch of busy time may outlast the timestamp's 32 bits
  stack_lock_guard lock;
  add(counts.sums.sample_count, uint64_t{1});
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    add(counts.record.volumes[unit].ave_queue_depth,
        pms_active_requests(unit) + cache.unit[unit].retry_q_len);
  }
  pms_take_sample(counts.record);
}

void pms_set_unit_lba_shift() {
  constexpr int zone_bits = 4;
  stack_lock_guard lock;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    uint32_t flags = 0;
    if (global_ris && ris_unit(unit).volume_state != volume_UNUSED) {
      const int length = std::bit_width(uint64_t{ris_unit(unit).blocks_on_volume});
      flags = uint32_t{static_cast<uint8_t>(length - zone_bits)} << 1 | 1;
    }
    volume_flags[unit] = flags;
  }
}

void pms_command_taken(uint32_t held) {
  const uint32_t before = held - 1 + IoPathVars.oob_cmds;
  raise(counts.record.max_outstanding_comm_lists, before);
  if (held != 1) return;
  spin_guard transition(busy_lock);
  if (!busy) busy_start = OS_timestamp();
  busy = true;
}

void pms_command_done(const host_object& object) {
  add(counts.sums.command_latency, uint64_t{OS_timestamp() - object.pms_time_stamp});
  count(counts.record.command_count);
}

void pms_host_idle() {
  spin_guard transition(busy_lock);
  add_busy_time();
}

void pms_unit_request(const lreq_struct& request, const logical_cfg& unit) {
  pms_volume_record& volume = counts.record.volumes[request.unit];
  unit_positions& next = next_blocks[request.unit];
  if (is_write(request)) {
    count(volume.logical_writes);
    add(volume.sectors_written, uint32_t{request.block_count});
    if (crosses_strip(request, unit)) count(volume.unaligned_writes);
    if (!follows(next.write, request)) count(volume.non_seq_writes);
  } else {
    count(volume.logical_reads);
    add(volume.sectors_read, uint32_t{request.block_count});
    if (crosses_strip(request, unit)) count(volume.unaligned_reads);
    if (!follows(next.read, request)) count(volume.non_seq_reads);
  }
}

void pms_account_request(const lreq_struct& request) {
  const uint32_t latency = OS_timestamp() - request.host_object.pms_time_stamp;
  if (request.unit >= unit_count) return;
  pms_volume_record& volume = counts.record.volumes[request.unit];
  pms_sums::unit_latency& sums = counts.sums.units[request.unit];
  count(counts.record.logical_request_count);
  if (request.command == BMIC_READ) {
    add(sums.read, uint64_t{latency});
    raise(volume.max_read_latency, latency);
    count(volume.read_reqs_by_lba_zone[zone_of(request)]);
    count(volume.read_reqs_by_sector_count[bucket_of(request.block_count)]);
  } else if (is_write(request)) {
    add(sums.write, uint64_t{latency});
    raise(volume.max_write_latency, latency);
    count(volume.write_reqs_by_lba_zone[zone_of(request)]);
    count(volume.write_reqs_by_sector_count[bucket_of(request.block_count)]);
  }
  if (request.request_type & req_coalesced) count(volume.coalesced_requests);
}

void pms_dma_waited(uint32_t time) { add(counts.sums.dma_wait, uint64_t{time}); }

void pms_cache_hit(uint32_t unit) { count(counts.record.volumes[unit].cache_hits); }
void pms_cache_miss(uint32_t unit) { count(counts.record.volumes[unit].cache_misses); }
void pms_cache_filled(uint32_t unit, uint32_t blocks) {
  add(counts.record.volumes[unit].read_ahead_sector_count, blocks);
}
void pms_write_posted(uint32_t unit) { count(counts.record.volumes[unit].posted_writes); }
void pms_flush_read(uint32_t unit) { count(counts.record.volumes[unit].flush_read_requests); }
void pms_flush_write(uint32_t unit, uint32_t blocks) {
  count(counts.record.volumes[unit].flush_requests);
  add(counts.record.volumes[unit].sectors_flushed, blocks);
}

void pms_drive_read(uint32_t drive) { count(counts.record.drives[drive].read_requests); }
void pms_drive_write(uint32_t drive) { count(counts.record.drives[drive].write_requests); }
void pms_drive_load(uint32_t drive, uint32_t requests) {
  raise(counts.record.drives[drive].max_queue_depth, requests);
}

void pms_drive_request_done(const preq_struct& request, uint32_t now) {
  const uint32_t drive = request.actual_drive;
  pms_drive_record& record = counts.record.drives[drive];
  const uint32_t latency = now - request.start_time;
  if (request.collected.counted) add(counts.sums.drives[drive], uint64_t{latency});
  raise(record.max_request_latency, latency);
  const uint32_t outstanding = drive_queues[drive].outstanding;
  const uint32_t last = last_completions[drive].exchange(outstanding ? now : 0);
  // Another processor may have finished a later request first.
  const auto gap = static_cast<int32_t>(now - last);
  if (last && gap > 0) raise(record.max_wait_betw_completions, static_cast<uint32_t>(gap));
}

void pms_clear_cache_stats() {
  stack_lock_guard lock;
  cache_nvram.read_errors = cache_nvram.write_errors = 0;
  for (ris_cache_error& error : cache_nvram.error_log) error.transfer_count = 0;
  if (global_ris) cache_nvram.global_config_sig = global_ris->array.configuration_signature;
}

void pms_store_cache_stats() {
  stack_lock_guard lock;
  if (!global_ris || !cache_size) return;
  ris_ctlr_cache& stored = global_ris->ctlr.cache;
  stored.parity_read_errors = cache_nvram.read_errors;
  stored.parity_write_errors = cache_nvram.write_errors;
  std::ranges::copy(cache_nvram.error_log, stored.error_log);
  cache_nvram.global_config_sig = global_ris->array.configuration_signature;
}
