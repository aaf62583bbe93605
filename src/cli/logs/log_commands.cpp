#include "src/cli/logs/log_commands.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/core_commands.h"
#include "src/cli/logs/malloc_log.h"
#include "src/cli/logs/request_log.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/core/scatter_gather.h"
#include "src/parse/command_handler.h"
#include "src/resource/lreq.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t pool_filters = io_log_shram_only | io_log_lpram_only | io_log_xrram_only;
constexpr uint32_t kept_flags = io_log_lreq_wrap | io_log_lreq_pres | io_log_preq_wrap |
                                io_log_preq_pres | io_log_trace_mask_pres | io_log_dma_wrap |
                                io_log_dma_pres | io_log_malloc_pres | pool_filters;
static_assert(kept_flags == 0x01C26266);

bool refused() {
  if (!cli_refused_in_forced_context()) return false;
  debug_printf(0, "can't start logging from ISR context\n");
  return true;
}

// False when they couldn't be saved.
bool store_boot_settings(const io_logging_params& settings) {
  io_logging_params& stored = local_nvram_image.logging;
  const bool have_changed = memcmp(&stored, &settings, sizeof settings) != 0;
  stored = settings;
  static bool were_saved = true;
  const bool are_saved = save_setting(have_changed, were_saved);
  debug_printf(0, "Logging settings for next reboot\n");
  cli_print_record(stored);
  return are_saved;
}

// What "log lreq", "log preq" and "log dma" understand.
struct log_request {
  bool persistent = false;  // for the next start, not for now
  uint32_t entries = 0;
  bool wraps = false;
  log_limits limits;
  watched_word watch;
};

bool take_latency(std::string_view option, std::string_view prefix, log_request& request) {
  if (!option.starts_with(prefix)) return false;
  request.limits.max_latency =
      static_cast<uint32_t>(cli_parse_number(option.data() + prefix.size()));
  return true;
}

void take_wrap_option(const char* word, log_request& request) {
  const std::string_view option = word;
  request.wraps = option.starts_with("wrap");
  if (take_latency(option, "wrap:max_lat_lockup=", request)) request.limits.locks_up = true;
  take_latency(option, "wrap:max_lat=", request);
  request.limits.stops_at_fatal = option == "wrap:fatal";
}

// The word is read at every completion, so only memory of the stack will do.
bool take_watch(const char* word, watched_word& watch) {
  const std::optional<uint64_t> number = cli_try_parse_number(word);
  const uint64_t address = number.value_or(0) & ~uint64_t{3};
  if (!number || !cli_can_show(address, sizeof(uint32_t))) return false;
  watch.address = reinterpret_cast<const volatile uint32_t*>(address);
  bounded_snprintf(watch.name, sizeof watch.name, "%s", word);
  return true;
}

// None: the words make no sense.
std::optional<log_request> parse_request(uint32_t argc, char** argv) {
  log_request request;
  if (argc != 0 && strcmp(argv[0], "persistent") == 0) {
    request.persistent = true;
    argc--;
    argv++;
    if (argc != 0 && strcmp(argv[0], "stop") == 0) return request;
  }
  const std::optional<uint64_t> entries =
      argc != 0 ? cli_try_parse_number(argv[0]) : std::optional<uint64_t>();
  if (!entries) return {};
  request.entries =
      capped_log_size(static_cast<uint32_t>(std::min<uint64_t>(*entries, UINT32_MAX)));
  if (argc > 1) take_wrap_option(argv[1], request);
  if (argc > 2 && !take_watch(argv[2], request.watch)) return {};
  return request;
}

// Sets the flags of a log for the next start, and returns its size there.
uint32_t set_boot_flags(io_logging_params& settings, const log_request& request, uint32_t at_boot,
                        uint32_t wraps) {
  settings.flags &= ~(at_boot | wraps);
  if (request.entries) settings.flags |= request.wraps ? at_boot | wraps : at_boot;
  return request.entries;
}

