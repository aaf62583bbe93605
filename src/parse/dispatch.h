// Hands each logical request to its handler.
#pragma once

#include "src/parse/command_handler.h"

// The request may be gone afterwards.
void dispatch_logical_request(lreq_struct& request);

// Reads and writes of units.
handler_result dispatch_read_write(lreq_struct& request);
