// Tests the DMA and XOR engine the way RAID 5 uses it: fills buffers, XORs them into one, and
// checks the result.
#pragma once

#include <cstdint>

constexpr uint32_t most_dma_test_buffers = 32;
constexpr uint32_t most_dma_test_blocks = 1024;

struct dma_sequence_test_params {
  uint64_t iterations;
  uint64_t buffers;  // 2 to 32, even: equal patterns have to cancel out
  uint32_t size;     // the largest, in blocks of 512 bytes: 1 to 1024
  bool lockup;       // on a mismatch
  bool shuffle;      // XORs each buffer when it has been filled, not after all
  bool nowait;       // spins instead of suspending the task
  bool samereq;      // one request for all iterations
  bool static_buffers;
  bool dynamic_pat;      // a pattern of its own for each buffer
  bool cpu_verify;       // in place of a pattern check
  bool no_pattern_fill;  // buffers are filled by copies
  bool always_zero;      // the result begins with what it would become, and ends as zeros
  bool dma_sendcdb;      // copies are scatter-gather moves
  bool random_size;      // up to `size`, another for each iteration
  uint16_t wake_id;      // the calling task
};

// 0 when it passed.
uint32_t DMA_SequenceTest(const dma_sequence_test_params& params);

void cli_test_dma_xor(uint32_t argc, char** argv);