void cli_log_lreq(uint32_t argc, char** argv) {
  if (refused()) return;
  const std::optional<log_request> request = parse_request(argc, argv);
  if (!request) {
    debug_printf(0,
                 "   Usage:  log lreq <request_count> [wrap[:max_lat[_lockup]=#]|[fatal]] "
                 "[&global_var]\n");
    debug_printf(0,
                 "   Usage:  log lreq persistent <request_count> [wrap[:max_lat[_lockup]=#]] "
                 "[&global_var]\n");
    debug_printf(0, "   Usage:  log lreq persistent stop\n");
    debug_printf(0, "Adding persistent makes the logging start on the next reboot\n");
    return;
  }
  if (!request->persistent) {
    cli_log_lreq_start(request->entries, request->wraps, request->limits, request->watch);
    return;
  }
  io_logging_params settings = local_nvram_image.logging;
  settings.lreq_num_entries =
      set_boot_flags(settings, *request, io_log_lreq_pres, io_log_lreq_wrap);
  store_boot_settings(settings);
}

void cli_log_preq(uint32_t argc, char** argv) {
  if (refused()) return;
  const std::optional<log_request> request = parse_request(std::min(argc, 3u), argv);
  if (!request || request->watch.address || request->limits.stops_at_fatal) {
    debug_printf(0, "   Usage:  log preq <request_count> [wrap[:max_lat[_lockup]=#]]\n");
    debug_printf(0, "   Usage:  log preq persistent <request_count> [wrap[:max_lat[_lockup]=#]]\n");
    debug_printf(0, "   Usage:  log preq persistent stop\n");
    return;
  }
  if (!request->persistent) {
    cli_log_preq_start(request->entries, request->wraps, request->limits);
    return;
  }
  io_logging_params settings = local_nvram_image.logging;
  settings.preq_num_entries =
      set_boot_flags(settings, *request, io_log_preq_pres, io_log_preq_wrap);
  store_boot_settings(settings);
}

void cli_log_dma(uint32_t argc, char** argv) {
  if (refused()) return;
  const std::optional<log_request> request = parse_request(argc, argv);
  if (!request || request->watch.address) {
    debug_printf(0, "   Usage:  log dma <request_count> [wrap]\n");
    debug_printf(0, "   Usage:  log dma persistent <request_count> [wrap]\n");
    debug_printf(0, "   Usage:  log dma persistent stop\n");
    return;
  }
  if (!request->persistent) {
    cli_log_dma_start(request->entries, request->wraps);
    return;
  }
  io_logging_params settings = local_nvram_image.logging;
  settings.dma_num_entries = set_boot_flags(settings, *request, io_log_dma_pres, io_log_dma_wrap);
  store_boot_settings(settings);
}

uint32_t boot_flags_of(const malloc_log_params& params) {
  uint32_t flags = io_log_malloc_pres;
  if (params.unfreed_memory) flags |= io_log_unfreed_memory;
  if (params.shram_only) return flags | io_log_shram_only;
  if (params.lpram_only) return flags | io_log_lpram_only;
  return params.xrram_only ? flags | io_log_xrram_only : flags;
}

malloc_log_params malloc_params_of(const io_logging_params& settings) {
  const auto has = [&](uint32_t flag) -> uint8_t { return (settings.flags & flag) != 0; };
  return {.log_size = settings.malloc_num_entries,
          .persistent = 0,
          .unfreed_memory = has(io_log_unfreed_memory),
          .shram_only = has(io_log_shram_only),
          .lpram_only = has(io_log_lpram_only),
          .xrram_only = has(io_log_xrram_only)};
}

void cli_log_malloc(uint32_t argc, char** argv) {
  malloc_log_params params = {};
  if (cli_parse_params_usage(argc, argv, params,
                             "log malloc [log_size=#] [persistent=1] [unfreed_memory=1]",
                             false) != 0) {
    debug_printf(0,
                 "Setting persistent will use the specified settings on reboot, to clear use 'log "
                 "malloc persistent=1'\n");
    debug_printf(0,
                 "Setting unfreed_memory to 1 will enable logging of non-freed memory "
                 "allocations\n");
    return;
  }
  if (refused()) return;
  params.log_size = capped_log_size(params.log_size);
  if (params.unfreed_memory) {
    constexpr uint32_t most_entries = 100000;
    debug_printf(0,
                 "   defaulting to max length %u to ensure unfreed memory logging is effective\n",
                 most_entries);
    params.log_size = most_entries;
  }
  if (params.persistent) {
    io_logging_params settings = local_nvram_image.logging;
    settings.flags &= ~(io_log_malloc_pres | io_log_unfreed_memory | pool_filters);
    if (params.log_size) settings.flags |= boot_flags_of(params);
    settings.malloc_num_entries = params.log_size;
    store_boot_settings(settings);
  }
  cli_log_malloc_start(params);
}

