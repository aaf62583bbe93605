#include "src/ris/load/load_config.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/base/scsi_codes.h"
#include "src/bkgnd/rebuild.h"
#include "src/cache/config_changes.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_notifier.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/media_repair.h"
#include "src/raid/common/members.h"
#include "src/resource/memory.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/device_records.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/image/listings.h"
#include "src/ris/image/repair.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/load/reconcile.h"
#include "src/ris/load/replacement.h"
#include "src/ris/load/vote.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/redundant_paths.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/unit_identity.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/runtime/lockup.h"

uint32_t abnormal_volume_state_bitmap;
uint8_t ris_load_status;
uint16_t ris_load_status_ext;
uint8_t ris_load_flags;
uint64_t ris_state_checks_enabled;
uint64_t remerged_unit_map;

namespace {

std::span<drive_ris_data> allocate_ris_data_for_all_drives() {
  const size_t size = PALMGR.MaxDrivesOnCtlr * sizeof(drive_ris_data);
  void* records = __mem_alloc(LPRAM, false, size);
  if (!records) {
    debug_printf(0, "\n Cannot allocate enough memory for drive_ris_data array !!!\n");
    lock_up(LOCKUP_RIS_MALLOC_ERROR);
  }
  return {static_cast<drive_ris_data*>(memset(records, 0, size)), PALMGR.MaxDrivesOnCtlr};
}

bool adopt(const ris_metadata& winner) {
  ris_metadata* image = ris_alloc_metadata();
  if (!image) {
    ris_load_status_ext |= load_status_ext_no_memory;
    return false;
  }
  memcpy(image, &winner, sizeof winner);
  ris_set_live_image(image);
  event_notifier_sync_log_index(event_notifier_count);
  ris_load_status = 0;
  driveid_reset_maps();
  return true;
}

// A drive is forgiven one missed save. So before the next one begins, every drive that holds its
// data gets two good copies of the winner, under the index that the winner knows it by.
void repair_copies(const config_load& load, const ris_metadata& winner) {
  uint16_t index_in_image[MAX_BMIC_DRIVES];
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const bool holds_its_data =
        load.holds_data(drive) && ris_drive_is_new_or_old_member(drive, any_unit);
    index_in_image[drive] = holds_its_data ? load.index_in_image[drive] : uint16_t{no_such_drive};
  }
  // A drive that doesn't answer is failed, and that evaluates its units. This mark keeps a failed
  // unit failed: whether it may serve again is decided later, with all that is known of its drives.
  uint64_t failed_units = 0;
  for (const uint32_t unit : existing_units()) {
    if (ris_unit(unit).volume_state != volume_FAILED) continue;
    failed_units |= uint64_t{1} << unit;
    unit_pending_flags[unit].media_exchanged = 1;
  }
  const uint32_t repaired = ris_repair_copies(winner, index_in_image);
  for (uint32_t drive = 0; drive < load.drives.size(); drive++) {
    const ris_metadata* const own = load.drives[drive].ris;
    if (index_in_image[drive] == no_such_drive) continue;
    if (has_bit(repaired, drive)) {
      ris_note_image_taken(drive, winner.header.header.crc);
    } else if (own) {
      ris_note_image_taken(drive, own->header.header.crc);
      ris_note_image_refused(drive, winner.header.header.crc);
    }
  }
  for (const uint32_t unit : set_bits(failed_units)) unit_pending_flags[unit].media_exchanged = 0;
}

// The copy was written for a drive of another name: one that has been cloned, or got new firmware.
void refresh_drive_identities(config_load& load) {
  for (uint32_t drive = 0; drive < load.drives.size(); drive++) {
    drive_ris_data& record = load.drives[drive];
    if (!record.driveid_hash_changed) continue;
    load.ris_update_needed = true;
    const uint32_t slot =
        driveid_find_slot(std::bit_cast<driveid>(record.hash), global_ris->drive_ids);
    if (slot == 0 || slot >= no_driveid_slot) continue;
    const driveid identity = global_ris->drive_ids.slot[slot] = driveid_of_drive(drive);
    memcpy(record.hash, &identity, sizeof identity);
  }
}

