// The header at the start of the write region, for the sources beside it and the hardware layer.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/bkgnd/transformation.h"
#include "src/cache/data_preservation.h"

struct preserved_header {
  uint32_t reserved_0;
  uint32_t configuration_signature;      // of the image that the data belongs to
  char signature[cache_signature_size];  // whole once armed; a disarm itself doesn't spoil it
  uint32_t state;
  uint32_t update_count;  // updates_since_set_config of that image at its last save
  expand_record checkpoint[2];
};
static_assert(offsetof(preserved_header, state) == 48);
static_assert(offsetof(preserved_header, checkpoint) == 56 && sizeof(preserved_header) == 264);

// The status records are those that the previous life left: neither loaded nor cleared. Guarded by
// the stack lock.
extern bool status_lines_are_inherited;

// There is a write region, and no uncorrectable error is latched.
bool preserved_memory_is_usable();
// For hardware layers, before the memory is mapped: the header says that it was armed.
bool cache_signature_matches();
// The arming of the header alone.
void write_armed_signature();
// Restores the record of the transformation. True when one was interrupted, and needs the memory.
bool load_expand_checkpoint();