void cli_log_all(uint32_t, char**) {
  char entries[] = "1024", wrap[] = "wrap", malloc_size[] = "log_size=1024";
  char* words[] = {entries, wrap};
  char* malloc_words[] = {malloc_size};
  debug_printf(0, "\n### 'log lreq %s %s' ###\n", entries, wrap);
  cli_log_lreq(2, words);
  debug_printf(0, "\n### 'log preq %s %s' ###\n", entries, wrap);
  cli_log_preq(2, words);
  debug_printf(0, "\n### 'log malloc %s' ###\n", malloc_size);
  cli_log_malloc(1, malloc_words);
  debug_printf(0, "\n### 'log dma %s %s' ###\n", entries, wrap);
  cli_log_dma(2, words);
}

void stop_all_logs() {
  stop_lreq_log();
  stop_preq_log();
  cli_log_malloc_stop();
  stop_dma_log();
}

void free_all_logs() {
  free_lreq_log();
  free_preq_log();
  cli_log_malloc_free();
  free_dma_log();
}

void cli_log_stop(uint32_t, char**) {
  if (!refused()) stop_all_logs();
}

void cli_log_deallocate(uint32_t, char**) {
  if (!refused()) free_all_logs();
}

void show_logs(uint32_t flags) {
  if (flags & io_log_lreq_show) cli_show_lreq(0, nullptr);
  if (flags & io_log_preq_show) cli_show_preq(0, nullptr);
  if (flags & io_log_dma_show) cli_show_dma(0, nullptr);
  if (flags & io_log_malloc_show && cli_log_malloc_stop() == 0) show_malloc();
}

bool cli_log_apply_params(io_logging_params settings) {
  const uint32_t flags = settings.flags;
  show_logs(flags);
  if (flags & io_log_stop) stop_all_logs();
  if (flags & io_log_deallocate) free_all_logs();

  if (flags & io_log_lreq) cli_log_lreq_start(settings.lreq_num_entries, flags & io_log_lreq_wrap);
  if (flags & io_log_preq) cli_log_preq_start(settings.preq_num_entries, flags & io_log_preq_wrap);
  if (flags & io_log_dma) cli_log_dma_start(settings.dma_num_entries, false);
  if (flags & io_log_malloc) cli_log_malloc_start(malloc_params_of(settings));

  // A log that isn't wanted at the next start leaves nothing in the settings for it.
  const auto size_at_boot = [&](uint32_t at_boot, uint32_t wraps, uint32_t entries) {
    if (flags & at_boot) return capped_log_size(entries);
    settings.flags &= ~wraps;
    return 0u;
  };
  settings.lreq_num_entries =
      size_at_boot(io_log_lreq_pres, io_log_lreq_wrap, settings.lreq_num_entries);
  settings.preq_num_entries =
      size_at_boot(io_log_preq_pres, io_log_preq_wrap, settings.preq_num_entries);
  settings.dma_num_entries =
      size_at_boot(io_log_dma_pres, io_log_dma_wrap, settings.dma_num_entries);
  settings.malloc_num_entries = size_at_boot(io_log_malloc_pres, 0, settings.malloc_num_entries);
  settings.flags &= kept_flags;
  return store_boot_settings(settings);
}

void cli_log_boot_logging_set(uint32_t argc, char** argv) {
  if (refused()) return;
  io_logging_params settings = {};
  if (cli_parse_params_usage(argc, argv, settings, "log boot_logging set", false) != 0) return;
  cli_log_apply_params(settings);
}

void cli_log_boot_logging_stop(uint32_t, char**) {
  if (refused()) return;
  cli_log_apply_params({.flags = io_log_stop | io_log_deallocate | io_log_trace_mask_default});
}

