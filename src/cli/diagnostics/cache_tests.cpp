#include "src/cli/diagnostics/cache_tests.h"

#include <algorithm>
#include <array>
#include <bit>

#include "hal_ostrel/misc/dma/dma.h"
#include "hal_ostrel/misc/dma/lfsr.h"
#include "src/cache/cache_regions.h"
#include "src/cache/preserved/lending.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"

namespace {

enum cache_sub_test : uint16_t {
  lfsr_fill = 32,
  pattern_fill = 64,
  walking_ones = 128,
  walking_zeros = 256,
  data_inversion = 512,
};

constexpr uint32_t smallest_memory = 1024;
constexpr uint32_t width = 64;  // bits that the module moves at a time
constexpr uint32_t lfsr_piece = 8 << 20;

using pattern = std::array<uint64_t, 2>;

// False, with the error in the result, when the operation failed or the memory corrected errors.
bool judge(uint32_t returned, const dma_xfer_status& status, uint8_t error, diag_result& result) {
  if (returned == 0 && status.status == 0 && corrected_ecc_message_count == 0) return true;
  result.error = error;
  if (returned) return false;
  const bool failed = status.status != 0;
  const uint32_t count = failed ? uncorrectable_ecc_count : corrected_ecc_message_count;
  if (count) {
    result.error = diag_memory_errors;
    result.information[failed] = count;
  }
  return false;
}

// False: it failed, or has to end.
bool fill_and_check(const pattern& data, uint32_t length, diag_result& result) {
  constexpr uint32_t alignment = 32, longest_piece = 0xFFFFE0;
  const uint64_t end = reinterpret_cast<uintptr_t>(config_start) + length;
  uint64_t at =
      (reinterpret_cast<uintptr_t>(config_start) + alignment - 1) & ~uint64_t{alignment - 1};
  while (at < end) {
    const auto piece = static_cast<uint32_t>(std::min<uint64_t>(end - at, longest_piece)) & ~15u;
    if (piece == 0) break;
    dma_xfer_status status = {.sequence_count = 1};
    if (!judge(HalSwPatternFill(dma_wait, data[1], data[0], at, piece, &status), status,
               diag_pattern_fill_failed, result)) {
      return false;
    }
    status = {.sequence_count = 1};
    if (!judge(HAL_API_DMA_PatternCheck(dma_wait, data[1], data[0], at, piece, &status), status,
               diag_pattern_check_failed, result)) {
      return false;
    }
    at += piece;
  }
  return diags_may_go_on(result);
}

void test_patterns(uint32_t iterations, diag_result& result) {
  constexpr pattern alternating = {0xAAAAAAAAAAAAAAAA, 0x5555555555555555};
  for (uint32_t i = 0; i < iterations && fill_and_check(alternating, wcxc_size, result);) i++;
}

// One bit walks through a lane beside a constant one.
void test_walking_bit(bool ones, uint32_t iterations, diag_result& result) {
  constexpr uint32_t longest = 0x5000000;
  const uint32_t length = std::min(wcxc_size, longest);
  for (uint32_t i = 0; i < iterations; i++) {
    for (uint32_t bit = 0; bit < width; bit++) {
      const uint64_t walking = uint64_t{1} << bit;
      const pattern data = ones ? pattern{walking, UINT64_MAX} : pattern{~walking, 0};
      if (!fill_and_check(data, length, result)) return;
    }
  }
}

void test_inversions(uint32_t iterations, diag_result& result) {
  constexpr uint64_t patterns[] = {0, 0x00FF00FF00FF00FF, 0x0F0F0F0F0F0F0F0F, 0x3333333333333333,
                                   0x5555555555555555};
  for (uint32_t i = 0; i < iterations; i++) {
    for (const uint64_t half : patterns) {
      const uint64_t first = i % 2 ? ~half : half;
      if (!fill_and_check({first, first}, wcxc_size, result) ||
          !fill_and_check({~first, ~first}, wcxc_size, result)) {
        return;
      }
    }
  }
}

// The fill that would follow needs an engine in hardware, which says that it isn't there.
uint8_t fill_with_lfsr(uint32_t iterations, diag_result& result) {
  for (uint32_t i = 0; i < iterations && wcxc_size >= lfsr_piece; i++) {
    for (uint32_t piece = 0; piece < wcxc_size / lfsr_piece; piece++) {
      dma_xfer_status status = {.sequence_count = 1};
      const uint64_t at = reinterpret_cast<uintptr_t>(config_start) + uint64_t{piece} * lfsr_piece;
      if (!judge(HalSwPatternFill(dma_wait, 0, 0, at, lfsr_piece, &status), status,
                 diag_fill_failed, result)) {
        return result.error;
      }
    }
    dma_not_supported("HAL_API_DMA_LFSRFill", __LINE__);
    return diag_no_lfsr;
  }
  return diag_passed;
}

struct routine {
  uint16_t sub_test;
  const char* title;
  const char* name;  // in the line about its end
};
constexpr routine routines[] = {
    {lfsr_fill, "Cache LFSR Test\n", "LFSR Test"},
    {pattern_fill, "Cache Pattern Fill Test\n", "Pattern Fill"},
    {walking_ones, "Cache Walking Ones Test\n", "Walking Test"},
    {walking_zeros, "Cache Walking Zeros Test\n", "Walking Test"},
    {data_inversion, "Cache Data Inversion Test\n", "Data Inversion Test"},
};

void run(uint16_t sub_test, uint32_t iterations, diag_result& result) {
  switch (sub_test) {
    case lfsr_fill:
      result.error = fill_with_lfsr(iterations, result);
      break;
    case pattern_fill:
      test_patterns(iterations, result);
      break;
    case walking_ones:
    case walking_zeros:
      test_walking_bit(sub_test == walking_ones, iterations, result);
      break;
    default:
      test_inversions(iterations, result);
  }
}

void run_on_free_memory(const routine& test, uint32_t iterations, diag_result& result) {
  debug_printf(0, test.title);
  if (!diags_check_ecc_counts(result)) {
    const borrowed_write_region memory;
    if (memory.is_free()) {
      run(test.sub_test, iterations, result);
    } else {
      result.error = diag_cache_in_use;
    }
  }
  if (result.error) {
    debug_printf(0, "%s Failed:  error code = 0x%02X\n", test.name, result.error);
  } else {
    debug_printf(0, "%s Passed\n", test.name);
  }
}

}  // namespace

