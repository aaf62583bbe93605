#include "src/tasks/intake/host_transport.h"

#include "project_ostrel/locks.h"
#include "src/bmic/performance_statistics.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// The host may submit commands until it knows that the transport is shut down.
lreq_struct* refuse_any_command(ciss_cmd& command) {
  command.error = {};
  command.bad_request = bad_request_refused;
  return nullptr;
}

constexpr host_transport_row no_transport = {.identifier = transport_none,
                                             .accept = refuse_any_command};

const host_transport_row* find_transport(uint32_t identifier) {
  if (identifier == transport_none) return &no_transport;
  return identifier == transport_ciss ? &ciss_transport : nullptr;
}

// The throttled intake waits for a number of completions.
void count_down_suspension() {
  const uint32_t awaited = IoPathVars.parse_suspend_reqs;
  if (awaited == 0 || awaited > max_parse_suspend_reqs) return;
  if (OS_atomic_decrement(&IoPathVars.parse_suspend_reqs) == 0) {
    OS_event_flags_set(&IoPathVars.parse_events, event_parse_throttle, event_set);
  }
}

}  // namespace

void host_transport_select(uint32_t identifier) {
  const host_transport_row* row = find_transport(identifier);
  if (!row) {
    log_error("Specified transport %u not implemented in this FW version\n", identifier);
    return;
  }
  IoPathVars.transport = *row;
}

uint32_t host_transport_shutdown() {
  const host_transport_row& transport = IoPathVars.transport;
  if (transport.identifier == transport_none) return 0;
  if (IoPathVars.cmds || IoPathVars.oob_cmds ||
      IoPathVars.logical_io_submitted != IoPathVars.logical_io_completed) {
    log_error("cannot shutdown host transport %u while there is outstanding host I/O\n",
              transport.identifier);
    return 1;
  }
  debug_printf(0, "Shutting down host transport\n");
  const uint32_t result = transport.shut_down ? transport.shut_down() : 0;
  host_transport_select(transport_none);
  return result;
}

void host_set_command_status(host_object& object, uint16_t status, uint32_t residual) {
  const host_transport_row* row = find_transport(object.type);
  if (row && row->set_command_status) {
    row->set_command_status(object.transport, status, residual);
  }
}

uint8_t* host_get_sense_buffer(host_object& object, uint8_t status, uint8_t sense_length) {
  const host_transport_row* row = find_transport(object.type);
  if (!row || !row->get_sense_buffer) return nullptr;
  return row->get_sense_buffer(object.transport, status, sense_length);
}

uint32_t complete_host_request(host_object& object) {
  if (object.pms_running && IoPathVars.pms_running) pms_command_done(object);
  if (!object.io_not_counted) OS_atomic_increment(&IoPathVars.logical_io_completed);
  count_down_suspension();

  const host_transport_row* row = find_transport(object.type);
  if (!row || !row->complete) return 0;
  const uint32_t result = row->complete(object.transport);
  if (IoPathVars.pms_running && IoPathVars.cmds == 0) pms_host_idle();
  return result;
}
