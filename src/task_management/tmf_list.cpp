// The functions that are under way, and how each ends its host request.
#include "src/task_management/tmf_list.h"

#include "src/base/intrusive.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/drive_queue.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/runtime/services_task.h"

using namespace DevState;

namespace {

const char* tmf_type_name(const void* type, uint32_t size, uint32_t = 0) {
  static constexpr bit_name names[] = {
      {"Lun Reset", tmf_lun_reset},
      {"Device Reset", tmf_device_reset},
      {"IT Nexus Reset", tmf_it_nexus_reset},
      {"Abort Task", tmf_abort_task},
      {"Abort Task Set", tmf_abort_task_set},
      {"Device, or IT Nexus Reset", tmf_device_or_it_nexus_reset},
      {"Unknown", tmf_unknown},
  };
  return cli_value_name(names, type, size, "Undefined");
}

}  // namespace

const char* tmf_result_name(tmf_result result) {
  constexpr const char* names[] = {"sent", "sent but logical was not stored", "failed",
                                   "invalid input so not sent", "already being reset so not sent"};
  return names[static_cast<uint32_t>(result)];
}

struct tmf_entry {
  tmf_entry* next;
  lreq_struct* lreq;        // or null
  uint32_t timeout_counts;  // service periods spent waiting
  uint32_t device;
  uint16_t unit;
  uint8_t path;
  tmf_type type;
  uint8_t complete;  // the device layer has reported it; the drive still has commands
  uint8_t busy;      // waits for an equal function
};
static_assert(sizeof(tmf_entry) == 40);
FIELD_TABLE(tmf_entry, FIELD(next), FIELD(lreq), FIELD(timeout_counts), FIELD(device), FIELD(unit),
            FIELD(path), FIELD(type).suffix(tmf_type_name), FIELD(complete), FIELD(busy));

