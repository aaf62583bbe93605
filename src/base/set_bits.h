// The numbers of the bits that are set, lowest first: for (uint32_t drive : set_bits(members)).
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <limits>

class set_bits {
 public:
  constexpr explicit set_bits(uint64_t bits) : bits_(bits) {}
  constexpr set_bits begin() const { return *this; }
  constexpr set_bits end() const { return set_bits(0); }
  constexpr uint32_t operator*() const { return static_cast<uint32_t>(std::countr_zero(bits_)); }
  constexpr void operator++() { bits_ &= bits_ - 1; }
  constexpr bool operator==(const set_bits&) const = default;

 private:
  uint64_t bits_;
};

constexpr bool has_bit(uint64_t bits, uint32_t number) { return number < 64 && bits >> number & 1; }

// The first bit that is set from `start` on, in a circle. One must be set.
template <std::unsigned_integral Bits>
constexpr uint32_t first_bit_from(uint32_t start, Bits bits) {
  constexpr uint32_t size = std::numeric_limits<Bits>::digits;
  return (start + std::countr_zero(std::rotr(bits, static_cast<int>(start % size)))) % size;
}
