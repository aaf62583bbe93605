// Additive checksums of stored records.
#pragma once

#include <cstdint>

// All three give 0 for a null buffer.
uint32_t sum_bytes32(const void* buffer, uint32_t count);
// 0 for an area whose checksum byte was set with checksum_byte().
uint8_t sum_bytes8(const void* buffer, uint32_t count);
// The sum of the 26 words of a 104-byte record.
uint32_t sum_dwords32(const void* record);

// What makes an area sum to 0 when the rest of it is `count` bytes at `buffer`.
inline uint8_t checksum_byte(const void* buffer, uint32_t count) {
  return static_cast<uint8_t>(-sum_bytes8(buffer, count));
}
