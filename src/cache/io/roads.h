// The roads of host requests through the cache. Each request is decided within one hold of the
// stack lock, which the caller has; the roads leave it only to move data, and to wait: inline, or
// for what a fill needs.
//
// A request is served from its lines, turned into a fill of whole lines, parked behind a busy line,
// or sent on to the drives. Since finding a line busy and parking share the hold of the lock, no
// wake-up is lost. Only streams are cached: misses leave virtual lines that count how often one
// read followed another, and a read that has to wait for a fill starts a read-ahead.
//
// A write that goes through invalidates its blocks before it starts and again when it ends, and
// tells a fill in flight to leave them invalid. At its end it does so whatever the cache's state.
#pragma once

#include <cstdint>

#include "src/cache/host_requests.h"

// Results with cache_failed, by where it happened. Unless memory failed or virtual lines ran out, a
// line was stuck.
enum cache_failure : uint8_t {
  failed_bypass = 0x03,
  failed_hit_memory = 0x13,
  failed_after_hit = 0x23,
  failed_plain_miss = 0x63,
  failed_no_virtual_line = 0x73,
  failed_miss_in_write_lines = 0x83,
  failed_without_room = 0x93,
  failed_beside_dirty_data = 0xA3,
  failed_fill = 0xB3,
  failed_write_without_room = 0xC3,
  failed_post_memory = 0xE3,
  failed_write_through = 0xF3,
};

// Both return a cache_result. With cache_finished alone the data has moved, and the caller ends the
// transfer once it has left the lock.
uint8_t cache_read(lreq_struct& request, const logical_cfg& unit);
uint8_t cache_write(lreq_struct& request, const logical_cfg& unit);

// A read that takes nothing from the cache, once no unwritten data is in its way.
uint8_t go_to_drives(lreq_struct& request, cache_failure failure);
// Turns the host's read into one of its whole lines; `listed` lines have been looked up, and are
// released here. Without a fill the request is parked or goes to the drives as it is.
uint8_t cache_fill_lines(lreq_struct& request, const logical_cfg& unit, uint32_t listed);
// Gives the host's request its own blocks and list back.
void restore_host_request(lreq_struct& request);

// For a request that is parked behind fills: perhaps queues a read of the lines that follow. It
// looks up more lines, and returns how many are listed then.
uint32_t cache_read_ahead(lreq_struct& request, const logical_cfg& unit, uint32_t listed);
// For a request that is parked behind the fill of some of its lines: perhaps queues a read of the
// others, so that they don't wait for it, too.
void cache_read_missing_lines(const lreq_struct& request, const logical_cfg& unit);
// Marks the line behind the request as part of a stream, unless the cache knows it.
void cache_mark_next_line(const lreq_struct& request);
// A virtual line with this stream depth, or more, is filled when it is asked for.
constexpr uint8_t cached_stream_depth = 5;
// A real line with this stream depth, or more, starts no read-ahead.
constexpr uint8_t spent_stream_depth = 2;

// The host's commands that are outstanding, on average.
uint32_t averaged_host_queue_depth();
// While a write goes past the cache, the drives and the clean blocks of a line may differ. Count it
// before its first line is invalidated; its completion counts it off.
void count_write_through(lreq_struct& request);
