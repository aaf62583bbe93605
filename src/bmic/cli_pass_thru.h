// Lines that the host sends to the debug command line.
#pragma once

#include "src/parse/command_handler.h"

// Takes no stack lock: it must serve after a lock-up, too.
handler_result bmic_cli_pass_thru(lreq_struct& request);
