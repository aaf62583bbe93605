// The cache's checks for the debug command line.
#pragma once

#include <cstdint>

// True when the cache's tables contradict each other.
bool cache_integrity_check(bool abortable);

// The cache watch repeats the check every interval, in timestamps; 0: never. Nothing sets these.
extern uint32_t cache_watch_interval;
extern bool cache_watch_locks_up;  // on a fault
void cli_cache_watch();

void cache_cli_init();
// As one of several displays: with a banner, and not when an argument is "-cache".
void cli_show_cache(uint32_t argc, char** argv);
