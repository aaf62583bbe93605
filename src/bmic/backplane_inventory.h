// GET_BP_INVENTORY: what the backplanes' EEPROMs hold.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

handler_result bmic_get_bp_inventory(lreq_struct& request);
