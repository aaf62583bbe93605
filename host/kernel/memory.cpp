#include "host/kernel/memory.h"

#include <sys/mman.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "host/kernel/race_watch.h"
#include "project_ostrel/poison.h"

namespace host {
namespace {

constexpr size_t page = 4096;
constexpr size_t space_size = size_t{4} << 30;
constexpr size_t largest_cleared_block = 1 << 20;
constexpr uint64_t bus_mark = uint64_t{1} << 50;

// All memory that devices reach lies in one range, so that looking up an address is one load.
struct memory_space {
  memory_space() {
    void* mapped = mmap(nullptr, space_size, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    void* table = mmap(nullptr, space_size / page * sizeof(bytes_left[0]), PROT_READ | PROT_WRITE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapped == MAP_FAILED || table == MAP_FAILED) {
      std::perror("memory for the simulated server");
      std::abort();
    }
    start = reinterpret_cast<uintptr_t>(mapped);
    bytes_left = static_cast<std::atomic<uint32_t>*>(table);
    free_pages[0] = space_size / page;
  }

  uintptr_t start;
  // For each page, how far the block that it belongs to reaches from there; 0: not handed out.
  std::atomic<uint32_t>* bytes_left;

  std::mutex guard;
  std::map<size_t, size_t> free_pages;  // first page: count
  std::map<size_t, size_t> blocks;      // first page: size in bytes

  void mark(size_t first, size_t size, bool reachable) {
    for (size_t i = 0; i * page < size; ++i) {
      const size_t left = reachable ? size - i * page : 0;
      bytes_left[first + i].store(static_cast<uint32_t>(left), std::memory_order_relaxed);
    }
  }

  std::map<size_t, size_t>::iterator find(void* block) {
    const auto found = blocks.find((reinterpret_cast<uintptr_t>(block) - start) / page);
    if (found != blocks.end()) return found;
    std::fprintf(stderr, "%p is no block that the host handed out.\n", block);
    std::abort();
  }
};

memory_space& space() {
  static memory_space only;
  return only;
}

// With a page to spare behind every block, which nobody may touch.
size_t pages_for(size_t size) { return (size + page - 1) / page + 1; }

size_t take_pages(memory_space& from, size_t count, size_t alignment) {
  for (auto [first, free_count] : from.free_pages) {
    const uintptr_t address = from.start + first * page;
    const size_t skipped = ((address + alignment - 1) / alignment * alignment - address) / page;
    if (free_count < skipped + count) continue;
    from.free_pages.erase(first);
    if (skipped > 0) from.free_pages[first] = skipped;
    if (free_count > skipped + count)
      from.free_pages[first + skipped + count] = free_count - skipped - count;
    return first + skipped;
  }
  std::fputs("The simulated server has no memory left to hand out.\n", stderr);
  std::abort();
}

void give_pages(memory_space& to, size_t first, size_t count) {
  auto after = to.free_pages.lower_bound(first);
  if (after != to.free_pages.end() && after->first == first + count) {
    count += after->second;
    after = to.free_pages.erase(after);
  }
  if (after != to.free_pages.begin()) {
    auto before = std::prev(after);
    if (before->first + before->second == first) {
      before->second += count;
      return;
    }
  }
  to.free_pages[first] = count;
}

}  // namespace

void* hand_out_memory(size_t size, size_t alignment) {
  memory_space& from = space();
  std::lock_guard hold(from.guard);
  const size_t pages = pages_for(size);
  const size_t first = take_pages(from, pages, std::max(alignment, page));
  from.blocks[first] = size;
  from.mark(first, size, true);
  auto* block = reinterpret_cast<char*>(from.start + first * page);
  ASAN_UNPOISON_MEMORY_REGION(block, size);
  ASAN_POISON_MEMORY_REGION(block + size, pages * page - size);
  races::allocated(block, size);
  return block;
}

void take_back_memory(void* block) {
  memory_space& to = space();
  std::lock_guard hold(to.guard);
  const auto found = to.find(block);
  const auto [first, size] = *found;
  to.blocks.erase(found);
  to.mark(first, size, false);
  ASAN_UNPOISON_MEMORY_REGION(block, size);
  // Its next user finds zeros. Clearing is quicker than getting fresh pages, unless most of the
  // block was never used.
  if (size <= largest_cleared_block)
    std::memset(block, 0, size);
  else
    madvise(block, size, MADV_DONTNEED);
  ASAN_POISON_MEMORY_REGION(block, size);
  give_pages(to, first, pages_for(size));
}

void hide_from_devices(void* block) {
  memory_space& all = space();
  std::lock_guard hold(all.guard);
  const auto [first, size] = *all.find(block);
  all.mark(first, size, false);
}

uint64_t bus_address(const void* memory) { return reinterpret_cast<uintptr_t>(memory) ^ bus_mark; }

bool handed_out(const void* memory) { return device_memory(bus_address(memory), 1); }

void* device_memory(uint64_t address, size_t length) {
  const uint64_t memory = address ^ bus_mark;
  const memory_space& all = space();
  const uint64_t offset = memory - all.start;
  if (offset >= space_size) return nullptr;
  const uint32_t left = all.bytes_left[offset / page].load(std::memory_order_relaxed);
  return offset % page + length <= left ? reinterpret_cast<void*>(memory) : nullptr;
}

}  // namespace host
