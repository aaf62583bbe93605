// The diagnostic options: diags_option bits, as the host or the debug command line sets them.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

// False when the one that outlives this start couldn't be saved: the options hold for now.
bool set_diags_options(uint32_t options);

handler_result bmic_set_diags_options(lreq_struct& request);
handler_result bmic_sense_diags_options(lreq_struct& request);
