#include "src/base/crc32.h"

#include <array>

#include "src/base/byte_order.h"

namespace {

constexpr uint32_t reflected_polynomial = 0xEDB88320;

// Table n carries a byte over n further bytes, so that four bytes are taken in one step: every save
// sums the whole configuration image.
using crc_tables = std::array<std::array<uint32_t, 256>, 4>;

constexpr crc_tables build_tables() {
  crc_tables tables = {};
  for (uint32_t byte = 0; byte < 256; byte++) {
    uint32_t crc = byte;
    for (auto& table : tables) {
      for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? reflected_polynomial : 0);
      table[byte] = crc;
    }
  }
  return tables;
}

constexpr crc_tables tables = build_tables();

}  // namespace

uint32_t crc32_ieee(const void* buffer, uint32_t length) {
  const auto* bytes = static_cast<const uint8_t*>(buffer);
  uint32_t crc = ~0u;
  for (; length >= 4; length -= 4, bytes += 4) {
    crc ^= from_bytes<le32>(bytes);
    crc = tables[3][crc & 0xFF] ^ tables[2][crc >> 8 & 0xFF] ^ tables[1][crc >> 16 & 0xFF] ^
          tables[0][crc >> 24];
  }
  for (; length > 0; length--) crc = crc >> 8 ^ tables[0][(crc ^ *bytes++) & 0xFF];
  return ~crc;
}
