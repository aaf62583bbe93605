// What becomes of the lines when their flush ends.
#pragma once

#include <cstdint>

#include "src/resource/lreq.h"

// The callback of flush writes and flush reads.
callback_result flush_complete(lreq_struct* request, void*, uint8_t status);
