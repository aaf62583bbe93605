// The controller's non-volatile memories, as raw bytes.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_sense_nvram(lreq_struct& request);
handler_result bmic_set_factory_nvram(lreq_struct& request);
