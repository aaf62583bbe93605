// The reply of both LUN reports: a header, and entries of one size that begin with an address.
#pragma once

#include <cstdint>
#include <cstring>

#include "src/base/byte_order.h"
#include "src/resource/memory.h"

struct lun_list_header {
  be32 list_length;
  uint8_t ext_flags;
  uint8_t reserved[3];
};
static_assert(sizeof(lun_list_header) == 8);

constexpr uint32_t short_lun_entry_size = 8;
constexpr uint32_t extended_lun_entry_size = 24;

// Lives in LPRAM for as long as its scope.
class lun_list {
 public:
  enum class memory : uint8_t { wait, if_free };

  lun_list(uint8_t ext_flags, uint32_t entry_size, uint32_t room, memory how = memory::wait)
      : entry_size_(entry_size),
        room_(room),
        header_(static_cast<lun_list_header*>(
            __mem_alloc(LPRAM, how == memory::wait, sizeof *header_ + room * entry_size))) {
    if (header_) *header_ = {0, ext_flags, {}};
  }
  ~lun_list() {
    if (header_) __mem_free(LPRAM, header_);
  }
  lun_list(const lun_list&) = delete;
  lun_list& operator=(const lun_list&) = delete;
  explicit operator bool() const { return header_; }

  // Takes as much of an extended entry as this list's entries hold. A full list takes nothing.
  template <class Entry>
  void add(const Entry& entry) {
    static_assert(sizeof(Entry) == extended_lun_entry_size);
    if (count_ == room_) return;
    memcpy(entry_bytes(count_++), &entry, entry_size_);
    header_->list_length = count_ * entry_size_;
  }

  uint8_t* entry_bytes(uint32_t index) const {
    return reinterpret_cast<uint8_t*>(header_ + 1) + index * entry_size_;
  }
  uint32_t entry_size() const { return entry_size_; }
  uint32_t count() const { return count_; }
  const lun_list_header& header() const { return *header_; }
  // In bytes, with the header.
  uint32_t length() const { return static_cast<uint32_t>(sizeof *header_) + count_ * entry_size_; }

 private:
  const uint32_t entry_size_;
  const uint32_t room_;
  lun_list_header* const header_;
  uint32_t count_ = 0;
};
