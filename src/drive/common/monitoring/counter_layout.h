// Where each counter lies in a monitoring record. It follows from the default control words.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "src/drive/common/monitoring.h"

// Counters 33 to 43 have a control word, which hosts ask for, but no place.
constexpr uint32_t counters_with_control_word = 44;

inline constexpr auto mp_default_control_words = [] {
  std::array<uint16_t, monitoring_counter_slots> words = {
      0x0054, 0x0248, 0x0268, 0x2104, 0x0108, 0x0108, 0x2104, 0x2104, 0x2108, 0x2104, 0x2104,
      0x2104, 0x0A04, 0x2504, 0x2102, 0x2102, 0x2102, 0x2102, 0x2102, 0x2102, 0x2104, 0x2104,
      0x2104, 0x2902, 0x2102, 0x2102, 0x2102, 0x2102, 0x2102, 0x2202, 0x2902, 0x2104, 0x0104,
      0x0808, 0x0808, 0x0802, 0x0802, 0x0802, 0x0802, 0x0802, 0x0802, 0x0804, 0x0804, 0x0848};
  std::fill(words.begin() + counters_with_control_word, words.end(), mp_control_not_maintained);
  return words;
}();

// The bits of a control word that the host may set.
constexpr uint16_t mp_control_host_bits = 0xF880;

constexpr uint32_t counter_size(uint32_t counter) {
  return mp_default_control_words[counter] & mp_control_size;
}
constexpr bool counter_is_string(uint32_t counter) {
  return mp_default_control_words[counter] & mp_control_string;
}

inline constexpr auto counter_offsets = [] {
  std::array<uint32_t, monitoring_counter_slots> offsets = {};
  uint32_t next = 0;
  for (uint32_t counter = 0; counter < offsets.size(); counter++) {
    const uint32_t size = counter_size(counter);
    if (size && !counter_is_string(counter)) next = (next + size - 1) / size * size;
    offsets[counter] = std::min<uint32_t>(next, sizeof(monitoring_record));
    next = offsets[counter] + size;
  }
  return offsets;
}();
static_assert(counter_offsets[mp_read_errors_ecc] == offsetof(monitoring_record, read_errors_ecc));
static_assert(counter_offsets[mp_marked_bad_blocks] ==
              offsetof(monitoring_record, marked_bad_blocks));

// Empty for a counter without a place.
inline std::span<uint8_t> counter_bytes(monitoring_record& record, uint32_t counter) {
  if (counter >= monitoring_counter_slots || counter_offsets[counter] == sizeof record) return {};
  return {reinterpret_cast<uint8_t*>(&record) + counter_offsets[counter], counter_size(counter)};
}
