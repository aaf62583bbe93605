#include "src/bkgnd/scheduler.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/drive/common/monitoring.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/io_path.h"

interlocked<uint8_t> sa_safe_to_run;
interlocked<uint32_t> surface_wait_remaining;
uint8_t cascaded_rebuild_active;
uint32_t cascaded_rebuild_state = cascaded_rebuild_when_idle;

namespace {

uint32_t last_surface_step_time;
uint32_t last_long_step_time;  // of a rebuild or a transformation

struct host_load {
  uint32_t now;
  uint32_t idle_ticks;
  bool has_requests() const { return outstanding_logical_io() != 0; }
  bool is_quiet() const { return idle_ticks != 0 || !has_requests(); }
};

// At priority 0 the host goes first. Under a steady load it never rests, and yet the work has to
// end.
bool long_operation_may_go_on(uint8_t priority, const host_load& host) {
  constexpr uint32_t longest_wait = ticks_per_second / 5;
  return priority != 0 || host.is_quiet() || host.now - last_long_step_time >= longest_wait;
}

bool monitoring_may_run(bool force, bool host_is_idle, const host_load& host) {
  if (mp_log_busy || monitor_insert_countdown) return false;
  return force || (host_is_idle && !host.has_requests());
}

void monitor_drives() {
  drive_monitor_pass();
  last_monitor_pass_time = OS_time_get();
}

bool rebuild_may_run(const host_load& host) {
  if (IoPathVars.rebuild_running) return long_operation_may_go_on(ris_rebuild_priority(), host);
  if (!rebuild_needed && !rebuild_units_to_check) return false;
  return !(IoPathVars.more_cfg_flags & manual_rebuild_mode) || manual_rebuild_forced;
}

bool transformation_may_run(const host_load& host) {
  if (expand_waits_for_drives()) return false;
  if (IoPathVars.expand_running) return long_operation_may_go_on(ris_expand_priority(), host);
  return IoPathVars.expand_needed && !expand_disable_code;
}

void choose_rebuild_size(const host_load& host) {
  switch (cascaded_rebuild_state) {
    case cascaded_rebuild_on:
      cascaded_rebuild_active = 1;
      break;
    case cascaded_rebuild_off:
      cascaded_rebuild_active = 0;
      break;
    default:
      cascaded_rebuild_active = host.idle_ticks != 0;
  }
}

using operation = void (*)();

// All but surface analysis, in the order of their urgency; null when none is due.
operation due_operation(bool force_monitor, const host_load& host) {
  if (expand_step_forced) return expand_step;
  if ((monitor_pass_after_hotplug || monitor_pass_in_progress) &&
      monitoring_may_run(force_monitor, host.idle_ticks > 1, host)) {
    return monitor_drives;
  }
  if (seek_test_active) return drive_seek_test;
  // Nobody can tell how long a transformation will wait. Once it goes on, a rebuild that has begun
  // meanwhile comes first.
  if (!IoPathVars.expand_running || expand_waits_for_drives() || IoPathVars.rebuild_running) {
    choose_rebuild_size(host);
    if (rebuild_may_run(host)) return rebuild;
  }
  if (!IoPathVars.rebuild_running && transformation_may_run(host)) return expand_step;
  if (monitor_pass_due && monitoring_may_run(force_monitor, host.idle_ticks > 0, host)) {
    return monitor_drives;
  }
  return nullptr;
}

// Beside a working host the scan gets a twenty-fifth of the time. Rotating disks have to seek for
// each of its turns, so these are seldom, and long. `delay` is in tenths of a second.
void take_surface_turn(uint32_t now, uint32_t delay) {
  constexpr uint32_t share = 25, longest_turn = ticks_per_second;
  const uint32_t rested = std::min(now - last_surface_step_time, delay * ticks_per_second / 10);
  const uint32_t ticks = std::min(rested, share * longest_turn);
  const uint32_t length = ticks * (timestamps_per_second / ticks_per_second) / share;
  const uint32_t begin = OS_timestamp();
  do {
    surface_step(now, surface_step_size::many_pieces);
  } while (OS_timestamp() - begin < length && surface_is_running() && !bkgnd_is_asked_to_pause());
}

// False: it is to wait.
bool analyse_surface(uint32_t now, const host_load& host) {
  const uint32_t delay = ris_surface_time_delay();
  const uint32_t idle = host.idle_ticks * 10 / ticks_per_second;
  const bool off = delay == 0 || IoPathVars.diags_options & diags_no_surface_analysis ||
                   IoPathVars.abnormal_volume_state;
  sa_safe_to_run = !off && (delay == 1 || surface_analysis_is_due(now, delay, idle));
  surface_wait_remaining = off || sa_safe_to_run ? 0 : delay - idle;
  if (!sa_safe_to_run) return false;
  if (!IoPathVars.expand_needed) {
    if (host.idle_ticks == 0 && !IoPathVars.rebuild_running) {
      take_surface_turn(now, delay);
    } else {
      surface_step(now, surface_step_size::one_piece);
    }
    last_surface_step_time = OS_time_get();
  }
  return true;
}

}  // namespace

bool surface_analysis_is_due(uint32_t now, uint32_t delay, uint32_t idle) {
  stack_lock_guard lock;
  if (idle > delay || (sa.initialization_pass && idle >= 1)) return true;
  const uint32_t hours = surface_scan_hour_seconds() * ticks_per_second;
  const uint32_t since_scan = now - sa.last_scan_completion_time;
  constexpr uint32_t usual_delay = 30;
  if (delay == usual_delay && since_scan > 48 * hours && idle > 720 * hours / since_scan) {
    return true;
  }
  // A host that is never quiet and shut down every evening would put off a due pass for ever.
  constexpr uint32_t longest_initialisation_delay = 30;
  const uint32_t since_step = (now - last_surface_step_time) * 10 / ticks_per_second;
  if (sa.initialization_pass) return since_step >= std::min(delay, longest_initialisation_delay);
  return since_step >= delay && (since_scan > 72 * hours || surface_pass_is_due());
}

bool bkgnd_schedule_step(uint32_t now, bool force_monitor, uint32_t idle_ticks) {
  const host_load host = {now, idle_ticks};
  if (const operation run_step = due_operation(force_monitor, host)) {
    if (run_step == rebuild || run_step == expand_step) last_long_step_time = now;
    run_step();
    return true;
  }
  if (!analyse_surface(now, host)) return false;
  return surface_is_running();
}
