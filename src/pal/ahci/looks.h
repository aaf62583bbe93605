// Each port keeps its own time. While it waits for its device, its link or its engine, it wants to
// be looked at again: soon at first, since many devices are quick, then less and less often.
//
// look_at_due_ports() is the one routine that does so, and set_timers() the only one that sets the
// host's two timers, for the port that is due next. So no port puts another one off, and none is
// forgotten: whether it wants a look follows from its state. The visit once a second finds what an
// interrupt or a timer didn't tell. Every state has its limit, and so every wait for a port ends.
#pragma once

#include "src/pal/ahci/state.h"

// How long a port waits for what.
namespace port_limits {

constexpr uint32_t ms = timestamps_per_second / 1000;
constexpr uint32_t seconds = timestamps_per_second;

// Pauses between two looks. A bad contact changes a thousand times a second, and disks that start
// their motors together draw too much current: both get the longest.
constexpr uint32_t shortest_pause = 1 * ms;
constexpr uint32_t longest_pause = 500 * ms;

// The link is held in reset: the standard asks for so long.
constexpr uint32_t reset = 1 * ms;
// The engine stops: the standard allows it so long. Then only the end of its link stops it.
constexpr uint32_t stop = 500 * ms;
// A device is busy that hasn't begun anew. Then it is reset when somebody wants it.
constexpr uint32_t busy = 500 * ms;
// The link is back after a reset. One that is away for longer may have been without power, too.
constexpr uint32_t link_after_reset = 1 * seconds;
// The first start has told the device to start its motor, and it may have no link before. Nobody
// knows which of these ports are empty.
constexpr uint32_t first_link = 10 * seconds;
// A known device is without its link: a bad contact, a dip of the supply, or new firmware. Then it
// was pulled, since nobody exchanges a disk within two seconds.
constexpr uint32_t lost_link = 7 * seconds / 4;
// A disk starts its motor. Then it is reset when somebody wants it.
constexpr uint32_t start = 30 * seconds;
// A known device is without its link since adapter and device had no power. Some disks have none
// until their motor turns.
constexpr uint32_t link_after_power = start;
// Commands wait for a start, but have to end before they time out. Sent again they may wait once
// more, unless the disk has already had a whole start for nothing.
constexpr uint32_t delay = 15 * seconds;
// The start, a resume or a scan waits for all this together.
constexpr uint32_t settling = 45 * seconds;

}  // namespace port_limits

inline uint32_t time_since(uint32_t moment) { return OS_timestamp() - moment; }

// The port is in this state from now on.
void enter_state(AhciPort& port, port_state state);
// The port wants a look after a pause, or sooner if it did before.
void look_later(AhciPort& port);
// Sets the two timers for the ports that are due next.
void set_timers(AhciPalState& state);

void look_at_due_ports(AhciPalState& state);
// The timers' routines. The first is for links in reset, the other for all else.
void ComResetTimerRoutine1(uintptr_t controller_index);
void CommandListTimerRoutine(uintptr_t controller_index);

// Somebody will wait for the port to settle, see any_is_awaited().
void await_port(AhciPort& port);
// Some port that is awaited hasn't settled; those that have are awaited no longer. The limit is
// port_limits::settling, also for one that settles only for moments.
bool any_is_awaited(AhciPalState& state);
