#include "src/tasks/runtime/services_cli.h"

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/command_groups.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/tasks/runtime/services_task.h"

namespace {

const char* running_text(const service_state& state) {
  return state.running ? "Running" : "Stopped";
}

void show(uint32_t, char**) {
  for (const service_state& state : services) {
    const bool disabled = local_nvram_image.service_flags & state.disable_mask;
    debug_printf(0, "%u) %s -- %s %s\n", state.id, state.descriptor->name, running_text(state),
                 disabled ? "(NVRAM Disable)" : "");
  }
}

// The service that the only argument names. Null, and told, when there is none.
service_state* find_service(uint32_t argc, char** argv, const char* command) {
  if (argc != 1 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "   Usage: services %s <service id>\n", command);
    return nullptr;
  }
  const uint64_t index = cli_parse_number(argv[0]);
  if (index < service_count) return &services[index];
  debug_printf(0, "Unsupported service index %s\n", argv[0]);
  return nullptr;
}

void start(uint32_t argc, char** argv) {
  if (argc == 0 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "   Usage: services start <service id> [time_s] [params]\n");
    return show(0, nullptr);
  }
  const uint32_t index = cli_parse_number(argv[0]);
  const bool delayed = argc > 1 && argv[1][0] >= '0' && argv[1][0] <= '9';
  const uint32_t seconds = delayed ? cli_parse_number(argv[1]) : 0;
  debug_printf(0, "Starting service %u with delay time:%us\n", index, seconds);

  constexpr field_desc no_parameters[] = {{}};
  const uint32_t used = delayed ? 2 : 1;
  if (cli_parse_params_usage(argc - used, argv + used, nullptr, 0, no_parameters,
                             "services start <service id> [time_s]", false)) {
    return;
  }
  service_start(index, seconds * 1000);
}

void restart(uint32_t argc, char** argv) {
  if (argc != 1 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "   Usage: services restart <service id>\n");
    return;
  }
  const uint32_t index = cli_parse_number(argv[0]);
  if (service_restart(index, 0)) debug_printf(0, "Failed to restart service %u\n", index);
}

void stop(uint32_t argc, char** argv) {
  service_state* state = find_service(argc, argv, "stop");
  if (!state) return;
  if (state->running) {
    service_stop(*state);
  } else {
    debug_printf(0, "Service %d is already stopped\n", state->id);
  }
}

void set_disabled(const service_state& state, bool disabled, const char* failure) {
  stack_lock_guard lock;
  if (disabled) {
    local_nvram_image.service_flags |= state.disable_mask;
  } else {
    local_nvram_image.service_flags &= ~state.disable_mask;
  }
  if (save_local_nvram(local_nvram_image) == 0) log_error(failure);
}

void enable(uint32_t argc, char** argv) {
  const service_state* state = find_service(argc, argv, "enable");
  if (state) set_disabled(*state, false, "persistent service update");
}

void disable(uint32_t argc, char** argv) {
  const service_state* state = find_service(argc, argv, "disable");
  if (state) set_disabled(*state, true, "Persistent service update");
}

void status(uint32_t argc, char** argv) {
  service_state* state = find_service(argc, argv, "status");
  if (!state) return show(0, nullptr);
  debug_printf(0, "%s is %s\n", state->descriptor->name, running_text(*state));
  debug_printf(0, "  NVRAM Bitmap: 0x%x\n", state->disable_mask);
  debug_printf(0, "  last_run_ticks: 0x%x\n", state->last_run_ticks);
  if (state->descriptor->status) state->descriptor->status(*state);
}

constexpr cli_cmd_entry commands[] = {
    {"services", nullptr, "show", show, "Show all services"},
    {"services", nullptr, "start", start, "Start service"},
    {"services", nullptr, "restart", restart, "Restart service"},
    {"services", nullptr, "stop", stop, "Stop service"},
    {"services", nullptr, "enable", enable, "Enable service in NVRAM"},
    {"services", nullptr, "disable", disable, "Disable service in NVRAM"},
    {"services", nullptr, "status", status, "Show status of service"},
};

}  // namespace

void services_cli_register() { cli_register_commands(commands); }
