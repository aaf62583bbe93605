#include "src/cli/print/status_names.h"

#include "src/cli/print/field_printer.h"
#include "src/resource/request_status.h"

namespace {

constexpr bit_name scsi_status_names[] = {
    {"Status Good", scsi_good},
    {"Check Condition", scsi_check_condition},
    {"CONDITION_MET", scsi_condition_met},
    {"Device Busy", scsi_busy},
    {"INT_GOOD", scsi_intermediate},
    {"INT_COND_MET", scsi_intermediate_met},
    {"RESERV_CONFLICT", scsi_reservation_conflict},
    {"Command Terminated", scsi_command_terminated},
    {"Queue Full", scsi_task_set_full},
    {"Task Aborted", scsi_task_aborted},
    {"SATA Overrun", scsi_sata_overrun},
    {"Target Reset", scsi_target_reset},
};

constexpr bit_name request_status_names[] = {
    {"OK", SMGR_OK},
    {"Aborted", SMGR_ERR_ABORTED},
    {"SMGR_ERR_UA_ABORT", SMGR_ERR_UA_ABORT},
    {"Completion With Error", SMGR_ERR_COMPLETION},
    {"Request Invalid", SMGR_ERR_INVALID_REQUEST},
    {"SMGR_ERR_SEL_TMO", SMGR_ERR_SEL_TMO},
    {"SMGR_ERR_CMD_TMO", SMGR_ERR_CMD_TMO},
    {"SMGR_ERR_MSG_REJECT", SMGR_ERR_MSG_REJECT},
    {"Bus Reset", SMGR_ERR_BUS_RESET},
    {"SMGR_ERR_PARITY", SMGR_ERR_PARITY},
    {"SMGR_ERR_AUTO", SMGR_ERR_AUTO},
    {"SMGR_ERR_OVER_RUN", SMGR_ERR_OVER_RUN},
    {"SMGR_ERR_BUS_FREE", SMGR_ERR_BUS_FREE},
    {"SMGR_ERR_SEQUENCE", SMGR_ERR_SEQUENCE},
    {"SMGR_ERR_BDR_SENT", SMGR_ERR_BDR_SENT},
    {"Completion With Underflow", SMGR_ERR_UNDERFLOW},
    {"SMGR_ERR_BLOCKED", SMGR_ERR_BLOCKED},
    {"SMGR_ERR_MESSAGE", SMGR_ERR_MESSAGE},
    {"SMGR_ERR_LUR_SENT", SMGR_ERR_LUR_SENT},
    {"SMGR_ERR_NEGOT", SMGR_ERR_NEGOT},
    {"SMGR_ERR_UNSOL_RST", SMGR_ERR_UNSOL_RST},
    {"SMGR_ERR_SBMC", SMGR_ERR_SBMC},
    {"SMGR_ERR_HW", SMGR_ERR_HW},
    {"SMGR_ERR_SMGR", SMGR_ERR_SMGR},
};

}  // namespace

const char* scsi_status_name(const void* field, uint32_t width, uint32_t) {
  return cli_code_name(scsi_status_names, field, width);
}

const char* request_status_name(const void* field, uint32_t width, uint32_t) {
  return cli_code_name(request_status_names, field, width);
}
