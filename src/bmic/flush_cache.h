// FLUSH_CACHE: how the host tells the stack that the system changes its power state.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

struct flush_parameters {
  uint8_t disable_flag;  // 1: the write cache stays off
  uint8_t system_power_action;
  uint8_t non_blocking_flush;
  uint8_t shutdown_event;  // goes before the power action where both count
  uint8_t reserved[28];
};
FIELD_TABLE(flush_parameters, FIELD(disable_flag), FIELD(system_power_action),
            FIELD(non_blocking_flush), FIELD(shutdown_event));

handler_result bmic_flush_dirty_cache_buffers(lreq_struct& request);
// Whether a FLUSH_CACHE comes with a power action or a shutdown event: then it is more than a
// flush.
bool flush_ends_service(lreq_struct& request);
// What a FLUSH_CACHE with these parameters does, for whichever command flushes the cache.
handler_result flush_for_host(lreq_struct& request, const flush_parameters& parameters);
