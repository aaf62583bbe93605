// The management commands with which tools read and steer the monitoring of drives.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_set_mp_delay(lreq_struct& request);
handler_result bmic_sense_mp_status(lreq_struct& request);
handler_result bmic_mon_perf(lreq_struct& request);
handler_result bmic_mp_param_ctl(lreq_struct& request);
handler_result bmic_drv_errlog(lreq_struct& request);
handler_result bmic_set_mp_values(lreq_struct& request);

void monitoring_cli_init();
