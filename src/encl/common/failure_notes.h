// A device may fail in a task that must not wait for a carrier or an enclosure. What they are to be
// told is noted in the device's parameters, and the background task passes it on.
#pragma once

#include <cstdint>

// `type` is why the carrier's record is written: tray_data_drive_failed, say.
void encl_note_for_carrier(uint32_t drive, uint8_t reason, uint8_t type);
void encl_note_failed_sep(uint32_t sep);
// The device has left: a new one must not inherit its record.
void encl_drop_notes(uint32_t device);

// For the background task.
void encl_pass_on_notes();
