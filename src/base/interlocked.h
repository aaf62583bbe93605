// A word that is read, or also written, without a lock around it, as the road of a host command
// does with the states of units and drives. Each read and each write is whole; a reader may still
// act on a value that has just changed, so who tests and then acts needs more than this. It has the
// size and layout of what it holds, and is copied as bytes with the record that it belongs to.
#pragma once

#include <concepts>
#include <cstdint>
#include <type_traits>

template <class Number>
requires std::integral<Number> || std::is_pointer_v<Number>
class interlocked {
 public:
  constexpr interlocked() = default;
  constexpr explicit interlocked(Number value) : value_(value) {}
  constexpr interlocked(const interlocked&) = default;
  // Not in one step, so only for whole records. The attribute has the compiler refuse it between
  // two words; write `to = from.number()`.
  [[deprecated("assign the other word's number()")]] constexpr interlocked& operator=(
      const interlocked&) = default;

  constexpr operator Number() const {
    if (std::is_constant_evaluated()) return value_;
    return __atomic_load_n(&value_, __ATOMIC_ACQUIRE);
  }
  constexpr Number number() const { return *this; }
  Number operator->() const requires std::is_pointer_v<Number> { return *this; }
  constexpr Number operator=(Number value) {
    if (std::is_constant_evaluated()) return value_ = value;
    __atomic_store_n(&value_, value, __ATOMIC_RELEASE);
    return value;
  }

  // Each in one step, so writers need no common lock. The exchange returns the old value.
  Number operator++() { return __atomic_add_fetch(&value_, 1, __ATOMIC_ACQ_REL); }
  Number operator--() { return __atomic_sub_fetch(&value_, 1, __ATOMIC_ACQ_REL); }
  void operator+=(Number number) { __atomic_fetch_add(&value_, number, __ATOMIC_ACQ_REL); }
  void operator-=(Number number) { __atomic_fetch_sub(&value_, number, __ATOMIC_ACQ_REL); }
  void operator&=(uint64_t bits) {
    __atomic_fetch_and(&value_, static_cast<Number>(bits), __ATOMIC_ACQ_REL);
  }
  void operator|=(uint64_t bits) {
    __atomic_fetch_or(&value_, static_cast<Number>(bits), __ATOMIC_ACQ_REL);
  }
  Number exchange(Number value) { return __atomic_exchange_n(&value_, value, __ATOMIC_ACQ_REL); }

  // For the host's interlocked services, by which counters change.
  volatile Number* word() { return &value_; }

 private:
  Number value_;
};
