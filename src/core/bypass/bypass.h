// The software bypass: a read or write that lies on one drive, or on one and its mirror, and needs
// no parity goes there at once, on the host's thread, without a logical request. That thread never
// sleeps; the most it waits for is the stack lock, which a read of rotating mirrored disks takes to
// choose its copy.
// What the bypass can't do, or fails to do, goes the ordinary way.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct CommandList_struct;  // src/tasks/intake/command_list.h
struct preq_struct;         // src/resource/preq.h

// 1: it serves the units whose direct path is enabled. Off in crash mode.
extern interlocked<uint8_t> sw_bypass_enabled;

// True: the bypass has the command, and may have completed it already.
[[nodiscard]] bool bypass_submit(CommandList_struct& command);
// Answers the host; a command that failed goes the ordinary way instead.
void complete_bypass_request(preq_struct& request);
// The stack stops for good: the bypass takes no more commands.
void bypass_stop();

// Call it after clearing the unit's `aio_unit_enabled`. The unit's layout may change from now on,
// so requests that haven't reached their drives yet are no longer current, and must not get there.
void bypass_withdraw_unit(uint32_t unit);
bool bypass_request_is_current(const preq_struct& request);
// The bypass has no command of the unit, or with any_unit of any. Those that it has handed back are
// in the queue of second tries by then.
bool bypass_is_idle(uint32_t unit);

// For a wait that no scope spans: the bypass takes no new commands of the unit. Returns whether
// that was so before.
bool bypass_hold_unit(uint32_t unit, bool hold);

// While one exists, the bypass takes no new commands.
class bypass_pause {
 public:
  bypass_pause();
  ~bypass_pause();
  bypass_pause(const bypass_pause&) = delete;
  bypass_pause& operator=(const bypass_pause&) = delete;
};
bool bypass_is_paused();
