// Starting and stopping a port's command engine, and resetting its link.
#pragma once

#include "src/pal/ahci/state.h"

// Nothing here waits for a device or an adapter for long: the adapter lock is held, and maybe the
// stack's, and all ports may be served in one go. What isn't done at once is left to later looks at
// the port (looks.h).

// Sets the port up from whatever state it is in. Requests that it has are failed, for a retry.
void AhciInitPort(AhciPort& port);
// False when the adapter has lost its power, or the platform's firmware has set the port up for
// itself.
bool knows_its_memory(const AhciPort& port);
// For the clean-up, without the adapter lock: waits until the adapter no longer uses the port's
// memory, for a second at most.
void AhciShutDownPort(AhciPort& port);

// Issues what is pending: now, or when the device is ready.
void AhciStartPort(AhciPort& port);
// Starts the engine only when the device is ready, and issues nothing.
[[gnu::cold, gnu::noinline]] bool try_to_start(AhciPort& port);
// After a sleep, and when the platform's firmware has left it to the driver.
bool must_spin_up(const AhciPort& port);
void spin_up(AhciPort& port);

// The link is down or unstable: commands wait.
void lose_link(AhciPort& port);
// How much longer the link may be away before its device counts as pulled.
uint32_t patience_with_link(const AhciPort& port);
// From now on changes of the link interrupt again, also those that have happened meanwhile.
void watch_link(AhciPort& port);
// The link may yet come back from a reset of ours, or come up after spin_up().
bool link_is_still_due(const AhciPort& port);

// The active commands are pending again. The drive knows nothing of this: before it gets another
// command it must have failed them, or been reset. An engine that doesn't stop at once may still
// move their data.
void stop_engine(AhciPort& port);
bool engine_has_stopped(const AhciPort& port);
// Stops the engine and makes the drive forget the commands that it has.
void abort_commands(AhciPort& port);
// Resets the link, which also ends an engine that is stuck in a transfer. The drive forgets its
// commands at once; then the port starts again.
void AhciComReset(AhciPort& port);
// Gives the link free, unless its reset has only just begun or the engine is still at work.
void end_comreset(AhciPort& port);
// The device has begun anew, unless it had before and isn't ready yet.
void note_coming_up(AhciPort& port);
// For a device that has begun anew by itself. Commands that wait already don't wait longer for it.
void allow_whole_start(AhciPort& port);
