// The transports over which host commands come in, and what a request keeps of its command.
#pragma once

#include <cstdint>

struct lreq_struct;  // src/resource/lreq.h

enum host_transport_id : uint32_t {
  transport_none = 0,
  transport_ciss = 1,
  transport_fib_sis = 2,
  transport_pqi = 3,
  transport_oob = 4,  // the management processor's channel
};

struct host_transport_data {
  void* data;  // for CISS the ciss_cmd
  void* addnl_data;
  void* private_;
  uint8_t specific[4];
  uint8_t command_status_set;  // a handler reported a command status
};
static_assert(sizeof(host_transport_data) == 32);

struct host_object {
  uint32_t type;           // host_transport_id
  uint8_t io_not_counted;  // 0: the completion counts the command in logical_io_completed
  uint8_t pms_running;     // stamped for the performance statistics
  uint32_t pms_time_stamp;
  host_transport_data transport;
};

struct host_lun_info {
  uint64_t lun;
  uint16_t timeout;
  uint8_t cdb_length;
};

// A row of host_transport_table. Null operations do nothing and return 0.
struct host_transport_row {
  uint32_t identifier;
  uint32_t (*slot0)();
  void (*slot1)();
  lreq_struct* (*accept)(void* transport_record);
  uint32_t (*complete)(host_transport_data& transport);
  void (*set_command_status)(host_transport_data& transport, uint16_t status, uint32_t residual);
  uint8_t* (*get_sense_buffer)(host_transport_data& transport, uint8_t scsi_status,
                               uint8_t sense_length);
  void (*get_error_summary)(host_transport_data& transport, uint8_t* summary);
  uint32_t (*initialise)();
  uint32_t (*shut_down)();
  void (*periodic)();
  void (*slot10)();
  void (*notify)(uint32_t event);
  host_lun_info* (*lun_info)(host_lun_info* info, const host_object& object);
  void (*stack_ready)();
  bool (*supports_direct_path)();
  uint32_t (*max_commands)();
  void (*slot16)();
  bool (*slot17)();
  void (*slot18)();
  bool (*slot19)();
};

// What handlers use to answer a host command. With no host command behind the object they do
// nothing.
void host_set_command_status(host_object& object, uint16_t status, uint32_t residual);
uint8_t* host_get_sense_buffer(host_object& object, uint8_t scsi_status, uint8_t sense_length);
uint32_t complete_host_request(host_object& object);

void host_transport_select(uint32_t identifier);
uint32_t host_transport_shutdown();
