#pragma once

#include <cstdint>
#include <vector>

// Bytes 0 to 17 of the sense data of a refusal.
inline std::vector<uint8_t> sense(uint8_t key, uint8_t asc, uint8_t ascq = 0) {
  return {0x70, 0, key, 0, 0, 0, 0, 10, 0, 0, 0, 0, asc, ascq, 0, 0, 0, 0};
}
