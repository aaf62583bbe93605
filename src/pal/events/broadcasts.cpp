#include "src/pal/events/broadcasts.h"

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/monitoring.h"
#include "src/event/event_log.h"

namespace {

constexpr event_code controller_events[] = {
    event_of_root(0, 0), event_of_root(0, 3), event_of_root(0, 1),
    event_of_root(0, 2), event_of_root(0, 6), event_of_root(0, 7),
    event_of_root(0, 8), event_of_root(1, 0), event_of_root(1, 1),
};
static_assert(std::size(controller_events) ==
              pal_event_last_of_controller - pal_event_first_of_controller + 1);
constexpr event_code event_rf_mode_changed = event_of_root(0, 4);
constexpr event_code event_bae = event_of_root(0, 5);
constexpr event_code event_rf_timeout = event_of_root(2, 0);

event_code host_event_of(const PALMGR_EVT& event) {
  if (event.type == pal_event_bae) return event_bae;
  if (event.type != pal_event_rf_mode) {
    return controller_events[event.type - pal_event_first_of_controller];
  }
  const bool timed_out = event.detail.phy.flags & phy_event_start && event.detail.phy.phy != 0;
  return timed_out ? event_rf_timeout : event_rf_mode_changed;
}

}  // namespace

bool broadcasts_are_reported() {
  return in_switch_mode() ||
         local_nvram_image.hal.more_nvram_flags & more_nvram_flag_notify_on_broadcast_events;
}

void handle_broadcast(const PALMGR_EVT& event) {
  if (event.type == pal_event_bae) {
    if (in_hd_cert_mode()) debug_printf(0, "BAE occurred\n");
    stack_lock_guard lock;
    mp_status |= mp_status_bae;
  }
  if (broadcasts_are_reported()) _log_event(host_event_of(event));
}
