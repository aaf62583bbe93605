// What code calls that was compiled for the thread sanitizer.
#include <cstring>

#include "host/races/shadow.h"
#include "host/races/watch.h"

using namespace host::races;

#define CALLER __builtin_return_address(0)

#define PLAIN(size) \
  void __tsan_read##size(void* address) { plain_access(address, size, reads, CALLER); } \
  void __tsan_write##size(void* address) { plain_access(address, size, writes, CALLER); }

#define CHANGE(bits, Word, name, builtin) \
  Word __tsan_atomic##bits##_##name(volatile Word* word, Word value, int order) { \
    atomic_access(word, sizeof *word, atomic_step::change, order, CALLER); \
    return builtin(word, value, __ATOMIC_SEQ_CST); \
  }

#define COMPARE(bits, Word, name) \
  bool __tsan_atomic##bits##_##name(volatile Word* word, Word* old, Word value, int order, int) { \
    atomic_access(word, sizeof *word, atomic_step::change, order, CALLER); \
    return __atomic_compare_exchange_n(word, old, value, 0, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST); \
  }

#define ATOMIC(bits, Word) \
  Word __tsan_atomic##bits##_load(const volatile Word* word, int order) { \
    atomic_access(word, sizeof *word, atomic_step::load, order, CALLER); \
    return __atomic_load_n(word, __ATOMIC_SEQ_CST); \
  } \
  void __tsan_atomic##bits##_store(volatile Word* word, Word value, int order) { \
    atomic_access(word, sizeof *word, atomic_step::store, order, CALLER); \
    __atomic_store_n(word, value, __ATOMIC_SEQ_CST); \
  } \
  CHANGE(bits, Word, exchange, __atomic_exchange_n) \
  CHANGE(bits, Word, fetch_add, __atomic_fetch_add) \
  CHANGE(bits, Word, fetch_sub, __atomic_fetch_sub) \
  CHANGE(bits, Word, fetch_and, __atomic_fetch_and) \
  CHANGE(bits, Word, fetch_or, __atomic_fetch_or) \
  COMPARE(bits, Word, compare_exchange_strong) \
  COMPARE(bits, Word, compare_exchange_weak)

extern "C" {

void __tsan_init() { library_is_at(CALLER); }
void __tsan_func_entry(void* code) { function_begins(code); }
void __tsan_func_exit() { function_ends(); }
void __tsan_read_range(void* address, size_t size) { plain_access(address, size, reads, CALLER); }
void __tsan_write_range(void* address, size_t size) { plain_access(address, size, writes, CALLER); }

PLAIN(1)
PLAIN(2)
PLAIN(4)
PLAIN(8)
PLAIN(16)
ATOMIC(8, uint8_t)
ATOMIC(16, uint16_t)
ATOMIC(32, uint32_t)
ATOMIC(64, uint64_t)

void AnnotateBenignRaceSized(const char*, int, const volatile void* memory, size_t size,
                             const char*) {
  allow_races(memory, size);
}
void AnnotateIgnoreReadsBegin(const char*, int) { torn_reads_begin(); }
void AnnotateIgnoreReadsEnd(const char*, int) { torn_reads_end(); }

// The library is linked so that it calls these in place of the memory routines.

void* __wrap_memmove(void* to, const void* from, size_t size) {
  plain_access(from, size, reads, CALLER);
  plain_access(to, size, writes, CALLER);
  return std::memmove(to, from, size);
}

[[gnu::alias("__wrap_memmove")]] void* __wrap_memcpy(void* to, const void* from, size_t size);

void* __wrap_memset(void* to, int value, size_t size) {
  plain_access(to, size, writes, CALLER);
  return std::memset(to, value, size);
}

int __wrap_memcmp(const void* a, const void* b, size_t size) {
  plain_access(a, size, reads, CALLER);
  plain_access(b, size, reads, CALLER);
  return std::memcmp(a, b, size);
}

}  // extern "C"
