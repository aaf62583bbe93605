// The debug commands of the request core.
#pragma once

#include <cstdint>

void request_core_cli_register();

// Lists the locks, and says what is wrong with them.
void cli_show_stripe_locks(uint32_t argc, char** argv);
