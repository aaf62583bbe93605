// Answers for what isn't built yet.
#include "src/ris/image/copies.h"
#include "src/ris/image/device_records.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/image/listings.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/redundant_paths.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/unit_identity.h"
#include "src/ris/state/volume_state.h"

// Gives the image, state and identity interfaces fixed answers with hardly any work behind them.
// Lookups report none or no, drive transfers return a nonzero status, and many of the actions have
// empty bodies. The exceptions are the storage for the shared variables and maps, the choice of
// the live image, and the accessors that read it. global_ris starts out null and ris_unit goes
// through it unchecked, so ris_set_live_image has to come first.
ris_metadata* global_ris;
uint16_t* global_spare_map;
ris_metadata* ris_metadata_buffer;
void ris_restart() {}
// A caller has to cope with null here: nothing is allocated, and global_ris isn't touched.
ris_metadata* ris_alloc_metadata() { return nullptr; }
// The spare map points into the image, so the two change together. Setting global_ris alone would
// leave the map pointing into the previous image.
void ris_set_live_image(ris_metadata* image) {
  global_ris = image;
  global_spare_map = image ? image->disk.global_spare_map : nullptr;
}
void ris_free_metadata() {}
// Needs a live image and a unit below the array's size; neither is checked.
logical_cfg& ris_unit(uint32_t unit) { return global_ris->array.logical[unit].cfg; }
// The previous configuration is the current one, by reference: a comparison of the two finds no
// difference, and a write through this changes the live unit.
logical_cfg& ris_previous_unit(uint32_t unit) { return ris_unit(unit); }
uint8_t ris_rebuild_priority() { return 0; }
uint8_t ris_expand_priority() { return 0; }
uint8_t ris_drive_cfg_flags() { return 0; }
uint32_t ris_surface_time_delay() { return 0; }
uint32_t ris_performance_time_delay() { return 0; }
uint32_t ris_updates_since_set_config() { return 0; }
// The pointer leads into the live image, so it has to be fetched again after ris_set_live_image.
// Null while there is no image.
event_log_section* ris_event_log() { return global_ris ? &global_ris->events : nullptr; }
bool ris_drive_is_member(uint32_t, uint32_t) { return false; }
bool ris_drive_is_old_member(uint32_t, uint32_t) { return false; }
bool ris_drive_is_spare(uint32_t, uint32_t) { return false; }
bool ris_drive_is_configured(uint32_t, uint32_t) { return false; }
bool ris_drive_in_cfg(uint32_t, const logical_cfg*) { return false; }
// True fits the false answers above: a drive without a role has no good one either.
bool ris_drive_has_no_good_role(uint32_t) { return true; }
// With an empty bitmap, loops over a unit's drives do nothing, and the search for missing boxes in
// the load finds no configured drives to keep room for.
uint32_t ris_unit_drive_bitmap(uint32_t) { return 0; }
bool ris_unit_cache_enabled(uint32_t) { return false; }
bool ris_unit_on_flagged_connector(uint32_t) { return false; }
bool ris_raid_layout_supported(uint32_t, uint32_t) { return false; }
void ris_update_last_unit_in_use() {}
void ris_update_honor_fua() {}

uint8_t ris_is_valid_for_saving, ris_save_pending, ris_save_in_progress, ris_save_redo;
uint32_t ris_last_save_time;
// Clears the request without writing anything, so a change exists in memory only.
void save_ris() { ris_save_pending = 0; }
// Only asks for a save. That agrees with the two answers below: as no completion is kept, none has
// to be released afterwards.
void ris_hold_writes_until_saved(uint32_t) { ris_save_pending = 1; }
bool ris_writes_are_held(uint32_t) { return false; }
// False leaves the completion of the request to the caller.
bool ris_keep_write_until_saved(lreq_struct&) { return false; }

ris_copy_result ris_validate_copy(ris_metadata&, uint32_t) { return ris_copy_invalid; }
void ris_clear_unused_units(ris_metadata&) {}
void ris_read_drive_copy(uint32_t, drive_ris_data&, void*) {}
bool ris_copies_equal(const ris_metadata&, const ris_metadata&) { return false; }

