// Numbers of a fixed byte order inside records that come from outside. They need no alignment, so
// the records need no packing.
#pragma once

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>

template <size_t count>
struct raw_bytes {
  uint8_t byte[count];
};

template <std::unsigned_integral Number, std::endian order>
class ordered_number {
 public:
  constexpr ordered_number() = default;
  constexpr ordered_number(Number value) { *this = value; }

  constexpr ordered_number& operator=(Number value) {
    bytes_ = std::bit_cast<raw_bytes<sizeof(Number)>>(reordered(value));
    return *this;
  }
  constexpr operator Number() const { return reordered(std::bit_cast<Number>(bytes_)); }

 private:
  // From the processor's order to ours, and back.
  static constexpr Number reordered(Number value) {
    if (order == std::endian::native) return value;
    if constexpr (sizeof(Number) == 2)
      return __builtin_bswap16(value);
    else if constexpr (sizeof(Number) == 4)
      return __builtin_bswap32(value);
    else
      return __builtin_bswap64(value);
  }

  raw_bytes<sizeof(Number)> bytes_;
};

using le16 = ordered_number<uint16_t, std::endian::little>;
using le32 = ordered_number<uint32_t, std::endian::little>;
using le64 = ordered_number<uint64_t, std::endian::little>;
using be16 = ordered_number<uint16_t, std::endian::big>;
using be32 = ordered_number<uint32_t, std::endian::big>;
using be64 = ordered_number<uint64_t, std::endian::big>;

// The number, or the record of such numbers, that starts at `bytes`: from_bytes<be32>(&cdb[2]).
template <class Ordered>
constexpr Ordered from_bytes(const uint8_t* bytes) {
  raw_bytes<sizeof(Ordered)> copy = {};
  for (size_t i = 0; i < sizeof(Ordered); ++i) copy.byte[i] = bytes[i];
  return std::bit_cast<Ordered>(copy);
}

// The other way: to_bytes<be16>(&cdb[7], count).
template <class Ordered>
constexpr void to_bytes(uint8_t* bytes, Ordered number) {
  const auto copy = std::bit_cast<raw_bytes<sizeof(Ordered)>>(number);
  for (size_t i = 0; i < sizeof(Ordered); ++i) bytes[i] = copy.byte[i];
}
