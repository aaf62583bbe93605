// SET_CONFIG: creates, changes or deletes one unit.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_set_configuration(lreq_struct& request);
