// Starting and stopping a port's command engine, and resetting its link.
#pragma once

#include "src/pal/ahci/state.h"

// How long a device has to get ready before the next step of its recovery.
constexpr uint32_t ahci_recovery_microseconds = 500'000;

// Sets the port up from whatever state it is in. Requests that it has are failed, for a retry.
void AhciInitPort(AhciPort& port);
// The adapter no longer uses the port's memory afterwards.
void AhciShutDownPort(AhciPort& port);

// Issues what is pending: now, or through the timers when the device isn't ready.
void AhciStartPort(AhciPort& port);
// Starts the engine only when the device is ready, and issues nothing.
[[gnu::cold, gnu::noinline]] bool try_to_start(AhciPort& port);
void start_later(AhciPort& port, port_state how);
// Sets the timers for the ports that wait for them.
void await_late_ports(AhciPalState& state);

// The active commands are pending again, and no more data moves. The drive knows nothing of this:
// before it gets another command it must have failed them, or been reset.
void stop_engine(AhciPort& port);
// Stops the engine and makes the drive forget the commands that it has.
void abort_commands(AhciPort& port);
// Resets the link of a stopped port.
void AhciComReset(AhciPort& port);
