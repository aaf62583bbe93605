// The elements of an enclosure, by their type: what the diagnostics need of its pages. A box may
// describe a type in two places; both count.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "src/encl/ses/ses_pages.h"

using ses_control = std::array<uint8_t, ses_element_size>;
using ses_status = std::array<uint8_t, ses_element_size>;

uint32_t ses_count_elements(uint32_t box, uint8_t type);

// Asks the box anew, and leaves the page alone that the poll compares with. False: no answer.
bool ses_read_statuses(uint32_t box, uint8_t type, std::span<ses_status> statuses);

// Changes the bits of `mask` in the box's control page, and sends it. With fewer values than
// elements the rest stays as it is.
bool ses_set_controls(uint32_t box, uint8_t type, std::span<const ses_control> values,
                      const ses_control& mask);
// The same value for all of them.
bool ses_set_all_controls(uint32_t box, uint8_t type, const ses_control& value,
                          const ses_control& mask);
