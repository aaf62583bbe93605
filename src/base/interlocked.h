// A state word that changes under a lock and is read without one, as the road of a host command
// does with the states of units and drives. Each read and each write is whole; a reader may still
// act on a value that has just changed. It has the size and layout of its number.
#pragma once

#include <concepts>
#include <type_traits>

template <std::unsigned_integral Number>
class interlocked {
 public:
  constexpr interlocked() = default;
  constexpr explicit interlocked(Number value) : value_(value) {}

  constexpr operator Number() const {
    if (std::is_constant_evaluated()) return value_;
    return __atomic_load_n(&value_, __ATOMIC_ACQUIRE);
  }
  constexpr Number operator=(Number value) {
    if (std::is_constant_evaluated()) return value_ = value;
    __atomic_store_n(&value_, value, __ATOMIC_RELEASE);
    return value;
  }

  // Writers exclude each other by their lock, so these need not be one step.
  constexpr void operator&=(unsigned bits) { *this = static_cast<Number>(*this & bits); }
  constexpr void operator|=(unsigned bits) { *this = static_cast<Number>(*this | bits); }

  // For a word whose writers hold no common lock. Returns the old value.
  Number exchange(Number value) { return __atomic_exchange_n(&value_, value, __ATOMIC_ACQ_REL); }

 private:
  Number value_;
};
