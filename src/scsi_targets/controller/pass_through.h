// The host's own SCSI commands to a physical device.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

handler_result bmic_scsi_op(lreq_struct& request);
// To the adapter itself. Adapters of this controller take no commands, so it ends in an error.
handler_result bmic_pal_pass_thru(lreq_struct& request);

struct passthru_target {
  uint32_t device;
  uint8_t lun;
  uint8_t path;
};

enum class lun_address_kind : uint8_t { invalid = 0, physical_device = 1, logical_volume = 2 };
// Decodes the 8 bytes of a LUN address.
lun_address_kind passthru_parse_lun_address(const uint8_t* address, passthru_target& target);

enum class passthru_verdict : uint8_t {
  allowed,
  refused,   // the caller answers the command
  answered,  // refused, and the command has its sense data
};
passthru_verdict passthru_target_allowed(lreq_struct& request, uint32_t device, uint32_t path);

struct passthru_command {
  const uint8_t* cdb;  // 16 bytes
  uint8_t cdb_length;
  uint32_t timeout;                   // as the host codes it; 0: none
  uint32_t csmi_length = 0;           // of the data of a CSMI command
  bool list_in_stack_memory = false;  // although the request carries a host command
  bool to_adapter = false;
};
// Queues the command with the request's list as its data. The completion answers the host.
handler_result passthru_build_request(lreq_struct& request, const passthru_target& target,
                                      const passthru_command& command);

// For the completion of every pass-through: a CSMI SSP command gets its status in its own buffer.
void csmi_ssp_status_block(lreq_struct& request, uint8_t scsi_status, const uint8_t* sense,
                           uint32_t sense_length);
