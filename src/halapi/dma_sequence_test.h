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
  bool lockup;       // locks up on a mismatch
  bool shuffle;      // fills and XORs buffer by buffer, instead of filling all of them first
  bool nowait;       // spins instead of suspending the task
  bool samereq;      // one request for all iterations
  bool static_buffers;
  bool dynamic_pat;      // each buffer has a pattern of its own
  bool cpu_verify;       // the processor checks the result, not the engine
  bool no_pattern_fill;  // fills buffers by copying a pattern from memory
  bool always_zero;      // the result buffer begins with the expected XOR, so that it ends as zeros
  bool dma_sendcdb;      // copies by scatter-gather moves
  bool random_size;      // each iteration has its own size, `size` at most
  uint16_t wake_id;      // the calling task, which the engine wakes
};

// 0 when it passed.
uint32_t DMA_SequenceTest(const dma_sequence_test_params& params);

void cli_test_dma_xor(uint32_t argc, char** argv);
