#include "hal_ostrel/misc/dma/lfsr.h"

#include "hal_ostrel/misc/dma/bulk_memory.h"

namespace {

constexpr uint32_t page_size = 4096;

// One step of the register for each page keeps the test quick under the sanitizers.
class page_patterns {
 public:
  explicit page_patterns(const lfsr_seeds& seeds)
      : pattern_{uint64_t{seeds[0]} << 32 | seeds[1], uint64_t{seeds[2]} << 32 | seeds[3]} {}

  const memory_pattern& next() {
    constexpr uint64_t taps = 0xD800000000000000;
    pattern_ = {pattern_.high, pattern_.low >> 1 ^ (pattern_.low & 1 ? taps : 0)};
    return pattern_;
  }

 private:
  memory_pattern pattern_;
};

}  // namespace

uint32_t HAL_API_DMA_LFSRFill(const lfsr_seeds& seeds, void* memory, uint32_t count) {
  page_patterns patterns(seeds);
  for (uint32_t at = 0; at < count; at += page_size) {
    bulk_fill(static_cast<uint8_t*>(memory) + at, patterns.next(), page_size);
  }
  return 0;
}

uint32_t HAL_API_DMA_LFSRCheck(const lfsr_seeds& seeds, const void* memory, uint32_t count) {
  page_patterns patterns(seeds);
  for (uint32_t at = 0; at < count; at += page_size) {
    if (!bulk_matches(static_cast<const uint8_t*>(memory) + at, patterns.next(), page_size)) {
      return 1;
    }
  }
  return 0;
}
