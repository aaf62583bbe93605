// The account of a drive's errors: its monitoring counters and its log of the last 64.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

struct preq_struct;  // src/resource/preq.h

// Additional sense codes that blame one block: it can't be written, found or read.
constexpr bool asc_blames_block(uint8_t asc) {
  return asc == 0x03 || asc == 0x0C || (asc >= 0x10 && asc <= 0x14) || asc == 0x16;
}
// The same, and blocks that were read only with an effort.
constexpr bool asc_names_bad_block(uint8_t asc) {
  return asc_blames_block(asc) || asc == 0x17 || asc == 0x18;
}
// The heads didn't find their track.
constexpr bool asc_blames_positioning(uint8_t asc) {
  return asc == 0x02 || asc == 0x08 || asc == 0x09 || asc == 0x15;
}
// The medium as a whole can't be used.
constexpr bool asc_blames_medium(uint8_t asc) {
  return asc == 0x19 || asc == 0x1C || asc == 0x27 || (asc >= 0x30 && asc <= 0x32) ||
         (asc >= 0x40 && asc <= 0x42) || asc == 0x5A;
}
// A parity or data phase error between controller and drive.
constexpr bool asc_blames_link(uint8_t asc) { return asc == 0x47 || asc == 0x4B; }

constexpr uint8_t asc_unrecovered_read = 0x11;
constexpr uint8_t ascq_declared_unreadable = 0xEE;  // our own: the read never reached the drive

// Both are for every request that a drive completes with an error, in this order, in any lock
// state. The first turns the abort of a request that had timed out into SMGR_ERR_CMD_TMO.
void count_drive_error(preq_struct& request);
void record_drive_error(const preq_struct& request);

// A block of the request has a new place on its drive.
void count_reallocation(const preq_struct& request);

// At the end of discovery: the errors kept so far go to their drives' logs, later ones directly.
void open_drive_error_logs();

// The drive has reported that it will fail.
void drive_predictive_failure_sense(uint32_t drive, uint8_t ascq);

// The error is one of a failing head or servo, and the drive's log, which may have it already,
// shows such a one: the block is treated as bad although the sense key does not say so.
bool drive_error_in_table(uint32_t drive, uint8_t key, uint8_t asc, uint8_t ascq);

// After all tries the drive has refused the write, and it stays: a unit needs what it holds. Each
// further error may cost it a second, so for a minute other writes that it refuses in the same way
// aren't tried again.
void note_refused_write(const preq_struct& request);
bool is_refused_as_before(const preq_struct& request);

// Gives the request the error and sense data of a failure at that block, but no `driver_status`.
void set_block_sense(preq_struct& request, sense_code sense, uint64_t block);
