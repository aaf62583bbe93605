#include "src/bkgnd/housekeeping.h"

#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bkgnd/scheduler.h"
#include "src/bmic/media_faults.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/core/scatter_gather.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/self_test.h"
#include "src/drive/common/temperature.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/ctlr_led.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/common/failure_notes.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/event/event_log.h"
#include "src/event/event_text.h"
#include "src/pal/device_table.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/save.h"
#include "src/ris/load/late_disks.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/redundant_paths.h"
#include "src/ris/state/spare_activation.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/io_path.h"

namespace {

// True at the first call, and then whenever the period is over: the next one begins.
class timer {
 public:
  bool restart_if_over(uint32_t now, uint32_t period) {
    if (started_ && now - start_ < period) return false;
    started_ = true;
    start_ = now;
    return true;
  }

 private:
  bool started_ = false;
  uint32_t start_ = 0;
};

// A predicted failure counts only when the rebuild onto the drive has ended. Not so for a spare,
// which another one can replace, and in a genuine carrier, which shows and records the prediction.
bool failure_waits_for_rebuild(uint32_t drive) {
  return IoPathVars.rebuild_running && rebuild_state.drive_rebuilding == drive &&
         !rebuild_state.spare_building &&
         drive_params[drive].authentic_kr_yarrow_carrier != carrier_genuine;
}

void look_after_failing_drives() {
  if (!encl_boxes_are_known || !drive_attention_flag.exchange(0)) return;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    drive_params_entry& params = drive_params[drive];
    if (!params.drive_present) continue;
    if (params.predictive_failure_detected) {
      if (failure_waits_for_rebuild(drive)) {
        drive_attention_flag = 1;  // later
        continue;
      }
      params.predictive_failure_detected = 0;
      predictive_fail_device(drive);
    } else if (params.ssd_wearout_service_needed.exchange(0)) {
      drive_log_worn_out(drive);
    }
  }
}

void spin_up(uint32_t spares) {
  for (const uint32_t drive : set_bits(spares)) {
    const drive_params_entry& params = drive_params[drive];
    if (params.drive_present && params.drive_spin_state != drive_spinning)
      spin_drive(drive, spin_direction::up);
  }
}

// The PARSE task does the rest.
void prepare_spares() {
  if (!global_ris || IoPathVars.spare_activation_state != spare_activation_wanted) return;
  IoPathVars.spare_activation_state = spare_activation_idle;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    uint32_t spares;
    {
      stack_lock_guard lock;  // the units may get other numbers, or lose their spares
      if (!unit_pending_flags[unit].spare_activation_requested.exchange(0)) continue;
      unit_pending_flags[unit].spare_activation = 1;
      spares = spare_bitmap(ris_unit(unit));
    }
    spin_up(spares);
  }
  {
    stack_lock_guard lock;
    if (IoPathVars.spare_activation_state != spare_activation_idle) return;  // again
    IoPathVars.spare_activation_state = spare_activation_ready;
  }
  wake_parse_task();
}

void check_expander_phys() {
  if (!bkgnd_phy_event_flag.exchange(0)) return;
  for (uint32_t device = last_management_device; device > PALMGR.MaxDriveIndex; device--) {
    const PAL_DEVICE_INFO& info = PALMGR.PALDeviceInfo[device];
    const bool due = take_expander_phy_event(device);
    if (due && info.DevPresStatus == 1 && info.DeviceType == device_EXP) {
      check_expander_phy_status(device);
    }
  }
}

void request_monitoring_pass(uint32_t now, uint32_t idle_ticks) {
  const uint32_t minutes = ris_performance_time_delay();
  if (!global_ris || monitor_pass_due || idle_ticks <= 1 || !minutes) return;
  const uint32_t passed = now - last_monitor_pass_time;
  if (passed > minutes * ticks_per_minute ||
      (mp_drive_error_recorded && passed > 5 * ticks_per_minute)) {
    monitor_pass_due = 1;
  }
}

