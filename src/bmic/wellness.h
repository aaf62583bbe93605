// WRITE_WELLNESS: at each boot the host tells about itself and its start. The configured drives
// keep it.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_write_wellness(lreq_struct& request);
