#include "src/ris/load/late_disks.h"

#include "project_ostrel/locks.h"
#include "src/base/interlocked.h"
#include "src/bkgnd/periodic/polling.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/event_task.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/load/load_config.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/unit_attention.h"
#include "src/tasks/io_path.h"

namespace {

interlocked<uint8_t> awaits_more;
uint32_t last_arrival;  // in ticks; guarded by the stack lock

// What follows the load at a start.
void put_units_into_service() {
  // What a cache module has kept may be these units' newest data.
  if (write_region_present) scan_cache_ecc();
  restart_cache(false);
  {
    stack_lock_guard lock;
    for (const uint32_t unit : existing_units()) set_unit_attention(unit, attention_unit_changed);
  }
  host_rescan_requested = 1;  // the host knows nothing of these units
  rebuild_resume();
  surface_init();
}

}  // namespace

void ris_note_late_disk(uint32_t drive) {
  stack_lock_guard lock;
  if (global_ris || IoPathVars.connectors_all_hba || !drive_params[drive].drive_present) return;
  if (!awaits_more && !drive_params[drive].disk_has_RIS_present) return;
  awaits_more = 1;
  last_arrival = OS_time_get();
}

bool ris_awaits_late_disks() { return awaits_more; }

bool ris_late_disks_are_complete() {
  constexpr uint32_t longest_gap = 30 * ticks_per_second;
  if (!awaits_more) return false;
  stack_lock_guard lock;
  return OS_time_get() - last_arrival > longest_gap && !pal_events_are_pending();
}

void ris_load_late_disks() {
  if (!ris_late_disks_are_complete()) return;
  const units_at_rest rest(nullptr, any_unit);
  if (!rest.is_reached()) return void(last_arrival = OS_time_get());  // tried again later
  {
    stack_lock_guard lock;
    const stack_lock_kept at_once;
    if (!ris_late_disks_are_complete()) return;
    pause_event_task();
  }
  log_info("Disks with a configuration have come after the start. It is loaded now.\n");
  load_config();
  awaits_more = 0;
  if (global_ris) put_units_into_service();
  drive_set_write_cache_all();
  resume_event_task();
}
