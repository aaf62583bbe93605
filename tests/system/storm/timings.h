// Real hardware takes its time, each piece its own.
#pragma once

#include "host/driver/server.h"

// Each adapter and each disk draws from the machine's seed how long it takes to come up, to stop,
// to answer, to flush and to give a block up. Not on the wall clock.
host::server_options with_timings(host::server_options options);

// The longest that a disk takes to come up once it has power.
constexpr std::chrono::seconds longest_start{30};
// And the longest that a good one is silent: in a flush, or for reasons of its own.
constexpr std::chrono::seconds longest_silence{10};
