#include "host/hardware/sparse_memory.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <vector>

namespace host {

namespace {

using chunk = sparse_memory::chunk;

// Disks come and go by the thousand, and fresh pages cost many times as much as filling them.
std::mutex used_chunks_guard;
std::vector<std::unique_ptr<chunk>> used_chunks;

// A chunk with any contents.
std::unique_ptr<chunk> take_chunk() {
  const std::lock_guard hold(used_chunks_guard);
  if (used_chunks.empty()) return std::make_unique_for_overwrite<chunk>();
  std::unique_ptr<chunk> taken = std::move(used_chunks.back());
  used_chunks.pop_back();
  return taken;
}

bool is_zero(std::span<const uint8_t> data) {
  return data[0] == 0 && std::memcmp(data.data(), data.data() + 1, data.size() - 1) == 0;
}

}  // namespace

sparse_memory::~sparse_memory() {
  const std::lock_guard hold(used_chunks_guard);
  for (auto& [number, each] : chunks_) used_chunks.push_back(std::move(each));
}

void sparse_memory::load(uint64_t offset, std::span<uint8_t> out) const {
  while (!out.empty()) {
    const size_t within = offset % sizeof(chunk);
    const size_t length = std::min(out.size(), sizeof(chunk) - within);
    if (const auto found = chunks_.find(offset / sizeof(chunk)); found != chunks_.end())
      std::memcpy(out.data(), found->second->data() + within, length);
    else
      std::memset(out.data(), 0, length);
    offset += length;
    out = out.subspan(length);
  }
}

void sparse_memory::store(uint64_t offset, std::span<const uint8_t> data) {
  while (!data.empty()) {
    const size_t within = offset % sizeof(chunk);
    const size_t length = std::min(data.size(), sizeof(chunk) - within);
    const uint64_t number = offset / sizeof(chunk);
    if (chunks_.contains(number) || !is_zero(data.first(length))) {
      std::unique_ptr<chunk>& place = chunks_[number];
      if (!place) {
        place = take_chunk();
        if (length < sizeof(chunk)) place->fill(0);
      }
      std::memcpy(place->data() + within, data.data(), length);
    }
    offset += length;
    data = data.subspan(length);
  }
}

}  // namespace host
