// The two management commands of the surface analysis.
#include "src/bkgnd/surface/commands.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/bkgnd/scheduler.h"
#include "src/bkgnd/surface/records.h"
#include "src/bkgnd/surface/steps.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/raid/common/geometry.h"
#include "src/resource/lpram_record.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint16_t no_volume = 0xFFFF;

// Beside the bits of the unit's own `status`.
enum reported_status_bits : uint16_t {
  reported_waiting_for_write = 0x004,
  reported_parity_level = 0x008,
  reported_scanning = 0x100,
  reported_percentage = 0x200,
};

uint32_t saturated(uint64_t block) {
  return static_cast<uint32_t>(std::min<uint64_t>(block, UINT32_MAX));
}

void describe_layout(surface_reply& data) {
  data.status_offset = offsetof(surface_reply, extended_status);
  data.pass_time_offset = offsetof(surface_reply, extended_pass_time);
  data.pass_count_offset = offsetof(surface_reply, extended_pass_count);
  data.resets_offset = offsetof(surface_reply, extended_controller_resets);
  data.blocks_reassigned_offset = offsetof(surface_reply, extended_blocks_reassigned);
  data.inconsistent_sector_offset = offsetof(surface_reply, extended_inconsistent_sector);
  data.current_block_offset = offsetof(surface_reply, extended_current_block);
  data.volume_inconsistencies_offset = offsetof(surface_reply, volume_inconsistencies_repaired);
  data.drive_inconsistencies_offset = offsetof(surface_reply, drive_inconsistencies_repaired);
  data.progress_offset = offsetof(surface_reply, progress);
  data.initial_hours_offset = offsetof(surface_reply, initial_hours_until_next_scan);
  data.hours_offset = offsetof(surface_reply, hours_until_next_scan);
}

void describe_settings(surface_reply& data) {
  data.timer_remaining = static_cast<uint16_t>(surface_wait_remaining);
  data.surface_delay = static_cast<uint16_t>(global_ris->ctlr.surface_time_delay);
  data.max_parallel_scan_limit = most_parallel_scans;
  data.current_parallel_scan_limit = global_ris->ctlr.parallel_surface_scan_limit;
  data.current_surface_scan_period = static_cast<uint16_t>(surface_scan_hour_seconds());
}

void describe_progress(surface_reply& data, uint32_t number) {
  const logical_cfg& unit = ris_unit(number);
  const bool running = sa.vol[number].running;
  const bool initialised = unit.surface.status & surface_initialised;
  uint32_t status = unit.surface.status;
  if (unit.surface.waiting_for_first_write) status |= reported_waiting_for_write;
  if (is_parity_level(unit.fault_tolerance_mode)) status |= reported_parity_level;
  if (running) status |= reported_scanning;
  if (running && !initialised) status |= reported_percentage;
  data.extended_status[number] = static_cast<uint16_t>(status);

  if (initialised || unit.blocks_per_drive == 0) {
    data.progress[number] = 100;
  } else if (running) {
    data.progress[number] = percent_scanned(unit);
  }
  if (!running) return;
  data.current_volume = static_cast<uint16_t>(number);
  data.initialization_percent_complete = data.progress[number];
}

void describe_history(surface_reply& data, uint32_t number) {
  const surface_record& surface = ris_unit(number).surface;
  data.extended_pass_time[number] = surface.pass_time;
  data.extended_pass_count[number] = surface.passes;
  data.extended_controller_resets[number] = static_cast<uint16_t>(surface.resets);
  data.extended_blocks_reassigned[number] = surface.blocks_reassigned;
  data.extended_inconsistent_sector[number] = sa.vol[number].inconsistent_sector;
  data.volume_inconsistencies_repaired[number] = surface.volume_inconsistencies_repaired;
  data.initial_hours_until_next_scan[number] = static_cast<uint32_t>(surface.scan_interval);
  data.hours_until_next_scan[number] = static_cast<uint32_t>(surface.scan_interval_countdown);
}

void repeat_for_older_tools(surface_reply& data, uint32_t number) {
  const auto status = static_cast<uint8_t>(data.extended_status[number]);
  if (number < oldest_unit_limit) data.oldest_status[number] = status;
  if (number >= old_unit_limit) return;
  data.old_status[number] = status;
  data.old_pass_time[number] = data.extended_pass_time[number];
  data.old_pass_count[number] = data.extended_pass_count[number];
  data.old_resets[number] = data.extended_controller_resets[number];
  data.old_blocks_reassigned[number] = data.extended_blocks_reassigned[number];
  data.old_inconsistent_sector[number] = saturated(data.extended_inconsistent_sector[number]);
}

void describe_drives(surface_reply& data) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const uint64_t block = sa.current_block[drive];
    data.extended_current_block[drive] = block;
    data.old_current_block[drive] = saturated(block);
    data.drive_inconsistencies_repaired[drive] = sa.drive_inconsistencies_repaired[drive];
  }
}

void describe_analysis(surface_reply& data) {
  data.current_volume = no_volume;
  data.length = sizeof data;
  data.units = unit_count;
  data.drives = MAX_BMIC_DRIVES;
  data.arrays_offset = offsetof(surface_reply, extended_status);
  stack_lock_guard lock;
  if (!global_ris) return;
  describe_layout(data);
  describe_settings(data);
  describe_drives(data);
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_unit(unit).volume_state == volume_UNUSED) continue;
    describe_progress(data, unit);
    describe_history(data, unit);
    repeat_for_older_tools(data, unit);
    cli_postmsg_test_check_surface(unit, &data);
  }
}

}  // namespace

handler_result bmic_set_surface_analysis_config(lreq_struct& request) {
  if (!global_ris) return refuse(request, sense_medium_failed);
  IoPathVars.stop_background_bs = 1;
  surface_settings settings;
  if (!fetch(request, settings)) return handler_result::done;
  {
    stack_lock_guard lock;
    ris_ctlr& stored = ris_settings();
    stored.surface_time_delay = settings.delay;
    stored.parallel_surface_scan_limit = valid_scan_limit(settings.parallel_scan_count);
  }
  const bool period_is_saved = surface_keep_scan_period(settings.surface_scan_period_seconds);
  const bool image_is_saved = ris_save_change_for_host();
  return period_is_saved && image_is_saved ? good(request) : refuse(request, sense_medium_failed);
}

handler_result bmic_sense_surface(lreq_struct& request) {
  const lpram_record<surface_reply> data;
  describe_analysis(*data);
  return reply(request, *data);
}
