#include "src/ris/ris.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/bkgnd/transformation.h"
#include "src/bmic/performance_statistics.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/resource/memory.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/tasks/io_path.h"

interlocked<ris_metadata*> global_ris;
interlocked<interlocked<uint16_t>*> global_spare_map;
ris_metadata* ris_metadata_buffer;

namespace {

constinit ris_ctlr first_settings = {
    .max_drive_queue_depth = UINT16_MAX,
    .elevator_trend_count = 50,
    .performance_time_delay = interlocked<uint16_t>(60),
    .drive_cfg_flags = interlocked<uint8_t>(drive_cfg_skips_no_zones),
    .ris_migration_flags = ris_skips_zones_by_intention,
    .surface_time_delay = interlocked<uint32_t>(30),
    .elevator_settings = 1,
    .parallel_surface_scan_limit = 4,
};  // guarded by the stack lock

// What the image says about a drive that now belongs to the host doesn't count.
bool excluded_by_connector(uint32_t drive) {
  return drive_is_on_hba_connector(drive) && drive_params[drive].drive_present;
}

bool has_member(const logical_cfg& layout, uint32_t drive) {
  return std::ranges::any_of(layout.members(), [drive](uint32_t member) {
    return member == drive || ris_drive_for(member) == drive;
  });
}

bool is_member(uint32_t drive, uint32_t unit) { return ris_drive_in_cfg(drive, &ris_unit(unit)); }

bool is_old_member(uint32_t drive, uint32_t unit) {
  return expand_unit_is_queued(unit) && has_member(ris_previous_unit(unit), drive);
}

bool is_spare(uint32_t drive, uint32_t unit) {
  const logical_cfg& layout = ris_unit(unit);
  return layout.volume_state != volume_UNUSED && map_has(layout.spare_assignment_map, drive);
}

bool has_role(bool (*role)(uint32_t drive, uint32_t unit), uint32_t drive, uint32_t unit) {
  if (!global_ris || drive >= MAX_BMIC_DRIVES || unit > any_unit) return false;
  if (excluded_by_connector(drive)) return false;
  if (unit != any_unit) return role(drive, unit);
  for (uint32_t each = 0; each < unit_count; each++) {
    if (role(drive, each)) return true;
  }
  return false;
}

bool has_good_role(uint32_t drive, uint32_t unit) {
  const uint32_t substitute = ris_drive_for(drive);
  if (expand_unit_is_queued(unit)) {
    if (!ris_drive_is_old_member(drive, unit)) return false;
    const uint8_t state = ris_previous_unit(unit).drive_state[substitute];
    return substitute == drive ? state == drive_good : state != drive_good;
  }
  const logical_cfg& layout = ris_unit(unit);
  return ris_drive_is_member(drive, unit) && layout.drive_state[drive] == drive_good &&
         (substitute == drive || layout.drive_state[substitute] != drive_good);
}

// Bits of IoPathVars.raid_feature_flags.
enum raid_feature : uint32_t {
  feature_raid_5 = 0x01,
  feature_raid_6 = 0x02,
  feature_raid_50 = 0x04,
  feature_raid_60 = 0x08,
  feature_n_way_mirror = 0x10,
};

struct supported_layout {
  raid_level level;
  data_distribution distribution;
  uint32_t needs;
};
constexpr supported_layout supported_layouts[] = {
    {raid_0, distribution_striped, 0},
    {raid_mirror, distribution_striped, 0},
    {raid_5, distribution_striped, feature_raid_5},
    {raid_6, distribution_striped, feature_raid_6},
    {raid_n_way_mirror, distribution_striped, feature_n_way_mirror},
    {raid_5, distribution_parity_groups, feature_raid_50},
    {raid_6, distribution_parity_groups, feature_raid_60},
};

}  // namespace

void ris_restart() {
  ris_set_live_image(nullptr);
  ris_alloc_metadata();
  driveid_reset_maps();
  ris_save_init();
}

ris_metadata* ris_alloc_metadata() {
  aio_forget_units();
  stack_lock_guard lock;
  if (!ris_metadata_buffer) {
    ris_metadata_buffer = static_cast<ris_metadata*>(__mem_alloc(LPRAM, false, ris_image_bytes));
  }
  if (!ris_metadata_buffer) {
    log_error("Cannot allocate enough memory for ris metadata!, Needed:%u\n", ris_image_bytes);
    mem_show_pool_info();
    return nullptr;
  }
  std::memset(static_cast<void*>(ris_metadata_buffer), 0, ris_image_bytes);
  return ris_metadata_buffer;
}

void ris_set_live_image(ris_metadata* image) {
  global_spare_map = image ? image->disk.global_spare_map : nullptr;
  global_ris = image;
}

void ris_free_metadata() {
  aio_forget_units();
  stack_lock_guard lock;
  ris_set_live_image(nullptr);
  if (ris_metadata_buffer) __mem_free(LPRAM, ris_metadata_buffer);
  ris_metadata_buffer = nullptr;
  ris_update_honor_fua();
}

logical_cfg& ris_unit(uint32_t unit) { return std::span(global_ris->array.logical)[unit].cfg; }

