// How the requests of a host's diagnostics program are laid out, and refused. Carriers, cables and
// Tarvo backplanes keep the outcome of their last function for another one that reads it.
#pragma once

#include <bit>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/base/scsi_codes.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"
#include "src/resource/lreq.h"

struct diags_cdb {
  uint8_t opcode;
  uint8_t unit;
  le16 param1;
  le16 param2;
  uint8_t DiagCall;
  uint8_t reserved_7;
  uint8_t api;  // diags_request_code
  uint8_t function;
  le16 param3;
  le32 param4;

  bool reads() const { return opcode == SCSI_BMIC_DATA_IN; }
  bool writes() const { return opcode == SCSI_BMIC_DATA_OUT; }
};
static_assert(sizeof(diags_cdb) == 16);
inline diags_cdb diags_cdb_of(const lreq_struct& request) {
  return std::bit_cast<diags_cdb>(request.CmdCdb);
}

inline handler_result refuse_field(lreq_struct& request) {
  return refuse(request, sense_invalid_field, command_invalid);
}
inline handler_result refuse_parameter(lreq_struct& request) {
  return refuse(request, sense_invalid_parameter, command_invalid);
}
constexpr sense_code sense_no_resources = {0x9, 0x55};
constexpr sense_code sense_device_read_failed = {0xE, 0x40};

// The families. None of them holds the stack lock, since they wait for devices.
handler_result diags_device_api(lreq_struct& request);
handler_result diags_yc_api(lreq_struct& request);      // drive carriers
handler_result diags_mancab_api(lreq_struct& request);  // managed cables
handler_result diags_tarvo_api(lreq_struct& request);   // backplane microcontrollers
handler_result diags_read_write_i2c(lreq_struct& request);

// For the display of a request on the debug command line.
void diags_mancab_print_request(const diags_cdb& cdb, const void* data, uint32_t size);
void diags_print_i2c_request(const diags_cdb& cdb, const void* data, uint32_t size);
