// Which dirty line the next flush starts from. The caller holds the stack lock.
#pragma once

#include <cstdint>

#include "src/cache/cache.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"

// By unit, the line number after which the sweep over its sorted queue goes on.
extern uint64_t flush_cursor[unit_count];

// no_line when nothing is due. Sets cache.priority_flush for a line of the priority ring.
uint32_t dirtyq_next_flush_line();

// Somebody else is working on the line.
inline bool line_is_busy(uint32_t line) {
  return cache.line_usage[line] & (Locked | R_Lock | F_Lock | DMA_Wr);
}
// Some operation holds a stripe lock over the line with this tag.
bool line_is_stripe_locked(uint64_t tag);

inline bool flush_option(more_cache_cfg_flag option) {
  return global_ris && global_ris->ctlr.cache.more_cache_cfg_flags & option;
}
inline bool requests_wait_for_space() { return cache.retries_queued[wait_for_space] != 0; }

// Steps of a unit's seq_w_trend.
constexpr uint32_t trend_partly_sequential = 409;
constexpr uint32_t trend_mostly_sequential = 615;
constexpr uint32_t trend_nearly_all_sequential = 819;
constexpr uint32_t trend_all_sequential = 1024;
