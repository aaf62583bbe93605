#include "src/raid/common/raid_methods.h"

#include "src/raid/common/mirror/operations.h"
#include "src/raid/common/parity/operations.h"
#include "src/raid/common/raid0.h"
#include "src/tasks/io_path.h"

decltype(raid_method_table) raid_method_table;

namespace {

constexpr uint32_t engine_features = 5;        // RAID 5 and 50; ris.cpp names the bits
constexpr uint32_t largest_parity_row = 8192;  // blocks, with the parity strip

constexpr raid_methods no_engine = {};

struct level_name {
  uint8_t level;
  uint8_t distribution;
  const char* name;
};
constexpr level_name level_names[] = {
    {raid_0, distribution_striped, "0"},        {raid_0, distribution_direct, "0-D"},
    {raid_4, distribution_striped, "4"},        {raid_4, distribution_parity_groups, "40"},
    {raid_mirror, distribution_striped, "1"},   {raid_mirror, distribution_direct, "1-D"},
    {raid_5, distribution_striped, "5"},        {raid_5, distribution_parity_groups, "50"},
    {raid_5_1, distribution_striped, "5+1"},    {raid_6, distribution_striped, "6"},
    {raid_6, distribution_parity_groups, "60"}, {raid_n_way_mirror, distribution_striped, "1-N"},
};

}  // namespace

const raid_methods& raid_methods_of(const logical_cfg& unit) {
  const uint8_t level = unit.fault_tolerance_mode;
  return level < raid_method_table.size() ? raid_method_table[level] : no_engine;
}

const char* get_raid_level_name(uint32_t level, uint32_t distribution) {
  if (distribution == distribution_0_parity || level == raid_0_parity) return "0P";
  if (level == raid_vram) return "VRAM";
  for (const level_name& row : level_names) {
    if (row.level == level && row.distribution == distribution) return row.name;
  }
  return "??";
}

void raid_methods_init() {
  raid_method_table[raid_0] = raid0_methods;
  raid_method_table[raid_mirror] = raid_method_table[raid_n_way_mirror] = raid1_methods;
  raid_method_table[raid_5] = raid5_methods;
  IoPathVars.raid_feature_flags = engine_features;
  IoPathVars.max_parity_row_blocks = largest_parity_row;
}
