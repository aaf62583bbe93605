#include "host/races/places.h"

#include <dlfcn.h>

#include <cstdio>
#include <sstream>
#include <vector>

namespace host::races {
namespace {

constexpr uintptr_t largest_library = 64 << 20;

struct step {
  place caller;
  uint32_t offset;
};
std::vector<step> steps(1);
std::vector<place> table(1 << 16);  // open addressing; at most half full

uintptr_t library_start;
std::string library_file;

place& slot_of(place caller, uint32_t offset) {
  const uint64_t key = (uint64_t{caller} << 32 | offset) * 0x9E3779B97F4A7C15u;
  for (size_t i = key >> 32;; i++) {
    place& slot = table[i & (table.size() - 1)];
    if (!slot || (steps[slot].caller == caller && steps[slot].offset == offset)) return slot;
  }
}

void grow_table() {
  table.assign(table.size() * 2, 0);
  for (place each = 1; each < steps.size(); each++)
    slot_of(steps[each].caller, steps[each].offset) = each;
}

}  // namespace

void library_is_at(const void* address) {
  Dl_info found;
  if (!dladdr(address, &found)) return;
  library_start = reinterpret_cast<uintptr_t>(found.dli_fbase);
  library_file = found.dli_fname;
}

uint32_t offset_in_library(const void* code) {
  const uintptr_t offset = reinterpret_cast<uintptr_t>(code) - library_start;
  return offset < largest_library ? offset : 0;
}

place place_within(place caller, uint32_t offset) {
  place& slot = slot_of(caller, offset);
  if (slot) return slot;
  const place made = slot = steps.size();
  steps.push_back({caller, offset});
  if (steps.size() * 2 > table.size()) grow_table();
  return made;
}

place caller_of(place called) { return steps[called].caller; }
uint64_t hash_of_end(place at) {
  return mix(uint64_t{steps[caller_of(at)].offset} << 32 | steps[at].offset);
}

std::string describe(place at) {
  std::ostringstream command;
  command << "addr2line -Cfips -e '" << library_file << "' </dev/null" << std::hex;
  // The offsets are those of returns: the call is one byte earlier.
  for (; at; at = caller_of(at))
    if (steps[at].offset) command << ' ' << steps[at].offset - 1;
  FILE* const answer = popen(command.str().c_str(), "r");
  if (!answer) return command.str() + '\n';
  std::string text;
  for (char line[1024]; std::fgets(line, sizeof line, answer);) text += std::string("    ") + line;
  pclose(answer);
  return text;
}

}  // namespace host::races
