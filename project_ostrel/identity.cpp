#include "project_ostrel/identity.h"

#include "src/cli/print/debug_print.h"

controller_identity ctlr_identity = {
    .major_version = 2,
    .minor_version = 2,
    .build = 0,
    .firmware_revision = "2.02",
    .build_date = __DATE__,
    .build_time = __TIME__,
    .serial_number = "               ",
    .controller_wwid = {' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '},
    .brand = "KRV",
};

void cli_print_firmware_version() {
  debug_printf(0, "  Firmware version          = %s build %u%s", ctlr_identity.firmware_revision,
               ctlr_identity.build, "");
  debug_printf(0, " \n");
  debug_printf(0, "  Git                       = %s\n", "Unknown");
  debug_printf(0, "  HAL-PL version            = %s\n", "1.0.0.0");
  debug_printf(0, "  Build date & time         = %s %s\n", ctlr_identity.build_date,
               ctlr_identity.build_time);
  debug_printf(0, "\n");
}
