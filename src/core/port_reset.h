// Bus resets of a PAL root, and I/O freezes of a device, as the heartbeat moves them on.
#pragma once

#include <cstdint>

// Ends a root's bus reset: its drives are asked whether they are ready and take requests again.
void port_reset_complete(uint32_t root_index);
// Once a second for each device while any I/O freeze is on.
void io_freeze_timer_tick(uint32_t device);

struct lreq_struct;
// Owns the commands that ask drives after a bus reset whether they are ready.
extern lreq_struct* reset_logical_request;
