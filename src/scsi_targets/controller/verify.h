// VERIFY of a unit: the stack reads the blocks itself, and compares them with the host's if asked.
#pragma once

#include "src/parse/command_handler.h"

// Called again after each of its reads: the PARSE task doesn't wait for the drives.
handler_result scsi_verify(lreq_struct& request);
