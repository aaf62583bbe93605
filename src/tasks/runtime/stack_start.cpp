/*
 * Brings the array stack up in a fixed order: the lists and the host's scatter-gather buffer are
 * set up before discovery, and discovery is started before the tasks that were created suspended
 * are resumed.
 */
#include "src/tasks/runtime/stack_start.h"

#include "project_ostrel/services.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/transformation.h"
#include "src/bkgnd/work_list.h"
#include "src/cli/logs/log_commands.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_leds.h"
#include "src/resource/memory.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/intake/host_transport.h"
#include "src/tasks/intake/pool_share.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

void controller_stack_start() {
  ris_restart();
  media_error_list_init();
  bkgnd_create_work_list();
  IoPathVars.artificial_failure_mode = 0;
  host_sg_buffer.list =
      __mem_alloc(LPRAM, false, max_host_elements * sizeof(scatter_gather_element));
  startup_device_discovery();

  share_pools();
  // Waits until Task_Init_Ostrel has created all tasks, so the thread that creates them must not
  // come here before it is done.
  task_resume(task_PAL_EVENT);
  expand_resume();
  drive_led_request_update(every_drive);
  task_resume(task_BKGND);
  task_resume(task_LEDS);
  OS_thread_sleep(1);

  start_boot_logging();
  debug_printf(0, "Ready for commands\n\n");
  if (IoPathVars.transport.stack_ready) IoPathVars.transport.stack_ready();
}
