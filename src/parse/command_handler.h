// What every command handler needs: its result, and how it reads the command, fetches the host's
// data, replies and refuses.
//
//   handler_result bmic_sense_widget(lreq_struct& request) {
//     widget_parameters parameters;
//     if (!fetch(request, parameters)) return handler_result::done;
//     if (parameters.number >= widget_count) return refuse(request, sense_invalid_field);
//     return reply(request, widgets[parameters.number]);
//   }
#pragma once

#include <cstdint>
#include <type_traits>

#include "src/resource/request_status.h"
#include "src/tasks/intake/command_list.h"

struct lreq_struct;  // src/resource/lreq.h

enum class handler_result : uint8_t {
  kept = 0,  // whoever finishes the request calls logical_request_complete; it may be gone already
  done = 1,  // answered: complete it now
};

using command_handler = handler_result (*)(lreq_struct& request);

struct sense_code {
  uint8_t key;
  uint8_t asc;
  uint8_t ascq = 0;
};
constexpr sense_code sense_transfer_failed = {sense_hardware_error, 0x43};
constexpr sense_code sense_medium_failed = {sense_medium_error, 0x11};
constexpr sense_code sense_invalid_opcode = {sense_illegal_request, 0x20};
constexpr sense_code sense_out_of_range = {sense_illegal_request, 0x21};
constexpr sense_code sense_invalid_field = {sense_illegal_request, 0x24};
constexpr sense_code sense_busy = {sense_not_ready, 0x04, 0x07};  // with another operation
constexpr sense_code sense_no_such_unit = {sense_illegal_request, 0x25};
constexpr sense_code sense_no_configuration = {sense_illegal_request, 0x68};
constexpr sense_code sense_invalid_parameter = {sense_illegal_request, 0x26};

// A record as the host sees it. Buffers go by address and length.
template <class Record>
concept host_record =
    std::is_trivially_copyable_v<Record> && !std::is_pointer_v<Record> && !requires(Record record) {
  record.data();
};

// Answers good, without data.
handler_result good(lreq_struct& request);

// For commands that have changed the configuration: has it saved, and answered good only when the
// drives have it. Outside the PARSE task it waits for that, and leaves the stack lock.
handler_result good_when_saved(lreq_struct& request);

// Answers CHECK CONDITION. Without a host command behind the request only its status tells.
handler_result refuse(lreq_struct& request, sense_code sense,
                      command_status status = command_target_status);

// Copies what came with the command into `parameters`. False when fewer bytes came or the copy
// failed: then nothing may be done, and the command is answered with `failure`.
[[nodiscard]] bool fetch(lreq_struct& request, void* parameters, uint32_t length,
                         sense_code failure = sense_transfer_failed, uint32_t offset = 0);
template <host_record Parameters>
[[nodiscard]] bool fetch(lreq_struct& request, Parameters& parameters,
                         sense_code failure = sense_transfer_failed) {
  return fetch(request, &parameters, sizeof parameters, failure);
}
// For commands whose short lists have a meaning: clears the buffer, then fetches what came, up to
// `room` bytes, and says how much that was.
[[nodiscard]] bool fetch_available(lreq_struct& request, void* buffer, uint32_t room,
                                   uint32_t& fetched, sense_code failure = sense_transfer_failed);

// Sends as much of the reply as the host has room for.
handler_result reply(lreq_struct& request, const void* data, uint32_t length);
template <host_record Reply>
handler_result reply(lreq_struct& request, const Reply& data) {
  return reply(request, &data, sizeof data);
}
// The same under the allocation length of a SCSI command: a longer reply is cut to it, a shorter
// one is reported as an underrun.
handler_result reply_allocated(lreq_struct& request, const void* data, uint32_t length,
                               uint32_t allocation_length);

// The CDB of a management command, in the form 26h has, whichever of the two forms it came in:
// byte 1 the unit, 2 to 5 the block, 6 the command, 7 and 8 the length.
struct management_cdb {
  uint8_t byte[16];
  constexpr uint8_t operator[](uint32_t i) const { return byte[i]; }
  // Of the commands that address a drive.
  constexpr uint16_t drive() const { return static_cast<uint16_t>(byte[9] << 8 | byte[2]); }
};
management_cdb management_cdb_of(const lreq_struct& request);
