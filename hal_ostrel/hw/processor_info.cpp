#include "hal_ostrel/hw/processor_info.h"

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/services.h"
#include "src/cli/print/debug_print.h"

namespace {

constexpr uint32_t high(uint64_t mask) { return static_cast<uint32_t>(mask >> 32); }
constexpr uint32_t low(uint64_t mask) { return static_cast<uint32_t>(mask); }

// The host may count more than the record holds.
constexpr uint32_t at_most(uint32_t count, uint32_t limit) { return count < limit ? count : limit; }

}  // namespace

void hal_show_processor_groups() {
  if (in_crash_mode()) return;
  processor_info info = {};
  OS_get_processor_info(&info);

  debug_printf(0, "ACTIVE Group Cnt=%d. Proc Cnt=%d. Proc=0x%x-%08x\n", info.active_groups,
               info.active_processors, high(info.active_mask), low(info.active_mask));
  for (uint32_t i = 0; i < at_most(info.active_groups, processor_group_limit); i++)
    debug_printf(0, "  Group[%d]: Proc Cnt=%d. Affinity=0x%x-%08x\n", i,
                 info.group_active_processors[i], high(info.group_affinity[i]),
                 low(info.group_affinity[i]));

  debug_printf(0, "MAX Group Cnt=%d. Proc Cnt=%d.\n", info.maximum_groups, info.maximum_processors);
  for (uint32_t i = 0; i < at_most(info.maximum_groups, processor_group_limit); i++)
    debug_printf(0, "  Group[%d]: Proc Cnt=%d.\n", i, info.group_maximum_processors[i]);

  debug_printf(0, "Highest Node=%d.\n", info.highest_node);
  for (uint32_t i = 0; i < at_most(info.highest_node + 1, numa_node_limit); i++)
    debug_printf(0, "  Node[%d]: Act Proc=%d Mask=%x-%08x Group=%d Max Proc=%d\n", i,
                 info.node_active_processors[i], high(info.node[i].mask), low(info.node[i].mask),
                 info.node[i].group, info.node_maximum_processors[i]);
  debug_printf(0, "\n");
}
