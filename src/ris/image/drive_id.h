// The identities of drives. By the one in its header a load tells whether a copy of the image was
// written for the very drive that carries it. The image also has a table of them.
#pragma once

#include <cstdint>

#include "src/ris/image/ris_metadata.h"

// Guarded by the stack lock.
extern uint16_t dot_drive_to_offset[MAX_BMIC_DRIVES];     // 0: the drive has no slot
extern uint16_t dot_offset_to_drive[driveid_slot_count];  // no_such_drive: the slot has no drive
void driveid_reset_maps();

driveid driveid_of_drive(uint32_t drive);
bool driveid_section_is_valid(const ris_driveid& section);

constexpr uint32_t no_driveid_slot = driveid_slot_count;
// The first slot but `skip` that holds the identity.
uint32_t driveid_find_slot(const driveid& identity, const ris_driveid& section, uint32_t skip = 0);

// These give 0, or driveid_failed.
constexpr uint32_t driveid_failed = 4;
// Brings the live image's section and the two maps in line with the present, configured drives.
uint32_t driveid_ris_check();
uint32_t driveid_add_drive(ris_driveid& section, uint32_t drive);
// Takes out the present drives that aren't configured any more, and adds those that are now.
uint32_t dot_delete_drive_at_offset(ris_driveid& section);
