#include "hal_ostrel/misc/hal_commands.h"
#include "src/bkgnd/surface/commands.h"
#include "src/cache/cli_cache.h"
#include "src/cli/command_groups.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/cli/logs/log_commands.h"
#include "src/cli/set_commands.h"
#include "src/cli/show_commands.h"
#include "src/cli/test_commands.h"
#include "src/core/debug/request_commands.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/pal/device_table.h"

// Listings show the newest command first, so the order here is the reverse of theirs.
void cli_register_all() {
  cli_set_register();
  cli_show_register();
  cli_hal_register();
  yc_cli_register();
  tarvo_cli_register();
  cli_test_register();
  cli_log_register();
  cli_postmsg_register();
  cache_cli_init();
  request_core_cli_register();
  surface_cli_register();
  pal_cli_init();
}