struct [[gnu::packed]] logging_status {
  io_logging_params at_boot;
  io_logging_params now;
  uint64_t trace_mask;
};
static_assert(sizeof(logging_status) == 64);

logging_status current_status() {
  logging_status status = {
      .at_boot = local_nvram_image.logging, .now = {}, .trace_mask = IoPathVars.trace_mask};
  io_logging_params now = {};
  describe_request_logs(now);
  now.malloc_num_entries = malloc_log_size();
  if (now.malloc_num_entries) now.flags |= io_log_malloc;
  status.now = now;
  return status;
}

void cli_log_boot_logging_show(uint32_t, char**) {
  if (refused()) return;
  const logging_status status = current_status();
  debug_printf(0, "Boot Logging Settings:\n");
  cli_print_record(status.at_boot);
  debug_printf(0, "Current Logging Settings:\n");
  cli_print_record(status.now);
  debug_printf(0, "  Mask for enabling trace log      = 0x%016llx\n", +status.trace_mask);
}

constexpr cli_cmd_entry log_commands[] = {
    {"log", "boot_logging", "set", cli_log_boot_logging_set, "Set the IO logging params directly"},
    {"log", "boot_logging", "stop", cli_log_boot_logging_stop,
     "Stop logging and updating trace mask on reboot"},
    {"log", "boot_logging", "show", cli_log_boot_logging_show,
     "Show the status of logging on boot"},
    {"log", nullptr, "lreq", cli_log_lreq, "log logical requests"},
    {"log", nullptr, "preq", cli_log_preq, "log physical requests"},
    {"log", nullptr, "malloc", cli_log_malloc, "log malloc"},
    {"log", nullptr, "dma", cli_log_dma, "log dma"},
    {"log", nullptr, "all", cli_log_all, "log all"},
    {"log", nullptr, "stop", cli_log_stop, "Stop all logging"},
    {"log", nullptr, "deallocate", cli_log_deallocate, "Deallocate all logs"},
};

}  // namespace

void cli_log_register() {
  cli_register_commands(log_commands);
  request_logs_init();
  malloc_log_init();
}

void start_boot_logging() {
  const io_logging_params settings = local_nvram_image.logging;
  const uint32_t flags = settings.flags;
  if (flags & io_log_lreq_pres) {
    cli_log_lreq_start(settings.lreq_num_entries, flags & io_log_lreq_wrap);
  }
  if (flags & io_log_preq_pres) {
    cli_log_preq_start(settings.preq_num_entries, flags & io_log_preq_wrap);
  }
  if (flags & io_log_dma_pres) cli_log_dma_start(settings.dma_num_entries, false);
  if (flags & io_log_malloc_pres) cli_log_malloc_start(malloc_params_of(settings));
}

bool cli_log_host_set(lreq_struct& request) {
  io_logging_params settings;
  if (!fetch(request, settings)) return false;
  debug_printf(0, "Host turned on logging\n");
  cli_print_record(settings);
  settings.flags = __builtin_bswap32(settings.flags);
  settings.lreq_num_entries = __builtin_bswap32(settings.lreq_num_entries);
  settings.preq_num_entries = __builtin_bswap32(settings.preq_num_entries);
  settings.dma_num_entries = __builtin_bswap32(settings.dma_num_entries);
  settings.malloc_num_entries = __builtin_bswap32(settings.malloc_num_entries);
  return cli_log_apply_params(settings);
}

bool cli_log_host_get(lreq_struct& request) {
  logging_status status = current_status();
  status.at_boot.trace_mask = __builtin_bswap64(status.at_boot.trace_mask);
  status.now.trace_mask = __builtin_bswap64(status.now.trace_mask);
  const auto length =
      static_cast<uint32_t>(std::min<uint64_t>(sizeof status, sg_data_length(request)));
  return copy_sg_data(request, &status, length, 0, copy_to_list | copy_by_processor) == 0;
}

void cli_log_host_show(const lreq_struct&, const void* data, uint32_t size) {
  cli_print_record(data, size, field_table<logging_status>::rows, 0, false);
}
