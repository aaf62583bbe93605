#include "src/bmic/flush_cache.h"

#include <algorithm>
#include <optional>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "project_ostrel/stop.h"
#include "src/bkgnd/pause.h"
#include "src/cache/cache.h"
#include "src/cache/host_requests.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/core/scatter_gather.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring.h"
#include "src/event/event_notifier.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/pal/device_table.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/unit_flush.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/host_io_drain.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/services_task.h"

namespace {

constexpr sense_code sense_data_lost = {sense_medium_error, 0x11};

enum power_action : uint8_t {
  // The operating system's.
  power_sleep = 2,
  power_hibernate = 3,
  power_shutdown = 4,
  power_reset = 5,
  power_off = 6,
  power_display_off = 8,
  // The host driver's own, known only by what they ask of the stack.
  power_stop_stack = 9,
  power_stop_stack_too = 16,
  power_first_adapter_stop = 17,
  power_last_adapter_stop = 21,
  power_restart_cache = 22,
  power_restart_cache_too = 23,
};

// A nonzero `shutdown_event` decides in place of the power action whether the drives' logs are
// saved and their motors stopped.
constexpr uint8_t last_event_that_saves_logs = 4;
constexpr uint8_t last_event_that_spins_down = 3;

constexpr bool ends_service(const flush_parameters& parameters) {
  return parameters.system_power_action || parameters.shutdown_event;
}
constexpr bool saves_logs(const flush_parameters& parameters) {
  if (parameters.shutdown_event) return parameters.shutdown_event <= last_event_that_saves_logs;
  return parameters.system_power_action >= power_sleep &&
         parameters.system_power_action <= power_off;
}
constexpr bool spins_down(const flush_parameters& parameters) {
  if (parameters.shutdown_event) return parameters.shutdown_event <= last_event_that_spins_down;
  return parameters.system_power_action == power_shutdown ||
         parameters.system_power_action == power_off;
}

// What the stack stops for, if it doesn't go on after the action.
constexpr std::optional<stop_for> final_stop(uint8_t action) {
  switch (action) {
    case power_shutdown:
    case power_reset:
    case power_off:
      return stop_for::shutdown;
    case power_stop_stack:
    case power_stop_stack_too:
      return stop_for::unload;
    default:
      return {};
  }
}

// Nothing but the drives' caches is to be written.
bool concerns_only_drives(const flush_parameters& parameters) {
  return !ends_service(parameters) && !parameters.disable_flag && !cache.flush_disable &&
         !cache_has(cache_write_configured);
}

// What is in the cache's memory isn't the cache's.
bool cache_is_not_ours() {
  return diags_retention_test_active || (!global_ris && cache_board_latched);
}

bool all_was_written() {
  stack_lock_guard lock;
  return cache.lines_perm_locked == 0;
}

// False when data stays in the cache.
bool flush_cache(const flush_parameters& parameters) {
  if (cache_is_not_ours()) return true;
  {
    stack_lock_guard lock;
    cache.flush_disable = parameters.disable_flag;
  }
  evaluate_cache_state();
  if (saves_logs(parameters)) mp_save_drive_log(MAX_BMIC_DRIVES);
  if (!cease_cache_activity(0)) return false;
  check_power_up_flush_complete();
  return all_was_written();
}

void stop_for_good(stop_for purpose) {
  debug_printf(0, "calling stop_background_ios, stop_all_threads, and stop_hal_adapter...\n");
  ciss_refuse_commands_for_good();
  event_notifiers_release(any_unit);
  stop_background_ios(purpose);
  stop_all_threads();
  stop_hal_adapter();
}

// host_resumes when the command came.
uint32_t resumes_before(const lreq_struct& request) {
  const ciss_cmd* const command = request.host_object.transport.data;
  return command ? command->resumes : host_resumes.number();
}

void stop_stack(uint8_t action, uint32_t resumes) {
  if (action >= power_first_adapter_stop && action <= power_last_adapter_stop) {
    debug_printf(0, "calling stop_hal_adapter for SPA=0x%x...\n", action);
    return stop_hal_adapter();
  }
  if (const std::optional<stop_for> purpose = final_stop(action)) return stop_for_good(*purpose);
  switch (action) {
    case power_sleep:
    case power_hibernate:
    case power_display_off:
      debug_printf(0, "calling stop_background_ios...\n");
      stop_background_ios(stop_for::sleep, resumes);
      break;
    case power_restart_cache:
    case power_restart_cache_too:
      init_cache_controller(0);
      break;
  }
}

}  // namespace

bool flush_ends_service(lreq_struct& request) {
  flush_parameters parameters = {};
  const auto length =
      static_cast<uint32_t>(std::min<uint64_t>(sizeof parameters, sg_data_length(request)));
  copy_sg_data(request, &parameters, length, 0, copy_from_list | copy_by_processor);
  return ends_service(parameters);
}

handler_result bmic_flush_dirty_cache_buffers(lreq_struct& request) {
  flush_parameters parameters;
  uint32_t fetched;
  if (!fetch_available(request, &parameters, sizeof parameters, fetched, sense_data_lost)) {
    return handler_result::done;
  }
  // Without data it is a plain flush, but an action that came in part could be another one.
  constexpr uint32_t needed = offsetof(flush_parameters, reserved);
  if (fetched && fetched < needed) return refuse(request, sense_data_lost);
  debug_printf(0, "bmic_flush_dirty_cache_buffers\n");
  cli_print_record(parameters);
  if (parameters.disable_flag > 1) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  if (IoPathVars.sas_io_is_halted) {
    // All was written before the sleep, and by now the disks may be without power.
    stop_stack(parameters.system_power_action, resumes_before(request));
    return all_was_written() ? good(request) : refuse(request, sense_data_lost);
  }
  if (concerns_only_drives(parameters)) {
    flush_everything(request);
    return handler_result::kept;
  }
  return flush_for_host(request, parameters);
}

handler_result flush_for_host(lreq_struct& request, const flush_parameters& parameters) {
  service_state& task_management = services[service_task_management];
  const bool pause_service =
      task_management.descriptor->flags & service_stops_for_flush && task_management.running;
  if (pause_service) service_stop(task_management);
  kivo_polling_pause();

  // What a write leaves in a drive's cache after the flush would go with the drive's power.
  const host_io_drain drain(&request, cached_writes::keep);
  const bool flushed = flush_cache(parameters) && drain.is_at_rest();
  flush_everything_and_wait(request);
  if (!flushed) refuse(request, sense_data_lost);

  kivo_polling_enable();
  if (pause_service) service_restart(service_task_management, 60000);
  // The background would wake the drives that are spun down, and go on beyond the position that is
  // kept. A sleep has a pause of its own.
  std::optional<background_rest> background;
  const bool is_final = final_stop(parameters.system_power_action).has_value();
  if (!drain.is_at_rest() && !is_final) return handler_result::done;
  if (spins_down(parameters) || is_final) background.emplace();
  if (is_final) keep_background_progress();
  if (spins_down(parameters)) spin_down_internal_drives_for_host();
  // Even when data could not be written: the system goes down anyway.
  stop_stack(parameters.system_power_action, resumes_before(request));
  return handler_result::done;
}
