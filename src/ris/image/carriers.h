// Commands to all the drives that carry the image, side by side. Only whoever has set
// ris_save_in_progress may send them, or touch the buffer. Sets of drives are bit maps.
#pragma once

#include <cstdint>

#include "src/base/set_bits.h"
#include "src/ris/image/ris_metadata.h"

void ris_carriers_init();

// The bytes that go to the drives, in the drives' byte order. XRRAM.
extern ris_metadata* ris_write_buffer;
// What the drive gets in place of the buffer's first bytes.
void ris_set_carrier_header(uint32_t drive, const ris_drive_header& header);

enum class carrier_command : uint8_t {
  test_unit_ready,
  flush,
  write,  // the first `sectors` of the buffer, to the reserved area's `sector` and on
};
struct carrier_job {
  carrier_command command;
  uint32_t sector = 0;
  uint32_t sectors = ris_image_sectors;
};

// Sends the command to each of the drives, and again to those that don't take it. A drive that
// never does is failed, unless a unit can't do without it and it has only missed an image. Gives
// the drives that took it. Blocks.
uint32_t ris_run_on_carriers(const carrier_job& job, uint32_t drives);
// The same without failing any drive.
uint32_t ris_try_on_carriers(const carrier_job& job, uint32_t drives);

// The drives of the set, a bit for each, that pass the test.
template <class Test>
uint32_t drives_where(uint32_t set, Test passes) {
  uint32_t result = 0;
  for (const uint32_t drive : set_bits(set)) {
    if (passes(drive)) result |= 1u << drive;
  }
  return result;
}
uint32_t present_drives();
