// DIAGS_PASS_THRU: the one command through which a host's diagnostics program reaches all of the
// embedded diagnostics.
#pragma once

#include "src/parse/command_handler.h"

handler_result diags_pass_thru(lreq_struct& request);

// Displays a request with its data, for the debug command line. What the diagnostics print of an
// Execute Diags are its results, which are gone then.
void diags_print_request(const lreq_struct& request, const void* data, uint32_t size);
