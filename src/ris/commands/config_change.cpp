#include "src/ris/commands/config_change.h"

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/bkgnd/rebuild.h"
#include "src/cache/config_changes.h"
#include "src/cache/lines/unit_parameters.h"
#include "src/cli/print/host_time.h"
#include "src/core/direct_path.h"
#include "src/drive/common/drive_leds.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/load_config.h"
#include "src/ris/ris.h"
#include "src/ris/state/volume_state.h"
#include "src/scsi_targets/controller/unit_attention.h"
#include "src/tasks/io_path.h"

units_at_rest::units_at_rest(const lreq_struct* own, uint32_t unit)
    : drain_(own, cached_writes::flush, limit_), background_(limit_) {
  aio_allow_units(unit, false);
}

units_at_rest::~units_at_rest() {
  drive_led_request_update(every_drive);
  aio_reevaluate_paths();
  save_local_nvram(local_nvram_image);  // it names the units to boot from
}

set_bits existing_units() {
  uint64_t units = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_unit(unit).volume_state != volume_UNUSED) units |= uint64_t{1} << unit;
  }
  return set_bits(units);
}

uint32_t member_bitmap(const logical_cfg& unit) {
  uint32_t members = 0;
  for (const uint32_t drive : unit.members()) members |= 1u << drive;
  return members;
}

uint32_t spare_bitmap(const logical_cfg& unit) {
  return uint32_t{unit.spare_assignment_map[1]} << 16 | unit.spare_assignment_map[0];
}

void set_spare_bitmap(logical_cfg& unit, uint32_t spares) {
  for (uint16_t& word : unit.spare_assignment_map) word = 0;
  for (const uint32_t drive : set_bits(spares)) map_add(unit.spare_assignment_map, drive);
}

bool set_volume_state_and_recount(uint32_t unit, uint8_t state) {
  const uint8_t before = ris_unit(unit).volume_state;
  ris_state_event_suppressed = 1;
  ris_set_volume_state(unit, state);
  ris_state_event_suppressed = 0;

  uint8_t units = 0;
  for ([[maybe_unused]] const uint32_t existing : existing_units()) units++;
  global_ris->array.logical_drive_count = units;
  ris_update_last_unit_in_use();

  if (state == before) return false;
  _log_event(event_unit_state_changed, {unit, before, state, ris_unit(unit).spare_status});
  return true;
}

void tell_of_other_unit_at(uint32_t unit, uint8_t state_before) {
  const uint8_t state = ris_unit(unit).volume_state;
  // Nobody would take the attention of a unit that doesn't exist, and the bypass waits for that.
  if (state == volume_UNUSED) {
    clear_unit_attention(unit);
  } else {
    set_unit_attention(unit, attention_unit_changed);
  }
  _log_event(event_unit_state_changed, {unit, state_before, state, ris_unit(unit).spare_status});
}

void recount_configured_drives() {
  uint16_t drives = 0;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (ris_drive_is_configured(drive)) drives++;
  }
  global_ris->array.physical_drive_count = drives;
}

void forget_rebuild_of_unit(uint32_t unit) {
  rebuild_record& checkpoint = global_ris->array.rebuild[0];
  if (checkpoint.rebuild_unit == unit) checkpoint = {};
  if (IoPathVars.rebuild_running && rebuild_state.rebuild_unit == unit) {
    rebuild_forget_drive_locked(rebuild_state.drive_rebuilding);
  }
}

void evaluate_unit_without_checks(uint32_t unit, host_paths paths) {
  const uint64_t bit = uint64_t{1} << unit;
  ris_state_checks_enabled &= ~bit;
  ris_evaluate_unit(unit, paths);
  ris_state_checks_enabled |= bit;
  if (ris_unit(unit).volume_state == volume_NEEDS_REBUILD) rebuild_needed = 1;
}

void configure_cache_from_image() {
  const ris_ctlr_cache& settings = global_ris->ctlr.cache;
  if (!(settings.cache_status & cache_status_configured)) return;
  if (configure_cache_as_stored()) return;
  // The cache goes on with the lines that it has, some of which may wait for a failed unit. It must
  // still keep away from the units that are now excluded, and flush those that are new.
  cache_set_unit_disable_map(settings.logical_drive_disable_map);
  cache_set_unit_flush_params();
}

void stamp_config_change() {
  const firmware_clock now = host_time_read();
  global_ris->array.last_cfg_change_ymd = now.date;
  global_ris->array.last_cfg_change_hms = now.seconds;
}
