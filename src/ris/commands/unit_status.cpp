#include "src/ris/commands/unit_status.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/transformation.h"
#include "src/bmic/host_facts.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/raid/common/geometry.h"
#include "src/resource/lreq.h"
#include "src/ris/commands/config_buffer.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/commands/unit_replies.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/ris/state/redundant_paths.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/volume_state.h"

namespace {

constexpr uint16_t unit_block_size = 512;

uint32_t capped_to_32_bits(uint64_t number) {
  return static_cast<uint32_t>(std::min<uint64_t>(number, UINT32_MAX));
}

// The record that the command asks about; null when there is no such unit.
const logical_cfg* addressed_unit(const lreq_struct& request) {
  if (!global_ris || request.unit >= unit_count) return nullptr;
  const bool original =
      request.command == BMIC_SENSE_ORIG_UNIT_STATUS || request.command == BMIC_SENSE_ORIG_CONFIG;
  const logical_cfg& cfg = original && expand_unit_is_queued(request.unit)
                               ? ris_previous_unit(request.unit)
                               : ris_unit(request.unit);
  return cfg.volume_state == volume_UNUSED ? nullptr : &cfg;
}

bool is_lost(uint8_t state) {
  return state == volume_FAILED || state == volume_WRONG_REPLACE || state == volume_LOOSE_CABLE;
}

bool is_being_expanded(uint32_t unit) { return IoPathVars.expand_running && xp.unit == unit; }

void describe_identity(uint32_t unit, const logical_cfg& cfg, id_unit_reply& data) {
  const ris_logical& entry = global_ris->array.logical[unit];
  data.block_size = unit_block_size;
  data.short_block_count = capped_to_32_bits(cfg.blocks_on_volume);
  data.block_count = cfg.blocks_on_volume;
  data.fault_tolerance_mode = cfg.fault_tolerance_mode;
  data.volume_identifier = entry.volume_identifier;
  memcpy(data.drive_parameter_table, cfg.drive_parameter_table, sizeof cfg.drive_parameter_table);
  memcpy(data.volume_label, entry.volume_label, sizeof data.volume_label);
  memcpy(data.inquiry_vpd_page_83_id, cfg.page_83_data, sizeof cfg.page_83_data);

  data.bios_flag = cfg.bios_disable;
  const uint8_t state = ris_effective_volume_state(cfg);
  if (state >= std::size(volume_state_attributes) ||
      volume_state_attributes[state] & state_hides_unit_from_bios) {
    data.bios_flag |= bios_flag_unusable;
  }
  constexpr uint64_t first_unit_lun = 0x40000000;
  for (const int13_unit& known : int13_unit_table) {
    if (!(known.flags & int13_unit_valid) || known.lun != first_unit_lun + unit) continue;
    data.bios_unit = known.bios_unit;
    break;
  }
}

void report_blocks_left(uint64_t blocks, unit_status_reply& data) {
  data.blocks_left_to_recover = blocks;
  data.short_blocks_left = capped_to_32_bits(blocks);
}

void describe_rebuild(uint32_t unit, const logical_cfg& cfg, unit_status_reply& data) {
  const bool old_layout =
      expand_unit_is_queued(unit) && ris_previous_unit(unit).volume_state == volume_REBUILDING;
  if (cfg.volume_state != volume_REBUILDING && !old_layout) return;
  const uint16_t drive = rebuild_state.drive_rebuilding;
  const uint64_t left = rebuild_state.big_blocks_left_to_rebuild;
  const uint64_t blocks = (old_layout ? ris_previous_unit(unit) : cfg).blocks_per_drive;
  // The record may be left from the rebuild of another unit.
  if (drive < MAX_BMIC_DRIVES && left < blocks) {
    data.drive_rebuild_percentage[drive] = static_cast<uint8_t>((blocks - left) * 100 / blocks);
  }
  report_blocks_left(left, data);
  data.first_short_drive_rebuilding = data.short_drive_rebuilding =
      static_cast<uint8_t>(std::min<uint16_t>(drive, UINT8_MAX));
  data.drive_rebuilding = drive < no_rebuild_drive ? drive : uint16_t{UINT16_MAX};
}

void describe_other_progress(uint32_t unit, const logical_cfg& cfg, unit_status_reply& data) {
  if (is_lost(cfg.volume_state) || IoPathVars.abnormal_volume_state) return;
  if (expand_unit_is_queued(unit)) {
    if (is_being_expanded(unit)) report_blocks_left(xp.blocks_left_to_expand, data);
  } else if (cfg.volume_state == volume_RPI_ONGOING || cfg.volume_state == volume_RPI_PENDING) {
    report_blocks_left(cfg.offset_to_data + cfg.blocks_per_drive, data);
  }
}

// A bit for each drive.
struct drive_maps {
  uint32_t failed = 0;
  uint32_t rebuilding = 0;
  uint32_t substitutes = 0;
  uint32_t single_path = 0;
  uint32_t offline = 0;