diag_result diags_run_cache_test(uint16_t sub_test, uint32_t iterations) {
  diag_result result = {.test_id = diag_cache, .sub_test_id = sub_test};
  debug_printf(0, "CACHE TEST <TestID=0x%02X SubTestID=0x%04X Iter=%u>\n", diag_cache, sub_test,
               iterations);
  debug_printf(0, "Cache Start Address = 0x%08p\n", wcxc_size ? config_start : nullptr);
  debug_printf(0, "Cache size = %u\n", wcxc_size);
  if (wcxc_size < smallest_memory) {
    debug_printf(0, "Cache Test Failed size = %u\n", wcxc_size);
    result.error = diag_cache_too_small;
    return result;
  }
  debug_printf(0, "DWORD count   = 0x%X\n", (wcxc_size - smallest_memory) / 4);
  debug_printf(0, "Cache End Address   = 0x%08p\n", config_start + wcxc_size - smallest_memory);
  const auto test = std::ranges::find(routines, sub_test, &routine::sub_test);
  if (test == std::end(routines)) {
    debug_printf(0, "Invalid Cache Test \n");
    result.error = diag_invalid_test;
    return result;
  }
  run_on_free_memory(*test, iterations, result);
  return result;
}

uint8_t diags_cache_lfsr_test(uint32_t iterations) {
  diag_result result = {};
  run_on_free_memory(routines[0], iterations, result);
  return result.error;
}

bool diags_check_ecc_counts(diag_result& result) {
  if (!corrected_ecc_message_count && !uncorrectable_ecc_count) return false;
  result.error = diag_memory_errors;
  result.information[0] = corrected_ecc_message_count;
  result.information[1] = uncorrectable_ecc_count;
  return true;
}

void cli_test_cache_lfsr(uint32_t argc, char** argv) {
  const auto iterations = argc == 1 ? cli_try_parse_number(argv[0]) : std::optional<uint64_t>();
  if (!iterations) {
    debug_printf(0, "Usage: test cache_lfsr <iteration> \n");
    return;
  }
  diags_cache_lfsr_test(static_cast<uint32_t>(std::clamp<uint64_t>(*iterations, 1, UINT32_MAX)));
}
