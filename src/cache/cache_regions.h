// Where the host has memory for the cache.
#pragma once

#include <cstdint>

// The write region, which survives a power loss: its bus address; its size is 0 without one.
extern uint64_t wcxc_start;
extern uint32_t wcxc_size;
// The read region; its size is 0 without one.
extern uint8_t* rc_start;
extern uint64_t rc_second_address;
extern uint32_t rc_size;
// Where the cache keeps its configuration: in the write region, or without one in the read region.
extern uint8_t* config_start;

enum backup_power : uint32_t {
  backup_power_good = 1,
  backup_power_short = 2,
  backup_power_third_state = 3
};
extern uint32_t backup_power_state;

void cache_find_write_region();
// Takes memory region 1 as the read region, if it is none of another kind.
void cache_find_read_region();
