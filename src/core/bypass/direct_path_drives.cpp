// The direct path to single drives: each drive's access, and its share of the queue.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/bypass/direct_path_state.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/queue_depth.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/ris/ris.h"
#include "src/tasks/runtime/timeout_ladder.h"

uint8_t hba_aio_allowed = 1;
uint8_t smr_aio_enabled;
uint8_t monitor_aio_qdepth;
uint32_t aio_qdepth_monitor_interval = default_aio_monitor_seconds;

namespace {

// `change` returns whether the drive's access has changed.
template <class Change>
void change_present_drives(Change change) {
  bool changed = false;
  for (uint32_t drive = 0; drive < std::min<uint32_t>(PALMGR.MaxDrivesOnCtlr, device_not_found);
       drive++) {
    if (drive_or_non_disk_present(drive)) changed |= change(drive);
  }
  if (changed) aio_notify_host(aio_change::other);
}

// The firmware's share gives way quickly on a busy drive, and comes back slowly.
uint32_t next_firmware_depth(uint32_t current, uint32_t busy, uint32_t depth) {
  constexpr uint32_t least = least_firmware_depth;
  constexpr uint32_t step = 4;
  if (2 * busy > depth) return std::max(least, current / 2);
  if (depth - busy > current + least) return std::min(current + step, depth / 2);
  if (depth - 2 * busy > least) return current;
  return current > least + step ? current - step : least;
}

// False when the time is up first.
bool drive_becomes_idle(uint32_t drive) {
  const uint32_t start = OS_time_get();
  while (drive_queues[drive].outstanding != 0) {
    if (OS_time_get() - start > aio_drain_ticks) return false;
    sleep_ticks(1);
  }
  return true;
}

}  // namespace

bool aio_drive_eligible(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  if (IoPathVars.diags_options & diags_no_direct_path || params.disk_has_RIS_present) return false;
  if (params.drive_present) return true;
  if (!drive_is_held(drive) || (drive_is_held_zoned(drive) && !smr_aio_enabled)) return false;
  return params.inquiry.peripheral == peripheral_disk ||
         params.inquiry.peripheral == peripheral_zoned_disk;
}

void aio_reset_stuck_drive(uint32_t drive) {
  request_device_action(
      drive, pal_device(drive).ActivePath,
      drive_is_hba_exposed(drive) ? device_action::it_nexus_reset : device_action::reset);
}

bool aio_mark_drive_access(uint32_t drive, bool grant) {
  stack_lock_guard lock;
  return drive_params[drive].accel_io_path_enabled.exchange(grant) != grant;
}

bool aio_set_drive_access(uint32_t drive, bool grant) {
  const bool withdraws = !grant && drive_params[drive].accel_io_path_enabled;
  if (withdraws && !drive_becomes_idle(drive)) aio_reset_stuck_drive(drive);
  return aio_mark_drive_access(drive, grant);
}

bool aio_hba_updates_are_on() {
  return !IoPathVars.connectors_all_raid && !in_hd_cert_mode() && hba_aio_allowed &&
         host_supports_aio();
}

void aio_update_hba_drives() {
  if (!aio_hba_updates_are_on()) return;
  change_present_drives([](uint32_t drive) {
    return drive_is_host_side(drive) && aio_set_drive_access(drive, aio_drive_eligible(drive));
  });
}

void aio_disable_hba_drives() {
  if (IoPathVars.connectors_all_raid) return;
  change_present_drives([](uint32_t drive) {
    return drive_is_host_side(drive) && aio_set_drive_access(drive, false);
  });
}

void aio_revoke_ineligible_drives() {
  if (IoPathVars.connectors_all_hba) return;
  change_present_drives([](uint32_t drive) {
    return !drive_is_host_side(drive) && !ris_drive_is_configured(drive) &&
           aio_set_drive_access(drive, false);
  });
}

bool aio_adjust_drive_qdepth(uint32_t drive) {
  if (drive >= PALMGR.MaxDrivesOnCtlr || IoPathVars.connectors_all_hba) return false;
  drive_params_entry& params = drive_params[drive];
  if (!params.drive_present || !params.accel_io_path_enabled || drive_is_host_side(drive))
    return false;

  const uint32_t busy = drive_queues[drive].outstanding;
  const uint32_t depth = drive_own_queue_depth(drive);
  const uint32_t before = params.qdepth_limit;
  uint32_t limit = next_firmware_depth(before, busy, depth);
  if (busy > params.bmic_qdepth_limit) {
    limit = least_firmware_depth;
    if (!std::exchange(params.qdepth_exceeded_printed, 1)) {
      log_warning(
          "OS driver has exceeded the maximum reported qdepth for D%03u (reported=%u, queued=%u)\n",
          drive, params.bmic_qdepth_limit, busy);
    }
  }
  params.qdepth_limit = depth_that_adapters_take(static_cast<uint16_t>(limit));

  const uint32_t own = drive_queues[drive].outstanding;
  debug_printf(0, "  D%03u: AIO=%u/%u, fw=%u/%u, total=%u/%u (WCE=%u)\n", drive, busy,
               params.bmic_qdepth_limit, own, limit, busy + own, depth,
               params.write_cache_status & write_cache_is_enabled ? 1 : 0);
  return limit != before;
}