  void note_paths(const logical_cfg& cfg, uint32_t drive) {
    if (cfg.redundant_path_flags & paths_redundancy_lost && drive_params[drive].drive_present &&
        pal_device(drive).PathsPresent < 2) {
      single_path |= 1u << drive;
    }
  }
  void note_offline(uint32_t drive) {
    if (drive_params[drive].drive_present && drive_params[drive].offline) offline |= 1u << drive;
  }
};

void describe_member(uint32_t unit, const logical_cfg& cfg, uint32_t member, drive_maps& maps,
                     unit_status_reply& data) {
  const uint8_t state = cfg.drive_state[member];
  const bool failed = state == drive_failed || state == drive_wrong_replacement;
  const bool rebuilding = state == drive_rebuilding || state == drive_wrong_replacement;
  if (failed) maps.failed |= 1u << member;
  if (rebuilding) maps.rebuilding |= 1u << member;
  if (!failed && !rebuilding) data.drive_rebuild_percentage[member] = 100;
  maps.note_offline(member);
  maps.note_paths(cfg, member);

  const uint32_t substitute = ris_drive_for(member);
  if (substitute == member || ris_drive_serves_only_others(substitute, unit)) return;
  if (cfg.drive_state[substitute] == drive_failed) maps.failed |= 1u << substitute;
  if (cfg.drive_state[substitute] == drive_rebuilding) maps.rebuilding |= 1u << substitute;
  maps.substitutes |= 1u << substitute;
  maps.note_paths(cfg, substitute);
  data.short_served_member[substitute] = static_cast<uint8_t>(member);
  data.served_member[substitute] = static_cast<uint16_t>(member);
}

void describe_drives(uint32_t unit, const logical_cfg& cfg, unit_status_reply& data) {
  drive_maps maps;
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    describe_member(unit, cfg, cfg.drive_map[position], maps, data);
    data.legacy_remapped_blocks[position] = data.remapped_blocks[position] =
        global_ris->array.remap.remapped_blocks[position];
  }
  for (const uint32_t spare : set_bits(spare_bitmap(cfg))) {
    if (!drive_params[spare].drive_present) maps.failed |= 1u << spare;
    maps.note_paths(cfg, spare);
    maps.note_offline(spare);
  }
  data.legacy_failed_map[0] = data.failed_map = maps.failed;
  data.legacy_rebuilding_map[0] = data.rebuilding_map = maps.rebuilding;
  data.legacy_substitute_map[0] = data.substitute_map = maps.substitutes;
  data.legacy_single_path_map[0] = data.single_path_map = maps.single_path;
  data.legacy_marked_ok_map[0] = data.marked_ok_map =
      uint32_t{cfg.replaced_marked_ok_map[1]} << 16 | cfg.replaced_marked_ok_map[0];
  data.offline_map = maps.offline;
}

void describe_status(const lreq_struct& request, const logical_cfg& cfg, unit_status_reply& data) {
  const uint32_t unit = request.unit;
  const unit_status_codes codes = bmic_sense_unit_status_code(unit, cfg);
  data.unit_status = codes.status;
  data.raw_state = codes.raw;
  data.logical_drive_state_bits = ris_volume_is_online(cfg) ? 0 : unit_is_offline;
  data.unit_encryption_flags = ris_unit(unit).unit_encryption_flags;
  data.additional_unit_encryption_flags = cfg.additional_unit_encryption_flags;
  data.no_access_yet_zones = cfg.no_access_yet_zones;
  data.no_write_yet_zones = cfg.no_write_yet_zones;
  describe_rebuild(unit, cfg, data);
  if (request.command == BMIC_SENSE_UNIT_STATUS) describe_other_progress(unit, cfg, data);

  data.spare_status = cfg.spare_status;
  ris_update_redundant_paths(path_check::now, any_unit);
  data.redundant_path_flags = cfg.redundant_path_flags;
  describe_drives(unit, cfg, data);

  data.media_exchanged = unit_pending_flags[unit].media_exchanged;
  data.cache_failed = map_has(global_ris->ctlr.cache.cache_failure_map, unit);
  if (map_has(global_ris->array.expand_failure_map, unit)) {
    data.expand_failure =
        global_ris->array.logical[unit].expand.expand_failure_reason | expand_has_failed;
  }
  data.unit_flags = cfg.unit_flags;
}

