// The transports over which host commands come in, and over which they are answered.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct ciss_cmd;     // src/tasks/intake/command_list.h
struct host_object;  // src/resource/lreq.h, as the following two
struct host_transport_data;
struct lreq_struct;

enum host_transport_id : uint32_t {
  transport_none = 0,
  transport_ciss = 1,
  transport_fib_sis = 2,
  transport_pqi = 3,
  transport_oob = 4,  // the management processor's message channel
};

// Prints an object that is a field of another record, and the CISS command behind it:
// FIELD(host_object).printed_by(print_host_object).
const char* print_host_object(const void* object, uint32_t size, uint32_t depth);

// A buffer for a scatter-gather list of any length, for one request at a time when LPRAM is full.
struct shared_sg_buffer {
  void* list;  // null until the array stack has started
  interlocked<uint32_t> users;
};
extern shared_sg_buffer host_sg_buffer;

struct host_lun_info {
  uint64_t lun;
  uint16_t timeout;
  uint8_t cdb_length;
};

struct [[gnu::packed]] host_error_summary {
  uint32_t residual;
  uint16_t command_status;
  uint8_t sense_key;
  uint8_t asc;
  uint8_t ascq;
};
static_assert(sizeof(host_error_summary) == 9);

// A row of the transport table. Operations that a transport lacks are null, but each has `accept`.
struct host_transport_row {
  uint32_t identifier;
  lreq_struct* (*accept)(ciss_cmd& command);
  uint32_t (*complete)(host_transport_data& transport);
  void (*set_command_status)(host_transport_data& transport, uint16_t status, uint32_t residual);
  uint8_t* (*get_sense_buffer)(host_transport_data& transport, uint8_t scsi_status,
                               uint8_t sense_length);
  void (*get_error_summary)(const host_transport_data& transport, host_error_summary& summary);
  uint32_t (*initialise)();
  uint32_t (*shut_down)();
  void (*heartbeat)();  // once a second
  void (*notify)(uint32_t event);
  host_lun_info (*lun_info)(const host_object& object);
  void (*stack_ready)();
  bool (*supports_direct_path)();
  uint32_t (*max_commands)();
};

// Makes the transport the active one, IoPathVars.transport.
void host_transport_select(uint32_t identifier);
// 0 when the transport is shut down, 1 while host commands are outstanding.
uint32_t host_transport_shutdown();

// How a command is answered. Most handlers use src/parse/command_handler.h instead. With no host
// command behind the object these do nothing, and the sense buffer is null.
void host_set_command_status(host_object& object, uint16_t status, uint32_t residual);
uint8_t* host_get_sense_buffer(host_object& object, uint8_t scsi_status, uint8_t sense_length);
// Returns the command to the host; the object's command is gone afterwards.
uint32_t complete_host_request(host_object& object);
