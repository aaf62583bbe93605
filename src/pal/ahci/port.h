// Starting and stopping a port's command engine, and resetting its link.
#pragma once

#include "src/pal/ahci/state.h"

// Nothing here waits for a device or an adapter for as long as a millisecond: the adapter lock is
// held, and maybe the stack's. What takes longer is left to the timers.

// Sets the port up from whatever state it is in. Requests that it has are failed, for a retry.
void AhciInitPort(AhciPort& port);
// It does from its set-up until the adapter loses its power.
bool knows_its_memory(const AhciPort& port);
// The adapter no longer uses the port's memory afterwards.
void AhciShutDownPort(AhciPort& port);

// Issues what is pending: now, or through the timers when the device isn't ready.
void AhciStartPort(AhciPort& port);
// Starts the engine only when the device is ready, and issues nothing.
[[gnu::cold, gnu::noinline]] bool try_to_start(AhciPort& port);
void start_later(AhciPort& port, port_state how);
// Sets the timers for the ports that wait for them.
void await_late_ports(AhciPalState& state);
void spin_up(AhciPort& port);

// The link is down or unstable: commands wait, and the CommandListTimer looks again.
void lose_link(AhciPort& port);
// From now on its changes interrupt again, also those that have happened meanwhile.
void watch_link(AhciPort& port);

// The active commands are pending again, and no more data moves. The drive knows nothing of this:
// before it gets another command it must have failed them, or been reset.
void stop_engine(AhciPort& port);
// Stops the engine and makes the drive forget the commands that it has.
void abort_commands(AhciPort& port);
// Resets the link of a stopped port. The drive forgets its commands at once, and no data moves any
// more; the timers start the port again.
void AhciComReset(AhciPort& port);
// For the ComReset timer. False while it is too early.
bool end_comreset(AhciPort& port);
// The device has begun anew, unless it had before and isn't ready yet.
void note_coming_up(AhciPort& port);
