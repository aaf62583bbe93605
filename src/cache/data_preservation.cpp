#include "src/cache/data_preservation.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/resource/memory.h"

data_preservation_hooks data_preservation_ops;
uint8_t data_preservation_armed;
char* expected_cache_signature;

void data_preservation_initialise() {
  stack_lock_guard lock;
  data_preservation_ops = {.dp_set_backup = [](uint32_t) {}};
  data_preservation_armed = 0;
  if (expected_cache_signature) return;
  constexpr char signature[] = "This is the signature for a cache board!";
  static_assert(sizeof signature - 1 == cache_signature_size);
  expected_cache_signature = static_cast<char*>(__mem_alloc(SHRAM, true, cache_signature_size));
  memcpy(expected_cache_signature, signature, cache_signature_size);
}
