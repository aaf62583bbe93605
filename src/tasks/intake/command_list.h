// The host's command format: its command list, the error information it gets back, and the record
// that holds one host command while the stack works on it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/cli/print/status_names.h"
#include "src/resource/sg_element.h"

// The last element of a full list may be a chain element: the bus address of the list that goes on,
// and its length in bytes. It counts in `sg_count` and in `sg_total`.
constexpr uint32_t sg_chain = 0x80000000;
constexpr uint32_t command_list_elements = 64;  // elements that fit into the command list itself
constexpr uint32_t max_host_elements = 544;     // elements of one command, chains included

struct [[gnu::packed]] CommandList_struct {
  uint8_t reply_queue;
  uint8_t sg_count;   // elements in this list
  uint16_t sg_total;  // elements altogether, chains included
  uint64_t tag;       // names the command to the host
  uint8_t lun[8];     // all 0: the controller; a unit: its number, 0, 0, 40h, and four times 0
  uint8_t cdb_length;
  uint8_t type;  // bits 0-2 type, 3-5 task attribute; 6-7 direction, read only for an adapter
  uint16_t timeout;
  uint8_t cdb[16];
  uint64_t error_address;  // not read: the error buffer is found by the tag
  uint32_t error_length;
  scatter_gather_element sg[command_list_elements];  // the host may let more follow
};
static_assert(offsetof(CommandList_struct, tag) == 4);
static_assert(offsetof(CommandList_struct, lun) == 12);
static_assert(offsetof(CommandList_struct, cdb) == 24);
static_assert(offsetof(CommandList_struct, error_length) == 48);
static_assert(offsetof(CommandList_struct, sg) == 52);
static_assert(sizeof(CommandList_struct) == 1076);
FIELD_TABLE(CommandList_struct, FIELD(reply_queue), FIELD(sg_count), FIELD(sg_total), FIELD(tag),
            FIELD(lun).as_block(), FIELD(cdb_length), FIELD(type), FIELD(timeout),
            FIELD(cdb).as_block(), FIELD(error_address), FIELD(error_length), FIELD(sg));

// Set in the tag when the host finds error information in its error buffer.
constexpr uint64_t tag_error_written = 2;

enum command_status : uint16_t {
  command_success = 0,
  command_target_status = 1,  // look at the SCSI status and the sense data
  command_underrun = 2,       // fewer bytes than the host had room for: no error
  command_overrun = 3,
  command_invalid = 4,
  command_protocol_error = 5,
  command_hardware_error = 6,
  command_aborted = 8,
  command_abort_failed = 9,
  command_no_record = 10,  // the stack had no record left for it, or an unrequested reset ended it
  command_timed_out = 11,
  command_unabortable = 12,
  command_tmf_failed = 13,
};

constexpr uint8_t fixed_sense_length = 18;

// What the host finds in its error buffer.
struct [[gnu::packed]] error_information {
  uint8_t scsi_status;
  uint8_t sense_length;
  uint16_t command_status;
  uint32_t residual;
  uint16_t more_reserved;
  uint16_t more_code;  // of an invalid command
  uint32_t more_value;
  uint8_t sense[24];
};
static_assert(offsetof(error_information, more_code) == 10);
static_assert(offsetof(error_information, sense) == 16);
static_assert(sizeof(error_information) == 40);
FIELD_TABLE(error_information, FIELD(scsi_status).suffix(scsi_status_name), FIELD(sense_length),
            FIELD(command_status), FIELD(residual), FIELD(more_code), FIELD(more_value),
            FIELD(sense).as_block());

enum bad_request_flags : uint8_t {
  bad_request_data_transfer = 0x04,
  bad_request_invalid_printed = 0x10,  // also prints the "BadReq:" line
  bad_request_invalid = 0x20,
  bad_request_refused = 0x21,  // what the intake gives a command it doesn't accept
};

struct ciss_cmd {
  CommandList_struct* command_list;
  error_information error;
  CommandList_struct* host_address;  // the list's address as the host gave it
  uint8_t bad_request;
  uint8_t is_second_try;  // the bypass has tried it first
  ciss_cmd* next;         // in cmd_request_q or second_tries
  uint32_t resumes;       // host_resumes when it came
  uint32_t number;        // in the order in which they came
};
FIELD_TABLE(ciss_cmd, FIELD(command_list), FIELD(error), FIELD(host_address), FIELD(bad_request),
            FIELD(is_second_try), FIELD(next), FIELD(resumes), FIELD(number));
constexpr uint32_t ciss_cmd_count = 1025;
