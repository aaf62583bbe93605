// Self tests of failed drives.
#pragma once

#include <cstdint>

struct lreq_struct;  // src/resource/lreq.h

// Looks whether the drive's test, if one runs, is over.
void drive_self_test_control(uint32_t drive);
// Ends the test at once: stops the drive and marks its device failed.
void drive_set_failed_state(uint32_t drive, lreq_struct* request);
// Leaves the drive's error log and counters on a drive that has failed. Returns the command's
// status.
uint32_t save_failed_drive_acl(uint32_t drive, uint8_t reason);
