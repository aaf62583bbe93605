#include "hal_ostrel/misc/dma/bulk_memory.h"

#include <cpuid.h>

#include <algorithm>
#include <cstring>

namespace {

// The processor keeps this many streams apart without losing speed.
constexpr size_t most_sources = 8;

struct bulk_operations {
  void (*xor_sources[most_sources])(uint8_t* destination, const void* const* sources, size_t bytes);
  void (*fill)(uint8_t* destination, const memory_pattern& pattern, size_t bytes);
  bool (*matches)(const uint8_t* memory, const memory_pattern& pattern, size_t bytes);
};

#define VECTOR_BYTES 16
#define TARGET [[gnu::target("sse2")]]
namespace sse2 {
#include "hal_ostrel/misc/dma/bulk_memory.inc"
}
#undef VECTOR_BYTES
#undef TARGET

#ifdef OSTREL_IN_KERNEL
// Kernel code may not touch wider registers without saving them.
constexpr const bulk_operations* sets[] = {&sse2::operations};
#else
#define VECTOR_BYTES 32
#define TARGET [[gnu::target("avx2")]]
namespace avx2 {
#include "hal_ostrel/misc/dma/bulk_memory.inc"
}
#undef VECTOR_BYTES
#undef TARGET

#define VECTOR_BYTES 64
#define TARGET [[gnu::target("avx512f")]]
namespace avx512 {
#include "hal_ostrel/misc/dma/bulk_memory.inc"
}
#undef VECTOR_BYTES
#undef TARGET

constexpr const bulk_operations* sets[] = {&sse2::operations, &avx2::operations,
                                           &avx512::operations};

// The registers that the host saves when it switches threads.
[[gnu::target("xsave")]] uint64_t saved_registers() { return __builtin_ia32_xgetbv(0); }
#endif

const bulk_operations* chosen = sets[0];

}  // namespace

vector_set best_vectors() {
#ifdef OSTREL_IN_KERNEL
  return vector_set::sse2;
#else
  constexpr uint64_t avx_registers = 0x06;
  constexpr uint64_t avx512_registers = 0xE6;
  uint32_t a, b, c, d;
  if (!__get_cpuid(1, &a, &b, &c, &d) || !(c & bit_OSXSAVE)) return vector_set::sse2;
  const uint64_t saved = saved_registers();
  const auto saves = [saved](uint64_t registers) { return (saved & registers) == registers; };
  if (!__get_cpuid_count(7, 0, &a, &b, &c, &d)) return vector_set::sse2;
  if (b & bit_AVX512F && saves(avx512_registers)) return vector_set::avx512;
  return b & bit_AVX2 && saves(avx_registers) ? vector_set::avx2 : vector_set::sse2;
#endif
}

void use_vectors(vector_set vectors) { chosen = sets[static_cast<uint8_t>(vectors)]; }

void bulk_xor(uint8_t* destination, std::span<const void* const> sources, size_t bytes) {
  if (sources.size() <= most_sources) {
    return chosen->xor_sources[sources.size() - 1](destination, sources.data(), bytes);
  }
  // Piece by piece, so that the destination stays in the nearest cache until all sources are in it.
  constexpr size_t piece = 16384;
  const void* group[most_sources];
  for (size_t at = 0; at < bytes; at += piece) {
    const size_t length = std::min(piece, bytes - at);
    size_t used = 0;
    for (const void* source : sources) {
      group[used++] = static_cast<const uint8_t*>(source) + at;
      if (used < most_sources) continue;
      chosen->xor_sources[used - 1](destination + at, group, length);
      group[0] = destination + at;
      used = 1;
    }
    if (used > 1) chosen->xor_sources[used - 1](destination + at, group, length);
  }
}

void bulk_fill(uint8_t* destination, const memory_pattern& pattern, size_t bytes) {
  chosen->fill(destination, pattern, bytes);
}

bool bulk_matches(const uint8_t* memory, const memory_pattern& pattern, size_t bytes) {
  return chosen->matches(memory, pattern, bytes);
}
