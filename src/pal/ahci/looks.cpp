#include "src/pal/ahci/looks.h"

#include <algorithm>

#include "src/pal/ahci/devices.h"
#include "src/pal/ahci/issue.h"
#include "src/pal/ahci/port.h"
#include "src/pal/ahci/recovery.h"

using namespace hba;

namespace {

bool wants_look(const AhciPort& port) {
  return port.implemented && (port.link_lost || (port.engine != port_state::stopped &&
                                                 port.engine != port_state::running));
}

int32_t time_until_look(const AhciPort& port) {
  return static_cast<int32_t>(port.look_at - OS_timestamp());
}

uint32_t pause_before_look(const AhciPort& port) {
  using namespace port_limits;
  const bool engine_comes_first =
      port.engine == port_state::stopping || port.engine == port_state::resetting;
  const bool may_be_quick = port.engine == port_state::start_pending;
  if (port.link_lost && !engine_comes_first)
    return std::clamp(patience_with_link(port), shortest_pause, longest_pause);
  if (!engine_comes_first && !may_be_quick) return longest_pause;
  return std::clamp(time_since(port.engine_since), shortest_pause, longest_pause);
}

// Without timers the adapter is disabled, or the host has refused them: then the visit once a
// second does their work.
void activate(timer_object* timer, int32_t time) {
  constexpr uint32_t microseconds = 1'000'000 / timestamps_per_second;
  if (timer && time != INT32_MAX) OS_timer_activate(timer, std::max(time, 1) * microseconds);
}

void reset_late_device(AhciPort& port) {
  AhciComReset(port);
  AhciFailAllCommands(port, SMGR_ERR_BUS_RESET, "CommandListTimerRoutine");
}

void finish_stop(AhciPort& port) {
  if (!engine_has_stopped(port)) {
    if (time_since(port.engine_since) >= port_limits::stop) reset_late_device(port);
    return;
  }
  enter_state(port, port_state::stopped);
  AhciStartPort(port);
}

// Together, their motors would draw too much current.
bool another_motor_starts(const AhciPort& port) {
  return std::ranges::any_of(port.state->ports, [](const AhciPort& other) {
    return other.spinning_up && time_since(other.coming_up_since) < port_limits::longest_pause;
  });
}

void give_up_start(AhciPort& port) {
  enter_state(port, port_state::stopped);
  port.start_failed |= port.coming_up;
  port.coming_up = port.spinning_up = false;
  if (port.pending_mask) reset_late_device(port);
}

void end_delay_of_commands(AhciPort& port) {
  if (static_cast<int32_t>(OS_timestamp() - port.delay_ends) < 0) return;
  AhciFailAllCommands(port, SMGR_ERR_SEL_TMO, "ComResetTimerRoutine2");
  if (!port.start_failed) port.delay_ends = OS_timestamp() + port_limits::delay;
}

void finish_start(AhciPort& port) {
  if (try_to_start(port)) return AhciIssuePending(port);
  // The link is back. If it goes now, while the device is still busy, that is news.
  if (port.link().up() && !(port.read(PxSERR) & DIAG_X)) port.device.link_is_due = false;
  if (must_spin_up(port)) return enter_state(port, port_state::spin_up_owed);
  if (!port.link().up()) {
    if (!link_is_still_due(port)) port.reported ? lose_link(port) : give_up_start(port);
  } else if (port.coming_up && time_since(port.coming_up_since) < port_limits::start) {
    end_delay_of_commands(port);
  } else if (time_since(port.engine_since) >= port_limits::busy) {
    give_up_start(port);
  }
}

void look_at(AhciPort& port, bool device_has_failed) {
  if (port.engine == port_state::resetting) return end_comreset(port);
  if (port.engine == port_state::stopping) return finish_stop(port);
  if (port.link_lost) return look_for_lost_link(port, device_has_failed);
  switch (port.engine) {
    case port_state::spin_up_owed:
      if (!another_motor_starts(port)) spin_up(port);
      break;
    case port_state::start_pending:
      finish_start(port);
      break;
    case port_state::comreset_owed:
      reset_late_device(port);
      break;
    default:
      break;
  }
}

bool has_settled(const AhciPort& port) {
  // A new link is about to interrupt.
  return !wants_look(port) && !(port.read(PxSERR) & DIAG_X);
}

void look_if_due(AhciPort& port, bool device_has_failed) {
  if (!port.state->enabled || !wants_look(port) || time_until_look(port) > 0) return;
  look_at(port, device_has_failed);
  if (wants_look(port) && time_until_look(port) <= 0) look_later(port);
  if (has_settled(port) || device_has_failed) port.awaited = false;
}

void run_timer(uintptr_t controller_index) {
  if (const state_in_use state(controller_index); state) look_at_due_ports(*state);
}

}  // namespace

void enter_state(AhciPort& port, port_state state) {
  port.engine = state;
  port.engine_since = OS_timestamp();
  if (wants_look(port)) look_later(port);
}

void look_later(AhciPort& port) {
  const auto pause = static_cast<int32_t>(pause_before_look(port));
  const int32_t time_left = time_until_look(port);
  if (time_left <= 0 || pause < time_left) port.look_at = OS_timestamp() + pause;
  set_timers(*port.state);
}

void set_timers(AhciPalState& state) {
  int32_t next_reset = INT32_MAX, next_other = INT32_MAX;
  for (const AhciPort& port : state.ports) {
    if (!wants_look(port)) continue;
    int32_t& next = port.engine == port_state::resetting ? next_reset : next_other;
    next = std::min(next, time_until_look(port));
  }
  activate(state.comreset_timer, next_reset);
  activate(state.command_list_timer, next_other);
}

void look_at_due_ports(AhciPalState& state) {
  const uint32_t failed = ports_of_failed_devices(state);
  for (AhciPort& port : state.ports) {
    if (!port.implemented) continue;
    with_adapter_lock(state, [&] { look_if_due(port, failed & bit(port.number)); });
  }
  spin_guard guard(state.lock);
  set_timers(state);
}

void ComResetTimerRoutine1(uintptr_t controller_index) { run_timer(controller_index); }
void CommandListTimerRoutine(uintptr_t controller_index) { run_timer(controller_index); }

void await_port(AhciPort& port) {
  port.awaited = true;
  port.awaited_since = OS_timestamp();
}

bool any_is_awaited(AhciPalState& state) {
  spin_guard guard(state.lock);
  if (!state.enabled) return false;
  bool any = false;
  for (AhciPort& port : state.ports) {
    if (!port.awaited) continue;
    port.awaited = !has_settled(port) && time_since(port.awaited_since) < port_limits::settling;
    any |= port.awaited;
  }
  return any;
}
