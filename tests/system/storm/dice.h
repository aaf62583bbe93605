// The storm's choices, which repeat from their seed.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <iterator>
#include <random>

class dice {
 public:
  explicit dice(uint64_t seed) : random_(seed) {}
  uint64_t below(uint64_t limit) { return random_() % limit; }
  uint64_t between(uint64_t least, uint64_t most) { return least + below(most - least + 1); }
  bool one_in(uint64_t n) { return below(n) == 0; }
  template <class Item>
  Item of(std::initializer_list<Item> items) {
    return items.begin()[below(items.size())];
  }
  template <class Items>
  auto& among(Items& items) {
    return *std::next(items.begin(), below(items.size()));
  }

 private:
  std::mt19937_64 random_;
};
