// XORs, fills and checks of memory in vectors, at the speed of the memory. The rest of the library
// has no vector code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// 16 bytes, over and over.
struct memory_pattern {
  uint64_t low, high;
};

// Makes the destination the XOR of the sources, at least one, in one pass over them. The first
// source may be the destination itself; else nothing may overlap it. `bytes` is a multiple of 8.
void bulk_xor(uint8_t* destination, std::span<const void* const> sources, size_t bytes);
void bulk_fill(uint8_t* destination, const memory_pattern& pattern, size_t bytes);
bool bulk_matches(const uint8_t* memory, const memory_pattern& pattern, size_t bytes);

enum class vector_set : uint8_t { sse2, avx2, avx512 };
// The best that the processor has and the host lets us use.
vector_set best_vectors();
// sse2 until somebody chooses.
void use_vectors(vector_set vectors);
