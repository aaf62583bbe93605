/*
 * Works out which blocks of a line a flush transfers, on bitmaps whose top bit is block 0.
 * find_dirty_block picks the first dirty run, after marking valid clean blocks dirty where that
 * makes fewer or longer runs. If several runs remain, setup_flush_request can build the read that
 * fills the invalid blocks between them.
 */
#include "src/cache/flush/dirty_runs.h"

#include <algorithm>
#include <bit>

#include "src/cache/cache.h"
#include "src/cache/io/transfer.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/runtime/lockup.h"

namespace {

// Counts the blocks whose predecessor is not in the bitmap: 0xF0F00000 leaves 0x80800000, two
// runs.
uint32_t count_runs(uint32_t blocks) { return std::popcount(blocks & ~(blocks >> 1)); }

// How many blocks from `start` on are all in the bitmap, or all outside it.
uint32_t run_length(uint32_t blocks, uint32_t start) {
  // The shift brings in zeros at the end, so a run of absent blocks could seem to go past the
  // line; the minimum below cuts it off.
  const uint32_t rest = blocks << start;
  const uint32_t length = std::max(std::countl_one(rest), std::countl_zero(rest));
  return std::min(length, blocks_per_line - start);
}

}  // namespace

// A power loss within the write leaves the parity of all its blocks in doubt, so the next life has
// to write them all again.
void add_dirty_blocks(uint32_t line, uint32_t blocks) {
  cache_status_lines[line].dirty_blocks = cache.line_table[line].D_bits |= blocks;
}

dirty_run find_dirty_block(uint32_t line, clean_blocks joining) {
  const cache_line_entry& entry = cache.line_table[line];
  if (entry.D_bits == 0) {
    debug_printf(0, "Attempting to flush a clean line?! idx=0x%X usg=0x%X dbits=0x%X\n", line,
                 cache.line_usage[line], entry.D_bits);
    lock_up(LOCKUP_REQ_INVALID_INTERNAL, {"find_dirty_block", "dirty_runs", __LINE__});
  }
  if (entry.I_bits != 0) joining = clean_blocks::none;
  const int first_dirty = std::countl_zero(entry.D_bits);
  // Only if all blocks from 0 up to the first dirty one are valid: V_bits 0xFF000000 and D_bits
  // 0x0C000000 give 0xFC000000.
  if (joining == clean_blocks::between_and_before_runs &&
      first_dirty < std::countl_one(entry.V_bits)) {
    add_dirty_blocks(line, block_mask(0, first_dirty));
  }
  // Worthwhile only if it saves runs: with V_bits 0xFFF00000, the two runs of 0xF0F00000 become
  // one.
  if (joining != clean_blocks::none && count_runs(entry.V_bits) < count_runs(entry.D_bits)) {
    add_dirty_blocks(line, entry.V_bits);
  }
  const uint32_t start = std::countl_zero(entry.D_bits);
  return {start, run_length(entry.D_bits, start),
          count_runs(entry.D_bits) > 1 && !(entry.flags & F_Rd_Err)};
}

void setup_flush_request(lreq_struct& request, uint32_t line) {
  // The unit may end within its last line.
  const uint64_t line_start = request.cache_tag * blocks_per_line;
  const uint64_t in_unit = request.volume_data->blocks_on_volume - line_start;
  const uint32_t wanted =
      ~cache.line_table[line].V_bits & block_mask(0, std::min<uint64_t>(in_unit, blocks_per_line));
  const uint32_t first = std::countl_zero(wanted);
  // When no block is wanted, the request gets a count of 0 and no entries.
  const uint32_t end = wanted ? blocks_per_line - std::countr_zero(wanted) : first;
  request.first_offset = static_cast<uint8_t>(first);
  request.block = line_start + first;
  request.block_count = end - first;

  logical_transfer& transfer = request.transfer;
  transfer.sg = transfer.simple_array;
  transfer.sg_count = 0;
  // One request spans all the gaps. If blocks 4 to 7 and 12 to 15 are invalid, it reads 12 blocks
  // from 4 on, and the middle four go to no memory, so that they don't overwrite what the cache
  // holds.
  for (uint32_t block = first, length; block < end; block += length) {
    length = run_length(wanted, block);
    const bool is_read = wanted & block_mask(block, 1);
    transfer.sg[transfer.sg_count++] = {
        is_read ? cache_line_address(request, line, block) : sg_no_memory, length * block_size, 0};
  }
}