uint8_t ris_write_drive_region(uint32_t, uint32_t, uint32_t, const void*, lreq_struct&) {
  return 4;
}
// The buffer stays as the caller left it, so only the status tells that nothing was read.
uint8_t ris_read_drive_region(uint32_t, uint32_t, uint32_t, void*, preq_struct&, lreq_struct&,
                              ris_read) {
  return 4;
}
// On false the descriptor and the requests haven't been filled in, so they must not be issued.
bool ris_prepare_write(const ris_write&, internal_command_desc&, preq_struct&, lreq_struct&) {
  return false;
}
uint8_t ris_issue_io(const internal_command_desc&) { return 4; }
void ris_complete_request(preq_struct&) {}
bool drive_has_tessaro_metadata(uint32_t, lreq_struct&, void*, uint32_t) { return false; }
bool ris_area_is_blank(uint32_t, lreq_struct&, uint32_t) { return false; }
void ris_erase_drive_metadata(uint32_t) {}
void ris_clear_unconfigured_drives(uint32_t) {}

// Static storage starts both maps at zero, and driveid_reset_maps leaves them as they are.
uint16_t dot_drive_to_offset[MAX_BMIC_DRIVES], dot_offset_to_drive[driveid_slot_count];
void driveid_reset_maps() {}
driveid driveid_of_drive(uint32_t) { return {}; }
bool driveid_section_is_valid(const ris_driveid&) { return false; }
uint32_t driveid_find_slot(const driveid&, const ris_driveid&, uint32_t) { return no_driveid_slot; }
uint32_t driveid_ris_check() { return driveid_failed; }
void ris_update_device_record(uint32_t) {}
void ris_update_box_records(uint32_t) {}

void ris_print_units(uint32_t) {}
void ris_print_structure(const ris_metadata&) {}
const char* volume_state_name(uint32_t) { return "INVALID"; }
void ris_cli_init() {}

uint8_t ris_state_event_suppressed, controller_encryption_enabled;
uint8_t ris_effective_volume_state(const logical_cfg& unit) { return unit.volume_state; }
bool ris_volume_is_online(const logical_cfg&) { return false; }
// False, and the unit's volume_state keeps its value.
bool ris_set_volume_state(uint32_t, uint8_t) { return false; }
void ris_evaluate_unit(uint32_t, host_paths) {}
void ris_update_global_drive_state() {}
bool unit_has_redundant_paths(const logical_cfg&) { return false; }
bool ris_update_redundant_paths(path_check, uint32_t) { return false; }
uint16_t unit_array_map[unit_count], drive_array_map[MAX_BMIC_DRIVES];
void ris_group_arrays() {}
bool ris_units_same_array(uint32_t, uint32_t) { return false; }
bool ris_range_overlaps_unit(uint32_t, uint32_t, uint64_t, uint64_t) { return false; }
bool ris_unit_overlaps_expanding_unit(uint32_t) { return false; }
void ris_default_volume_label(uint32_t) {}
void ris_make_page_83_id(uint8_t (&)[16], uint32_t) {}
void fail_device(uint32_t, const preq_struct*, uint8_t) {}
void predictive_fail_device(uint32_t) {}
bool unfail_device(uint32_t) { return false; }

unit_pending unit_pending_flags[unit_count];
void request_spare_activation(uint32_t) {}
void run_spare_activation() {}
void activate_spares_by_exchange(uint32_t) {}
void activate_spares_by_substitution(uint32_t) {}
// None has to be no_such_drive, since 0 is the index of a drive.
uint32_t select_spare_for_member(uint32_t, uint32_t, ailing_spares) { return no_such_drive; }
bool exchange_spare_into_unit(uint32_t, uint32_t, ailing_spares, rebuild_source) { return false; }
bool substitute_spare_for_member(uint32_t, uint32_t) { return false; }
uint32_t ris_find_member_for_spare(const logical_cfg&, uint32_t) { return no_such_drive; }
bool ris_drive_is_idle_spare(uint32_t) { return false; }
void ris_update_spare_status(uint32_t) {}
uint8_t verbose_failure;
