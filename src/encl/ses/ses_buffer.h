// Memory for one page, cleared. No task waits for it: without it a box is managed in part only.
#pragma once

#include <cstdint>
#include <cstring>
#include <utility>

#include "src/resource/shram.h"

class ses_buffer {
 public:
  explicit ses_buffer(uint32_t size)
      : bytes_(size ? static_cast<uint8_t*>(SHRAM_Alloc_No_Wait(size)) : nullptr) {
    if (bytes_) memset(bytes_, 0, size);
  }
  ~ses_buffer() {
    if (bytes_) SHRAM_Free(bytes_);
  }
  ses_buffer(const ses_buffer&) = delete;

  explicit operator bool() const { return bytes_; }
  uint8_t* bytes() const { return bytes_; }
  // The caller frees it.
  uint8_t* release() { return std::exchange(bytes_, nullptr); }

 private:
  uint8_t* bytes_;
};

// With its header.
uint32_t ses_announced_size(const uint8_t* page);
