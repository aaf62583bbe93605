// Writes a unit that SET_CONFIG describes into the image.
#pragma once

#include <cstdint>

struct config_buffer;
struct set_cfg_params;

enum class unit_change : uint8_t {
  parameters,      // the data stays where it is; the unit may grow
  new_layout,      // a new unit, even if there was one of that number
  transformation,  // the data is going to be moved
  unclear,         // a new unit, or the old one by members that a spare has replaced
};
// Of a request that is no transformation.
unit_change classify_unit_change(uint32_t unit, const config_buffer& buffer,
                                 const set_cfg_params& params);

// Makes the image, if this is the first unit. False: there is no memory for it.
[[nodiscard]] bool update_ris(uint32_t unit, const config_buffer& buffer,
                              const set_cfg_params& params, unit_change change);