namespace {

using tmf_queue = intrusive_queue<tmf_entry, &tmf_entry::next>;
tmf_queue tmf_list;  // guarded by the stack lock

constexpr uint32_t longest_wait_for_idle_drive = 20;  // service periods

const char* name_of(tmf_type type) { return tmf_type_name(&type, sizeof type); }

uint32_t commands_outstanding(const tmf_entry& entry) {
  return drive_queues[entry.device].outstanding;
}

// What the device's state shows while the function runs.
uint32_t running_bit(const tmf_entry& entry) {
  return entry.type == tmf_abort_task_set ? UNDER_ABORT_TASK_SET : UNDER_RESET;
}

// The commands of a device's other LUNs outlast a LUN reset.
bool leaves_commands_behind(const tmf_entry& entry) {
  return entry.lreq && entry.type != tmf_lun_reset && commands_outstanding(entry);
}

constexpr bool is_failure(uint32_t code) {
  constexpr uint32_t failures = RESET_FAILED | ABORT_TS_FAILED | QUERY_TASK_FAILED |
                                QUERY_TS_FAILED | QUERY_ASYNC_EVENT_FAILED |
                                I_T_NEXUS_RESET_FAILED | FAILED;
  return std::has_single_bit(code) && code & failures;
}

// True when it has failed.
bool print_failure(const tmf_entry& entry, uint32_t code) {
  const char* const name = name_of(entry.type);
  if (code == HOT_REMOVED) {
    debug_printf(0, "FAILED: %s for D%03u: device was removed\n", name, entry.device);
  } else if (!entry.complete && !entry.busy) {
    debug_printf(0, "FAILED: %s for D%03u: did not complete\n", name, entry.device);
  } else if (is_failure(code)) {
    debug_printf(0, "FAILED: %s for D%03u: status=0x%02X (%s)\n", name, entry.device, code,
                 PAL_API_DevStateName(code));
  } else if (leaves_commands_behind(entry)) {
    debug_printf(0, "FAILED: %s for D%03u: %u commands still outstanding\n", name, entry.device,
                 commands_outstanding(entry));
  } else {
    return false;
  }
  return true;
}

void tmf_report_final_status(const tmf_entry& entry, uint32_t code) {
  const bool failed = print_failure(entry, code);
  if (!entry.lreq) return;
  host_object& host = entry.lreq->host_object;
  if (!failed) {
    if (!host.transport.command_status_set) host_set_command_status(host, command_success, 0);
    return;
  }
  entry.lreq->status = SMGR_ERR_COMPLETION;
  if (host.type != transport_ciss) return;
  ciss_refuse_command(*host.transport.data, message_request_failed, 0, "Message Request failed");
  host_set_command_status(host, command_invalid, 0);
}

void tmf_finish_entry(tmf_entry& entry, uint32_t code) {
  stack_lock_pause outside;
  // Before the drive gets new commands, which would look like old ones.
  tmf_report_final_status(entry, code);
  if (device_is(entry.device, running_bit(entry))) {
    PAL_API_ClearDeviceState(entry.device, running_bit(entry));
    restart_drive_queue(entry.device);
  }
  lreq_struct* const request = entry.lreq;
  __mem_free(LPRAM, &entry);
  if (request) finish_physical_and_logical(*request->physical, *request);
}

void tmf_finish_list(const tmf_queue& entries, uint32_t code) {
  for (tmf_entry& entry : entries) tmf_finish_entry(entry, code);
}

template <class Test>
tmf_queue take_entries(Test chosen) {
  stack_lock_guard lock;
  tmf_queue taken = {};
  for (tmf_entry& entry : tmf_list.take_all()) (chosen(entry) ? taken : tmf_list).push_back(entry);
  return taken;
}

bool merges_with(const tmf_entry& wanted, const tmf_entry& running) {
  if (running.device != wanted.device || running.complete) return false;
  const bool same_path = running.path == wanted.path;
  const bool same_lun = same_path && running.unit == wanted.unit;
  switch (wanted.type) {
    case tmf_lun_reset:
      return running.type == wanted.type ? same_lun : running.type != tmf_abort_task_set;
    case tmf_device_reset:
      return running.type == tmf_device_reset;
    case tmf_it_nexus_reset:
      return running.type == wanted.type ? same_path : running.type == tmf_device_reset;
    case tmf_abort_task_set:
      return running.type != wanted.type || same_lun;
    default:
      return false;
  }
}

void wait_for_equal_function(tmf_entry& entry) {
  entry.busy = 1;
  service_start(service_task_management, 0);
}

enum class insertion : uint8_t { insert, probe };

// True: it is merged with the latest function of the list, or would be. Also finishes the device's
// functions that only waited for its commands.
bool tmf_list_insert(tmf_entry& wanted, insertion mode) {
  stack_lock_guard lock;
  const bool merged = tmf_list.tail && merges_with(wanted, *tmf_list.tail);
  const tmf_queue superseded = take_entries(
      [&](const tmf_entry& entry) { return entry.device == wanted.device && entry.complete; });
  if (mode == insertion::insert) {
    tmf_list.push_back(wanted);
    if (merged) wait_for_equal_function(wanted);
  }
  tmf_finish_list(superseded, 0);
  return merged;
}

// The request ends like one whose only physical request comes back.
void prepare_request(lreq_struct& request) {
  request.physical_count = 1;
  request.retry_count = 0;
  request.fatal_phys_drive = 0xFF;
  preq_struct& physical = *lreq_take_embedded_preq(request);
  physical.logical = &request;
  physical.driver_status = 0;
  physical.code.originator_code = ORIG_PASS_THROUGH;
}

bool is_listed(const tmf_entry* entry, uint32_t device, tmf_type type) {
  for (const tmf_entry& listed : tmf_list) {
    if (&listed == entry) return listed.device == device && listed.type == type;
  }
  return false;
}

bool is_ended_by(const tmf_entry& entry, uint32_t unit, uint32_t code) {
  const bool whole_device = unit >= whole_device_tag;
  if (entry.busy || (whole_device ? entry.unit < whole_device_tag : entry.unit != unit))
    return false;
  const tmf_type reset = whole_device ? tmf_device_reset : tmf_lun_reset;
  switch (code) {
    case RESET_FAILED:
      return entry.type == reset;
    case RESET_COMPLETED:
      return entry.type == reset || (whole_device && entry.type == tmf_it_nexus_reset);
    case I_T_NEXUS_RESET_FAILED:
      return entry.type == tmf_it_nexus_reset;
    case ABORT_TS_FAILED:
    case ABORT_TS_COMPLETED:
      return entry.type == tmf_abort_task_set;
    default:
      return false;
  }
}

// Null when no entry is to be finished now.
tmf_entry* take_ended_entry(uint32_t device, uint32_t unit, uint32_t code) {
  stack_lock_guard lock;
  for (tmf_entry& entry : tmf_list) {
    if (entry.device != device || !is_ended_by(entry, unit, code)) continue;
    tmf_list.remove(entry);
    entry.complete = 1;
    if (is_failure(code) || !leaves_commands_behind(entry)) return &entry;
    // The drive takes no new commands until the old ones are back.
    entry.timeout_counts = 0;
    tmf_list.push_front(entry);
    PAL_API_SetDeviceState(device, running_bit(entry));
    service_start(service_task_management, 0);
    break;
  }
  return nullptr;
}

bool is_served(const tmf_entry& entry) { return entry.complete || entry.busy; }

bool keeps_waiting(const tmf_entry& entry) {
  if (!entry.complete) return device_is(entry.device, running_bit(entry));
  return commands_outstanding(entry) && entry.timeout_counts < longest_wait_for_idle_drive;
}

}  // namespace

