// The MANAGEMENT task carries out commands that ask a drive or a bus, or that wait for the
// configuration to be saved. That can take minutes beside a sick drive, and the PARSE task must not
// wait so long: everybody's reads and writes would wait with it.
//
// The commands keep their order, one at a time. They count as the host's outstanding ones, so
// whatever changes units, or stops the stack, waits for them first.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/parse/command_handler.h"

extern event_group management_events;

void management_task(uintptr_t);

// For handlers in the PARSE task: has `rest` carried out by the MANAGEMENT task. The request may be
// gone when this returns. Any other task, and PARSE while the stack stops, carries it out itself.
handler_result leave_to_management_task(lreq_struct& request, command_handler rest);

// A whole handler that the MANAGEMENT task runs.
template <command_handler handler>
handler_result outside_parse(lreq_struct& request) {
  return leave_to_management_task(request, handler);
}

// It has commands that haven't ended.
bool management_task_is_busy();
