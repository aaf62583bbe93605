// What is on a disk: its blocks, in a sparse file that other processes can read or in memory; which
// of them are unreadable; and what a power cut would still take away.
#pragma once

#include <deque>
#include <filesystem>
#include <memory>
#include <random>
#include <vector>

#include "host/hardware/ata_command.h"
#include "host/hardware/block_ranges.h"

namespace host {

class sparse_memory;

// What becomes of writes that the disk had only in its cache when the power went.
enum class unflushed : uint8_t {
  some_survive,  // any of them, in the order that the disk had chosen; the last may be cut short
  lost,
  survive,
  scattered,           // each block survives by chance
  scattered_and_torn,  // and one of them is left unreadable
};

class disk_medium {
 public:
  // An empty path keeps the blocks in memory. A file that is there keeps its size.
  disk_medium(uint64_t size, uint32_t block_size, const std::filesystem::path& file);
  ~disk_medium();
  disk_medium(const disk_medium&) = delete;
  disk_medium& operator=(const disk_medium&) = delete;

  uint64_t blocks() const { return size_ / block_size_; }
  uint32_t block_size() const { return block_size_; }

  // Both end early where the buffer does. Reading also ends before an unreadable block; it returns
  // the number of whole blocks read.
  uint64_t read(uint64_t first, uint64_t count, dma_buffer& to) const;
  void write(uint64_t first, uint64_t count, dma_buffer& from, bool cached);
  // None of the blocks, all of them, or each by chance.
  void write_some(uint64_t first, std::span<const uint8_t> data, bool cached,
                  std::minstd_rand& random);
  // From behind the disk's back: nothing here is cached, and unreadable blocks stay so.
  std::vector<uint8_t> look_at(uint64_t first, uint64_t count) const;
  void overwrite(uint64_t first, std::span<const uint8_t> data);

  block_ranges& unreadable() { return unreadable_; }

  void flush() { cached_.clear(), cached_bytes_ = 0; }
  // The first block of the oldest write in the cache can't be written, and isn't kept there either:
  // it is as it was before.
  void lose_cached_block();
  void lose_power(unflushed fate, std::minstd_rand& random);

 private:
  // What a write replaced.
  struct replaced {
    uint64_t first;
    std::vector<uint8_t> blocks;
    block_ranges unreadable = {};
    bool durable = false;
    std::vector<bool> kept = {};  // for each block: it is still there after a power cut
  };

  void load(uint64_t offset, std::span<uint8_t> out) const;
  void store(uint64_t offset, std::span<const uint8_t> data);
  void remember(uint64_t first, uint64_t count, bool cached);
  void take_back(const replaced& write, block_ranges& settled);

  const uint32_t block_size_;
  uint64_t size_;
  std::unique_ptr<sparse_memory> memory_;
  int file_ = -1;
  std::filesystem::path path_;
  block_ranges unreadable_;
  std::deque<replaced> cached_;  // oldest first
  size_t cached_bytes_ = 0;
};

}  // namespace host