void check_interrupted_expansion() {
  if (global_ris->array.expand_running && hw_board.data_preservation_type &&
      !cache_may_hold_expansion_data()) {
    enter_abnormal_volume_state(no_data_found);
  }
}

// Behind zoning expanders a new drive does not get the index of its bay by itself.
void move_new_drives_to_missing_positions(config_load& load) {
  if (!(PALMGR.Flags & manager_zoning_reported) || hw_board.is_lorvik_mezz) return;
  for (uint32_t drive = 0; drive < load.drives.size(); drive++) {
    if (!drive_params[drive].drive_present || ris_drive_is_configured(drive) ||
        drive_is_on_hba_connector(drive)) {
      continue;
    }
    std::swap(load.drives[drive], load.drives[move_drive_to_missing_position(drive, own_bay)]);
  }
}

// Fits the adopted image to the drives that are there, and drops one that cannot be right.
void reconcile(config_load& load, const ris_metadata& winner) {
  make_room_for_missing_boxes(load, winner);
  for (const uint32_t drive : set_bits(present_drives())) {
    ris_learn_data_holders(drive, load.drives[drive]);
  }
  locate_drives_in_image(load, winner);
  follow_moved_drives(load);
  repair_copies(load, winner);  // fails drives that don't answer, by where they are now
  refresh_drive_identities(load);
  check_interrupted_expansion();
  merge_branched_units(load, winner);
  handle_spare_movement(load);
  if (!configuration_is_consistent()) {
    ris_free_metadata();
    ris_load_status |= load_status_inconsistent;
    load.ris_load_aborted = true;
    return;
  }
  if (ris_load_status & load_status_units_merged) recount_configured_drives();
  ris_update_last_unit_in_use();
  move_new_drives_to_missing_positions(load);
}

void note_support(logical_cfg& cfg) {
  cfg.miscellaneous_unit_flags &= ~unit_not_served;
  if (!ris_raid_layout_supported(cfg.fault_tolerance_mode, cfg.data_distribution_mode)) {
    cfg.miscellaneous_unit_flags |= unit_not_served;
  }
}

// A unit whose drives are back may serve again. But not before the host has accepted the exchange,
// if one of them has only been declared good.
void reconsider_failed_unit(config_load& load, uint32_t unit) {
  logical_cfg& cfg = ris_unit(unit);
  ris_state_event_suppressed = 1;
  ris_evaluate_unit(unit, host_paths::leave);
  ris_state_event_suppressed = 0;
  if (cfg.volume_state == volume_FAILED) return;

  load.ris_update_needed = true;
  if (std::ranges::all_of(cfg.replaced_marked_ok_map, std::logical_not())) {
    _log_event(event_unit_state_changed, {unit, volume_FAILED, cfg.volume_state, cfg.spare_status});
    return;
  }
  cfg.unit_flags |= unit_media_exchanged;
  debug_printf(0, "%s: marking U%03u with MEx\n", "handle_volumes_in_failed_state", unit);
  unit_pending_flags[unit].media_exchanged = 1;
  ris_set_volume_state(unit, volume_FAILED);
  ris_say_how_to_bring_back(unit);  // looks for what a failed unit misses
}

void fix_up_units() {
  if (!board_can_have_two_paths()) global_ris->ctlr.dev_path_sel_method = 0;
  for (const uint32_t unit : existing_units()) {
    for (logical_cfg* cfg : {&ris_unit(unit), &ris_previous_unit(unit)}) note_support(*cfg);
    ris_unit(unit).unit_flags &= ~unit_media_exchanged;
    if (!board_can_have_two_paths()) {
      ris_unit(unit).redundant_path_flags = ris_previous_unit(unit).redundant_path_flags = 0;
    }
  }
  ris_group_arrays();
}

void settle_unit_states(config_load& load) {
  for (const uint32_t unit : existing_units()) {
    if (ris_unit(unit).volume_state == volume_FAILED) reconsider_failed_unit(load, unit);
  }
  handle_missing_drives(load);
  fail_unfit_replacements(load);
  if (!load.ris_load_aborted) {
    for (const uint32_t unit : set_bits(load.units_to_evaluate)) {
      ris_evaluate_unit(unit, host_paths::leave);
      request_spare_activation(unit);
    }
    if (ris_update_redundant_paths(path_check::now, any_unit)) load.ris_update_needed = true;
  }
  for (const uint32_t unit : existing_units()) {
    ris_unit(unit).spare_status &= ~(spare_being_built | spare_being_built_for_predictive_failure);
  }
  ris_update_global_drive_state();
}

