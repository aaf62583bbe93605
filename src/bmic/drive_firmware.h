// The commands with which a tool stores firmware on a drive, and steers its flash at the next
// start.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_write_drive_fw_update(lreq_struct& request);
handler_result bmic_read_drive_fw_update(lreq_struct& request);
handler_result bmic_set_drive_fw_status(lreq_struct& request);
handler_result bmic_sense_drive_fw_status(lreq_struct& request);

// For the background, which answers the last of them.
void ddff_answer_status_requests();
