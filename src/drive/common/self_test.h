// Self tests of failed drives.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/pal/device_info.h"

struct lreq_struct;  // src/resource/lreq.h

// If the drive tests itself and is done, stops it and marks its device failed.
void drive_self_test_control(uint32_t drive);
// Ends the test at once. Unless the drive serves again, stops it and marks its device failed.
void drive_set_failed_state(uint32_t drive, lreq_struct& request);
// The drive has gone: the end of its test must not stop the next one at this index.
void drive_forget_self_test(uint32_t drive);
// Leaves the drive's error log and counters on a drive that has failed. Returns the command's
// status, or 0 if it sends none.
uint32_t save_failed_drive_acl(uint32_t drive, uint8_t reason);
// The same, and then the drive tests itself if it can; the device is marked failed at the end.
void save_failed_drive_acl_data_and_run_dst(uint32_t drive, uint8_t reason);

extern interlocked<uint8_t> dst_running[MAX_BMIC_DRIVES];  // guarded by the stack lock
extern uint8_t dst_debug_verbose;                          // a debug setting
