// Numbers of a fixed byte order inside records that come from outside. They need no alignment, so
// the records need no packing.
#pragma once

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>

template <std::unsigned_integral Number, std::endian order>
class ordered_number {
 public:
  constexpr ordered_number() = default;
  constexpr ordered_number(Number value) { *this = value; }

  constexpr ordered_number& operator=(Number value) {
    for (size_t i = 0; i < sizeof(Number); ++i) bytes_[i] = static_cast<uint8_t>(value >> shift(i));
    return *this;
  }
  constexpr operator Number() const {
    Number value = 0;
    for (size_t i = 0; i < sizeof(Number); ++i)
      value = static_cast<Number>(value | static_cast<Number>(bytes_[i]) << shift(i));
    return value;
  }

 private:
  static constexpr size_t shift(size_t i) {
    return 8 * (order == std::endian::little ? i : sizeof(Number) - 1 - i);
  }

  uint8_t bytes_[sizeof(Number)];
};

using le16 = ordered_number<uint16_t, std::endian::little>;
using le32 = ordered_number<uint32_t, std::endian::little>;
using le64 = ordered_number<uint64_t, std::endian::little>;
using be16 = ordered_number<uint16_t, std::endian::big>;
using be32 = ordered_number<uint32_t, std::endian::big>;
using be64 = ordered_number<uint64_t, std::endian::big>;

// The big-endian number that starts at `bytes`, as in a CDB: from_bytes<be32>(&cdb[2]).
template <class Ordered>
constexpr Ordered from_bytes(const uint8_t* bytes) {
  struct raw {
    uint8_t byte[sizeof(Ordered)];
  } copy = {};
  for (size_t i = 0; i < sizeof(Ordered); ++i) copy.byte[i] = bytes[i];
  return std::bit_cast<Ordered>(copy);
}

// The other way: to_bytes<be16>(&cdb[7], count).
template <class Ordered>
constexpr void to_bytes(uint8_t* bytes, Ordered number) {
  struct raw {
    uint8_t byte[sizeof(Ordered)];
  };
  const raw copy = std::bit_cast<raw>(number);
  for (size_t i = 0; i < sizeof(Ordered); ++i) bytes[i] = copy.byte[i];
}
