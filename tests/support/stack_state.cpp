#include "tests/support/stack_state.h"

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/cli/command_groups.h"
#include "src/cli/print/host_time.h"
#include "src/drive/common/drive_params.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

void reset_stack_state() {
  IoPathVars = {};
  fw_clock = {};
  cli_cmd_list = nullptr;
  drive_params = nullptr;  // a test before may have had it in its pool
  lockup_code = 0;
  lockup_raised = 0;
  lockup_in_progress = 0;
  stack_lock_enabled = 1;
  startup_complete = 1;
}
