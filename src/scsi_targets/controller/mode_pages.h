// MODE SENSE of a unit: a fixed set of pages, none of which the host can change.
#pragma once

#include "src/parse/command_handler.h"

handler_result scsi_mode_sense(lreq_struct& request);
// Call it when a drive's write cache was turned on or off: hosts go by a unit's caching page when
// they decide whether to flush, and those that have read it have to read it again.
void scsi_tell_of_caching_changes();
