#include "src/pal/pal_root.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_api.h"
#include "project_ostrel/identity.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board.h"
#include "src/hw/board/board_definitions.h"
#include "src/pal/device_table.h"
#include "src/resource/memory.h"
#include "src/tasks/runtime/lockup.h"

PAL_ROOT pal_roots[pal_root_limit] = {};

namespace {

void identify_root(PAL_ROOT& root, uint32_t index) {
  root.RootIndex = index;
  root.PALMGR = &PALMGR;
  PALMGR.PALRootPtr[index] = &root;
  memcpy(&root.WWN, ctlr_identity.controller_wwid, sizeof root.WWN);
  root.MemBaseAddr = host_adapter.memory_base;
  root.NumMsixVectors = host_adapter.interrupt_vectors;
  root.vBoardID = host_adapter.board_id;
  // The host driver may look for these.
  root.reserved_2[0] = root.reserved_2[1] = 2;
  root.reserved_350 = 350;
}

void fill_common_operations(PAL_ROOT& root) {
  root.slot0 = root.slot6 = [] {};
  root.AllocMemory = PAL_CO_AllocMemory;
  root.FreeMemory = hal_mem_free;
  root.TranslateAddress = [](void* address) { return address; };
  root.IssueRequest = PAL_CO_IssueRequest;
  root.LockupReport = lockup_report;
  root.LockupHalt = lockup_log_and_halt;
}

void allocate_device_table() {
  constexpr uint32_t size = device_count * sizeof(PAL_DEVICE_INFO);
  debug_printf(0, "PAL_CO_Init: tbl_entries = %d size = %d\n", device_count, size);
  void* const table = __mem_alloc(LPRAM, false, size);
  if (!table) {
    debug_printf(0, "\n Cannot allocate enough memory for PALDeviceInfo !!!\n");
    lock_up(LOCKUP_SMGR_ROOT_MALLOC_ERROR, {"PAL_CO_Init", "pal_root", __LINE__});
  }
  memset(table, 0, size);
  PALMGR.PALDeviceInfo = static_cast<PAL_DEVICE_INFO*>(table);
}

void take_host_software_type() {
  constexpr uint32_t last_type = 4;
  const uint32_t type = hal_host_adapter_table.host_software_type;
  if (type == 0) debug_printf(0, "Warning:  Unknown Host SW Type.\n");
  if (type <= last_type) PALMGR.HostSWType = type;
}

}  // namespace

const char* pal_status_name(uint32_t status) {
  constexpr const char* names[] = {"Success",     "Failed",     "Resource Busy", "No Device",
                                   "Bad Task ID", "Queue Full", "Reset Busy",    "Invalid"};
  return status <= pal_invalid ? names[status] : "Undefined";
}

void PAL_CO_Init(uint32_t index) {
  PAL_ROOT& root = pal_roots[index];
  identify_root(root, index);
  fill_common_operations(root);
  allocate_device_table();
  take_host_software_type();
  if (!board_has_sna_device()) {
    lock_up(LOCKUP_INVALID_BOARD, {"get_pal_init", "pal_root", __LINE__});
  }
  debug_printf(0, "Using virtual architecture. Board=0x%x\n\n", host_adapter.board_id);
  root.Protocol = protocol_virtual;
  root.PALInit = PALInit_VM;
  root.PALInit(&root, 0);
  root.MinSupportedLinkRate = hw_board.min_sas_link_rate;
  root.MaxSupportedLinkRate = hw_board.max_sas_link_rate;
  std::ranges::fill(PALMGR.PhyMaxAllowedLinkRate, hw_board.max_sas_link_rate);
}

void PAL_CO_SetMemBARVirtAddr() { debug_printf(0, "Error! PAL_CO_SetMemBARVirtAddr\n"); }

void* PAL_CO_AllocMemory(uint32_t pool, uint64_t size) {
  void* const block = hal_mem_alloc(pool, size);
  if (!block && pool == pal_dma_pool) lock_up(LOCKUP_MEM_BAD_ADDR);
  return block;
}
