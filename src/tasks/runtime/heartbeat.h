// The one-second clock of the stack.
#pragma once

#include <atomic>
#include <cstdint>

#include "project_ostrel/services.h"

extern std::atomic<uint32_t> heartbeat_seconds;  // since start

// The next beat locks the stack up, from the host's timer.
extern std::atomic<bool> cli_lockup_requested;

// Creates the timer that wakes the task, and takes over the host's time.
void heartbeat_start();
void heartbeat_task(uintptr_t);
void heartbeat_tick();

void host_time_resync();
