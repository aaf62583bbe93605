// REPORT LUNS and CISS REPORT LOGICAL LUNS: the units that the host is told of, boot volumes first.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

handler_result scsi_report_luns(lreq_struct& request);

void cli_set_rll_dbg(uint32_t argc, char** argv);
void cli_show_report_logical_luns(uint32_t argc, char** argv);
