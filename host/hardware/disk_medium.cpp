/*
 * Moves a disk's blocks between DMA buffers and either sparse memory or a file; load() and store()
 * choose by whether memory_ is set. Before new data lands, remember() saves the old blocks in
 * cached_, oldest first. Losing power walks these records from the newest back and restores what
 * didn't survive, while a flush drops them, which makes the writes final. Unreadable blocks are a
 * set beside the data, so their bytes stay as they are.
 */
#include "host/hardware/disk_medium.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <stdexcept>

#include "host/hardware/sparse_memory.h"
#include "host/kernel/thread.h"

namespace host {

namespace {

constexpr size_t cache_size = 32 << 20;

// In pieces: one call may move less than it was asked to.
template <class Byte, class Move>
void move_all(const std::filesystem::path& path, uint64_t offset, std::span<Byte> data, Move move) {
  while (!data.empty()) {
    const ssize_t moved = move(data.data(), data.size(), offset);
    // Zero means the end of the file, where errno says nothing. A short move goes on: after 1000
    // of 4096 bytes, 3096 remain at offset + 1000.
    if (moved <= 0) fail("%s: %s", path.c_str(), moved ? std::strerror(errno) : "too short");
    data = data.subspan(moved);
    offset += moved;
  }
}

}  // namespace

disk_medium::disk_medium(uint64_t size, uint32_t block_size, const std::filesystem::path& file)
    : block_size_(block_size), size_(size), path_(file) {
  if (path_.empty()) {
    memory_ = std::make_unique<sparse_memory>();
    return;
  }
  file_ = open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  struct stat found;
  // An empty file is stretched to the full size without writing blocks; the length of one with
  // contents replaces the size asked for.
  if (file_ < 0 || fstat(file_, &found) || (found.st_size == 0 && ftruncate(file_, size_)))
    throw std::runtime_error(path_.string() + ": " + std::strerror(errno));
  if (found.st_size > 0) size_ = found.st_size;
}

disk_medium::~disk_medium() {
  if (!memory_) close(file_);
}

void disk_medium::load(uint64_t offset, std::span<uint8_t> out) const {
  if (memory_) {
    memory_->load(offset, out);
  } else {
    move_all(path_, offset, out, [this](uint8_t* data, size_t length, uint64_t at) {
      return pread(file_, data, length, at);
    });
  }
}

void disk_medium::store(uint64_t offset, std::span<const uint8_t> data) {
  if (memory_) {
    memory_->store(offset, data);
  } else {
    move_all(path_, offset, data, [this](const uint8_t* bytes, size_t length, uint64_t at) {
      return pwrite(file_, bytes, length, at);
    });
  }
}

uint64_t disk_medium::read(uint64_t first, uint64_t count, dma_buffer& to) const {
  const uint64_t start = first * block_size_;
  // With blocks 10 to 17 asked for and 13 unreadable, the range ends before 13 and at most 3 is
  // returned.
  const uint64_t end = unreadable_.find(first, count) * block_size_;
  uint64_t at = start;
  for (std::span<uint8_t> piece; at < end; at += piece.size()) {
    piece = to.next(end - at);
    if (piece.empty()) break;
    load(at, piece);
  }
  return (at - start) / block_size_;
}

void disk_medium::write(uint64_t first, uint64_t count, dma_buffer& from, bool cached) {
  // Has to come before the first store, since it reads the old contents from the medium.
  remember(first, count, cached);
  const uint64_t start = first * block_size_;
  const uint64_t end = start + count * block_size_;
  uint64_t at = start;
  for (std::span<uint8_t> piece; at < end; at += piece.size()) {
    piece = from.next(end - at);
    if (piece.empty()) break;
    store(at, piece);
  }
  // The division rounds down: a block that the buffer covered only in part stays unreadable.
  unreadable_.remove(first, (at - start) / block_size_);
}

void disk_medium::write_some(uint64_t first, std::span<const uint8_t> data, bool cached,
                             std::minstd_rand& random) {
  const uint64_t count = data.size() / block_size_;
  const unsigned halves = random() % 3;  // the chance of each block
  if (halves == 0 || count == 0) return;
  remember(first, count, cached);
  for (uint64_t i = 0; i < count; i++) {
    if (random() % 2 >= halves) continue;
    store((first + i) * block_size_, data.subspan(i * block_size_, block_size_));
    unreadable_.remove(first + i, 1);
  }
}

std::vector<uint8_t> disk_medium::look_at(uint64_t first, uint64_t count) const {
  std::vector<uint8_t> data(count * block_size_);
  load(first * block_size_, data);
  return data;
}

void disk_medium::overwrite(uint64_t first, std::span<const uint8_t> data) {
  remember(first, data.size() / block_size_, false);
  store(first * block_size_, data);
}

// A durable write counts, too, while it may lie on top of one that isn't.
void disk_medium::remember(uint64_t first, uint64_t count, bool cached) {
  // With nothing cached, no older record could be put back over a durable write, so it needs none.
  if (!cached && cached_.empty()) return;
  replaced& write = cached_.emplace_back(replaced{.first = first, .blocks = look_at(first, count)});
  write.unreadable = unreadable_;
  write.durable = !cached;
  // Only the saved contents count towards the limit. A write whose record is dropped can't be
  // undone any more.
  cached_bytes_ += write.blocks.size();
  // A full cache makes room.
  for (; cached_bytes_ > cache_size; cached_.pop_front())
    cached_bytes_ -= cached_.front().blocks.size();
}

void disk_medium::lose_cached_block() {
  const auto lost = std::ranges::find(cached_, false, &replaced::durable);
  if (lost == cached_.end()) return;
  // Where a later write lies on top, the old contents mustn't go over it.
  block_ranges settled;
  for (auto later = lost + 1; later != cached_.end(); ++later)
    settled.add(later->first, later->blocks.size() / block_size_);
  lost->kept.assign(lost->blocks.size() / block_size_, true);
  lost->kept.front() = false;
  take_back(*lost, settled);
  cached_bytes_ -= lost->blocks.size();
  cached_.erase(lost);
}

void disk_medium::lose_power(unflushed fate, std::minstd_rand& random) {
  if (fate == unflushed::survive) return flush();
  std::vector<replaced*> open;  // in the order in which the disk was going to write them
  for (replaced& write : cached_) {
    write.kept.assign(write.blocks.size() / block_size_, write.durable);
    if (!write.durable) open.push_back(&write);
  }
  if (fate == unflushed::some_survive && !open.empty()) {
    std::shuffle(open.begin(), open.end(), random);
    // All but the last of these survive whole. If 3 of 5 are left and the third has 8 blocks, a
    // cut at 3 keeps its blocks 0 to 2.
    open.resize(1 + random() % open.size());
    for (replaced* write : open) write->kept.flip();
    std::vector<bool>& last = open.back()->kept;
    std::fill(last.begin() + random() % (last.size() + 1), last.end(), false);
  }
  if (fate == unflushed::scattered || fate == unflushed::scattered_and_torn) {
    for (replaced* write : open)
      for (auto&& kept : write->kept) kept = random() % 2;
  }
  // Chosen while the records exist: the pointers in `open` die with them below.
  std::optional<uint64_t> torn;
  if (fate == unflushed::scattered_and_torn && !open.empty())
    torn = open.back()->first + random() % open.back()->kept.size();
  block_ranges settled;  // what a later write left there
  // Newest first. If a block held O, then got A, B and C, and only B survives, undoing C brings
  // back B; B then settles the block, so that A's record can't restore O.
  for (; !cached_.empty(); cached_.pop_back()) take_back(cached_.back(), settled);
  cached_bytes_ = 0;
  if (torn) unreadable_.add(*torn, 1);
}

void disk_medium::take_back(const replaced& write, block_ranges& settled) {
  const std::span<const uint8_t> blocks = write.blocks;
  for (uint64_t i = 0; i < write.kept.size(); i++) {
    const uint64_t number = write.first + i;
    if (write.kept[i]) settled.add(number, 1);
    if (settled.find(number, 1) == number) continue;
    store(number * block_size_, blocks.subspan(i * block_size_, block_size_));
    // The write had made this block readable; with its old contents it becomes unreadable again.
    if (write.unreadable.find(number, 1) == number) unreadable_.add(number, 1);
  }
}

}  // namespace host
