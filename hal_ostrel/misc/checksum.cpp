#include "hal_ostrel/misc/checksum.h"

#include <cstring>

uint32_t sum_bytes32(const void* buffer, uint32_t count) {
  if (!buffer) return 0;
  const auto* bytes = static_cast<const uint8_t*>(buffer);
  uint32_t sum = 0;
  for (uint32_t i = 0; i < count; i++) sum += bytes[i];
  return sum;
}

uint8_t sum_bytes8(const void* buffer, uint32_t count) {
  return static_cast<uint8_t>(sum_bytes32(buffer, count));
}

uint32_t sum_dwords32(const void* record) {
  if (!record) return 0;
  uint32_t words[26];
  memcpy(words, record, sizeof words);
  uint32_t sum = 0;
  for (const uint32_t word : words) sum += word;
  return sum;
}
