// The management commands that describe a unit. They only read, but for SENSE_UNIT_STATUS, which
// first updates what the units' records say about redundant paths.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

struct logical_cfg;

handler_result bmic_id_unit(lreq_struct& request);
handler_result bmic_sense_unit_status(lreq_struct& request);
handler_result bmic_sense_config(lreq_struct& request);
handler_result bmic_sense_mirror_pairs(lreq_struct& request);

// The states that tools are told. Both account for the abnormal state and for expansions.
struct unit_status_codes {
  uint8_t status;  // from the effective state
  uint8_t raw;     // from the stored one
};
unit_status_codes bmic_sense_unit_status_code(uint32_t unit, const logical_cfg& cfg);

// By volume_state.
inline constexpr uint8_t volume_state_attributes[28] = {
    0x00, 0xFF, 0xFF, 0x00, 0x00, 0x00, 0xDF, 0xDD, 0x00, 0x08, 0x08, 0xCD, 0x08, 0xDF,
    0xFF, 0xBD, 0x08, 0x00, 0xFD, 0xFD, 0x0F, 0x8B, 0x05, 0x05, 0x8F, 0x05, 0x05, 0x00};
constexpr uint8_t state_hides_unit_from_bios = 0x80;
