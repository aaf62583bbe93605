// The CDB and the list of each internal command.
#pragma once

#include <cstdint>

struct internal_command_desc;  // src/core/internal/internal_command.h

// Where a reply tells its own length, which counts from the end of that field.
struct reply_header {
  uint8_t size;  // what a first pass reads; 0: the reply's length is known beforehand
  uint8_t length_offset;
  uint8_t length_width;
  uint8_t uncounted = 0;
  uint32_t longest = UINT16_MAX;  // that the CDB can ask for
};
reply_header reply_header_of(const internal_command_desc& command);

// Fills the command's physical request for a transfer of `length` bytes. False: the command has a
// form that isn't supported.
[[nodiscard]] bool build_internal_cdb(const internal_command_desc& command, uint32_t length);
