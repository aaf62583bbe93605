// Answers for what isn't built yet.
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/diagnostics/test_queue.h"

void diags_data_retention_boot_check() {}
void diags_run_queue() {}
bool diags_queue_ready() { return false; }
uint32_t diags_retention_test_active;
