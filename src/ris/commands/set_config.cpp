#include "src/ris/commands/set_config.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "project_ostrel/locks.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/cache.h"
#include "src/cache/config_changes.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/hw/board/board.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/resource/lreq.h"
#include "src/ris/commands/config_buffer.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/commands/delete_unit.h"
#include "src/ris/commands/update_ris.h"
#include "src/ris/commands/validate_config.h"
#include "src/ris/image/device_records.h"
#include "src/ris/image/listings.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/load/kept_drives.h"
#include "src/ris/load/late_disks.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/volume_state.h"

namespace {

constexpr sense_code sense_flush_in_progress = {sense_not_ready, 0x30};

bool delete_unit(uint32_t unit, uint32_t signature) {
  if (!ris_delete_unit(unit, signature, after_deletion::save)) {
    return refused("set_cfg: U%02u delete failed\n", unit);
  }
  stack_lock_guard lock;
  for (const uint32_t other : existing_units()) {
    if (ris_unit(other).volume_state != volume_OK) request_spare_activation(other);
  }
  quorm_queue_text_event(text_event_unit_changed, text_event_informational, "U%02u was deleted",
                         unit);
  return true;
}

bool transformation_is_available(uint32_t unit) {
  if (!global_ris) return refused("set_cfg: Cannot perform expand without RIS present\n");
  const logical_cfg& cfg = ris_unit(unit);
  if (cfg.blk_size_shift_factor) {
    return refused("set_cfg: U%02u transform cannot change logical block size from %u to %u\n",
                   unit, 512u << (cfg.blk_size_shift_factor & 0xF), 512);
  }
  if (cfg.volume_state == volume_UNUSED) {
    return refused("set_cfg: expand not available because U%02u does not exist\n", unit);
  }
  if (expand_unit_is_queued(unit)) {
    return refused(
        "set_cfg: expand not available on U%02u because there is another expand request pending\n",
        unit);
  }
  if (!hw_board.data_preservation_type) {
    return refused(
        "set_cfg: expand not available on U%02u because board does not support data preservation\n",
        unit);
  }
  return (cache_ready_for_transformation() && !expand_cache_blockers()) ||
         refused(
             "set_cfg: transformation not available on U%02u because data preservation is not "
             "ready\n",
             unit);
}

bool set_cfg_check_transform(uint32_t unit, const set_cfg_params& params) {
  if (!transformation_is_available(unit)) return false;
  const logical_cfg& cfg = ris_unit(unit);

  const uint64_t new_row = uint64_t{params.parity_groups} * params.blocks_per_row;
  const uint64_t old_row = uint64_t{cfg.num_parity_groups} * cfg.blocks_per_row;
  const uint64_t iteration =
      cfg.strip_size == params.strip_size ? new_row : std::lcm(old_row, new_row);
  if (iteration > cache_expansion_buffer_blocks()) {
    return refused(
        "set_cfg: expand iteration size to big to perform expansion (U%02u ibc=0x%X ebc=0x%X)\n",
        unit, iteration, cache_expansion_buffer_blocks());
  }

  const uint32_t new_drives = params.parity_groups * params.primary_drives;
  const uint32_t old_drives = uint32_t{cfg.num_parity_groups} * cfg.primary_drive_count;
  const bool up =
      new_drives == old_drives ? cfg.offset_to_data >= params.first_block : new_drives > old_drives;
  const bool overtakes =
      up ? params.first_block > cfg.offset_to_data : params.first_block < cfg.offset_to_data;
  if (overtakes &&
      ris_range_overlaps_unit(unit, params.members, params.first_block, params.blocks_per_drive)) {
    return refused("set_cfg: expand dir would overlap another vol! (up=%u)\n", uint32_t{up});
  }
  return global_ris->array.expand_unit_count < ris_unit_slots ||
         refused(
             "set_cfg: expand not available on U%02u because volumes queue for expand have reached "
             "is maximum = %u\n",
             unit, ris_unit_slots);
}

void warn_of_spares_on_data(uint32_t unit, uint32_t other, const set_cfg_params& params) {
  const logical_cfg& cfg = ris_unit(other);
  const uint64_t last = params.first_block + params.blocks_per_drive - 1;
  if (cfg.offset_to_data > last ||
      params.first_block >= cfg.offset_to_data + cfg.blocks_per_drive) {
    return;
  }
  const uint32_t in_both_roles =
      (params.spares & member_bitmap(cfg)) | (params.members & spare_bitmap(cfg));
  for (const uint32_t drive : set_bits(in_both_roles)) {
    log_warning(
        "ZEV WARNING: U%02u, spare D%03u, LBA range 0x%llX-0x%llX overlaps unit U%02u data area!\n",
        unit, drive, params.first_block, last, other);
  }
}

// A spare can't take over while it has another unit's data.
bool claims_no_drive_of(const logical_cfg& other, uint32_t new_members, uint32_t new_spares) {
  const uint32_t claimed =
      (new_spares & member_bitmap(other)) | (new_members & spare_bitmap(other));
  return !claimed ||
         refused("set_cfg: D%03u can't be a member of one unit and a spare of another\n",
                 std::countr_zero(claimed));
}

// A drive that is a member of one unit and a spare at work in another makes an image that the next
// start would drop.
bool takes_no_substitute_of(const logical_cfg& other, uint32_t members) {
  for (const uint32_t member : other.members()) {
    const uint32_t substitute = ris_drive_for(member);
    if (substitute != member && has_bit(members, substitute)) {
      return refused("set_cfg: data drive in spare map! (D%03u)\n", substitute);
    }
  }
  return true;
}

// Such a disk sits in another bay than its own, and looks unused there.
bool takes_no_awaited_disk(uint32_t new_drives) {
  for (const uint32_t drive : set_bits(new_drives)) {
    if (ris_misplacement_of(drive) == misplacement::is_awaited) {
      return refused(
          "set_cfg: D%03u has the newest data of a failed unit: bring back or delete that first\n",
          drive);
    }
  }
  return true;
}

bool fits_beside_other_units(uint32_t unit, const set_cfg_params& params, unit_change change) {
  const uint32_t members =
      params.members | (change == unit_change::parameters ? member_bitmap(ris_unit(unit)) : 0);
  uint32_t written = members;  // a member's substitute is one for all units
  for (const uint32_t member : set_bits(members)) written |= 1u << ris_drive_for(member);
  // A request that was made before a spare became the member names the two the other way round.
  const uint32_t own = change == unit_change::new_layout ? 0 : ris_unit_drive_bitmap(unit);
  for (const uint32_t other : existing_units()) {
    if (other == unit) continue;
    if (ris_range_overlaps_unit(other, written, params.first_block, params.blocks_per_drive)) {
      return refused("set_cfg: new vol would overlap existing data\n");
    }
    if (change != unit_change::parameters &&
        !takes_no_substitute_of(ris_unit(other), params.members)) {
      return false;
    }
    if (!claims_no_drive_of(ris_unit(other), params.members & ~own, params.spares & ~own)) {
      return false;
    }
    warn_of_spares_on_data(unit, other, params);
  }
  const bool grows = params.volume_blocks > ris_unit(unit).blocks_on_volume;
  return takes_no_awaited_disk((params.members | params.spares) & ~(grows ? 0 : own));
}

// The request may name other drives than the members: those that a spare has replaced.
bool may_have_this_size(uint32_t unit, const set_cfg_params& params) {
  const logical_cfg& cfg = ris_unit(unit);
  const uint64_t needed = params.first_block + params.blocks_per_drive + member_reserve_blocks;
  const auto has_room = [needed](uint32_t member) {
    return set_cfg_knows_drive(member) && drive_params[member].blocks >= needed;
  };
  return params.volume_blocks <= cfg.blocks_on_volume ||
         std::ranges::all_of(cfg.members(), has_room) ||
         refused("set_cfg: U%02u can't grow while a member is missing or too small\n", unit);
}

bool state_allows_change(uint32_t unit) {
  const uint8_t state = ris_unit(unit).volume_state;
  return (state != volume_RPI_ONGOING && state != volume_RPI_PENDING) ||
         refused("set_cfg: Set Config not available for volume state (U%02u, state=%s)!\n", unit,
                 volume_state_name(state));
}

// When the unit has failed, only spares on its list are waited for.
bool keeps_spares_with_data(uint32_t unit, const set_cfg_params& params) {
  const logical_cfg& cfg = ris_unit(unit);
  uint32_t with_data = ris_spares_with_newest_data(unit);
  for (const uint32_t member : cfg.members()) {
    const uint32_t substitute = ris_drive_for(member);
    if (cfg.drive_state[substitute] != drive_failed) with_data |= 1u << substitute;
  }
  const uint32_t leaving = with_data & spare_bitmap(cfg) & ~(params.spares | params.members);
  return !leaving || refused("set_cfg: D%03u stands in for a disk of U%02u: exchange that first\n",
                             std::countr_zero(leaving), unit);
}

// Validates once more: drives may have come and gone while the units came to rest.
bool set_cfg_apply(uint8_t command, uint32_t unit, config_buffer& buffer) {
  stack_lock_guard lock;
  IoPathVars.stop_background_bs = 1;
  set_cfg_params params;
  if (!set_cfg_validate(command, buffer, params)) return false;
  if (!params.drive_count) return delete_unit(unit, buffer.cfg_sig);

  const bool transforms = command == transform_unit_command;
  const unit_change change =
      transforms ? unit_change::transformation : classify_unit_change(unit, buffer, params);
  if (change == unit_change::unclear) {
    return refused("set_cfg: U%02u has other members now; delete it first to move it\n", unit);
  }
  if (global_ris && !state_allows_change(unit)) return false;
  if (transforms && !set_cfg_check_transform(unit, params)) return false;
  if (change != unit_change::new_layout && !may_have_this_size(unit, params)) return false;
  if (global_ris && !fits_beside_other_units(unit, params, change)) return false;
  if (change == unit_change::parameters && !keeps_spares_with_data(unit, params)) return false;
  if (change == unit_change::parameters && expand_unit_is_queued(unit)) {
    return refused("set_cfg: U%02u can't be changed until its data has moved\n", unit);
  }
  expand_end(unit, expand_ended_by_config_change);
  if (!update_ris(unit, buffer, params, change)) return false;

  ris_group_arrays();
  ris_update_device_record(all_ris_devices);
  if (global_ris->array.logical_drive_count == 1) ris_update_box_records(all_ris_boxes);
  {
    stack_lock_pause outside;
    drive_set_write_cache_all();
  }
  if (!transforms) {
    debug_printf(0, "set_cfg: U%02u created or parameters modified\n", unit);
    ris_print_units(unit);
  }
  surface_update_unit_scan_period(unit);
  return ris_save_change_for_host() || refused("set_cfg: U%02u isn't saved\n", unit);
}

bool controller_allows_change(uint8_t command) {
  if (command == transform_unit_command && !hw_board.data_preservation_type) {
    return refused("%s (0x%X): this operation is not supported\n", "bmic_set_configuration",
                   command);
  }
  if (diags_retention_test_active) {
    return refused("Set Configuration failure: Data Retention test in progress\n");
  }
  if (IoPathVars.connectors_all_hba) return refused("set_cfg: setcfg not allowed in HBA mode\n");
  if (ris_awaits_late_disks()) {
    return refused("set_cfg: disks with a configuration have just come; it is loaded first\n");
  }
  return !IoPathVars.abnormal_volume_state ||
         refused("Set Configuration failure: Abnormal volume state\n");
}

// On a copy of the buffer, since the validation fills in what the host left open.
bool is_valid(uint8_t command, config_buffer buffer) {
  stack_lock_guard lock;
  set_cfg_params params;
  return set_cfg_validate(command, buffer, params);
}

// The copies on drives that leave the configuration are wiped only after the others have the new
// one: a power cut in between must find one of the two.
handler_result apply_with_units_at_rest(lreq_struct& request, config_buffer& buffer) {
  const uint32_t unit = request.unit;
  const units_at_rest rest(&request, controller_encryption_enabled ? any_unit : unit);
  if (!rest.is_reached()) return refuse(request, sense_busy);
  uint32_t drives_before = ris_unit_drive_bitmap(unit);
  const bool applied = set_cfg_apply(request.command, unit, buffer);
  if (applied && ris_unit(unit).volume_state == volume_UNUSED) {
    drives_before &= ~ris_free_kept_drives(ris_unit(unit), drives_before);
  }
  ris_clear_unconfigured_drives(drives_before);
  surface_reset_unit(unit);
  return applied ? good(request) : refuse(request, sense_invalid_parameter, command_invalid);
}

}  // namespace

handler_result bmic_set_configuration(lreq_struct& request) {
  if (cache.non_blocking_flush) {
    debug_printf(0, "Set Configuration: Non-Blocking Flush is in progress\n");
    return refuse(request, sense_flush_in_progress, command_invalid);
  }
  if (!controller_allows_change(request.command)) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  if (request.unit >= max_configured_units) {
    debug_printf(0, "set_cfg: U%02u >= U%02u!\n", request.unit, max_configured_units);
    return refuse(request, sense_no_such_unit, command_invalid);
  }
  config_buffer buffer;
  uint32_t length;
  if (!fetch_available(request, &buffer, sizeof buffer, length, sense_medium_failed)) {
    return handler_result::done;
  }
  // What the host leaves out counts as zero, and zero drives would delete the unit.
  const bool whole = length >= offsetof(config_buffer, ft_mode);
  if (!whole || !is_valid(request.command, buffer)) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  return apply_with_units_at_rest(request, buffer);
}
