#include "src/bmic/controller_parameters.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/bkgnd/periodic/polling.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/state/cache_commands.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/host_time.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/queue_depth.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/phy_settings.h"
#include "src/drive/common/write_cache.h"
#include "src/event/event_log.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/pal/device_table.h"
#include "src/resource/lpram_record.h"
#include "src/resource/lreq.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/spare_activation.h"
#include "src/tasks/io_path.h"

namespace {

constexpr event_code event_parity_forced = {5, 2, 6};  // the unit

// Commands are never coalesced: the host only reads back what it has set here since the start.
struct {
  uint8_t max = 1;
  uint32_t delay = 0;
} coalescing;

// Reading.

void report_image_settings(ctlr_params& data) {
  const ris_ctlr& settings = ris_settings();
  data.led_control_field = settings.led_control_field;
  data.misc_cfg_flags = settings.misc_cfg_flags;
  data.rebuild_priority = settings.rebuild_priority;
  data.expand_priority = settings.expand_priority;
  std::ranges::copy(settings.subsys_name, data.subsystem_name);
  data.os_specific = settings.os_specific;
  data.post_prompt_timeout = settings.post_prompt_timeout;
  data.auto_drive_slamming = settings.auto_drive_slamming;
  data.drive_cfg_flags = settings.drive_cfg_flags;
  data.more_cfg_flags = settings.more_cfg_flags;
  data.elevator_setting = settings.elevator_settings;
}

void report_nvram_settings(ctlr_params& data) {
  const local_nvram& image = local_nvram_image;
  data.max_drive_queue_depth = image.max_drive_queue_depth;
  data.bridge_revision = image.bridge_revision;
  data.nvram_flags = image.hal.nvram_flags;
  data.more_nvram_flags = image.hal.more_nvram_flags;
  std::ranges::copy(image.primary_boot_unit_id, data.primary_boot_unit_id);
  std::ranges::copy(image.secondary_boot_unit_id, data.secondary_boot_unit_id);
  std::ranges::copy(image.ctrlr_mode.connector_mode, data.ctrlr_mode);
  data.os_bootable_drives = image.os_bootable_drives;
  data.write_verify_status = image.write_verify_status;
  std::ranges::copy(image.connector_phy_rate_limits, data.connector_max_phy_rate_limit);
  data.sanitize_policy =
      static_cast<uint8_t>(image.sanitize_policy << 4 | (sanitize_policy_in_effect & 0x0F));
}

void report_live_settings(ctlr_params& data) {
  data.validate_command_lists = static_cast<uint8_t>(IoPathVars.validate_command_list);
  data.elevator_trend_count = static_cast<uint16_t>(IoPathVars.max_elevator_trend_count);
  data.disable_elevator = IoPathVars.disable_elevator;
  data.cache_nvram_flags = cache_nvram.cache_nvram_flags;
  data.coalesce_max = coalescing.max;
  data.coalesce_delay = coalescing.delay;
  data.big_block_bypass_limit = cache.big_block_bypass_limit;
  data.connector_mode_flags = connector_mode_flags;
}

void report_clock(ctlr_params& data) {
  const firmware_clock clock = host_time_read();
  const uint32_t year = clock.date >> 16;
  data.rtc_century = year / 100;
  data.rtc_year = year % 100;
  data.rtc_month = clock.date >> 8 & 0xFF;
  data.rtc_day = clock.date & 0xFF;
  data.rtc_hour = clock.seconds / 3600;
  data.rtc_minute = clock.seconds / 60 % 60;
  data.rtc_second = clock.seconds % 60;
}

void report_timers(ctlr_params& data) {
  static_assert(std::size(decltype(data.periodic_timers){}) == periodic_timer_table.size());
  data.periodic_timers_cnt = static_cast<uint8_t>(periodic_timer_table.size());
  data.periodic_timers_offset = offsetof(ctlr_params, periodic_timers);
  reported_timer* reported = data.periodic_timers;
  for (const periodic_timer& timer : periodic_timer_table) {
    reported->type = timer.type;
    reported->minutes = timer.interval() / ticks_per_minute;
    reported++;
  }
}

// Setting.

// Gives the wanted value, and tells the health log when it is another one than before.
template <class Number>
Number changed(const char* name, uint32_t before, Number wanted) {
  if (before != wanted) {
    quorm_queue_text_event(text_event_setting_changed, text_event_informational,
                           "%s was changed from 0x%X to 0x%X\n", name, before, wanted);
  }
  return wanted;
}

void set_host_path(const ctlr_params& wanted) {
  stack_lock_guard lock;
  io_path_vars& live = IoPathVars;
  live.validate_command_list = wanted.validate_command_lists;
  local_nvram_image.max_drive_queue_depth = changed<uint16_t>(
      "Maximum Queue Depth", local_nvram_image.max_drive_queue_depth, wanted.max_drive_queue_depth);
  live.max_elevator_trend_count = changed<uint16_t>(
      "Elevator trend count", live.max_elevator_trend_count, wanted.elevator_trend_count);
  live.disable_elevator =
      changed("Disable Elevator", live.disable_elevator, wanted.disable_elevator);
  coalescing.max = changed("Max Coalesce Commands", coalescing.max, wanted.coalesce_max);
  coalescing.delay =
      changed<uint32_t>("Max Coalesce Delay", coalescing.delay, wanted.coalesce_delay);
}

void store_in_image(ris_ctlr& settings, const ctlr_params& wanted) {
  settings.led_control_field = wanted.led_control_field;
  settings.validate_command_list = wanted.validate_command_lists;
  settings.max_drive_queue_depth = wanted.max_drive_queue_depth;
  settings.elevator_trend_count = wanted.elevator_trend_count;
  settings.disable_elevator = wanted.disable_elevator;
  settings.rebuild_priority =
      changed("Rebuild Priority", settings.rebuild_priority, wanted.rebuild_priority);
  settings.expand_priority =
      changed("Expand Priority", settings.expand_priority, wanted.expand_priority);
  // What was only reported must not be stored.
  const uint8_t reported = diags_retention_test_active ? drive_cfg_retention_test : 0;
  const auto drive_flags = static_cast<uint8_t>((wanted.drive_cfg_flags & ~reported) |
                                                (settings.drive_cfg_flags & reported));
  settings.drive_cfg_flags =
      changed("Drive Configuration Flags", settings.drive_cfg_flags, drive_flags);
  settings.more_cfg_flags =
      changed<uint32_t>("More Config Flags", settings.more_cfg_flags, wanted.more_cfg_flags);
  settings.elevator_settings = changed<uint16_t>(
      "Elevator Latency Setting", settings.elevator_settings, wanted.elevator_setting);
  settings.os_specific = wanted.os_specific;
  settings.post_prompt_timeout = wanted.post_prompt_timeout;
  settings.auto_drive_slamming = wanted.auto_drive_slamming;
  settings.dev_path_sel_method = wanted.device_path_selection_method;
  settings.misc_cfg_flags = wanted.misc_cfg_flags;
  std::ranges::copy(wanted.subsystem_name, settings.subsys_name);
}

struct image_change {
  bool any = false;
  bool elevator = false;
  bool spares_for_predictive_failures = false;  // now also for these
};

image_change set_image(const ctlr_params& wanted) {
  const lpram_record<ris_ctlr> before;
  stack_lock_guard lock;
  drive_prepare_for_cfg_flags(wanted.drive_cfg_flags);
  ris_ctlr& settings = ris_settings();
  *before = settings;
  store_in_image(settings, wanted);
  IoPathVars.more_cfg_flags = settings.more_cfg_flags;
  IoPathVars.misc_cfg_flags = settings.misc_cfg_flags.number();
  PALMGR.DevPathSelMethod = settings.dev_path_sel_method;
  ris_update_honor_fua();
  return {.any = global_ris && memcmp(&*before, &settings, sizeof settings) != 0,
          .elevator = before->elevator_settings != settings.elevator_settings,
          .spares_for_predictive_failures = (settings.drive_cfg_flags & ~before->drive_cfg_flags &
                                             drive_cfg_spares_for_predictive_failures) != 0};
}

// True when a unit's parity or copies count as made that didn't before.
bool force_scan_complete() {
  bool any = false;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    {
      stack_lock_guard lock;
      if (!global_ris || ris_unit(unit).volume_state == volume_UNUSED) continue;
      interlocked<uint8_t>& status = ris_unit(unit).surface.status;
      if (status & surface_initialised) continue;
      status |= surface_initialised;
    }
    any = true;
    _log_event(event_parity_forced, {unit});
    debug_printf(0, "U%02u Surface analysis SCAN_COMPLETE bit has been FORCED\n", unit);
  }
  return any;
}

