#include "host/hardware/registers.h"

#include <sys/mman.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>

#include "host/kernel/thread.h"
#include "project_ostrel/registers.h"

namespace host {
namespace {

constexpr size_t page = 4096;
constexpr size_t space_size = size_t{64} << 20;
constexpr size_t page_count = space_size / page;
constexpr nanoseconds time_of_an_access{500};

// Addresses go round, so that a late access to an unmapped window hits no other device.
struct register_space {
  register_space() {
    void* mapped =
        mmap(nullptr, space_size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapped == MAP_FAILED) {
      std::perror("addresses for device registers");
      std::abort();
    }
    start = reinterpret_cast<uintptr_t>(mapped);
  }

  struct slot {
    std::atomic<register_window*> window = nullptr;
    uintptr_t start = 0;
    size_t size = 0;
  };

  uintptr_t start;
  slot pages[page_count];
  std::mutex guard;
  size_t next = 0;

  // The first of so many free pages in a row.
  size_t take(size_t count) {
    for (size_t tried = 0, run = 0; tried < 2 * page_count; ++tried) {
      if (next == page_count) next = run = 0;
      run = pages[next++].window ? 0 : run + 1;
      if (run == count) return next - count;
    }
    std::fputs("No addresses are left for device registers.\n", stderr);
    std::abort();
  }
};

register_space& space() {
  static register_space& only = *new register_space;
  return only;
}

struct place {
  register_window& window;
  uint64_t offset;
};

place find(const volatile void* address, unsigned bytes) {
  pass_device_time(enter_service(), time_of_an_access);
  const auto wanted = reinterpret_cast<uintptr_t>(address);
  register_space& all = space();
  if (wanted - all.start < space_size) {
    register_space::slot& slot = all.pages[(wanted - all.start) / page];
    register_window* window = slot.window;
    if (window && wanted - slot.start + bytes <= slot.size) {
      races::observe(window);  // a device takes its accesses in order
      races::publish(window);
      return {*window, wanted - slot.start};
    }
  }
  fail("The stack accesses a register at %p, where no device is.", address);
}

}  // namespace

void* map_registers(register_window& window, size_t size) {
  register_space& all = space();
  const size_t count = (size + page - 1) / page;
  std::lock_guard hold(all.guard);
  const size_t first = all.take(count + 1);  // with a gap behind the window
  const uintptr_t start = all.start + first * page;
  for (size_t i = first; i < first + count; ++i) {
    all.pages[i].start = start;
    all.pages[i].size = size;
    all.pages[i].window = &window;
  }
  return reinterpret_cast<void*>(start);
}

void unmap_registers(void* address) {
  register_space& all = space();
  const auto start = reinterpret_cast<uintptr_t>(address);
  std::lock_guard hold(all.guard);
  for (size_t i = (start - all.start) / page; all.pages[i].start == start; ++i)
    all.pages[i].window = nullptr;
}

}  // namespace host

uint8_t register_read8(const void* address) {
  const auto [window, offset] = host::find(address, 1);
  return static_cast<uint8_t>(window.read(offset, 1));
}
uint16_t register_read16(const void* address) {
  const auto [window, offset] = host::find(address, 2);
  return static_cast<uint16_t>(window.read(offset, 2));
}
uint32_t register_read32(const void* address) {
  const auto [window, offset] = host::find(address, 4);
  return window.read(offset, 4);
}
void register_write8(void* address, uint8_t value) {
  const auto [window, offset] = host::find(address, 1);
  window.write(offset, 1, value);
}
void register_write16(void* address, uint16_t value) {
  const auto [window, offset] = host::find(address, 2);
  window.write(offset, 2, value);
}
void register_write32(void* address, uint32_t value) {
  const auto [window, offset] = host::find(address, 4);
  window.write(offset, 4, value);
}
