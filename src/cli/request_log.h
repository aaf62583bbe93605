// The log of completed logical requests.
#pragma once

#include <cstdint>

void cli_show_lreq(uint32_t argc, char** argv);
