// Bytes that take room only where something else than 0 was written.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>

namespace host {

class sparse_memory {
 public:
  sparse_memory() = default;
  ~sparse_memory();
  sparse_memory(const sparse_memory&) = delete;
  sparse_memory& operator=(const sparse_memory&) = delete;

  void load(uint64_t offset, std::span<uint8_t> out) const;
  void store(uint64_t offset, std::span<const uint8_t> data);

  using chunk = std::array<uint8_t, 16384>;

 private:
  std::unordered_map<uint64_t, std::unique_ptr<chunk>> chunks_;  // by number
};

}  // namespace host
