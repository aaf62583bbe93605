#include "src/resource/start_common.h"

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/pci_link.h"
#include "hal_ostrel/hw/processor_info.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/command_groups.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/port_reset.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring/commands.h"
#include "src/drive/common/phy_settings.h"
#include "src/encl/common/enclosures.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/ris/debug/debug_commands.h"
#include "src/task_management/task_management.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/services_cli.h"

namespace {

void start_memory() {
  const uint32_t result = MEM_Init();
  log_pass_fail(result, "Memory initialization (rtn=0x%X)\n\n", result);
  if (result) {
    lock_up(LOCKUP_MEM_INVALID_CFG, {"common_application_define", "start_common", __LINE__});
  }
  mem_show_pool_info();
  debug_printf(0, "Physical Requests supported  = %8u\n",
               in_crash_mode() ? physical_request_count_crash : physical_request_count);
  debug_printf(0, "Logical Requests supported   = %8u\n",
               in_crash_mode() ? logical_request_count_crash : logical_request_count);
  debug_printf(0, "Command Lists supported      = %8u\n\n", ciss_cmd_count);
}

void start_board() {
  board_init();
  debug_printf(0, "Board is %.8s %.32s %.16s\n", hw_board.vendor_id, hw_board.family_id,
               hw_board.product_id);
  local_nvram_start();
  debug_printf(0, "\n");
}

void start_host_transport() {
  debug_printf(0, "Initializing host transport...\n");
  host_transport_select(transport_ciss);
  const uint32_t result = IoPathVars.transport.initialise();
  log_pass_fail(result, "Host transport initialization (rtn=0x%X)\n\n", result);
}

void start_device_layer() {
  device_table_init();
  drive_init();
}

void start_drive_queues() {
  drive_queues_init();
  stripe_lock_init();
  reset_logical_request = lreq_alloc();
  write_verify_enabled = local_nvram_image.write_verify_status != 0;
}

}  // namespace

void common_application_define() {
  start_memory();
  start_board();
  ctrlr_mode_cli_init();
  cli_register_all();
  raid_methods_init();
  expand_lreq = lreq_alloc();
  services_cli_register();
  tmf_cli_register();
  start_host_transport();
  ris_cli_init();
  pci_cli_register();
  phy_cli_init();
  monitoring_cli_init();
  encl_cli_register();
  heartbeat_start();
  hal_show_processor_groups();
  start_device_layer();
  start_drive_queues();
}
