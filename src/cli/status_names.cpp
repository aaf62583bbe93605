#include "src/cli/status_names.h"

#include <cstddef>

#include "src/resource/request_status.h"

namespace {

struct status_name {
  uint8_t status;
  const char* name;
};

constexpr status_name scsi_status_names[] = {
    {scsi_good, "Status Good"},
    {scsi_check_condition, "Check Condition"},
    {scsi_condition_met, "CONDITION_MET"},
    {scsi_busy, "Device Busy"},
    {scsi_intermediate, "INT_GOOD"},
    {scsi_intermediate_met, "INT_COND_MET"},
    {scsi_reservation_conflict, "RESERV_CONFLICT"},
    {scsi_command_terminated, "Command Terminated"},
    {scsi_task_set_full, "Queue Full"},
    {scsi_task_aborted, "Task Aborted"},
    {scsi_sata_overrun, "SATA Overrun"},
    {scsi_target_reset, "Target Reset"},
};

constexpr status_name request_status_names[] = {
    {SMGR_OK, "OK"},
    {SMGR_ERR_ABORTED, "Aborted"},
    {SMGR_ERR_UA_ABORT, "SMGR_ERR_UA_ABORT"},
    {SMGR_ERR_COMPLETION, "Completion With Error"},
    {SMGR_ERR_INVALID_REQUEST, "Request Invalid"},
    {SMGR_ERR_SEL_TMO, "SMGR_ERR_SEL_TMO"},
    {SMGR_ERR_CMD_TMO, "SMGR_ERR_CMD_TMO"},
    {SMGR_ERR_MSG_REJECT, "SMGR_ERR_MSG_REJECT"},
    {SMGR_ERR_BUS_RESET, "Bus Reset"},
    {SMGR_ERR_PARITY, "SMGR_ERR_PARITY"},
    {SMGR_ERR_AUTO, "SMGR_ERR_AUTO"},
    {SMGR_ERR_OVER_RUN, "SMGR_ERR_OVER_RUN"},
    {SMGR_ERR_BUS_FREE, "SMGR_ERR_BUS_FREE"},
    {SMGR_ERR_SEQUENCE, "SMGR_ERR_SEQUENCE"},
    {SMGR_ERR_BDR_SENT, "SMGR_ERR_BDR_SENT"},
    {SMGR_ERR_UNDERFLOW, "Completion With Underflow"},
    {SMGR_ERR_BLOCKED, "SMGR_ERR_BLOCKED"},
    {SMGR_ERR_MESSAGE, "SMGR_ERR_MESSAGE"},
    {SMGR_ERR_LUR_SENT, "SMGR_ERR_LUR_SENT"},
    {SMGR_ERR_NEGOT, "SMGR_ERR_NEGOT"},
    {SMGR_ERR_UNSOL_RST, "SMGR_ERR_UNSOL_RST"},
    {SMGR_ERR_SBMC, "SMGR_ERR_SBMC"},
    {SMGR_ERR_HW, "SMGR_ERR_HW"},
    {SMGR_ERR_SMGR, "SMGR_ERR_SMGR"},
};

template <size_t count>
const char* name_of(const status_name (&names)[count], const void* field, uint32_t width) {
  if (width == 1 || width == 2 || width == 4 || width == 8) {
    const uint8_t status = *static_cast<const uint8_t*>(field);
    for (const status_name& row : names) {
      if (row.status == status) return row.name;
    }
  }
  return "Unknown";
}

}  // namespace

const char* scsi_status_name(const void* field, uint32_t width, uint32_t) {
  return name_of(scsi_status_names, field, width);
}

const char* request_status_name(const void* field, uint32_t width, uint32_t) {
  return name_of(request_status_names, field, width);
}
