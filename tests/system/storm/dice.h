// The storm's choices, which repeat from their seed.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <iterator>
#include <random>
#include <vector>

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

// All of the items, in an order of this seed's own. Seeds side by side begin at different places,
// so that a few of them do everything though each gets through only a part.
template <class Item>
std::vector<Item> in_turn(uint64_t seed, std::vector<Item> items) {
  constexpr uint64_t seeds_in_round = 8;
  std::shuffle(items.begin(), items.end(), std::mt19937_64(seed / seeds_in_round));
  const uint64_t first = seed % seeds_in_round * items.size() / seeds_in_round;
  std::rotate(items.begin(), items.begin() + first, items.end());
  return items;
}
