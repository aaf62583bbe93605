#include "src/cli/diagnostics/memory_tests.h"

#include <bit>
#include <cstring>
#include <span>

#include "src/cli/diagnostics/results.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/shram.h"

namespace {

enum memory_sub_test : uint16_t {
  moving_inversions = 1,
  moving_inversions_turbo = 2,
  addresses_and_patterns = 4,
  corrected_errors = 0x100,
};
constexpr uint16_t every_sub_test =
    moving_inversions | moving_inversions_turbo | addresses_and_patterns | corrected_errors;

// The compiler must not know what was written.
using words = std::span<volatile uint32_t>;

uint32_t address_of(const volatile uint32_t& word) {
  return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(&word));
}

// False, with the result filled in, when the memory has reported errors.
bool without_errors(diag_result& result) {
  if (corrected_ecc_message_count == 0) return true;
  result.error = diag_corrected_errors;
  result.information[0] = corrected_ecc_message_count;
  return false;
}

bool holds(const volatile uint32_t& word, uint32_t expected, diag_result& result) {
  if (word == expected) return true;
  debug_printf(0, "-----DATA MISMATCH-----\n");
  debug_printf(0, "Expected : 0x%08X \n", expected);
  debug_printf(0, "Address  : 0x%08p \n", const_cast<const uint32_t*>(&word));
  debug_printf(0, "-----------------------\n");
  result.error = diag_data_mismatch;
  result.information[0] = address_of(word);
  result.information[1] = expected;
  return false;
}

enum class sweep_order : uint8_t { upward, downward };

// Each pass finds what the one before has written, and changes one bit of every byte. After 16
// passes all words are 0 again. False: it failed, or has to end.
bool sweep(words memory, size_t stride, sweep_order order, diag_result& result) {
  uint32_t expected = 0;
  for (uint32_t mask = 0x01010101;; mask = std::rotl(mask, 1)) {
    for (size_t i = 0; i < memory.size(); i += stride) {
      volatile uint32_t& word = memory[order == sweep_order::upward ? i : memory.size() - 1 - i];
      if (!holds(word, expected, result)) return false;
      word = expected ^ mask;
    }
    if (!without_errors(result) || !diags_may_go_on(result)) return false;
    if (mask == expected) return true;
    expected ^= mask;
  }
}

void clear(words memory) {
  for (volatile uint32_t& word : memory) word = 0;
}

void diags_moving_inversion_test(bool turbo, uint32_t iterations, words memory) {
  const size_t stride = turbo ? 4 : 1;
  diag_result result = {.test_id = diag_memory,
                        .sub_test_id = turbo ? moving_inversions_turbo : moving_inversions};
  debug_printf(0, turbo ? "Moving Inversion Turbo Test\n" : "Moving Inversion Normal Test\n");
  bool goes_on = without_errors(result);
  for (uint32_t i = 0; goes_on && i < iterations; i++) {
    clear(memory);
    goes_on = sweep(memory, stride, sweep_order::upward, result) &&
              sweep(memory, stride, sweep_order::downward, result);
  }
  diags_add_result(result);
  if (result.error) {
    debug_printf(0, "Moving Inversion Test Failed:  error code = 0x%02X\n", result.error);
  } else {
    debug_printf(0, "Moving Inversion Test Passed\n");
  }
}

// A bit sequence that repeats every 35 bits, so that no two neighbours are alike.
class rotating_sequence {
 public:
  uint32_t operator()(uint32_t) {
    const uint32_t value = value_;
    const uint32_t top = extension_ >> 2 & 1;
    extension_ = (extension_ << 1 | value_ >> 31) & 7;
    value_ = value_ << 1 | top;
    return value;
  }

 private:
  uint32_t value_ = 0x1FC0F872;
  uint32_t extension_ = 5;
};

constexpr uint32_t swap_halves(uint32_t address) { return std::rotl(address, 16); }

template <class Sequence>
bool fill_and_check(words memory, Sequence sequence, diag_result& result) {
  Sequence writes = sequence;
  for (volatile uint32_t& word : memory) word = writes(address_of(word));
  for (const volatile uint32_t& word : memory) {
    if (!holds(word, sequence(address_of(word)), result)) return false;
  }
  return diags_may_go_on(result);
}

void diags_fbt_test(uint32_t iterations, words memory) {
  diag_result result = {.test_id = diag_memory, .sub_test_id = addresses_and_patterns};
  debug_printf(0, "FBT Test\n");
  bool goes_on = without_errors(result);
  for (uint32_t i = 0; goes_on && i < iterations; i++) {
    const auto same = [](uint32_t address) { return address; };
    const auto inverted = [](uint32_t address) { return ~address; };
    const auto swapped = [](uint32_t address) { return swap_halves(address); };
    const auto swapped_and_inverted = [](uint32_t address) { return ~swap_halves(address); };
    goes_on = fill_and_check(memory, same, result) && fill_and_check(memory, inverted, result) &&
              without_errors(result) && fill_and_check(memory, swapped, result) &&
              fill_and_check(memory, swapped_and_inverted, result) && without_errors(result) &&
              fill_and_check(memory, rotating_sequence(), result) && without_errors(result);
  }
  diags_add_result(result);
  if (result.error) {
    debug_printf(0, "FBT Test Failed:  error code = 0x%02X\n", result.error);
  } else {
    debug_printf(0, "FBT Test Passed\n");
  }
}

void check_corrected_errors() {
  diag_result result = {.test_id = diag_memory, .sub_test_id = corrected_errors};
  without_errors(result);
  corrected_ecc_message_count = 0;
  diags_add_result(result);
}

// What is free but for a reserve that everybody else goes on with.
std::span<uint8_t> borrow_memory() {
  constexpr uint32_t reserve = 1 << 20, smallest = 4096;
  const uint32_t available = SHRAM_Avail();
  uint32_t size = available > reserve ? (available - reserve) & ~uint32_t{smallest - 1} : 0;
  debug_printf(0, "System Memory Avilable for testing = 0x%08X \n", size);
  for (; size >= smallest; size = size / 2 & ~uint32_t{smallest - 1}) {
    if (void* const memory = SHRAM_Alloc_No_Wait(size)) {
      return {static_cast<uint8_t*>(memory), size};
    }
  }
  return {};
}

}  // namespace

void diags_memory_test(uint16_t sub_tests, uint32_t iterations) {
  const std::span<uint8_t> borrowed = borrow_memory();
  if (borrowed.empty()) {
    debug_printf(0, "UNABLE to allocate shared memory\n");
    return diags_add_result({diag_memory, diag_no_memory, sub_tests});
  }
  debug_printf(0, "start_addr = 0x%08p \n", borrowed.data());
  debug_printf(0, "end_addr = 0x%08p \n", borrowed.data() + borrowed.size());
  const words memory(reinterpret_cast<volatile uint32_t*>(borrowed.data()),
                     borrowed.size() / sizeof(uint32_t));
  clear(memory);
  if (sub_tests & moving_inversions) diags_moving_inversion_test(false, iterations, memory);
  if (sub_tests & moving_inversions_turbo) diags_moving_inversion_test(true, iterations, memory);
  if (sub_tests & addresses_and_patterns) diags_fbt_test(iterations, memory);
  if (sub_tests & corrected_errors) check_corrected_errors();
  if (!(sub_tests & every_sub_test)) {
    debug_printf(0, "Invalid Memory Test!\n");
    diags_add_result({diag_memory, diag_invalid_test, sub_tests});
  }
  SHRAM_Free(borrowed.data());
}
