// RESET_CONTROLLER: the stack stops, and waits for the host to reset the controller.
#pragma once

#include "src/base/interlocked.h"
#include "src/parse/command_handler.h"

extern interlocked<uint8_t> controller_reset_in_progress;

// Answers the command and doesn't return, unless it has to give up.
handler_result bmic_reset_controller(lreq_struct& request);
