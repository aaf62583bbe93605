// What the monitoring commands need of the logs on the drives.
#pragma once

#include <cstdint>

// The drive is present, and not the host's.
bool mp_drive_log_allowed(uint32_t drive);
void mp_erase_drive_log(uint32_t drive);

// The first bytes of a serial number, by which a record is matched with its drive.
bool same_serial(const char* a, const char* b);
// Counts how long the drive's motor took to start, if that was remarkably long. False: it wasn't.
bool mp_take_spin_up_time(uint32_t drive);

// Asks the drive who it is; with `count_defects` also how many blocks it has reallocated. Waits for
// the answers.
enum class identity_refresh : uint8_t { names, count_defects };
void mp_refresh_drive_identity(uint32_t drive, identity_refresh what);
