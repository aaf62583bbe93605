// MODE SENSE of a unit: a fixed set of pages, none of which the host can change.
#pragma once

#include "src/parse/command_handler.h"

handler_result scsi_mode_sense(lreq_struct& request);
