// The RAID levels: how a logical request to a unit becomes commands to its drives.
#pragma once

#include <array>
#include <cstdint>

struct logical_cfg;
struct lreq_struct;

// The operations of one level; all null for a level without an engine.
struct raid_methods {
  // The logical request completes when the last of its physical requests does.
  void (*submit)(lreq_struct& request, logical_cfg& unit);
};

// Indexed by the unit's fault_tolerance_mode.
extern std::array<raid_methods, 9> raid_method_table;

// The submit of units whose members hold their blocks one after the other.
void raid_linear_submit(lreq_struct& request, logical_cfg& unit);

// The sixteenths of the unit that the range touches, a bit for each.
uint16_t raid_region_mask(const logical_cfg& unit, uint64_t block, uint32_t block_count);

void raid_methods_init();
