// A buffer that drives can transfer into, for the length of a scope.
#pragma once

#include <cstdint>
#include <span>

#include "src/resource/xrram.h"

class transfer_buffer {
 public:
  // Waits for the memory.
  explicit transfer_buffer(uint32_t size) : transfer_buffer({}, size) {}
  // Uses the caller's buffer if it is large enough.
  transfer_buffer(std::span<uint8_t> given, uint32_t size) {
    constexpr uint32_t sector = 512;
    void* const memory =
        given.size() >= size ? given.data() : XRRAM_Alloc((size + sector - 1) / sector, &node_, 1);
    bytes_ = {static_cast<uint8_t*>(memory), size};
  }
  ~transfer_buffer() {
    if (node_) XRRAM_Free(node_);
  }
  transfer_buffer(const transfer_buffer&) = delete;
  transfer_buffer& operator=(const transfer_buffer&) = delete;

  std::span<uint8_t> bytes() const { return bytes_; }

 private:
  xrram_node* node_ = nullptr;
  std::span<uint8_t> bytes_;
};
