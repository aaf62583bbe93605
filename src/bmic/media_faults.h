// Blocks that are made unreadable on purpose, to see what the stack does about them.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/base/interlocked.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

struct bad_sector_parameters {
  uint8_t drive;
  uint8_t bytes_to_invert;
  le16 offset;  // in the block
  le64 block;
};
static_assert(sizeof(bad_sector_parameters) == 12);
FIELD_TABLE(bad_sector_parameters, FIELD(drive), FIELD(bytes_to_invert), FIELD(offset),
            FIELD(block));

handler_result bmic_mark_bad_sector(lreq_struct& request);

// One block of every drive that the injection of faults has selected. For the background task,
// once this flag is set.
extern interlocked<uint8_t> corrupt_background_media;
void inject_background_media_corruption();
