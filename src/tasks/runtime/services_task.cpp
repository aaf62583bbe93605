/*
 * Runs the periodic functions of the services from one task loop. A start marks the service as
 * running under a lock, announces it at once or leaves that to the loop after a delay, and then
 * wakes the loop. The loop serves one service after the other and sleeps for the shortest time
 * that was asked for, though not less than a second unless its event comes. Callers and loop share
 * the states in services, and running decides whether the loop looks at the rest of a state.
 */
#include "src/tasks/runtime/services_task.h"

#include <algorithm>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/task_management/task_management.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr service_desc task_management = {
    .name = "Task Management", .flags = 0, .period = 100, .periodic = tmf_service_tick};

// Keeps starts and stops apart. The SERVICES task reads and ends a delay without it.
spin_lock services_lock;

}  // namespace

event_group services_events;
service_state services[service_count] = {
    {.descriptor = &task_management, .id = service_task_management, .disable_mask = 0x80}};

namespace {

bool disabled_in_nvram(const service_state& state) {
  return local_nvram_image.service_flags & state.disable_mask;
}

// Only set_running makes the parameters valid, so a restart is refused until the service has been
// started once.
bool service_start_allowed(const service_state& state) {
  const char* name = state.descriptor->name;
  if (!state.params_valid) {
    debug_printf(0, "Start parameters are unavailable for %s\n", name);
    return false;
  }
  if (!disabled_in_nvram(state)) return true;
  debug_printf(0, "Skipping %sstart of service %u %s, disabled in nvram\n",
               state.first_start ? "" : "re", state.id, name);
  return false;
}

void announce(void (*hook)(service_state&), service_state& state, const char* text) {
  if (hook) {
    hook(state);
  } else {
    debug_printf(0, text, state.descriptor->name);
  }
}

// After a delay this runs in the SERVICES task and tests the NVRAM bit again. A refusal clears
// running, so that a later start can try anew.
int32_t service_announce_start(service_state& state) {
  if (!service_start_allowed(state)) {
    state.running = 0;
    return -1;
  }
  const service_desc& service = *state.descriptor;
  if (state.first_start) {
    announce(service.start, state, "  %s has started\n");
  } else {
    announce(service.restart, state, "  %s is restarted\n");
  }
  state.first_start = 0;
  return 0;
}

// False when the service runs already.
bool set_running(service_state& state, uint32_t delay) {
  spin_guard lock(services_lock);
  if (state.running) return false;
  // Stays set until a start is announced: a service stopped during its first delay still counts as
  // new next time.
  state.first_start |= !state.params_valid;
  state.params_valid = 1;
  state.delay = delay;
  state.delay_start = OS_time_get();
  state.delay_pending = delay != 0;
  // Last: from here on the SERVICES task reads the rest.
  state.running = 1;
  return true;
}

// Does nothing while the service runs.
int32_t start_now_or_later(service_state& state, uint32_t delay_ms) {
  // In ticks of 10 ms, rounded down: 250 gives 25, but 9 gives 0 and starts the service in the
  // caller's thread.
  const uint32_t delay = delay_ms / 10;
  if (!set_running(state, delay)) return 0;
  const int32_t result = delay ? 0 : service_announce_start(state);
  // The task may already sleep for longer than the delay.
  OS_event_flags_set(&services_events, event_services, event_set);
  // SERVICES is created suspended, so the first start of a service has to set it going.
  task_resume(task_SERVICES);
  return result;
}

// Does what is due and returns the ticks until there is more to do.
uint32_t serve(service_state& state) {
  constexpr uint32_t nothing_to_do = 1000;
  const service_desc& service = *state.descriptor;
  if (!state.running) return nothing_to_do;
  if (service.ready && !service.ready(state)) return nothing_to_do;

  const uint32_t now = OS_time_get();
  if (state.delay_pending) {
    // Unsigned, so it stays right when the tick counter wraps. With a delay of 25 begun at 100, a
    // pass at 110 returns 15.
    const uint32_t waited = now - state.delay_start;
    if (waited < state.delay) return state.delay - waited;
    state.delay_pending = 0;
    if (service_announce_start(state)) return nothing_to_do;
  }
  const uint32_t elapsed = now - state.last_run_ticks;
  if (elapsed < service.period) return service.period - elapsed;
  service.periodic(service.period, state, elapsed);
  // The time from before the call, so the run itself counts towards the next period.
  state.last_run_ticks = now;
  return service.period;
}

}  // namespace

void services_initialize() { OS_spin_lock_init(&services_lock); }

void services_task(uintptr_t) {
  while (!task_should_exit()) {
    uint32_t wait = 1000;
    for (service_state& state : services) wait = std::min(wait, serve(state));
    uint32_t seen;
    OS_event_flags_get(&services_events, event_services, event_wait_main, &seen,
                       std::max(wait, ticks_per_second));
  }
}

void service_start(uint32_t index, uint32_t delay_ms) {
  if (index >= service_count) {
    debug_printf(0, "Attempting to start unsupported service index %u\n", index);
    return;
  }
  service_state& state = services[index];
  if (disabled_in_nvram(state)) {
    debug_printf(0, "Skipping start of service %u %s, disabled in nvram\n", index,
                 state.descriptor->name);
    return;
  }
  start_now_or_later(state, delay_ms);
}

int32_t service_restart(uint32_t index, uint32_t delay_ms) {
  if (index >= service_count || !service_start_allowed(services[index])) return -1;
  return start_now_or_later(services[index], delay_ms);
}

void service_stop(service_state& state) {
  // The hook is called while running is still set, so a start made from it does nothing.
  announce(state.descriptor->stop, state, "  %s is stopped\n");
  spin_guard lock(services_lock);
  state.running = 0;
}
