// Where requests wait: the queues of the host path, the cache and the drives.
#pragma once

#include <cstdint>

// In timestamps; 0: no watch.
extern uint32_t queue_watch_interval;
// Reports the oldest request of each queue, if it has waited for the interval. Called under the
// stack lock.
void queue_watch(uint32_t now);

// The oldest request of each queue, or with `all` every one.
void show_queues(bool all);
void cli_show_queues(uint32_t argc, char** argv);
