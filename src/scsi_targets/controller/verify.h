// VERIFY of a unit: the stack reads the blocks itself, and compares them with the host's if asked.
#pragma once

#include "src/parse/command_handler.h"

// Keeps the PARSE task until it is done.
handler_result scsi_verify(lreq_struct& request);
