// The account of a drive's errors: its monitoring counters and its log of the last 64.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

// Both are for every request that a drive completes with an error, in this order, in any lock
// state. The first turns the abort of a request that had timed out into SMGR_ERR_CMD_TMO.
void count_drive_error(preq_struct& request);
void record_drive_error(const preq_struct& request);

// At the end of discovery: the errors kept so far go to their drives' logs, later ones directly.
void open_drive_error_logs();

// The drive has reported that it will fail.
void drive_predictive_failure_sense(uint32_t drive, uint8_t ascq);

// The error is one of a failing head or servo, and the drive's log shows an earlier one: the block
// is treated as bad although the sense key does not say so.
bool drive_error_in_table(uint32_t drive, uint8_t key, uint8_t asc, uint8_t ascq);
