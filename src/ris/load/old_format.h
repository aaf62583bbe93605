// Copies of the configuration in the layout before version 280.
#pragma once

#include <cstdint>

struct ris_metadata;

// Takes a copy as it came from the drive, with a good CRC. Turns its header to host order and, if
// it is of the old layout, converts it in place. Numbers that are out of range stay so, for the
// checks that follow to find; none is used as an index here.
void update_ris_format(ris_metadata& copy, uint32_t drive);
