#include "src/cli/resource_commands.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>

#include "project_ostrel/locks.h"
#include "src/cache/flush_task.h"
#include "src/cli/command_line.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/event_task.h"
#include "src/parse/error_task.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

namespace {

struct hang_options {
  uint32_t seconds = 100;
  bool heartbeat = false;  // the host keeps seeing the controller alive
  bool lockup = false;     // half way through
};

// None: the user asked for the usage, or the length is no number.
std::optional<hang_options> hang_options_of(uint32_t argc, char** argv) {
  constexpr uint64_t longest = UINT32_MAX / timestamps_per_second;
  constexpr std::string_view length = "length=";
  hang_options options;
  if (argc != 0 && std::string_view(argv[0]) == "options") return {};
  for (uint32_t i = 0; i < argc; i++) {
    const std::string_view word = argv[i];
    if (word == "params") return {};
    if (word.starts_with("heart")) options.heartbeat = true;
    if (word == "lockup") options.lockup = true;
    if (!word.starts_with(length)) continue;
    const std::optional<uint64_t> seconds = cli_try_parse_number(argv[i] + length.size());
    if (!seconds) return {};
    options.seconds = static_cast<uint32_t>(std::min(*seconds, longest));
  }
  return options;
}

}  // namespace

void cli_test_hang(uint32_t argc, char** argv) {
  constexpr uint32_t pass_microseconds = 1000;
  const std::optional<hang_options> options = hang_options_of(argc, argv);
  if (!options) {
    debug_printf(0, "   Usage: test hang [heartbeat] [length=value (s) (default=100s)] [lockup]\n");
    return;
  }
  debug_printf(0, "Heartbeat %s; Waiting %us; Lockup:%s\n",
               options->heartbeat ? "running" : "stopped", options->seconds,
               options->lockup ? "yes" : "none");
  {
    stack_lock_guard nobody_else;
    const uint32_t start = OS_timestamp(), limit = options->seconds * timestamps_per_second;
    for (uint32_t passed = 0; passed < limit; passed = OS_timestamp() - start) {
      if (options->heartbeat && IoPathVars.transport.heartbeat) IoPathVars.transport.heartbeat();
      if (options->lockup && passed > limit / 2) lock_up(LOCKUP_CLI_FORCED_LOCKUP);
      OS_stall_us(pass_microseconds);
    }
  }
  debug_printf(0, "Resumed\n");
}

void cli_test_sleep(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  const std::optional<uint64_t> seconds =
      argc != 0 ? cli_try_parse_number(argv[0]) : std::optional<uint64_t>();
  if (!seconds || *seconds > UINT32_MAX / ticks_per_second) {
    debug_printf(0, "   Usage:  test sleep <seconds>\n");
    return;
  }
  debug_printf(0, "Sleeping for %lu seconds...", *seconds);
  for (uint64_t i = 0; i < *seconds && diags_may_go_on(); i++) sleep_ticks(ticks_per_second);
  debug_printf(0, " OK\n");
}

// Tasks are woken for no reason: each must look at its own work, not at who woke it.
void cli_test_set_event_flag(uint32_t argc, char** argv) {
  constexpr uint64_t most_events = 32;
  const uint64_t event =
      argc == 1 ? cli_try_parse_number(argv[0]).value_or(most_events) : most_events;
  if (event >= most_events) {
    debug_printf(0, "   Usage:  test set_event_flag <event_flag_value>\n");
    return;
  }
  event_group* const groups[] = {&IoPathVars.parse_events, &IoPathVars.cmplt_events, &pal_events,
                                 &error_events, &Flush_Events};
  uint32_t status = 0;
  for (event_group* group : groups) {
    status |= OS_event_flags_set(group, static_cast<uint32_t>(event), event_set);
  }
  debug_printf(0, "OS_event_flags_set returned status=0x%X\n\n", status);
}

void cli_test_mem_defrag(uint32_t, char**) { debug_printf(0, "   OK\n"); }

void cli_test_lreq_sgl(uint32_t argc, char** argv) {
  constexpr uint64_t all_requests = 2;
  enum scope : uint32_t { scope_all = 0, scope_free = 1 };
  const std::optional<uint64_t> type =
      argc == 1 ? cli_try_parse_number(argv[0]) : std::optional<uint64_t>();
  if (!type) {
    debug_printf(0, " Usage: test lreq_sgl <type>.  type 1=free logicals, 2=all logicals\n");
    return;
  }
  check_sg_data(*type == all_requests ? scope_all : scope_free);
}

