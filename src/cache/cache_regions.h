// Where the host has memory for the cache.
#pragma once

#include <cstdint>

// The read region; its size is 0 without one.
extern uint8_t* rc_start;
extern uint64_t rc_second_address;
extern uint32_t rc_size;
// Where the cache keeps its configuration: in the write region, or without one in the read region.
extern uint8_t* config_start;

// Takes memory region 1 as the read region, if it is none of another kind.
void cache_find_read_region();