logical_cfg& ris_previous_unit(uint32_t unit) {
  const uint32_t slot = global_ris->array.logical[unit].logical_old_cfg_index;
  return slot < ris_unit_slots ? global_ris->array.logical_old_cfg[slot] : ris_unit(unit);
}

ris_ctlr& ris_settings() { return global_ris ? global_ris->ctlr : first_settings; }
uint8_t ris_rebuild_priority() { return global_ris ? global_ris->ctlr.rebuild_priority : 0; }
uint8_t ris_expand_priority() { return global_ris ? global_ris->ctlr.expand_priority : 0; }
uint8_t ris_drive_cfg_flags() { return global_ris ? global_ris->ctlr.drive_cfg_flags : 0; }
uint32_t ris_surface_time_delay() { return global_ris ? global_ris->ctlr.surface_time_delay : 0; }
uint32_t ris_performance_time_delay() {
  return global_ris ? global_ris->ctlr.performance_time_delay : 0;
}
uint32_t ris_updates_since_set_config() {
  return global_ris ? global_ris->array.updates_since_set_config : 0;
}
event_log_section* ris_event_log() { return global_ris ? &global_ris->events : nullptr; }

bool ris_drive_is_member(uint32_t drive, uint32_t unit) { return has_role(is_member, drive, unit); }

bool ris_drive_is_old_member(uint32_t drive, uint32_t unit) {
  return has_role(is_old_member, drive, unit);
}

bool ris_drive_is_new_or_old_member(uint32_t drive, uint32_t unit) {
  return ris_drive_is_member(drive, unit) || ris_drive_is_old_member(drive, unit);
}

bool ris_drive_is_spare(uint32_t drive, uint32_t unit) {
  return drive < PALMGR.MaxDrivesOnCtlr && has_role(is_spare, drive, unit);
}

bool ris_drive_is_configured(uint32_t drive, uint32_t unit) {
  return ris_drive_is_new_or_old_member(drive, unit) || ris_drive_is_spare(drive, unit);
}

bool ris_drive_serves_only_others(uint32_t drive, uint32_t unit) {
  const logical_cfg& layout = ris_unit(unit);
  return ris_drive_is_member(drive, unit) && layout.drive_state[drive] == drive_failed &&
         !std::ranges::count(layout.members(), drive) && !ris_drive_is_spare(drive, unit);
}

bool ris_drive_in_cfg(uint32_t drive, const logical_cfg* unit) {
  return global_ris && unit && drive < MAX_BMIC_DRIVES && unit->volume_state != volume_UNUSED &&
         has_member(*unit, drive);
}

bool ris_drive_has_no_good_role(uint32_t drive) {
  if (!global_ris || drive >= MAX_BMIC_DRIVES) return true;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (has_good_role(drive, unit)) return false;
  }
  return true;
}

uint32_t ris_unit_drive_bitmap(uint32_t unit) {
  stack_lock_guard lock;
  if (!global_ris || unit >= unit_count || ris_unit(unit).volume_state == volume_UNUSED) return 0;
  uint32_t drives = 0;
  for (uint32_t drive = 0; drive <= PALMGR.MaxDriveIndex && drive < MAX_BMIC_DRIVES; drive++) {
    if (ris_drive_is_configured(drive, unit)) drives |= 1u << drive;
  }
  return drives;
}

bool ris_unit_cache_enabled(uint32_t unit) {
  if (!global_ris || unit >= unit_count) return false;
  const ris_ctlr_cache& settings = global_ris->ctlr.cache;
  return settings.cache_status & cache_status_configured &&
         !map_has(settings.logical_drive_disable_map, unit);
}

bool ris_unit_on_flagged_connector(uint32_t unit) {
  if (!global_ris || unit >= unit_count || ris_unit(unit).volume_state == volume_UNUSED) {
    return false;
  }
  return std::ranges::any_of(ris_unit(unit).members(), [](uint32_t member) {
    return drive_is_on_boot_connector(member) || drive_is_on_boot_connector(ris_drive_for(member));
  });
}

bool ris_raid_layout_supported(uint32_t fault_tolerance_mode, uint32_t data_distribution_mode) {
  return std::ranges::any_of(supported_layouts, [=](const supported_layout& layout) {
    return layout.level == fault_tolerance_mode && layout.distribution == data_distribution_mode &&
           (IoPathVars.raid_feature_flags & layout.needs) == layout.needs;
  });
}

void ris_update_last_unit_in_use() {
  stack_lock_guard lock;
  if (!global_ris) return;
  uint8_t last = unit_count - 1;
  while (last > 0 && ris_unit(last).volume_state == volume_UNUSED) last--;
  global_ris->array.last_unit_in_use = last;
  pms_set_unit_lba_shift();
}

void ris_update_honor_fua() {
  stack_lock_guard lock;
  IoPathVars.fua_write_through =
      !global_ris || global_ris->ctlr.drive_cfg_flags & drive_cfg_write_caches_on ||
      global_ris->ctlr.cache.cache_cfg_flags & cache_cfg_no_backup_power_needed ||
      IoPathVars.diags_options & diags_cache_without_backup_power;
}
