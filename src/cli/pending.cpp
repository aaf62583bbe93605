// Answers for what isn't built yet.
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/print/debug_print.h"

// The first words of the command line whose commands aren't there yet.
void cli_not_built(uint32_t, char**) { debug_printf(0, "   This command isn't built yet\n"); }

void diags_data_retention_boot_check() {}
void diags_run_queue() {}
bool diags_queue_ready() { return false; }
uint32_t diags_retention_test_active;
