// The names by which a drive is recognised, made of its kind, size, model and serial number.
#pragma once

#include <cstdint>

// Fills `drive_key_name` and `short_drive_key_name`.
void drive_build_key_names(uint32_t drive);
// Stands in for the identifier of a drive that has none. Not the hash of the drive-ID section,
// although both digest the same name: both are stored on drives, so neither may change.
void drive_key_name_digest(uint32_t drive, uint8_t (&digest)[16]);