void set_certification(bool before, bool wanted) {
  if (before == wanted) return;
  debug_printf(0, wanted ? "Forcing Connector Modes to HBA since hd_cert_mode Flag is set.\n"
                         : "Disabling HDD certification mode\n");
  connector_mode_update_globals();
}

void set_nvram(const ctlr_params& wanted) {
  local_nvram& image = local_nvram_image;
  bool certified_before;
  {
    stack_lock_guard lock;
    certified_before = image.hal.nvram_flags & nvram_flag_hd_cert;
    std::ranges::copy(wanted.primary_boot_unit_id, image.primary_boot_unit_id);
    std::ranges::copy(wanted.secondary_boot_unit_id, image.secondary_boot_unit_id);
    image.os_bootable_drives = wanted.os_bootable_drives;
    image.bridge_revision = wanted.bridge_revision;
    image.write_verify_status = wanted.write_verify_status;
    image.sanitize_policy = wanted.sanitize_policy >> 4;
    image.hal.nvram_flags = wanted.nvram_flags;
    image.hal.more_nvram_flags =
        changed<uint32_t>("More NVRAM Flags", image.hal.more_nvram_flags, wanted.more_nvram_flags);
  }
  local_nvram_ctrlr_mode modes;
  std::ranges::copy(wanted.ctrlr_mode, modes.connector_mode);
  connector_mode_apply(modes, mode_change::by_host);
  set_certification(certified_before, wanted.nvram_flags & nvram_flag_hd_cert);
  {
    stack_lock_guard lock;
    for (uint32_t connector = 0; connector < connector_limit; connector++) {
      phy_set_connector_rate_limit(connector, wanted.connector_max_phy_rate_limit[connector]);
    }
  }
  set_big_block_bypass_limit(wanted.big_block_bypass_limit);
}

