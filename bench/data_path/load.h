// The work that is measured, and how its speed is taken.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <random>
#include <string>

#include "host/kernel/clock.h"

constexpr uint32_t KiB = 1024;
constexpr uint32_t strip = 64 * KiB;

enum class direction : uint8_t { read, write };
enum class access_order : uint8_t { random, sequential };

struct load {
  direction way = direction::read;
  access_order order = access_order::random;
  uint32_t bytes = 4 * KiB;  // of a command; a random one is a strip at the most
  unsigned in_flight = 32;
  unsigned commands = 20'000;  // that are measured, after a quarter as many to warm up
  uint64_t span = 0;           // in blocks from the start; 0: all that there are
  // The strips after which the unit's layout repeats. Each command then takes the place in this
  // cycle of the one that it follows, so that every drive keeps its share of those in flight.
  uint32_t cycle = 1;
  std::optional<uint8_t> unit = {};  // else the units take turns

  uint32_t blocks() const { return bytes / 512; }
};

// The first blocks of one command after the other.
class block_chooser {
 public:
  block_chooser(const load& work, uint64_t capacity, unsigned seed);
  // `stream` is below the number in flight.
  uint64_t next(unsigned stream);

 private:
  const load work_;
  const uint64_t blocks_;
  uint64_t chosen_ = 0;
  std::mt19937_64 random_;
};

// Times a stretch in the middle of a load, so that neither its start nor its end counts.
class meter {
 public:
  explicit meter(const load& work) : work_(work) {}

  // For each command that has ended, by one thread at a time.
  void count();
  bool finished() const { return finished_; }
  double commands_a_second() const;
  double bytes_a_second() const { return commands_a_second() * work_.bytes; }

  // Called at both ends of the stretch.
  std::function<void()> at_begin = [] {};
  std::function<void()> at_end = [] {};

 private:
  const load work_;
  unsigned counted_ = 0;
  host::nanoseconds begin_{};
  host::nanoseconds end_{};
  std::atomic<bool> finished_ = false;
};

// Ends the program: a figure from a run that went wrong would mislead.
[[noreturn]] void give_up(const std::string& reason);
