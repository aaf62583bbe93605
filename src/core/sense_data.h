// What a drive's sense data says, in whichever of the two formats it came.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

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
