// Where chains of physical requests enter the request core. Every request of a chain may be
// finished and gone when one of these returns.
#pragma once

#include <cstdint>

#include "project_ostrel/locks.h"
#include "src/core/read_write_cdb.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"

struct logical_cfg;  // src/ris/logical_cfg.h

// Holds the chain back while `wcxc_transfer_status` of its first request counts anything.
void schedule_physical_requests(preq_struct* chain);
// Dispatches each request along `next_request` by its `operation_type`.
void queue_all_requests(preq_struct* chain);
// Dispatches a single request, whose `operation_type` is DISK_OPERATION.
void dispatch_to_drive(preq_struct& request);

// Has the end of the record's last move call the routine with the request.
void continue_after_dma(dma_xfer_status& record, void (*routine)(void* request),
                        preq_struct& request);

// The request is a write that went to a substitute, and the member itself isn't lost.
bool member_still_needs_write(const preq_struct& request);

// The cache needs the request's range: low-priority work that is in the way goes ahead.
void boost_low_priority_range(const lreq_struct& request);

// The unit that a request of a unit works on: a bypass request has no logical request to tell.
inline bool is_bypass(const preq_struct& request) {
  return request.code.originator_code == ORIG_BYPASS;
}
inline uint32_t unit_number_of(const preq_struct& request) {
  return is_bypass(request) ? request.bypass_unit : request.logical->unit;
}
inline logical_cfg* unit_record_of(const preq_struct& request) {
  return is_bypass(request) ? request.pVolumeData : request.logical->volume_data;
}

// For a request of a unit in which its drive isn't good: the `driver_status` that it ends with if
// the unit has given up the drive, or has yet to rebuild what it reads there. 0: it may go.
uint8_t refusal_by_drive_state(const preq_struct& request, uint8_t state);

// A boost comes from any thread, while the request is under way.
inline uint32_t request_type_of(const preq_struct& request) {
  return request.logical ? request.logical->request_type : 0;
}
inline void mark_boosted(lreq_struct& request) { request.request_type |= req_boosted; }
// Whether a request has low priority, and is neither urgent nor boosted already.
inline bool is_boostable(const lreq_struct& request) {
  return (request.request_type & (req_boosted | req_flush | req_host)) == req_flush;
}

// Also while the host waits for it.
inline bool is_read_of_scan(const preq_struct& request) {
  return (request_type_of(request) & ~req_boosted) == req_surface_analysis &&
         is_drive_read(request);
}

// The firmware's own commands to a drive, as against those that serve a unit or the host.
inline bool is_firmware_request(const preq_struct& request) {
  const uint8_t originator = request.code.originator_code;
  return originator == ORIG_INTERNAL_COMMAND || originator == ORIG_RIS_REQUEST;
}

// Gives the request the outcome of one that never reached its drive.
inline void mark_not_sent(preq_struct& request, uint8_t driver_status = FATAL_ERROR) {
  request.driver_status = driver_status;
  request.iop_error = SMGR_ERR_NOT_SENT;
  request.iop_scsi_status = scsi_good;
}

// Chains whose first request waits for a data move. Guarded by the stack lock.
struct dma_wait_list {
  preq_struct* head;  // linked through next.wait_dma and prev_wait_dma
  preq_struct* tail;
};
extern dma_wait_list wait_physical;
