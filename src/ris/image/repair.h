// What a save that was cut leaves behind is mended before the next one begins. Otherwise a second
// cut could spoil a drive's only good copy, or leave a drive two saves behind, which makes it count
// as replaced.
#pragma once

#include <cstdint>
#include <span>

#include "src/pal/device_info.h"

struct ris_metadata;

// For the load, before it changes or saves the winner of the vote. Each drive that has an index in
// that image, not no_such_drive, ends up with two copies of it that carry this index. Gives a bit
// for each of them with which that worked. Blocks.
uint32_t ris_repair_copies(const ris_metadata& adopted,
                           std::span<const uint16_t, MAX_BMIC_DRIVES> index_in_image);