tmf_storage tmf_store_request(lreq_struct* request, uint32_t device, uint32_t unit, uint32_t path,
                              tmf_type type, tmf_entry** entry) {
  tmf_entry wanted = {.lreq = request,
                      .device = device,
                      .unit = static_cast<uint16_t>(unit),
                      .path = static_cast<uint8_t>(path),
                      .type = type};
  *entry = static_cast<tmf_entry*>(__mem_alloc(LPRAM, false, sizeof(tmf_entry)));
  if (!*entry) {
    log_error("%s logical was not stored for D%03u U%02u\n", name_of(type), device, unit);
    return tmf_list_insert(wanted, insertion::probe) ? tmf_storage::not_stored_but_running
                                                     : tmf_storage::not_stored;
  }
  if (request) prepare_request(*request);
  **entry = wanted;
  return tmf_list_insert(**entry, insertion::insert) ? tmf_storage::merged : tmf_storage::stored;
}

bool tmf_withdraw(tmf_entry* entry, uint32_t device, tmf_type type) {
  if (!entry) return true;
  {
    stack_lock_guard lock;
    if (!is_listed(entry, device, type)) return false;
    tmf_list.remove(*entry);
  }
  if (entry->lreq) entry->lreq->physical_count = 0;
  __mem_free(LPRAM, entry);
  return true;
}

tmf_result tmf_send_result(uint32_t status, uint32_t device, uint32_t unit, tmf_type type,
                           tmf_entry* entry) {
  if (status == pal_success) return entry ? tmf_result::sent : tmf_result::done;
  if (status != pal_reset_busy) {
    log_error("%s failure on D%03u, U%02u status=%s\n", name_of(type), device, unit,
              pal_status_name(status));
    return tmf_withdraw(entry, device, type) ? tmf_result::failed : tmf_result::sent;
  }
  debug_printf(0, "%s is already in progress for D%03u U%02u\n", name_of(type), device, unit);
  if (!entry) return tmf_result::already_running;
  stack_lock_guard lock;
  if (is_listed(entry, device, type) && !entry->busy) wait_for_equal_function(*entry);
  return tmf_result::sent;
}

void tmf_device_complete(uint32_t device, uint32_t unit, uint32_t code) {
  constexpr uint32_t settling_microseconds = 10000;
  tmf_entry* const entry = take_ended_entry(device, unit, code);
  if (!entry) return;
  if (!is_failure(code) && OS_stack_lock_not_held()) OS_stall_us(settling_microseconds);
  tmf_finish_entry(*entry, code);
}

void tmf_remove_device_records(uint32_t device) {
  tmf_finish_list(take_entries([device](const tmf_entry& entry) {
                    return device == tmf_every_device || entry.device == device;
                  }),
                  HOT_REMOVED);
}

void tmf_service_tick(uint32_t, service_state& state, uint32_t) {
  stack_lock_guard lock;
  bool waiting = false;
  const tmf_queue finished = take_entries([&](tmf_entry& entry) {
    if (!is_served(entry)) return false;
    entry.timeout_counts++;
    const bool waits = keeps_waiting(entry);
    waiting |= waits;
    return !waits;
  });
  if (!waiting) service_stop(state);
  tmf_finish_list(finished, 0);
}

void tmf_list_show(uint32_t, char**) {
  stack_lock_guard lock;
  debug_printf(0, "Outstanding TMF list:\n");
  if (tmf_list.empty()) debug_printf(0, "List is empty\n");
  for (const tmf_entry& entry : tmf_list) {
    cli_print_record(entry);
    if (entry.next != &entry) continue;
    debug_printf(0, "infinite loop\n");
    break;
  }
  debug_printf(0, "Done\n");
}
