// Resets and aborts that the host asks for. Its request waits in a list until the device layer has
// finished the function and the drive has no commands left.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

struct service_state;
struct tmf_entry;

enum tmf_type : uint32_t {
  tmf_lun_reset = 0,
  tmf_device_reset = 1,
  tmf_it_nexus_reset = 2,
  tmf_abort_task = 3,
  tmf_abort_task_set = 4,
  tmf_device_or_it_nexus_reset = 5,
  tmf_unknown = 6,
};

constexpr uint16_t tmf_whole_device = 0xFFFF;  // in place of a LUN

enum class tmf_result : uint8_t {
  sent = 0,  // the request goes on by itself: it may be gone already
  done = 1,  // sent or carried out; the caller completes the request, as for those below
  failed = 2,
  rejected = 3,
  already_running = 4,
};

const char* tmf_result_name(tmf_result result);

handler_result bmic_reset_device(lreq_struct& request);

// `path` may be the_active_path. Both sleep.
tmf_result host_device_reset(lreq_struct* request, uint32_t device, uint32_t path);
tmf_result host_passthru_lun_reset(lreq_struct* request, uint32_t device, uint32_t path,
                                   uint32_t lun);
// What `unit` is: a LUN of the device, or the number of a logical drive.
enum class lun_addressing : uint8_t { device = 0, logical_unit = 1 };
tmf_result host_lun_reset(lreq_struct* request, lun_addressing addressing, uint32_t device,
                          uint32_t path, uint32_t unit);

// The stack's own reset of a device. One that can't be sent is a lock-up.
void send_initiator_target_reset(uint32_t device);

bool tmf_drive_present(uint32_t device);
// True if the host may send task management functions to this device.
bool tmf_device_valid(uint32_t device, uint32_t path);

enum class tmf_storage : uint8_t {
  stored = 0,
  not_stored = 1,
  not_stored_but_running = 2,  // an equal function is
  merged = 3,                  // it waits for an equal function: don't send it
};
// Before a function is sent; tmf_send_result follows with the pal_status of the sending. The entry
// may be finished at any time: the caller only hands it on.
tmf_storage tmf_store_request(lreq_struct* request, uint32_t device, uint32_t unit, uint32_t path,
                              tmf_type type, tmf_entry** entry);
tmf_result tmf_send_result(uint32_t status, uint32_t device, uint32_t unit, tmf_type type,
                           tmf_entry* entry);

// From the device layer. `code` is a failure bit or a completion of DevState.
void tmf_device_complete(uint32_t device, uint32_t unit, uint32_t code);
constexpr uint32_t tmf_every_device = 32;
void tmf_remove_device_records(uint32_t device);

// The work of the "Task Management" service, once a second while merged or finished functions wait.
void tmf_service_tick(uint32_t period, service_state& state, uint32_t elapsed_ticks);

void tmf_cli_register();
