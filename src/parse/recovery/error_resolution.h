// What to do about a command that failed: send it again, reset the drive, or give the drive up.
// For the ERROR task; `own` is its own physical request.
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h
struct preq_struct;  // src/resource/preq.h

// In the following `unit` may be null.
enum class drive_error : uint8_t {
  stands,    // `driver_status` is FATAL_ERROR
  settled,   // NON_FATAL_ERROR
  may_pass,  // the request is ready to be sent again
};
// Doesn't wait for the drive's answer: when that is another failure, the request comes here again.
drive_error judge_error(preq_struct& request, const logical_cfg* unit);
// Sends the command again until the error is settled or stands.
drive_error process_errors(preq_struct& request, const logical_cfg* unit, preq_struct& own);

// Sends the command once more and waits; the request takes over the outcome.
bool reissue_settles(preq_struct& request, preq_struct& own);

// Only the command fails, for one of two reasons. It writes to the reserved area: whoever asked for
// that knows whether the drive can do without it. Or its unit can't do without the drive: a
// worn-out solid-state one refuses all writes, and can still be read. But it doesn't stay after a
// write to a unit with parity: the new parity beside the old data would spoil the other members'
// blocks.
bool refusing_drive_stays(const preq_struct& request);

// The device layer has failed the drive, or seen it leave.
bool drive_is_gone(uint32_t drive);
// It takes SCSI commands itself, also those that no translation knows.
bool drive_speaks_scsi(uint32_t drive);
