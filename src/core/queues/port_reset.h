// Bus resets of a PAL root, and I/O freezes of a device, as the heartbeat moves them on.
#pragma once

#include <cstdint>

struct lreq_struct;

// Before the root's ports are reset: its drives take no requests until the reset has ended. Calls
// off the resets, freezes and aborts of single devices.
void freeze_port(uint32_t root_index);
// Takes that back when the root refused the reset.
void unfreeze_port(uint32_t root_index);
// Ends a root's bus reset: its drives are asked whether they are ready and take requests again.
void port_reset_complete(uint32_t root_index);
// Restarts the idle drives of a root that isn't frozen.
void restart_port_queues(uint32_t root_index);
// Clears `bus_reset_occurred` when no root is frozen and every drive has answered.
void update_port_freeze_state();
// The countdown of the root on the device's active path runs.
bool device_port_frozen(uint32_t device);

// Counts a device's I/O freeze down, once a second and at each of its events. In the end the device
// takes requests again, or is failed, but not while its expander is away. May leave the stack lock.
void io_freeze_timer_tick(uint32_t device);

// Owns the commands that ask drives after a bus reset whether they are ready.
extern lreq_struct* reset_logical_request;
