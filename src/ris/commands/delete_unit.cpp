#include "src/ris/commands/delete_unit.h"

#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/config_changes.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/load/load_config.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/drive_return.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/substitutes.h"
#include "src/scsi_targets/controller/unit_attention.h"
#include "src/scsi_targets/controller/unit_flush.h"

namespace {

// Some may have kept a spare at work only for the sake of the unit that is gone.
void evaluate_neighbours(const logical_cfg& deleted) {
  const uint32_t members = member_bitmap(deleted);
  for (const uint32_t unit : existing_units()) {
    if (member_bitmap(ris_unit(unit)) & members) ris_evaluate_unit(unit, host_paths::leave);
  }
}

void forget_identity(ris_logical& entry) {
  constexpr size_t id_length = sizeof entry.cfg.page_83_data;
  for (uint8_t* boot_id :
       {local_nvram_image.primary_boot_unit_id, local_nvram_image.secondary_boot_unit_id}) {
    if (memcmp(boot_id, entry.cfg.page_83_data, id_length) == 0) memset(boot_id, 0, id_length);
  }
  entry.volume_identifier = deleted_volume_identifier;
  memset(entry.volume_label, 0, sizeof entry.volume_label);
}

void reset_write_caches_of_freed(uint32_t drives) {
  stack_lock_pause outside;
  for (const uint32_t drive : set_bits(drives)) {
    if (!ris_drive_is_configured(drive)) drive_set_write_cache(drive);
  }
}

}  // namespace

void ris_clear_unit_entry(uint32_t unit) {
  stack_lock_guard lock;
  ris_logical& entry = global_ris->array.logical[unit];
  set_volume_state_and_recount(unit, volume_UNUSED);
  unit_pending_flags[unit].media_exchanged = 0;
  set_spare_bitmap(entry.cfg, 0);
  ris_release_substitutes_of(unit);
  map_remove(global_ris->ctlr.cache.cache_failure_map, unit);
  map_remove(global_ris->array.expand_failure_map, unit);
  forget_identity(entry);
  ris_forget_data_holders(unit);
  clear_unit_attention(unit);
  set_unit_has_lost_data(unit, false);
  invalidate_unit_cache(unit);
  for (const uint32_t drive : set_bits(member_bitmap(entry.cfg))) {
    if (drive_failed_as_unfit(drive) && !ris_drive_is_configured(drive)) unfail_device(drive);
  }
}

bool ris_delete_unit(uint32_t unit, uint32_t signature, after_deletion then) {
  stack_lock_guard lock;
  if (!global_ris || unit >= unit_count || ris_unit(unit).volume_state == volume_UNUSED) {
    return false;
  }
  debug_printf(0, "Delete U%02u (%s config)\n", unit,
               then == after_deletion::save ? "set" : "clear");
  const uint32_t drives = ris_unit_drive_bitmap(unit);
  aio_allow_units(unit, false);
  ris_unit(unit).more_unit_flags &= ~unit_direct_path_allowed;
  expand_end(unit, expand_ended_by_config_change);
  clear_ris_load_status();
  ris_clear_unit_entry(unit);

  ris_array& array = global_ris->array;
  recount_configured_drives();
  if (signature) array.configuration_signature = signature;
  ris_unit(unit).configuration_signature = array.configuration_signature;
  cache_store_config_signature();
  stamp_config_change();
  clear_abnormal_volume_state();
  ris_group_arrays();

  if (then == after_deletion::save) evaluate_neighbours(ris_unit(unit));
  reset_write_caches_of_freed(drives);
  if (array.logical_drive_count == 0) cache_last_unit_deleted();
  return then == after_deletion::leave_unsaved || ris_save_change_for_host();
}
