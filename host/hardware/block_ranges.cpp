#include "host/hardware/block_ranges.h"

#include <algorithm>

namespace host {

void block_ranges::add(uint64_t first, uint64_t count) {
  remove(first, count);
  if (count > 0) ends_[first] = first + count;
}

void block_ranges::remove(uint64_t first, uint64_t count) {
  const uint64_t end = first + count;
  for (uint64_t at = find(first, count); at < end; at = find(at, end - at)) {
    const auto range = std::prev(ends_.upper_bound(at));
    const auto [range_first, range_end] = *range;
    ends_.erase(range);
    if (range_first < first) ends_[range_first] = first;
    if (range_end > end) ends_[end] = range_end;
  }
}

uint64_t block_ranges::find(uint64_t first, uint64_t count) const {
  const auto next = ends_.upper_bound(first);
  if (next != ends_.begin() && std::prev(next)->second > first) return first;
  return next == ends_.end() ? first + count : std::min(next->first, first + count);
}

}  // namespace host
