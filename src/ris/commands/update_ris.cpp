#include "src/ris/commands/update_ris.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/config_changes.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/hot_plug.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/commands/config_buffer.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/commands/drive_order.h"
#include "src/ris/commands/validate_config.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/load/load_config.h"
#include "src/ris/load/spare_movement.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/redundant_paths.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/substitutes.h"
#include "src/ris/state/unit_identity.h"
#include "src/ris/state/volume_state.h"
#include "src/scsi_targets/controller/unit_attention.h"

namespace {

constexpr uint32_t host_event_boot_setting_changed = 5;

// A member whose place its spare has taken is the unit's spare now, and may be back, with old data.
// While another unit has it as a member, it is nobody's spare, and only its absence tells. The unit
// may have stopped exchanging spares since.
uint32_t replaced_members(const logical_cfg& cfg) { return spare_bitmap(cfg) | ~present_drives(); }

// A change of one unit, with what its record said before.
struct unit_update {
  uint32_t unit;
  const config_buffer& buffer;
  const set_cfg_params& params;
  unit_change change;
  logical_cfg& cfg = ris_unit(unit);
  const uint8_t old_state = cfg.volume_state;
  const uint8_t old_bios_disable = cfg.bios_disable;
  const uint8_t old_more_unit_flags = cfg.more_unit_flags;
  const uint32_t old_spares = spare_bitmap(cfg);
  const uint32_t replaced = replaced_members(cfg);
  const uint64_t old_size = cfg.blocks_on_volume;
  // A new layout begins with whatever its drives hold. In any other, the data of a failed unit
  // waits for the operator, whatever else he changes.
  const bool stays_failed = change != unit_change::new_layout && old_state == volume_FAILED;
};

bool create_image() {
  ris_metadata* image = ris_alloc_metadata();
  if (!image) {
    enter_abnormal_volume_state(error_set_config);
    debug_printf(0, "set_cfg: Cannot allocate enough memory for a global_ris\n");
    return false;
  }
  memcpy(image->header.header.signature, ris_signature, sizeof ris_signature);
  image->header.header.version = ris_version;
  image->header.offset_to_crc = sizeof(ris_drive_header);
  for (ris_logical& entry : image->array.logical) {
    entry.cfg.volume_state = volume_UNUSED;
    entry.logical_old_cfg_index = no_old_cfg;
  }
  for (logical_cfg& old : image->array.logical_old_cfg) old.volume_state = volume_UNUSED;
  for (uint16_t drive = 0; drive < image_drive_slots; drive++) {
    image->disk.global_spare_map[drive] = drive;
  }
  image->ctlr = ris_settings();
  image->ctlr.validate_command_list = static_cast<uint8_t>(IoPathVars.validate_command_list);
  driveid_reset_maps();
  ris_set_live_image(image);
  return true;
}

void announce(const unit_update& update) {
  if (update.change == unit_change::transformation) {
    quorm_queue_text_event(text_event_transformation, text_event_informational,
                           "Transformation started on U%02u", update.unit);
  } else {
    quorm_queue_text_event(
        text_event_unit_changed, text_event_informational, "U%02u created using RAID %s",
        update.unit, get_raid_level_name(update.buffer.ft_mode, update.buffer.data_dist_mode));
  }
}

// There are more slots than units, so one is free.
void keep_previous_layout(const unit_update& update) {
  ris_array& array = global_ris->array;
  uint8_t slot = 0;
  while (slot < ris_unit_slots - 1 && array.logical_old_cfg[slot].volume_state != volume_UNUSED) {
    slot++;
  }
  array.logical[update.unit].logical_old_cfg_index = slot;
  array.logical_old_cfg[slot] = update.cfg;
}

// The count of saves goes on under a new signature. Signatures come back, since tools send what
// they have read; a drive that failed under the same one earlier would then outvote the others.
void store_image_fields(const config_buffer& buffer) {
  ris_array& array = global_ris->array;
  array.configuration_signature = buffer.cfg_sig;
  array.physical_drive_count = std::min<uint16_t>(buffer.drv_cnt_ctlr, MAX_BMIC_DRIVES);
}

void store_parameters(const unit_update& update) {
  logical_cfg& cfg = update.cfg;
  const config_buffer& buffer = update.buffer;
  cfg.configuration_signature = buffer.cfg_sig;
  cfg.surface.control = buffer.sa_ctl;
  cfg.operating_system = buffer.operating_system;
  cfg.additional_information = buffer.additional_information;
  cfg.bios_disable = buffer.bios_flags;
  // The parity of the zones that a rebuild has skipped is as wrong as before.
  cfg.unit_flags &= update.change == unit_change::parameters ? unit_rebuild_skipped_blocks : 0;
  cfg.more_unit_flags = buffer.more_unit_flags;
  cfg.miscellaneous_unit_flags &= ~unit_not_served;
  cfg.drive_type_mix_allowance = buffer.drive_type_mix;
  if (update.change != unit_change::transformation) cfg.redundant_path_flags = 0;
  memcpy(cfg.drive_parameter_table, &buffer.dpt, sizeof buffer.dpt);
  memcpy(cfg.scratch_pad, buffer.scratch_pad, sizeof cfg.scratch_pad);
  if (!update.stays_failed) {
    memset(cfg.replaced_marked_ok_map, 0, sizeof cfg.replaced_marked_ok_map);
  }
}

void store_geometry(const unit_update& update) {
  logical_cfg& cfg = update.cfg;
  const config_buffer& buffer = update.buffer;
  const set_cfg_params& params = update.params;
  cfg.data_distribution_mode = buffer.data_dist_mode;
  cfg.fault_tolerance_mode = static_cast<uint8_t>(buffer.ft_mode);
  cfg.backed_out_write_drives = buffer.drv_cnt_bow;
  cfg.parity_distribution_mode = buffer.parity_dist_mode;
  cfg.parity_shift_factor = buffer.parity_shift_factor;
  cfg.physical_drive_count = static_cast<uint8_t>(params.drive_count);
  cfg.primary_drive_count = static_cast<uint8_t>(params.primary_drives);
  cfg.num_parity_groups = static_cast<uint8_t>(params.parity_groups);
  cfg.drives_per_parity_group = static_cast<uint8_t>(params.drive_count / params.parity_groups);
  cfg.parity_drive_count = cfg.drives_per_parity_group - cfg.primary_drive_count;
  if (is_mirror_level(cfg.fault_tolerance_mode)) {
    cfg.raid1 = cfg.physical_drive_count / cfg.primary_drive_count;
  }
  cfg.blk_size_shift_factor = 0;
  cfg.strip_size = static_cast<uint16_t>(params.strip_size);
  cfg.blocks_per_row = params.blocks_per_row;
  cfg.bytes_per_group = params.strip_size * block_size * (params.primary_drives - 1);
  cfg.progress_data = cfg.offset_to_data = params.first_block;
  cfg.blocks_per_drive = params.blocks_per_drive;
  cfg.blocks_on_volume = params.volume_blocks;
}

// False unless the request has a list that names exactly the members.
bool take_order_from_request(const unit_update& update) {
  const config_buffer& buffer = update.buffer;
  if (!buffer.offset_to_epdl_array) return false;
  const uint8_t* list =
      config_buffer_extension(buffer, buffer.offset_to_epdl_array, sizeof buffer.drive_list);
  if (!list) return false;
  le16 order[MAX_BMIC_DRIVES];
  memcpy(order, list, sizeof order);
  const std::span<le16> listed = std::span(order).first(update.params.drive_count);

  uint32_t named = 0;
  for (const uint32_t drive : listed) named |= drive < MAX_BMIC_DRIVES ? 1u << drive : 0;
  if (named != update.params.members) return false;
  std::ranges::copy(listed, update.cfg.drive_map);
  return true;
}

void store_drive_map(const unit_update& update) {
  logical_cfg& cfg = update.cfg;
  std::ranges::fill(cfg.drive_map, no_such_drive);
  uint32_t position = 0;
  for (const uint32_t drive : set_bits(update.params.members)) {
    cfg.drive_map[position++] = static_cast<uint16_t>(drive);
  }
  if (!(update.buffer.cfg_flags & config_keep_drive_order)) reorder_drive_map(cfg);
  if (take_order_from_request(update)) {
    debug_printf(0, "%s U%02u using drive order specified by config utility\n", "update_ris",
                 update.unit);
  }
}

uint8_t state_if_present(uint32_t drive, uint8_t state) {
  return drive_params[drive].drive_present && !drive_is_being_set_up(drive) ? state
                                                                            : uint8_t{drive_failed};
}

// While the data stays where it is, so does what is known about the drives that hold it: a member
// that is half rebuilt must not turn good.
void store_drive_states(const unit_update& update) {
  logical_cfg& cfg = update.cfg;
  const uint32_t members = member_bitmap(cfg);
  const bool grows_parity =
      is_parity_level(cfg.fault_tolerance_mode) && cfg.blocks_on_volume > update.old_size;
  uint32_t substitutes = 0;
  for (const uint32_t member : cfg.members()) {
    const uint16_t substitute = ris_drive_for(member);
    substitutes |= 1u << substitute;
    // Writes make parity from the spare's blocks, also from those that nobody has written, and the
    // member may go on alone. In the area that is new to the unit the two hold different ones.
    if (grows_parity && service_of(cfg, member).both_serve()) {
      cfg.drive_state[substitute] = drive_rebuilding;
    }
  }
  substitutes &= ~members;

  for (uint32_t drive = 0; drive < image_drive_slots; drive++) {
    auto& state = cfg.drive_state[drive];
    if (has_bit(members | substitutes, drive) && update.change == unit_change::parameters) {
      // The unit's new spare may stand in for the same member in other units already.
      const bool joins = state == drive_failed && has_bit(update.params.spares, drive);
      state = state_if_present(drive, joins ? uint8_t{drive_rebuilding} : uint8_t{state});
    } else if (has_bit(members, drive)) {
      state = state_if_present(drive, drive_params[drive].offline ? drive_failed : drive_good);
    } else if (has_bit(substitutes, drive)) {
      state = state_if_present(drive, drive_rebuilding);
    } else if (drive >= cfg.physical_drive_count) {
      state = drive_failed;
    } else if (has_bit(update.params.spares, drive)) {
      state = state_if_present(drive, drive_rebuilding);
    }
  }
}

void store_drives(const unit_update& update) {
  uint32_t spares = update.params.spares;
  if (update.change == unit_change::parameters) {
    // A request may name a member by the spare that does its work.
    spares |= update.params.members & update.replaced;
  } else {
    store_drive_map(update);
  }
  spares &= ~member_bitmap(update.cfg);
  set_spare_bitmap(update.cfg, spares);
  update.cfg.spare_status = spares ? spare_assigned : 0;
  store_drive_states(update);
}

void restart_surface_analysis(const unit_update& update) {
  surface_record& surface = update.cfg.surface;
  const bool due = update.old_state == volume_FAILED ||
                   surface.control & (surface_restart | surface_write_protect) ||
                   update.change != unit_change::parameters ||
                   update.old_size != update.cfg.blocks_on_volume;
  if (!due) return;
  if (update.change != unit_change::transformation) {
    surface.waiting_for_first_write = 1;
    surface.control |= surface_restart;
  } else if (update.cfg.blocks_on_volume > update.old_size) {
    surface.control |= surface_restart;
  }
  surface.block = update.cfg.offset_to_data;
  surface.status = 0;
  surface.volume_inconsistencies_repaired = surface.blocks_reassigned = 0;
  surface.pass_time = surface.passes = surface.resets = 0;
}

void store_zones(const unit_update& update) {
  logical_cfg& cfg = update.cfg;
  if (update.change == unit_change::new_layout) {
    const uint32_t last_zone = raid_region_mask(cfg, cfg.blocks_on_volume - 1, 1);
    cfg.no_access_yet_zones = cfg.no_write_yet_zones = static_cast<uint16_t>(2 * last_zone - 1);
  } else if (std::bit_width(cfg.blocks_on_volume) != std::bit_width(update.old_size)) {
    cfg.no_access_yet_zones = cfg.no_write_yet_zones = 0;  // the zones have another size now
  }
}

void store_unit_maps(const unit_update& update) {
  ris_ctlr_cache& cache_settings = global_ris->ctlr.cache;
  if (!update.stays_failed) {
    map_remove(cache_settings.cache_failure_map, update.unit);
    map_remove(global_ris->array.expand_failure_map, update.unit);
  }
  // The host may have excluded a unit from the cache that isn't on the direct path.
  const uint8_t flags = update.cfg.more_unit_flags;
  const bool path_changes = (flags ^ update.old_more_unit_flags) & unit_direct_path_allowed;
  if (update.change == unit_change::new_layout || path_changes) {
    map_assign(cache_settings.logical_drive_disable_map, update.unit,
               flags & unit_direct_path_allowed);
  }
}

// The server goes on booting from the unit of this number.
void give_new_identity(const unit_update& update) {
  logical_cfg& cfg = update.cfg;
  uint8_t old_id[sizeof cfg.page_83_data];
  memcpy(old_id, cfg.page_83_data, sizeof old_id);
  ris_default_volume_label(update.unit);
  ris_make_page_83_id(cfg.page_83_data, global_ris->array.configuration_signature);
  if (update.old_state != volume_UNUSED) ris_boot_from_successor(old_id, cfg.page_83_data);
}

void begin_new_unit(const unit_update& update) {
  update.cfg.unit_encryption_flags = update.cfg.additional_unit_encryption_flags = 0;
  give_new_identity(update);
  ris_forget_data_holders(update.unit);
  invalidate_unit_cache(update.unit);
  set_unit_attention(update.unit, attention_unit_changed);
}

uint8_t first_state(const unit_update& update) {
  if (update.stays_failed) return volume_FAILED;
  if (ris_unit_overlaps_expanding_unit(update.unit)) {
    return update.buffer.rapid_parity_init & rapid_parity_init_requested ? volume_RPI_PENDING
                                                                         : volume_NOT_AVAILABLE;
  }
  // A rebuild goes on unless the unit has grown beyond the end that it is heading for.
  const bool undisturbed =
      update.change == unit_change::parameters && update.old_size == update.cfg.blocks_on_volume;
  return undisturbed && update.old_state == volume_REBUILDING ? volume_REBUILDING : volume_OK;
}

void tell_host_of_boot_setting() {
  const host_transport_row& transport = IoPathVars.transport;
  if (transport.notify && transport.supports_direct_path && transport.supports_direct_path()) {
    transport.notify(host_event_boot_setting_changed);
  }
}

void settle_state(const unit_update& update) {
  logical_cfg& cfg = update.cfg;
  const uint8_t state = first_state(update);
  if (state != volume_REBUILDING) forget_rebuild_of_unit(update.unit);
  if (!set_volume_state_and_recount(update.unit, state)) {
    if (spare_bitmap(cfg) != update.old_spares) {
      _log_event(event_unit_state_changed, {update.unit, state, state, cfg.spare_status});
    }
    if (cfg.bios_disable != update.old_bios_disable) tell_host_of_boot_setting();
  }
  if (unit_has_redundant_paths(cfg)) cfg.redundant_path_flags = paths_redundant;
  ris_group_arrays();  // the evaluation asks for the unit's neighbours
  // The direct path opens after the save: it marks all zones as written, and until every member has
  // the image, the load has to see that a new unit has no data.
  if (update.stays_failed) {
    ris_evaluate_unit(update.unit, host_paths::leave);
  } else {
    evaluate_unit_without_checks(update.unit, host_paths::leave);
  }
  // A member may have been waiting for the spare that the unit has just got.
  if (cfg.volume_state != volume_OK ||
      ris_drive_cfg_flags() & drive_cfg_spares_for_predictive_failures) {
    request_spare_activation(update.unit);
  }
}

bool same_geometry(const logical_cfg& cfg, const config_buffer& buffer,
                   const set_cfg_params& params) {
  const bool same_parity = cfg.parity_distribution_mode == buffer.parity_dist_mode &&
                           cfg.parity_shift_factor == buffer.parity_shift_factor &&
                           cfg.backed_out_write_drives == buffer.drv_cnt_bow &&
                           cfg.num_parity_groups == params.parity_groups;
  return cfg.data_distribution_mode == buffer.data_dist_mode &&
         cfg.fault_tolerance_mode == buffer.ft_mode &&
         cfg.physical_drive_count == params.drive_count &&
         cfg.primary_drive_count == params.primary_drives &&
         cfg.offset_to_data == params.first_block && cfg.blk_size_shift_factor == 0 &&
         (cfg.strip_size == params.strip_size || params.primary_drives == 1) &&
         (same_parity || !is_parity_level(cfg.fault_tolerance_mode));
}

// A request may name a member by the drive that stands in for it. If it was made before a spare
// became the member, it names the drive that was replaced. Spares that stand in count among the
// replaced ones, too.
bool same_members(const logical_cfg& cfg, const set_cfg_params& params) {
  const uint32_t unnamed = drives_where(member_bitmap(cfg), [&params](uint32_t member) {
    return !has_bit(params.members, member) && !has_bit(params.members, ris_drive_for(member));
  });
  const uint32_t replaced = params.members & replaced_members(cfg) & ~member_bitmap(cfg);
  return std::popcount(unnamed) <= std::popcount(replaced);
}

// Such a request, too, may have been made before a spare became the member: it still has that one
// as a spare, or names a drive that only another unit has now.
bool may_name_former_members(uint32_t unit, const set_cfg_params& params) {
  uint32_t neighbours_members = 0;
  for (const uint32_t other : existing_units()) {
    if (other != unit) neighbours_members |= member_bitmap(ris_unit(other));
  }
  const uint32_t members = member_bitmap(ris_unit(unit));
  return params.spares & members || params.members & ~members & neighbours_members;
}

}  // namespace

