#include "src/scsi_targets/controller/unit_state.h"

#include "src/bkgnd/transformation.h"
#include "src/parse/command_handler.h"
#include "src/resource/lreq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

struct unit_state_sense {
  volume_state state;
  request_status status;
  sense_code sense;
};

constexpr unit_state_sense unit_state_sense_table[] = {
    {volume_FAILED, SMGR_ERR_COMPLETION, {sense_hardware_error, 0x3E, 0x01}},
    {volume_UNUSED, SMGR_ERR_AUTO, {sense_illegal_request, 0x68}},
    {volume_WRONG_REPLACE, SMGR_ERR_COMPLETION, {sense_hardware_error, 0x67, 0x06}},
    {volume_LOOSE_CABLE, SMGR_ERR_COMPLETION, {sense_hardware_error, 0x67, 0x06}},
    {volume_NOT_AVAILABLE, SMGR_ERR_COMPLETION, {sense_not_ready, 0x04, 0x04}},
    {volume_ERASING, SMGR_ERR_AUTO, {sense_not_ready, 0x04, 0x04}},
    {volume_EJECTED, SMGR_ERR_AUTO, {sense_illegal_request, 0x68}},
    {volume_RPI_ONGOING, SMGR_ERR_AUTO, {sense_not_ready, 0x04, 0x04}},
    {volume_RPI_PENDING, SMGR_ERR_AUTO, {sense_not_ready, 0x04, 0x04}},
    {volume_UNSUPPORTED, SMGR_ERR_AUTO, {sense_illegal_request, 0x25}},
};

}  // namespace

logical_cfg* find_request_unit(const lreq_struct& request) {
  if (!global_ris || request.unit >= unit_count) return nullptr;
  return expand_unit_is_queued(request.unit) ? &ris_previous_unit(request.unit)
                                             : &ris_unit(request.unit);
}

logical_cfg* resolve_request_unit(lreq_struct& request) {
  logical_cfg* const unit = find_request_unit(request);
  if (unit && unit->volume_state != volume_UNUSED) return unit;
  refuse(request, sense_no_such_unit);
  return nullptr;
}

void set_unit_state_sense(lreq_struct& request, uint8_t state) {
  request.status = SMGR_ERR_COMPLETION;
  if (!(request.request_type & req_host)) return;
  for (const unit_state_sense& row : unit_state_sense_table) {
    if (row.state != state) continue;
    refuse(request, row.sense);
    request.status = row.status;
  }
}
