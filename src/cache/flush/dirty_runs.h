// Runs of blocks within one line: what a flush writes of it, and what it has to read first. The
// caller holds the stack lock.
#pragma once

#include <cstdint>

#include "src/cache/lines/line.h"

struct lreq_struct;

struct dirty_run {
  uint32_t start = 0;
  uint32_t length = blocks_per_line;
  bool fragmented = false;  // other runs follow, and reading the gaps would join them

  bool reaches_end() const { return start + length == blocks_per_line; }
};

// Which valid blocks that are clean may be written along with the dirty ones.
enum class clean_blocks : uint8_t { none, between_runs, between_and_before_runs };

// The line's first run of dirty blocks. Clean blocks that join it become dirty.
dirty_run find_dirty_block(uint32_t line, clean_blocks joining);
// Valid blocks of a dirty line become dirty, in its status record too.
void add_dirty_blocks(uint32_t line, uint32_t blocks);

// Makes the request, whose volume_data and cache_tag are set, read the line's invalid blocks.
void setup_flush_request(lreq_struct& request, uint32_t line);
