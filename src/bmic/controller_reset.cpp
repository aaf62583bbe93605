#include "src/bmic/controller_reset.h"

#include <algorithm>

#include "hal_ostrel/hw/hal_api.h"
#include "src/bkgnd/pause.h"
#include "src/bmic/flush_cache.h"
#include "src/event/event_log.h"
#include "src/event/event_notifier.h"
#include "src/resource/lreq.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/host_io_drain.h"
#include "src/tasks/intake/host_transport.h"

interlocked<uint8_t> controller_reset_in_progress;

namespace {

// Answers the host's request for events, which the reset would lose.
void release_event_waits() {
  const bool waits = std::ranges::any_of(
      event_notifiers, [](const event_notifier& notifier) { return notifier.request != nullptr; });
  if (!waits) return;
  _log_event(event_controller_reset);
  event_notifiers_complete_pending();
}

}  // namespace

handler_result bmic_reset_controller(lreq_struct& request) {
  controller_reset_in_progress = 1;
  const host_io_drain drain(&request, cached_writes::flush);
  const background_rest rest;
  if (!drain.is_at_rest() || !rest.is_reached()) {
    controller_reset_in_progress = 0;
    return refuse(request, sense_busy);
  }
  good(request);
  flush_for_host(request, {});
  release_event_waits();
  if (request.host_object.type != transport_none) logical_request_complete(&request);
  HAL_API_ResetController();
}
