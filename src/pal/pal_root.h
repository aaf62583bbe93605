// The device layer's roots: one for each host adapter.
#pragma once

#include <cstdint>

// Removes every adapter of the root for good.
void pal_shut_down_root(uint32_t root_index);
