/*
 * Holds the host's adapter table and prints the secondary adapters in it, each with the kind of
 * its board. Slots without the present flag are skipped, so the printed numbers are places in the
 * table and can have gaps.
 */
#include "hal_ostrel/hw/adapter_table.h"

#include "hal_ostrel/hw/shared_info.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board_id.h"

host_adapter_table hal_host_adapter_table;
host_shared_info_block* host_shared_info;

namespace {

const char* secondary_adapter_kind(uint32_t board_id) {
  const board_id_entry* row = board_find_id(board_id);
  if (row && row->primary_device_type == device_ahci) return "Ahci";
  // Reached without a row, too, so the NVMe ID needs none to get its name.
  return board_id == board_nvme ? "Nvme" : "Unknown";
}

}  // namespace

void show_secondary_adapters() {
  debug_printf(0, "\n**************** Secondary Adapters ****************\n");
  for (uint32_t i = 0; i < secondary_adapter_limit; i++) {
    const secondary_adapter& adapter = hal_host_adapter_table.secondary[i];
    if (!(adapter.flags & secondary_present)) continue;
    debug_printf(0, "Num[%d]: Board=0x%08x (%s) id=%02d flags=%08x\n", i, adapter.board_id,
                 secondary_adapter_kind(adapter.board_id), adapter.adapter_id, adapter.flags);
  }
}
