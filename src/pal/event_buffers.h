// What the PAL_EVENT task works with, taken once at start and never released. It must not wait for
// memory, so it also has its own part of the heaps.
#pragma once

#include <cstdint>

struct pal_event_buffers {
  uint8_t* transfer;               // 16 KiB
  uint8_t* large_transfer;         // 64 KiB
  uint8_t* tray_data;              // of a drive carrier, 250 bytes
  uint8_t* dual_domain_discovery;  // 1072 bytes
};
extern pal_event_buffers pal_event_buffer;

// Also sets pal_event_lreq and the parts of the heaps aside.
void pal_event_take_buffers();
