// The copies of the image that are read from drives.
#pragma once

#include <cstdint>

struct drive_ris_data;
struct ris_metadata;

enum ris_copy_result : uint8_t {
  ris_copy_valid = 0,
  ris_copy_idle_spare = 1,  // only its header is valid
  ris_copy_invalid = 2,
  ris_copy_unsupported = 3,  // this firmware cannot run it
};

// How many bytes of a copy, as it stands on a drive, its CRC vouches for; or 0.
uint32_t ris_intact_length(const ris_metadata& stored);
// Checks a copy as it was read from the drive, and turns a valid one into an image in the host's
// byte order and our layout, whose numbers are safe to use as indexes and divisors. May set bits of
// ris_load_status, which the host gets to see.
ris_copy_result ris_validate_copy(ris_metadata& copy, uint32_t drive);
void ris_clear_unused_units(ris_metadata& copy);

// Fills the record from the first usable copy of the drive; `record.ris` is the caller's buffer for
// it. `scratch` is XRRAM of the image's size. Blocks.
void ris_read_drive_copy(uint32_t drive, drive_ris_data& record, void* scratch);

// Equal but for what differs from drive to drive.
bool ris_copies_equal(const ris_metadata& a, const ris_metadata& b);
// The same for the first bytes only.
bool ris_same_content(const ris_metadata& a, const ris_metadata& b, uint32_t length);
