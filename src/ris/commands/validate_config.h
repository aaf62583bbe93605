// Checks the description of a unit that a host has sent, and works out its sizes.
#pragma once

#include <cstdint>

#include "src/cli/print/debug_print.h"

struct config_buffer;

// The form of SET_CONFIG that lays an existing unit out anew and keeps its data. The table of
// management commands does not route it.
constexpr uint8_t transform_unit_command = 0x54;

// A request that has passed.
struct set_cfg_params {
  uint32_t members;  // a bit for each drive, like the next
  uint32_t spares;
  uint32_t drive_count;     // 0: the unit is to be deleted, and nothing else is filled in
  uint32_t primary_drives;  // of one parity group
  uint32_t parity_groups;
  uint32_t strip_size;
  uint32_t blocks_per_row;
  uint64_t first_block;  // on each member
  uint64_t blocks_per_drive;
  uint64_t volume_blocks;
};

// Present and set up, with a known size.
bool set_cfg_knows_drive(uint32_t drive);

// For checks that end in `return refused(why)`.
template <class... Arguments>
bool refused(const char* format, const Arguments&... arguments) {
  debug_printf(0, format, arguments...);
  return false;
}

// Mostly says in the log why it refuses. Fills in what the host left open in the buffer, the drive
// types and the cylinders, and takes unit_exchanges_spares from a hybrid mirror.
[[nodiscard]] bool set_cfg_validate(uint8_t command, config_buffer& buffer, set_cfg_params& params);

// `length` bytes at an offset that the host has named; null unless they lie within the valid part
// of the buffer.
const uint8_t* config_buffer_extension(const config_buffer& buffer, uint32_t offset,
                                       uint32_t length);
