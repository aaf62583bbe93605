// Places in the library, with the calls that led there. They don't depend on where it is loaded, so
// a seed may choose by them.
#pragma once

#include <cstdint>
#include <string>

namespace host::races {

// 0 is the place outside the library.
using place = uint32_t;

// `address` lies in the library that has just been loaded.
void library_is_at(const void* address);
uint32_t offset_in_library(const void* code);

place place_within(place caller, uint32_t offset);
place caller_of(place called);
// A hash of the last two calls that led there.
uint64_t hash_of_end(place at);

// One line for each function, the innermost first. Slow.
std::string describe(place at);

inline uint64_t mix(uint64_t value) {
  value += 0x9E3779B97F4A7C15u;
  value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9u;
  value = (value ^ value >> 27) * 0x94D049BB133111EBu;
  return value ^ value >> 31;
}

}  // namespace host::races
