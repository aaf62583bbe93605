// How the host and the debug command line set the surface analysis up, and see its progress.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_set_surface_analysis_config(lreq_struct& request);
handler_result bmic_sense_surface(lreq_struct& request);

void surface_cli_register();
