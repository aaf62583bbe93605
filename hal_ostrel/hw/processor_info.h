// The server's processor groups and NUMA nodes, as the host reports them.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr uint32_t processor_group_limit = 20;
constexpr uint32_t numa_node_limit = 8;

struct processor_info {
  uint16_t active_groups;
  uint32_t active_processors;
  uint64_t active_mask;
  uint32_t group_active_processors[processor_group_limit];
  uint64_t group_affinity[processor_group_limit];
  uint16_t maximum_groups;
  uint32_t maximum_processors;
  uint32_t group_maximum_processors[processor_group_limit];
  struct {
    uint64_t mask;
    uint16_t group;
  } node[numa_node_limit];
  uint16_t node_active_processors[numa_node_limit];
  uint16_t highest_node;
  uint16_t node_maximum_processors[numa_node_limit];
  uint8_t reserved[6];
};
static_assert(offsetof(processor_info, active_mask) == 8);
static_assert(offsetof(processor_info, group_affinity) == 0x60);
static_assert(offsetof(processor_info, maximum_groups) == 0x100);
static_assert(offsetof(processor_info, group_maximum_processors) == 0x108);
static_assert(offsetof(processor_info, node) == 0x158);
static_assert(offsetof(processor_info, node_active_processors) == 0x1D8);
static_assert(offsetof(processor_info, highest_node) == 0x1E8);
static_assert(offsetof(processor_info, node_maximum_processors) == 0x1EA);
static_assert(sizeof(processor_info) == 512);

// Prints them, except in crash mode.
void hal_show_processor_groups();