namespace {

// What "test alloc" has handed out and "test free" may take back, by the value that it printed.
struct taken_item {
  uint32_t type;  // index into resource_types
  void* value;
};
constexpr uint32_t most_taken_items = 256;
taken_item taken[most_taken_items];  // in use up to taken_count; the command line's own
uint32_t taken_count;

void* take_lpram(uint64_t size) { return __mem_alloc(LPRAM, false, size); }
void give_lpram(void* block) { __mem_free(LPRAM, block); }
// The host keeps the accounts of this pool: whether it has room shows only when somebody asks.
bool lpram_is_plenty() {
  constexpr uint64_t plenty = 4 << 20;
  void* const block = take_lpram(plenty);
  if (block) give_lpram(block);
  return block;
}

bool shram_is_plenty() { return SHRAM_Avail() > shram_size / 2; }

void* take_xrram(uint64_t sectors) {
  xrram_node* node = nullptr;
  XRRAM_Alloc_No_Wait(sectors, &node);
  return node;
}
void give_xrram(void* node) { XRRAM_Free(static_cast<xrram_node*>(node)); }
bool xrram_is_plenty() { return XRRAM_Largest_Free() > shared_memory.transfer_sectors / 2; }

void* take_lreq(uint64_t) { return lreq_alloc_no_wait(); }
void give_lreq(void* request) { lreq_free(static_cast<lreq_struct*>(request)); }
bool lreqs_are_plenty() { return lreq_free_count() > lreq_pool_records().size() / 2; }

void* take_preq(uint64_t) { return preq_alloc_no_wait(); }
void give_preq(void* request) { preq_free(static_cast<preq_struct*>(request)); }
bool preqs_are_plenty() {
  const size_t embedded = lreq_pool_records().size();
  return preq_free_count() > (preq_pool_records().size() - embedded) / 2;
}

struct resource_type {
  const char* name;
  void* (*take)(uint64_t quantity);  // never waits; null when there is not enough
  void (*give_back)(void* value);
  // Whether there is still enough for the rest of the stack, this command line included, which
  // waits for what it needs.
  bool (*is_plenty)();
  bool one_by_one;  // the quantity counts items, not their size
};
constexpr resource_type resource_types[] = {
    {"lpram", take_lpram, give_lpram, lpram_is_plenty, false},
    {"shram", SHRAM_Alloc_No_Wait, SHRAM_Free, shram_is_plenty, false},
    {"xrram", take_xrram, give_xrram, xrram_is_plenty, false},
    {"lreq", take_lreq, give_lreq, lreqs_are_plenty, true},
    {"preq", take_preq, give_preq, preqs_are_plenty, true}};

// The type and the number; none, with the usage, when the words make no sense.
struct resource_words {
  uint32_t type;
  uint64_t number;
};
std::optional<resource_words> parse_words(uint32_t argc, char** argv, const char* usage) {
  if (argc >= 2) {
    const auto type =
        std::ranges::find(resource_types, std::string_view(argv[0]),
                          [](const resource_type& row) -> std::string_view { return row.name; });
    const std::optional<uint64_t> number = cli_try_parse_number(argv[1]);
    if (type != std::end(resource_types) && number) {
      return resource_words{static_cast<uint32_t>(type - resource_types), *number};
    }
  }
  debug_printf(0, "   Usage:  test %s\n   where resource_type is one of:\n", usage);
  for (const resource_type& row : resource_types) debug_printf(0, "    %s\n", row.name);
  return {};
}

// False when there was too little to take, or no room to remember it.
bool take_one(uint32_t type, uint64_t quantity) {
  const resource_type& row = resource_types[type];
  void* value = taken_count < most_taken_items ? row.take(quantity) : nullptr;
  if (value && !row.is_plenty()) {
    row.give_back(value);
    value = nullptr;
  }
  if (row.take == take_xrram) {
    const auto* const node = static_cast<const xrram_node*>(value);
    debug_printf(0, " returned ptr=0x%p & index=0x%p\n", node ? node->start : nullptr, node);
  } else {
    debug_printf(0, " returned ptr=0x%p\n", value);
  }
  if (!value) return false;
  taken[taken_count++] = {type, value};
  return true;
}

}  // namespace

void cli_test_alloc(uint32_t argc, char** argv) {
  constexpr const char* usage = "alloc [resource_type] [quantity]";
  const std::optional<resource_words> words = parse_words(argc, argv, usage);
  if (!words || cli_refused_in_forced_context()) return;
  if (resource_types[words->type].one_by_one) {
    for (uint64_t i = 0; i < words->number && take_one(words->type, 1); i++) {
    }
  } else if (words->number == 0) {
    parse_words(0, nullptr, usage);
  } else {
    take_one(words->type, words->number);
  }
}

void cli_test_free(uint32_t argc, char** argv) {
  const std::optional<resource_words> words =
      parse_words(argc, argv, "free [resource_type] [memory_addr]");
  if (!words || cli_refused_in_forced_context()) return;
  const auto end = taken + taken_count;
  const auto item = std::find_if(taken, end, [&](const taken_item& each) {
    return each.type == words->type && reinterpret_cast<uintptr_t>(each.value) == words->number;
  });
  if (item == end) {
    debug_printf(0, "   'test alloc' hasn't handed that out\n");
    return;
  }
  resource_types[item->type].give_back(item->value);
  *item = taken[--taken_count];
  debug_printf(0, " OK\n");
}
