// SCSI commands that the stack answers itself, and that need no file of their own.
#pragma once

#include "src/parse/command_handler.h"

// To the controller or a unit.
handler_result scsi_test_unit_ready(lreq_struct& request);
handler_result scsi_request_sense(lreq_struct& request);
handler_result scsi_start_stop_unit(lreq_struct& request);
handler_result scsi_drop_dead(lreq_struct& request);

// To a unit only: the opcode table sees to that.
handler_result scsi_reserve_release(lreq_struct& request);
handler_result scsi_sync_cache(lreq_struct& request);
handler_result scsi_read_capacity_10(lreq_struct& request);
handler_result scsi_service_action_in(lreq_struct& request);
handler_result scsi_maintenance_in(lreq_struct& request);
handler_result scsi_maintenance_out(lreq_struct& request);