unit_change classify_unit_change(uint32_t unit, const config_buffer& buffer,
                                 const set_cfg_params& params) {
  if (!global_ris) return unit_change::new_layout;
  const logical_cfg& cfg = ris_unit(unit);
  const bool same_layout = cfg.volume_state != volume_UNUSED &&
                           params.volume_blocks >= cfg.blocks_on_volume &&
                           same_geometry(cfg, buffer, params);
  if (!same_layout) return unit_change::new_layout;
  if (same_members(cfg, params)) return unit_change::parameters;
  return may_name_former_members(unit, params) ? unit_change::unclear : unit_change::new_layout;
}

bool update_ris(uint32_t unit, const config_buffer& buffer, const set_cfg_params& params,
                unit_change change) {
  stack_lock_guard lock;
  clear_ris_load_status();
  if (!global_ris && !create_image()) return false;
  const unit_update update = {unit, buffer, params, change};
  if (!update.stays_failed) unit_pending_flags[unit].media_exchanged = 0;
  announce(update);

  if (change != unit_change::parameters && update.old_state != volume_UNUSED) {
    ris_release_substitutes_of(unit);
  }
  if (change == unit_change::transformation && !expand_unit_is_queued(unit)) {
    keep_previous_layout(update);
  }
  store_image_fields(buffer);
  store_parameters(update);
  store_geometry(update);
  store_drives(update);
  ris_update_global_drive_state();
  restart_surface_analysis(update);
  store_zones(update);
  store_unit_maps(update);
  if (change != unit_change::parameters) update.cfg.split_config_sig = 0;
  if (change == unit_change::new_layout) begin_new_unit(update);
  if (change != unit_change::transformation) settle_state(update);
  remove_spares_that_are_members(serving_spares::remove);

  configure_cache_from_image();
  cache_store_config_signature();
  expand_update_disable_code();
  expand_check_buffer();
  stamp_config_change();
  ris_is_valid_for_saving = 1;
  return true;
}
