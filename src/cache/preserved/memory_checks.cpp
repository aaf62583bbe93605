/*
 * Checks the memory of the write region, either by reading it through or by filling it with a
 * pattern and comparing. Both ways use DMA and pause the stack lock meanwhile, so other tasks can
 * run and the cache's state may change in between. The pattern test destroys what the region
 * holds, while write_region_is_readable leaves it alone.
 */
#include "src/cache/preserved/memory_checks.h"

#include <algorithm>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/misc/dma/dma.h"
#include "hal_ostrel/misc/dma/lfsr.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/resource/memory.h"
#include "src/resource/transfer_buffer.h"

namespace {

constexpr uint32_t piece_size = 8 << 20;

// Returns the number of the first piece for which the operation fails, or else their count.
template <class Operation>
uint32_t with_pattern(Operation operation) {
  // The fill and the check start from the same seeds and change them alike, so both expect the
  // same pattern in a given piece.
  stack_lock_pause outside;
  lfsr_seeds seeds = {0x19283746, 0x99112345, 0xAB196390, 0xBDF67899};
  uint32_t piece = 0;
  // Whole pieces only: 20 MiB would give 2, with 4 MiB left out, so cache_memory_test asks for a
  // multiple of 8 MiB first.
  for (; piece < wcxc_size / piece_size; piece++) {
    if (operation(seeds, config_start + piece * piece_size, piece_size) != 0) break;
    // Changes the seeds in place, so the last one adds the first one's new value.
    for (size_t i = 0; i < seeds.size(); i++) seeds[i] += seeds[(i + 1) % seeds.size()];
  }
  return piece;
}

bool keeps_pattern() {
  const uint32_t pieces = wcxc_size / piece_size;
  if (const uint32_t filled = with_pattern(HAL_API_DMA_LFSRFill); filled < pieces) {
    log_alert("FAILED: Cache Mem Test: LFSR Fill%s\n", filled + 1 == pieces ? " Failed" : "");
    return false;
  }
  const uint32_t checked = with_pattern(HAL_API_DMA_LFSRCheck);
  if (checked == pieces) return true;
  log_alert("FAILED: Cache Mem Test: LFSR Check Failed at Block %u\n", checked);
  return false;
}

}  // namespace

bool read_write_region(uint32_t offset, std::span<uint8_t> into) {
  // Cleared before the move, so that an older error isn't blamed on this read.
  dma_ecc_error_flag = 0;
  stack_lock_pause outside;
  dma_xfer_status record = {.sequence_count = 1};
  HalDmaSoftMove(dma_wait, reinterpret_cast<uint64_t>(config_start + offset),
                 reinterpret_cast<uint64_t>(into.data()), static_cast<uint32_t>(into.size()),
                 &record);
  return !cache_memory_failed();
}

bool write_region_is_readable() {
  // A host may have given us less transfer memory than one piece.
  const uint32_t size = std::min(piece_size, shared_memory.transfer_sectors / 2 * block_size);
  const transfer_buffer buffer(size);
  // The offset has 64 bits so that the last step can't wrap round. The final read is shortened to
  // fit: 20 MiB in pieces of 8 is read as 8, 8 and 4.
  for (uint64_t offset = 0; offset < wcxc_size; offset += size) {
    const auto into = buffer.bytes().first(std::min<uint64_t>(size, wcxc_size - offset));
    if (!read_write_region(static_cast<uint32_t>(offset), into)) return false;
  }
  return true;
}

void cache_memory_test() {
  stack_lock_guard lock;
  cache_error_status &= ~uncorrectable_ecc_error;
  // Needed because the test pauses the lock: cache_store_update_count sees this and doesn't write
  // into the pattern.
  cache.cache_test_in_pogress = 1;
  debug_printf(0, "Starting Cache Mem Test (start=0x%08llx, size=0x%08X)...\n", wcxc_start,
               wcxc_size);
  const bool aligned = wcxc_size % piece_size == 0;
  if (!aligned) {
    log_alert("FAILED: Cache Mem Test: Cache Mem size 0x%X not 8 MiB aligned\n", wcxc_size);
  }
  if (in_crash_mode()) {
    debug_printf(0, "skipping initialize_cache_LFSR for crash time\n");
  } else if (aligned && keeps_pattern()) {
    debug_printf(0, "PASSED: Cache Mem Test\n");
  } else {
    // Reached for a misaligned size as well as for a failed pattern, but not in crash mode, where
    // the test is skipped.
    cache.parity_write_error = 1;
  }
  cache.cache_test_in_pogress = 0;
}
