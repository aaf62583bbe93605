// Where chains of physical requests enter the request core. Every request of a chain may be
// finished and gone when one of these returns.
#pragma once

#include <cstdint>

#include "src/resource/lreq.h"
#include "src/resource/preq.h"

// Holds the chain back while `wcxc_transfer_status` of its first request counts anything.
void schedule_physical_requests(preq_struct* chain);
// Dispatches each request along `next_request` by its `operation_type`.
void queue_all_requests(preq_struct* chain);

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
