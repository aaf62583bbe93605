// COMPONENT_FLASH: new firmware for the microcontrollers beside the drives.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_component_flash(lreq_struct& request);
