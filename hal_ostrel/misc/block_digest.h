// The digest behind drive identities and unit identifiers.
#pragma once

#include <cstdint>

// Transforms the state in place. Its results are stored on drives, so they may never change. A null
// state or block leaves everything as it is.
void hash_block_transform(uint32_t* state, const uint32_t* block);
