// INQUIRY: what the controller and its units say that they are.
#pragma once

#include "src/parse/command_handler.h"

handler_result scsi_inquiry(lreq_struct& request);