void set_cache_nvram_flags(const ctlr_params& wanted) {
  stack_lock_guard lock;
  uint8_t& flags = cache_nvram.cache_nvram_flags;
  flags = changed("Cache NVRAM Flags", flags, wanted.cache_nvram_flags);
}

void set_clock(const ctlr_params& wanted) {
  host_time_set(wanted.rtc_century, wanted.rtc_year, wanted.rtc_month, wanted.rtc_day,
                wanted.rtc_hour, wanted.rtc_minute, wanted.rtc_second);
}

void fail_ailing_drives() {
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (drive_params[drive].drive_present && drive_has_predicted_failure(drive)) {
      fail_device(drive, nullptr, failure_predictive);
    }
  }
}

bool apply_and_save_image(const image_change& change) {
  drive_set_write_cache_all();
  if (change.spares_for_predictive_failures) request_spare_activation(any_unit);
  return ris_save_change_for_host();
}

}  // namespace

ctlr_params build_controller_parameter_buffer() {
  local_nvram_read_late();
  ctlr_params data = {.total_structure_length = sizeof data};
  data.sas_request_fairness_queueing_mode = bootstrap_get_sas_req_fqm();
  stack_lock_guard lock;
  report_image_settings(data);
  report_nvram_settings(data);
  report_live_settings(data);
  report_clock(data);
  report_timers(data);
  return data;
}

handler_result bmic_sense_ctlr_params(lreq_struct& request) {
  ctlr_params data = build_controller_parameter_buffer();
  if (diags_retention_test_active) data.drive_cfg_flags |= drive_cfg_retention_test;
  return reply(request, data);
}

handler_result bmic_set_ctlr_params(lreq_struct& request) {
  // What a short list leaves out stays as it is.
  ctlr_params wanted = build_controller_parameter_buffer();
  {
    stack_lock_guard lock;
    wanted.device_path_selection_method = ris_settings().dev_path_sel_method;
  }
  const auto length =
      static_cast<uint32_t>(std::min<uint64_t>(sizeof wanted, sg_data_length(request)));
  if (!fetch(request, &wanted, length, sense_medium_failed)) return handler_result::done;
  const bool has_image = global_ris != nullptr;

  set_host_path(wanted);
  image_change change = set_image(wanted);
  if (change.elevator) update_elevator_settings(wanted.elevator_setting);
  rebuild_apply_priority();
  if (wanted.force_scan_complete) change.any |= force_scan_complete();

  set_nvram(wanted);
  const bool nvram_is_saved = save_local_nvram(local_nvram_image) != 0;
  set_cache_nvram_flags(wanted);
  update_all_drive_queue_depths();
  // The clock goes on meanwhile, so only a time that the host has sent counts.
  if (length >= offsetof(ctlr_params, dcache_error_handling)) set_clock(wanted);
  if (ris_drive_cfg_flags() & drive_cfg_predictive_failure_fails_drive) fail_ailing_drives();
  const bool queue_mode_is_saved =
      bootstrap_set_sas_req_fqm(wanted.sas_request_fairness_queueing_mode);
  const bool image_is_saved = !change.any || apply_and_save_image(change);

  if (!nvram_is_saved || !queue_mode_is_saved || !image_is_saved) {
    return refuse(request, sense_medium_failed);
  }
  good(request);
  if (!has_image) request.status = SMGR_ERR_ABORTED;  // good, too: no image has them yet
  return handler_result::done;
}
