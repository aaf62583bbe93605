#pragma once

#include "src/parse/command_handler.h"

// Tells configuration tools whether units can be transformed.
handler_result bmic_sense_exp_ability(lreq_struct& request);
