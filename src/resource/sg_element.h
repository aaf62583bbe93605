#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"

// An element of every scatter-gather list, the host's and the stack's own.
struct [[gnu::packed]] scatter_gather_element {
  uint64_t address;
  uint32_t length;
  uint32_t extension;  // in a host's list bit 31 marks a chain element
};
static_assert(sizeof(scatter_gather_element) == 16);
FIELD_TABLE(scatter_gather_element, FIELD(address), FIELD(length), FIELD(extension));

constexpr uint64_t sg_no_memory = ~0ull;  // the address of a piece that has no memory
