#include "host/kernel/fiber.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <vector>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#include <sanitizer/common_interface_defs.h>
#define WITH_ADDRESS_SANITIZER 1
#endif

// Saves what a function must preserve on the old stack and takes it from the new one.
asm(R"(
.text
.type host_switch_stack, @function
host_switch_stack:
  pushq %rbp
  pushq %rbx
  pushq %r12
  pushq %r13
  pushq %r14
  pushq %r15
  movq %rsp, (%rdi)
  movq %rsi, %rsp
  popq %r15
  popq %r14
  popq %r13
  popq %r12
  popq %rbx
  popq %rbp
  ret
.size host_switch_stack, .-host_switch_stack
)");
extern "C" void host_switch_stack(void** save, void* load);

namespace host {
namespace {

constexpr size_t guard_size = 4096;
constexpr size_t stack_size = 1 << 20;  // pages that are never touched cost nothing

std::vector<void*> free_stacks;

void* take_stack() {
  if (!free_stacks.empty()) {
    void* stack = free_stacks.back();
    free_stacks.pop_back();
    return stack;
  }
  void* memory = mmap(nullptr, guard_size + stack_size, PROT_READ | PROT_WRITE,
                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
  if (memory == MAP_FAILED || mprotect(memory, guard_size, PROT_NONE) != 0) {
    std::perror("a stack for a simulated thread");
    std::abort();
  }
  return static_cast<char*>(memory) + guard_size;
}

}  // namespace

void make_fiber(fiber& made, void (*entry)()) {
  void* bottom = take_stack();
  auto* top = reinterpret_cast<uintptr_t*>(static_cast<char*>(bottom) + stack_size);
  // From the top: a null return address that ends back traces, the entry, six registers.
  top[-1] = 0;
  top[-2] = reinterpret_cast<uintptr_t>(entry);
  for (int i = 3; i <= 8; ++i) top[-i] = 0;
  made = {.saved_pointer = top - 8, .bottom = bottom, .size = stack_size, .sanitizer_frames = {}};
}

void free_fiber(fiber& ended) {
#ifdef WITH_ADDRESS_SANITIZER
  ASAN_UNPOISON_MEMORY_REGION(ended.bottom, ended.size);
#endif
  free_stacks.push_back(const_cast<void*>(ended.bottom));
  ended = {};
}

#ifdef WITH_ADDRESS_SANITIZER

namespace {
fiber* switched_from;
}

void switch_fiber(fiber& from, fiber& to) {
  switched_from = &from;
  __sanitizer_start_switch_fiber(&from.sanitizer_frames, to.bottom, to.size);
  host_switch_stack(&from.saved_pointer, to.saved_pointer);
  __sanitizer_finish_switch_fiber(from.sanitizer_frames, &switched_from->bottom,
                                  &switched_from->size);
}

void leave_fiber(fiber& from, fiber& to) {
  switched_from = &from;
  __sanitizer_start_switch_fiber(nullptr, to.bottom, to.size);
  host_switch_stack(&from.saved_pointer, to.saved_pointer);
}

// Tells us the bounds of the main thread's stack, too.
void arrive_in_fiber() {
  __sanitizer_finish_switch_fiber(nullptr, &switched_from->bottom, &switched_from->size);
}

#else

void switch_fiber(fiber& from, fiber& to) {
  host_switch_stack(&from.saved_pointer, to.saved_pointer);
}
void leave_fiber(fiber& from, fiber& to) {
  host_switch_stack(&from.saved_pointer, to.saved_pointer);
}
void arrive_in_fiber() {}

#endif

}  // namespace host