bool monitoring_waits_too_long(uint32_t now) {
  static bool waits;
  static uint32_t since;
  const bool wanted = monitor_pass_after_hotplug || monitor_pass_due || monitor_pass_in_progress;
  if (wanted && !waits) since = now;
  waits = wanted;
  return waits && now - since > 40 * ticks_per_minute;
}

void share_drive_queues(uint32_t now) {
  static constinit timer shared;
  if (IoPathVars.connectors_all_hba || !monitor_aio_qdepth) return;
  if (!shared.restart_if_over(now, aio_qdepth_monitor_interval * ticks_per_second)) return;
  debug_printf(0, "current AIO device qdepth stats\n");
  bool changed = false;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    changed |= aio_adjust_drive_qdepth(drive);
  }
  debug_printf(0, "\n");
  if (changed) rebuild_apply_priority();
}

void refresh_next_write_cache() {
  static uint32_t latest;
  for (uint32_t i = 0; i < MAX_BMIC_DRIVES; i++) {
    latest = (latest + 1) % MAX_BMIC_DRIVES;
    const drive_params_entry& params = drive_params[latest];
    if (!params.drive_present || !(params.write_cache_status & write_cache_changeable)) continue;
    drive_set_write_cache(latest);
    return;
  }
}

void obey_diagnostic_options(uint32_t now) {
  static constinit timer obeyed;
  if (!obeyed.restart_if_over(now, 25 * ticks_per_second)) return;
  if (IoPathVars.diags_options & diags_inject_events) event_inject_random();
  if (IoPathVars.diags_options & diags_refresh_write_caches) refresh_next_write_cache();
  static bool told;
  if (host_bit_bucket_write_seen && !std::exchange(told, true)) {
    debug_printf(0, "Host has submitted Bit-Bucket write requests!\n");
  }
}

void save_configuration() {
  if (cache_state_changed.exchange(0)) ris_save_pending = 1;
  if (!ris_save_pending) return;
  while (ris_save_in_progress) {
    if (background_pause_requested_by_kx) return;
    rebuild_make_way();
    OS_thread_sleep(1);
  }
  // Only once: the image may not be ready to be saved, and then the save stays pending.
  if (ris_save_pending) save_ris();
}

void watch_self_tests() {
  static uint32_t drive;
  drive_self_test_control(drive);
  if (++drive >= PALMGR.MaxDrivesOnCtlr) drive = 0;
}

void find_boxes_after_rescan() {
  if (!encl_init_needed.exchange(0)) return;
  encl_init();
  drive_led_request_update(every_drive);
}

void check_redundant_cabling() {
  {
    stack_lock_guard lock;
    if (!(PALMGR.Flags & manager_check_cabling) || IoPathVars.driver_disabled) return;
    PALMGR.Flags &= ~manager_check_cabling;
  }
  encl_check_redundant_cabling();
}

}  // namespace

background_demand bkgnd_housekeeping(uint32_t now) {
  look_after_failing_drives();
  prepare_spares();
  if (ris_late_disks_are_complete()) wake_parse_task();
  check_expander_phys();

  const uint32_t idle_ticks = ctlr_led_activity_update(true);
  if (idle_ticks == 0) sa_safe_to_run = 0;
  request_monitoring_pass(now, idle_ticks);
  const bool force_monitor = monitoring_waits_too_long(now);

  share_drive_queues(now);
  const uint32_t last_phy_check = last_phy_error_check_time;
  const uint32_t phy_check_interval = (link_error_seen ? 3 : 11) * ticks_per_minute;
  if (!last_phy_check || now - last_phy_check >= phy_check_interval) {
    check_phy_errors();
  }
  obey_diagnostic_options(now);
  save_configuration();
  watch_self_tests();
  encl_pass_on_notes();
  retry_backplanes_when_due();
  if (corrupt_background_media) inject_background_media_corruption();
  find_boxes_after_rescan();
  check_redundant_cabling();
  ris_update_redundant_paths(path_check::when_asked_for, any_unit);
  if (!IoPathVars.connectors_all_hba && outstanding_logical_io() == 0) media_error_repair();
  return {idle_ticks, force_monitor};
}
