// CSMI_PASS_THRU: requests of the Common Storage Management Interface, by which host tools look at
// phys and send frames to devices.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

enum csmi_control : uint32_t {
  csmi_get_phy_info = 20,
  csmi_set_phy_info = 21,
  csmi_get_link_errors = 22,
  csmi_send_smp = 23,
  csmi_send_ssp = 24,
  csmi_send_stp = 25,
  csmi_get_sata_signature = 26,
};
// Of the command's block value, which may spell the code in two ways. Any other value stays as it
// is.
uint32_t csmi_control_of(const lreq_struct& request);

// Where things lie in the buffers of the frames.
constexpr uint32_t csmi_smp_request_offset = 44;
constexpr uint32_t csmi_smp_reply_offset = 1072;
constexpr uint32_t csmi_smp_reply_length = 1024;
constexpr uint32_t csmi_ssp_status_offset = 100;
constexpr uint32_t csmi_ssp_data_offset = 368;

handler_result bmic_csmi_pass_thru(lreq_struct& request);