void describe_format(unit_status_reply& data) {
  data.offset_to_failed_map = offsetof(unit_status_reply, failed_map);
  data.offset_to_rebuilding_map = offsetof(unit_status_reply, rebuilding_map);
  data.offset_to_substitute_map = offsetof(unit_status_reply, substitute_map);
  data.offset_to_marked_ok_map = offsetof(unit_status_reply, marked_ok_map);
  data.offset_to_served_member = offsetof(unit_status_reply, served_member);
  data.offset_to_remapped_blocks = offsetof(unit_status_reply, remapped_blocks);
  data.offset_to_rebuild_percentage = offsetof(unit_status_reply, drive_rebuild_percentage);
  data.offset_to_single_path_map = offsetof(unit_status_reply, single_path_map);
  data.max_physical_devices_supported = MAX_BMIC_DRIVES;
  data.total_structure_length = sizeof data;
  data.fixed_fields_length = offsetof(unit_status_reply, failed_map);
}

void describe_format(config_buffer& data) {
  data.fixed_fields_length = offsetof(config_buffer, drive_bitmap);
  data.offset_to_eda_map = offsetof(config_buffer, drive_bitmap);
  data.offset_to_esa_map = offsetof(config_buffer, spare_bitmap);
  data.offset_to_epdl_array = offsetof(config_buffer, drive_list);
  data.total_structure_length = sizeof data;
  data.max_physical_devices_supported = data.max_drives_per_logical_unit = MAX_BMIC_DRIVES;
}

void describe_settings(const logical_cfg& cfg, config_buffer& data) {
  data.cfg_sig = cfg.configuration_signature;
  data.split_cfg_sig = cfg.split_config_sig;
  data.drive_type_mix = cfg.drive_type_mix_allowance;
  data.compatibility_port_address = 2;
  data.sa_ctl = cfg.surface.control;
  data.more_unit_flags = cfg.more_unit_flags;
  data.drv_cnt_ctlr = global_ris->array.physical_drive_count;
  data.operating_system = cfg.operating_system;
  data.additional_information = cfg.additional_information;
  data.bios_flags = cfg.bios_disable;
  data.dpt = std::bit_cast<bios_geometry>(cfg.drive_parameter_table);
  memcpy(data.scratch_pad, cfg.scratch_pad, sizeof data.scratch_pad);
}

void describe_layout(const logical_cfg& cfg, config_buffer& data) {
  const uint32_t groups =
      cfg.data_distribution_mode == distribution_parity_groups ? cfg.num_parity_groups : 1;
  data.data_dist_mode = cfg.data_distribution_mode;
  data.ft_mode = cfg.fault_tolerance_mode;
  data.parity_groups = cfg.num_parity_groups;
  data.drv_cnt_unit = cfg.physical_drive_count;
  data.drv_cnt_parity =
      static_cast<uint16_t>(cfg.physical_drive_count - cfg.primary_drive_count * groups);
  data.drv_cnt_bow = cfg.backed_out_write_drives;
  data.parity_dist_mode = cfg.parity_distribution_mode;
  data.parity_shift_factor = cfg.parity_shift_factor;
  data.strip_size = cfg.strip_size;
  data.block_size = unit_block_size;
  data.offset_to_data_u32 = capped_to_32_bits(cfg.offset_to_data);
  data.offset_to_data_u64 = cfg.offset_to_data;
  data.blocks_u32 = capped_to_32_bits(cfg.blocks_on_volume);
  data.blocks_u64 = cfg.blocks_on_volume;
  data.blocks_per_drive_u32 = capped_to_32_bits(cfg.blocks_per_drive);
  data.blocks_per_drive = cfg.blocks_per_drive;

  std::ranges::copy(cfg.members(), data.drive_list);
  data.big_drive_bitmap[0] = data.drive_bitmap = member_bitmap(cfg);
  data.big_spare_assignment_map[0] = data.spare_bitmap = spare_bitmap(cfg);

  const uint32_t stripe =
      raid_full_stripe_blocks(cfg.fault_tolerance_mode, cfg.blocks_per_row,
                              cfg.drives_per_parity_group, cfg.primary_drive_count, cfg.strip_size);
  if (is_parity_level(cfg.fault_tolerance_mode) && stripe > IoPathVars.max_parity_row_blocks) {
    data.cfg_flags |= config_row_too_large;
  }
}

