// Answers for what isn't built yet.
#include "src/cli/core_commands.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/malloc_log.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/queue_display.h"
#include "src/cli/request_log.h"

// The first words of the command line whose commands aren't there yet.
void cli_not_built(uint32_t, char**) { debug_printf(0, "   This command isn't built yet\n"); }

void cli_show_lreq(uint32_t argc, char** argv) { cli_not_built(argc, argv); }

void cli_bump_stats() {}
void diags_data_retention_boot_check() {}

void start_boot_logging() {}
void log_lreq(const lreq_struct&) {}
void log_preq(const preq_struct&, uint32_t) {}

volatile uint8_t malloc_log_flags;
void malloc_log_record(bool, uint32_t, uint64_t, const void*) {}

uint32_t queue_watch_interval;
void queue_watch(uint32_t) {}

void cli_postmsg_test_check(uint8_t, void*) {}
void cli_postmsg_test_check_surface(uint32_t, void*) {}
void diags_run_queue() {}
bool diags_queue_ready() { return false; }
uint32_t diags_retention_test_active;