void take_over_controller_settings() {
  const ris_ctlr& settings = global_ris->ctlr;
  IoPathVars.validate_command_list = settings.validate_command_list;
  IoPathVars.disable_elevator = settings.disable_elevator;
  IoPathVars.max_elevator_trend_count = settings.elevator_trend_count;
  IoPathVars.more_cfg_flags = settings.more_cfg_flags;
  IoPathVars.misc_cfg_flags = settings.misc_cfg_flags.number();
  PALMGR.DevPathSelMethod = settings.dev_path_sel_method;
  update_elevator_settings(settings.elevator_settings);
  if (settings.auto_drive_slamming) rebuild_needed = 1;

  // The drives bring their queue depth along to a new controller.
  constexpr size_t serial_number_length = 15;
  const bool other_controller =
      memcmp(settings.ctlr_serial_num, ctlr_identity.serial_number, serial_number_length) != 0;
  if (other_controller &&
      settings.max_drive_queue_depth != local_nvram_image.max_drive_queue_depth) {
    local_nvram_image.max_drive_queue_depth = settings.max_drive_queue_depth;
    stack_lock_pause outside;
    save_local_nvram(local_nvram_image);
  }
}

void finish_unit(config_load& load, uint32_t unit) {
  logical_cfg& cfg = ris_unit(unit);
  if (cfg.page_83_data[0] >> 4 != page_83_naa_type) {
    ris_make_page_83_id(cfg.page_83_data, cfg.configuration_signature);
    load.ris_update_needed = true;
  }
  if (cfg.volume_state == volume_NOT_AVAILABLE && !ris_unit_overlaps_expanding_unit(unit)) {
    ris_evaluate_unit(unit, host_paths::leave);
    if (cfg.volume_state != volume_NOT_AVAILABLE) load.ris_update_needed = true;
  } else {
    ris_update_spare_status(unit);
  }
  // The missing disk may have a later image, and what is written under this one would lose to it.
  // So the unit's writes wait for the next save. The start doesn't: a disk that refuses writes can
  // draw a save out for a minute. If the last disk can't take the image, for a bad sector there,
  // the writes go on all the same.
  if (state_serves_data(cfg.volume_state) && cfg.volume_state != volume_OK) {
    ris_hold_writes_for_one_save(unit);
  }
  if (!(cfg.spare_status & spare_assigned)) return;
  for (const uint32_t spare : set_bits(spare_bitmap(cfg))) {
    if (drive_params[spare].drive_present && !drive_params[spare].disk_has_RIS_present) {
      load.ris_update_needed = true;
    }
  }
}

void bring_image_up_to_date(config_load& load) {
  fix_up_units();
  settle_unit_states(load);
  if (update_box_table(load)) load.ris_update_needed = true;
  take_over_controller_settings();
  for (const uint32_t unit : existing_units()) finish_unit(load, unit);
  global_ris->array.bmic_index_of_missing_drive = 0;
  // Another disk may have been tried in a drive's place before it was back.
  ris_update_device_record(all_ris_devices);
  for (const uint32_t unit : existing_units()) {
    if (state_serves_data(ris_unit(unit).volume_state)) ris_note_data_holders(unit);
  }
}

void print_why_there_is_no_image(const config_load& load) {
  debug_printf(0, "NULL RIS debug info (sc=0x%X, ymsc=0x%X):\n", ris_load_status,
               ris_load_status_ext);
  for (uint32_t drive = 0; drive < load.drives.size(); drive++) {
    const drive_ris_data& record = load.drives[drive];
    if (!record.ris) continue;
    debug_printf(0, "  RIS D%03u ID=0x%02X V=%u Sig=0x%08X UC=0x%X\n", drive, record.bmic_index,
                 record.ris_valid, record.ris->array.configuration_signature,
                 record.ris->array.updates_since_set_config);
  }
}

