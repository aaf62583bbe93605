// What a drive's sense data says, in whichever of the two formats it came.
#pragma once

#include <cstdint>

#include "src/resource/request_status.h"

struct preq_struct;  // src/resource/preq.h

constexpr uint8_t asc_not_ready = 0x04;
constexpr uint8_t ascq_becoming_ready = 0x01;
constexpr uint8_t ascq_notify_required = 0x11;
constexpr uint8_t asc_reset_occurred = 0x29;
constexpr uint8_t asc_internal_failure = 0x44;

// These values stand for a request without sense data.
struct decoded_sense {
  uint8_t key = 0;
  uint8_t asc = 0xFF;
  uint8_t ascq = 0xFF;
  bool valid = false;     // `information` is
  bool deferred = false;  // the error is that of an earlier command
  uint64_t information = 0;
};

// The request ended with CHECK CONDITION.
bool has_sense_data(const preq_struct& request);
decoded_sense preq_decode_sense(const preq_struct& request);

// A flush met a block that the drive can't write. The drive forgets it and tells so only once: the
// next flush is good without it.
bool flush_has_lost_data(const preq_struct& request);

// The drive isn't ready yet, and will be without another START STOP UNIT.
constexpr bool is_starting_up(const decoded_sense& sense) {
  return sense.key == sense_not_ready && sense.asc == asc_not_ready &&
         (sense.ascq == ascq_becoming_ready || sense.ascq == ascq_notify_required);
}
