// CLI_PASS_THRU: the host's text for the debug command line.
#pragma once

#include "src/parse/command_handler.h"

// Takes no stack lock: it serves after a lock-up, too.
handler_result bmic_cli_pass_thru(lreq_struct& request);