// False for a unit that is no mirror.
bool describe_pairs(const logical_cfg& cfg, mirror_pairs_reply& data) {
  const uint8_t level = cfg.fault_tolerance_mode;
  if (!facts_of(level).mirrored) return false;
  for (uint16_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) data.partner[drive] = drive;
  const uint32_t half = cfg.physical_drive_count / 2u;
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    le16& partner = data.partner[cfg.drive_map[position]];
    if (level == raid_n_way_mirror) {
      partner = static_cast<uint16_t>(position % cfg.primary_drive_count);  // its column
    } else if (position < 2 * half) {
      partner = cfg.drive_map[position < half ? position + half : position - half];
    }
  }
  std::ranges::copy(data.partner, data.legacy_partner);
  data.offset_to_partner = offsetof(mirror_pairs_reply, partner);
  data.max_physical_devices_supported = MAX_BMIC_DRIVES;
  data.total_structure_length = sizeof data;
  data.fixed_fields_length = offsetof(mirror_pairs_reply, partner);
  return true;
}

}  // namespace

unit_status_codes bmic_sense_unit_status_code(uint32_t unit, const logical_cfg& cfg) {
  const uint8_t state = ris_effective_volume_state(cfg);
  if (is_lost(state)) return {state, cfg.volume_state};
  if (IoPathVars.abnormal_volume_state) return {volume_NOT_AVAILABLE, volume_NOT_AVAILABLE};
  if (cfg.miscellaneous_unit_flags & unit_not_served) return {volume_UNSUPPORTED, cfg.volume_state};
  const bool being_encrypted = state >= volume_PLAINTEXT_CONVERTING &&
                               state <= volume_DEK_REKEY_QUEUED &&
                               state != volume_CIPHERTEXT_LOCKOUT;
  if (state == volume_OK && rebuild_is_unsaved_locked(unit)) {
    return {volume_REBUILDING, volume_REBUILDING};
  }
  if (!expand_unit_is_queued(unit) || being_encrypted) return {state, cfg.volume_state};
  const uint8_t expansion = is_being_expanded(unit) ? volume_EXPANDING : volume_NEEDS_EXPAND;
  return {expansion, expansion};
}

handler_result bmic_id_unit(lreq_struct& request) {
  id_unit_reply data = {};
  data.volume_identifier = deleted_volume_identifier;
  if (host_facts_received) data.bios_unit = no_bios_unit;
  {
    stack_lock_guard lock;
    if (const logical_cfg* cfg = addressed_unit(request)) {
      describe_identity(request.unit, *cfg, data);
    }
  }
  return reply(request, data);
}

handler_result bmic_sense_unit_status(lreq_struct& request) {
  unit_status_reply data = {};
  data.unit_status = volume_UNUSED;
  {
    stack_lock_guard lock;
    if (const logical_cfg* cfg = addressed_unit(request)) describe_status(request, *cfg, data);
  }
  describe_format(data);
  cli_postmsg_test_check(BMIC_SENSE_UNIT_STATUS, &data);
  return reply(request, data);
}

handler_result bmic_sense_config(lreq_struct& request) {
  config_buffer data = {};
  describe_format(data);
  {
    stack_lock_guard lock;
    if (const logical_cfg* cfg = addressed_unit(request)) {
      describe_settings(*cfg, data);
      describe_layout(*cfg, data);
      if (expand_unit_is_queued(request.unit)) data.cfg_flags |= config_expanding;
    }
  }
  return reply(request, data);
}

handler_result bmic_sense_mirror_pairs(lreq_struct& request) {
  mirror_pairs_reply data = {};
  bool mirrored;
  {
    stack_lock_guard lock;
    const logical_cfg* cfg = addressed_unit(request);
    mirrored = cfg && describe_pairs(*cfg, data);
  }
  if (!mirrored) return refuse(request, sense_invalid_parameter, command_invalid);
  return reply(request, data);
}
