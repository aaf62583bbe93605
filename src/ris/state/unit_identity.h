// The label and the SCSI identifier of a new unit.
#pragma once

#include <cstdint>

// Needs an image.
void ris_default_volume_label(uint32_t unit);

constexpr uint8_t page_83_naa_type = 6;  // the high four bits of a valid identifier's first byte
void ris_make_page_83_id(uint8_t (&identifier)[16], uint32_t configuration_signature);
// If the server boots from the one unit, it does so from the other, or the same under its new
// identifier, once units_at_rest has saved the local NVRAM.
void ris_boot_from_successor(const uint8_t (&before)[16], const uint8_t (&now)[16]);
