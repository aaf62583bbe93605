// How hard a rebuild competes with host I/O: windows in which its steps follow each other closely.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

enum rebuild_throttle_mode : uint32_t {
  throttle_idle = 0,
  throttle_applying = 1,  // the rebuild has just applied its priority
  throttle_window = 2,
  throttle_suspended = 3,
};

struct rebuild_throttle_record {
  interlocked<uint32_t> mode;           // rebuild_throttle_mode
  interlocked<uint32_t> window_start;   // OS_timestamp; anew when a host request ends in a window
  interlocked<uint32_t> window_length;  // of 10 microseconds
  uint8_t suspended;                    // somebody waits for memory, a stripe, a save or a pause
  uint32_t blocks_total;                // rebuilt since the last rate check
  uint32_t blocks_in_window;            // of these, while a window was open
  uint64_t blocks_accumulated;
  uint32_t seconds;
  uint32_t holds;  // rate checks that set `hold`
  uint32_t opened;
  uint8_t hold;  // no window opens
};
extern rebuild_throttle_record rebuild_throttle;

// The heartbeat's part, once a second while a rebuild runs.
void rebuild_throttle_tick();

// Lets the queued requests of the rebuilding drives go. Leaves the stack lock, as the next two do.
void rebuild_suspend_throttle();
// Does that if a rebuild runs that holds other requests back. For the background task before it
// waits: what it waits for may be behind those requests.
void rebuild_make_way();
// Shares the drives' queues between the rebuild and the host, as the rebuild priority says. False:
// the drive that is being rebuilt belongs to no parity group of its unit.
bool rebuild_apply_priority();

bool rebuild_window_is_open();
// After each transfer of the rebuild, with the blocks that it has done.
void rebuild_count_blocks(uint32_t blocks, bool in_window);

// The size of the pieces, at most eight, into which a transfer to the drive is cut. Each piece
// takes `requests` physical requests.
constexpr uint32_t most_rebuild_transfer_pieces = 8;
uint32_t rebuild_throttle_transfer_size(uint32_t bytes, uint32_t drive, uint32_t requests);

void cli_test_cascaded_rebuild(uint32_t argc, char** argv);
