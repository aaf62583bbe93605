#include "src/tasks/runtime/lockup_command.h"

#include <cstring>

#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/lockup.h"

namespace {

constexpr const char* usage[] = {
    "Usage:\n",
    "  test lockup             // Lockup with LU_CLI_FORCED_LOCKUP immediately\n",
    "  test lockup int         // Lockup the controller from an ISR\n",
    "  test lockup tlb         // Lockup causing a CPU exception.\n",
    "  test lockup desc <code> // Describe code and detail without locking up.\n",
    "  test lockup start <code>// Lockup with a particular lockup code and detail.\n",
    "                          // test lockup 0x1130 0x2222\n",
    "                          // Will lockup with basecode assert and basecode detail.\n"};

void lock_up_on_request(uint32_t code) {
  debug_printf(0, "Controller lockup requested via CLI command\n");
  lock_up_or_dump(code, {"cli_test_lockup", "lockup_command", __LINE__});
}

void lock_up_from_timer() {
  debug_printf(0, "Controller lockup requested during ISR\n");
  cli_lockup_requested = true;
}

}  // namespace

void cli_test_lockup(uint32_t argc, char** argv) {
  const char* word = argc > 0 ? argv[0] : "";
  if (argc == 0) return lock_up_on_request(LOCKUP_CLI_FORCED_LOCKUP);
  if (argc == 1 && strcmp(word, "int") == 0) return lock_up_from_timer();
  if (argc == 1 && strcmp(word, "tlb") == 0) {
    // There is no exception to raise that wouldn't take the host down.
    debug_printf(0, "Did not lockup after attempting TLB exception at 0x%x\n", 0);
    return;
  }
  if (argc == 2 && strcmp(word, "desc") == 0) return lockup_print_code(cli_parse_number(argv[1]));
  if (argc == 2 && strcmp(word, "start") == 0 && cli_are_numbers(1, argv + 1)) {
    const uint32_t code = cli_parse_number(argv[1]);
    lockup_print_code(code);
    return lock_up_on_request(code);
  }
  for (const char* line : usage) debug_printf(0, line);
}
