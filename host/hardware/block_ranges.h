// A set of blocks, most of which lie side by side.
#pragma once

#include <cstdint>
#include <map>

namespace host {

class block_ranges {
 public:
  void add(uint64_t first, uint64_t count);
  void remove(uint64_t first, uint64_t count);
  // The first of these blocks that is in the set, or their end.
  uint64_t find(uint64_t first, uint64_t count) const;
  // The end of each range by its first block.
  const std::map<uint64_t, uint64_t>& ends() const { return ends_; }
  bool operator==(const block_ranges&) const = default;

 private:
  std::map<uint64_t, uint64_t> ends_;
};

}  // namespace host
