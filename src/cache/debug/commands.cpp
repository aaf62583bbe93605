// The cache's entries of the debug command line.
#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/cache/cache.h"
#include "src/cache/cli_cache.h"
#include "src/cache/debug/displays.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/state/cache_commands.h"
#include "src/cache/state/disable_code.h"
#include "src/cli/command_groups.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/tasks/runtime/lockup.h"

uint32_t cache_watch_interval;
bool cache_watch_locks_up;

namespace {

void cli_cache_check(uint32_t, char**) { cache_integrity_check(true); }

std::optional<int32_t> parse_disable_code(const char* text) {
  const bool negative = text[0] == '-';
  const std::optional<uint64_t> number = cli_try_parse_number(text + negative);
  const uint64_t highest = negative ? -disable_no_override : disable_backup_power_33;
  if (!number || *number > highest) return std::nullopt;
  return static_cast<int32_t>(*number) * (negative ? -1 : 1);
}

void cli_set_cache_disable_code(uint32_t argc, char** argv) {
  if (argc != 1) {
    debug_printf(0, "   Usage: cache set_disable_code <#>\n");
    return;
  }
  const std::optional<int32_t> code = parse_disable_code(argv[0]);
  if (!code) {
    debug_printf(0, "Invalid disable code.\n");
    return;
  }
  stack_lock_guard lock;
  cache_disable_code_override = *code;
  evaluate_cache_state();
}

void cli_set_big_block_bypass(uint32_t argc, char** argv) {
  if (argc != 0 && cli_are_numbers(1, argv)) {
    return set_big_block_bypass_limit(cli_parse_number(argv[0]));
  }
  stack_lock_guard lock;
  debug_printf(0, "  Usage: set big_block_bypass [limit]\n");
  debug_printf(0, "  Stored big block bypass limit:%u\n", local_nvram_image.big_block_bypass_limit);
  debug_printf(0, "  Cache big block bypass limit:%u\n", cache.big_block_bypass_limit);
}

constexpr cli_cmd_entry cache_commands[] = {
    {"set", nullptr, "big_block_bypass", cli_set_big_block_bypass,
     "Set the cache big block bypass limit"},
    {"cache", nullptr, "show_nvram", cli_show_cache_nvram, "Show the cache nvram"},
    {"cache", nullptr, "set_mram_test_status", cli_set_mram_test_status,
     "Set status of diag mram retention test(Power cycle needed)"},
    {"cache", nullptr, "set_disable_code", cli_set_cache_disable_code,
     "Set the cache disable code and update the cache status"},
    {"show", nullptr, "cache", print_cache_summary, "Show cache"},
    {"show", nullptr, "cache_check", cli_cache_check, "Check the cache"},
    {"show", nullptr, "cache_table", cli_show_cache_table, "Show cache table"},
    {"show", nullptr, "ra_stats", stub_return_zero, "Show cache RA statistics"},
};

}  // namespace

void cache_cli_init() { cli_register_commands(cache_commands); }

void cli_show_cache(uint32_t argc, char** argv) {
  for (const char* argument : std::span(argv, argc)) {
    if (strcmp(argument, "-cache") == 0) return;
  }
  debug_printf(0, "\n### 'show %s' ###\n", "cache");
  print_cache_summary(0, nullptr);
}

void cli_cache_watch() {
  static uint32_t last_watch;
  if (cache_watch_interval == 0) return;
  stack_lock_guard lock;
  if (OS_timestamp() - last_watch <= cache_watch_interval) return;
  if (cache_integrity_check(false) && cache_watch_locks_up) {
    constexpr lockup_place reported_place = {"cli_cache_watch", "cli_cache", 1289};
    lock_up(LOCKUP_CLI_FORCED_LOCKUP, reported_place);
  }
  last_watch = OS_timestamp();
}