// False when there is nothing left that could be repaired.
bool resume_block_repair(const config_load& load) {
  const ris_remap& remap = global_ris->array.remap;
  const uint32_t drive = remap.drive_to_remap;
  const uint32_t unit = remap.remap_interrupted_unit;
  if (drive >= load.drives.size()) {
    log_error("%s offset=%u max=%u\n", "load_config", drive, PALMGR.MaxDrivesOnCtlr);
    return false;
  }
  if (!load.holds_data(drive) || unit >= unit_count || !drive_params[drive].drive_present) {
    return false;
  }
  const bool old = remap.remap_interrupted_expand_old_unit;
  if (!(old ? ris_drive_is_old_member(drive, unit) : ris_drive_is_member(drive, unit)))
    return false;
  logical_cfg& cfg = old ? ris_previous_unit(unit) : ris_unit(unit);
  const uint8_t group = raid_parity_group_of_drive(drive, cfg);
  if (group == no_parity_group) return false;

  stack_lock_pause outside;
  const uint64_t last = cfg.offset_to_data + cfg.blocks_per_drive - 1;
  if (pblock_regen(SCSI_READ_10, unit, cfg, cfg.offset_to_data, last, group) ==
      repair_result::failed) {
    mp_increment_counter(drive, mp_format_errors);
    fail_device(drive, nullptr, failure_resuming_remap);
  }
  return true;
}

void save_what_changed(const config_load& load) {
  uint32_t& saves = global_ris->array.updates_since_set_config;
  saves = std::max(saves, load.latest_save);
  if (load.ris_update_needed && !load.ris_load_aborted) save_ris();
  uint8_t& repair_interrupted = global_ris->array.remap.remap_interrupted;
  if (repair_interrupted && !resume_block_repair(load)) {
    repair_interrupted = 0;
    save_ris();
  }
}

// False when memory was short: the start goes on without even an empty configuration.
bool choose_image(config_load& load) {
  if (!read_ris_from_all_drives(load.drives)) return false;
  const ris_metadata* winner = elect_configuration(load.drives);
  if (!winner) {
    ris_free_metadata();
    return true;
  }
  if (!adopt(*winner)) return false;
  const auto has_old_layout = [](const drive_ris_data& record) {
    return record.ris && record.ris->header.header.version < ris_version;
  };
  // Our first copy covers both copies of the old layout, so it must not be the first to be written.
  if (std::ranges::any_of(load.drives, has_old_layout)) ris_lacks_second_copy = UINT32_MAX;
  reconcile(load, *winner);
  return true;
}

void put_into_service(config_load& load) {
  if (global_ris) {
    bring_image_up_to_date(load);
  } else {
    print_why_there_is_no_image(load);
  }
  release_copies(load.drives);
  cache_check_preserved_data_age();
  ris_is_valid_for_saving = 1;
  if (global_ris) {
    save_what_changed(load);
    if (global_ris->header.header.version >= ris_version) driveid_ris_check();
    cache_set_unit_disable_map(global_ris->ctlr.cache.logical_drive_disable_map);
  }
  ris_update_honor_fua();
  aio_reevaluate_paths();
  ris_print_units(print_all_units);
}

}  // namespace

void enter_abnormal_volume_state(abnormal_reason reason) {
  abnormal_volume_state_bitmap |= reason;
  IoPathVars.abnormal_volume_state = 1;
}

void clear_abnormal_volume_state() {
  abnormal_volume_state_bitmap = 0;
  IoPathVars.abnormal_volume_state = 0;
  ris_update_device_record(all_ris_devices);
}

void clear_ris_load_status() { ris_load_status = ris_load_flags = 0; }

void load_config() {
  stack_lock_guard lock;
  if (global_ris || IoPathVars.connectors_all_hba) return;
  config_load load = {allocate_ris_data_for_all_drives()};
  clear_abnormal_volume_state();
  // Also for a drive that fails while its copies are repaired.
  ris_state_checks_enabled = ~uint64_t{0};
  if (choose_image(load)) put_into_service(load);
  release_copies(load.drives);
  __mem_free(LPRAM, load.drives.data());
}
