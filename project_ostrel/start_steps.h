// Steps that start-up and the re-initialisation of the cache controller share.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

extern interlocked<uint8_t> reinit_in_progress;  // the cache then counts as not configured

// Maps the cache's memory and tells how that went.
void start_cache_controller();
// Starts the cache module and the board if there is write-cache memory, and always the SERVICES
// task.
void start_cache_module();
