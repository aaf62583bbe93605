// SPLIT_RESYNC: one copy of a mirror becomes a unit of its own, or a unit gives up its drives to
// become a copy of another.
#include <algorithm>
#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/config_changes.h"
#include "src/drive/common/drive_params.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/resource/lreq.h"
#include "src/ris/commands/change_unit.h"
#include "src/ris/commands/config_buffer.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/commands/delete_unit.h"
#include "src/ris/commands/validate_config.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/load/load_config.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/unit_identity.h"
#include "src/ris/state/volume_state.h"
#include "src/scsi_targets/controller/unit_attention.h"

namespace {

// The buffer describes what `unit` is to become.
struct mirror_change {
  uint32_t unit;
  const config_buffer& buffer;
  const set_cfg_params& params;
  const uint32_t other = buffer.split_unit;
  const uint32_t level = buffer.ft_mode;
  logical_cfg& cfg = ris_unit(unit);
  logical_cfg& other_cfg = ris_unit(other);
};

ris_logical& entry_of(uint32_t unit) { return global_ris->array.logical[unit]; }

// The members of a mirror stand in its map one copy after the other.
uint32_t copies_of(const logical_cfg& cfg) {
  return cfg.fault_tolerance_mode == raid_n_way_mirror ? cfg.raid1 : 2;
}

bool leaves_that_level(const logical_cfg& mirror, uint32_t level) {
  const level_facts facts = facts_of(mirror.fault_tolerance_mode);
  if (mirror.fault_tolerance_mode != raid_n_way_mirror)
    return facts.mirrored && level == facts.one_copy;
  return mirror.raid1 >= 3 && level == (mirror.raid1 == 3 ? raid_mirror : raid_n_way_mirror);
}

// A member whose data isn't complete yet can't be among those that stay.
bool keeps_a_member_without_data(const mirror_change& change) {
  const auto lacks_data = [&](uint32_t member) {
    return has_bit(change.params.members, member) && !service_of(change.cfg, member).has_data();
  };
  return std::ranges::any_of(change.cfg.members(), lacks_data);
}

// Every column must lose exactly one of its copies.
bool may_split(const mirror_change& change) {
  const logical_cfg& cfg = change.cfg;
  if (keeps_a_member_without_data(change)) {
    return refused("U%02u can't be split: a member that would stay lacks data\n", change.unit);
  }
  if (change.other_cfg.volume_state != volume_UNUSED || !leaves_that_level(cfg, change.level) ||
      change.params.members & ~member_bitmap(cfg)) {
    return false;
  }
  const uint32_t columns = cfg.physical_drive_count / copies_of(cfg);
  if (change.params.drive_count != cfg.physical_drive_count - columns) return false;
  uint32_t columns_that_lose = 0;
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    if (!has_bit(change.params.members, cfg.drive_map[position])) {
      columns_that_lose |= 1u << position % columns;
    }
  }
  return static_cast<uint32_t>(std::popcount(columns_that_lose)) == columns;
}

bool add_up_to_level(uint32_t one, uint32_t other, uint32_t level) {
  const level_facts facts = facts_of(level);
  if (level != raid_n_way_mirror)
    return facts.mirrored && one == facts.one_copy && other == facts.one_copy;
  return (one == raid_0 && is_mirror_level(other)) || (other == raid_0 && is_mirror_level(one));
}

bool may_join(const mirror_change& change) {
  const logical_cfg& a = change.cfg;
  const logical_cfg& b = change.other_cfg;
  // The disks of the other unit are overwritten with the data of this one.
  if (!ris_volume_is_online(a)) {
    return refused("U%02u has failed and can't take over other disks\n", change.unit);
  }
  const bool alike =
      a.offset_to_data == b.offset_to_data && a.blocks_on_volume == b.blocks_on_volume &&
      a.primary_drive_count == b.primary_drive_count && a.blocks_per_row == b.blocks_per_row &&
      a.blk_size_shift_factor == b.blk_size_shift_factor &&
      a.blocks_per_drive == b.blocks_per_drive &&
      a.drive_type_mix_allowance == b.drive_type_mix_allowance;
  return b.volume_state != volume_UNUSED && alike && !expand_unit_is_queued(change.other) &&
         add_up_to_level(a.fault_tolerance_mode, b.fault_tolerance_mode, change.level) &&
         change.params.members == (member_bitmap(a) | member_bitmap(b)) &&
         change.params.drive_count == uint32_t{a.physical_drive_count} + b.physical_drive_count;
}

bool is_acceptable(const mirror_change& change) {
  const logical_cfg& cfg = change.cfg;
  if (cfg.volume_state == volume_UNUSED || cfg.offset_to_data != change.params.first_block ||
      cfg.blocks_on_volume != change.params.volume_blocks ||
      cfg.primary_drive_count != change.params.primary_drives) {
    return false;
  }
  switch (change.buffer.split_up_flags & (split_mirror | join_mirror)) {
    case split_mirror:
      return may_split(change);
    case join_mirror:
      return may_join(change);
    default:
      return false;
  }
}

void set_level(logical_cfg& cfg, uint32_t level, uint32_t drives) {
  cfg.fault_tolerance_mode = static_cast<uint8_t>(level);
  cfg.physical_drive_count = static_cast<uint8_t>(drives);
  cfg.drives_per_parity_group = cfg.physical_drive_count / cfg.num_parity_groups;
  cfg.parity_drive_count = cfg.drives_per_parity_group - cfg.primary_drive_count;
  cfg.miscellaneous_unit_flags &= ~unit_not_served;
  if (!ris_raid_layout_supported(level, cfg.data_distribution_mode)) {
    cfg.miscellaneous_unit_flags |= unit_not_served;
  }
  if (is_mirror_level(level)) cfg.raid1 = cfg.physical_drive_count / cfg.primary_drive_count;
}

void store_common_fields(const mirror_change& change) {
  logical_cfg& cfg = change.cfg;
  const config_buffer& buffer = change.buffer;
  global_ris->array.configuration_signature = cfg.configuration_signature = buffer.cfg_sig;
  cfg.split_config_sig = buffer.split_cfg_sig;
  memcpy(cfg.scratch_pad, buffer.scratch_pad, sizeof cfg.scratch_pad);
  std::ranges::fill(cfg.replaced_marked_ok_map, 0);
  for (const uint32_t unit : {change.unit, change.other}) ris_forget_data_holders(unit);
  // A spare that is at work stays there until the unit can do without.
  set_spare_bitmap(cfg, spare_bitmap(cfg) & change.params.spares);
  cfg.spare_status = spare_bitmap(cfg) ? spare_assigned : 0;
  clear_ris_load_status();
}

// Both records still describe the whole mirror.
void deal_out_members(const mirror_change& change) {
  logical_cfg& kept = change.cfg;
  logical_cfg& split_off = change.other_cfg;
  const uint32_t copies = copies_of(kept);
  const uint32_t columns = kept.physical_drive_count / copies;
  for (uint32_t column = 0; column < columns; column++) {
    uint32_t next = column;
    for (uint32_t copy = 0; copy < copies; copy++) {
      const uint16_t drive = kept.drive_map[column + copy * columns];
      if (has_bit(change.params.members, drive)) {
        kept.drive_map[next] = drive;
        next += columns;
      } else {
        split_off.drive_map[column] = drive;
      }
    }
  }
  set_level(split_off, facts_of(kept.fault_tolerance_mode).one_copy, columns);
  set_level(kept, change.level, change.params.drive_count);
  for (logical_cfg* cfg : {&kept, &split_off}) {
    std::fill(cfg->drive_map + cfg->physical_drive_count, std::end(cfg->drive_map), no_such_drive);
  }
}

void split(const mirror_change& change) {
  const uint32_t other = change.other;
  logical_cfg& cfg = change.cfg;
  logical_cfg& split_off = change.other_cfg;
  cfg.unit_flags = 0;
  split_off = cfg;
  split_off.volume_state = volume_UNUSED;
  deal_out_members(change);
  std::swap(split_off.configuration_signature, split_off.split_config_sig);
  split_off.surface.control = change.buffer.sa_ctl;
  split_off.bios_disable = change.buffer.bios_flags;

  uint32_t(&uncached)[8] = global_ris->ctlr.cache.logical_drive_disable_map;
  map_assign(uncached, other, map_has(uncached, change.unit));
  entry_of(other).volume_identifier = deleted_volume_identifier;
  ris_default_volume_label(other);
  ris_make_page_83_id(split_off.page_83_data, global_ris->array.configuration_signature);
  set_volume_state_and_recount(other, cfg.volume_state);
  invalidate_unit_cache(other);
  ris_group_arrays();
  ris_evaluate_unit(change.unit, host_paths::reevaluate);
  ris_evaluate_unit(other, host_paths::reevaluate);
  set_unit_attention(other, attention_unit_changed);
}

void append_members(const mirror_change& change) {
  logical_cfg& cfg = change.cfg;
  uint32_t position = cfg.physical_drive_count;
  for (const uint16_t drive : change.other_cfg.members()) {
    cfg.drive_map[position++] = drive;
    // A spare at work for the member has the other unit's data, too.
    for (const uint32_t each : {uint32_t{drive}, ris_drive_for(drive)}) {
      cfg.drive_state[each] = drive_params[each].drive_present ? drive_rebuilding : drive_failed;
    }
  }
  set_level(cfg, change.level, change.params.drive_count);
}

void take_identity(ris_logical& from, ris_logical& to) {
  ris_boot_from_successor(to.cfg.page_83_data, from.cfg.page_83_data);
  memcpy(to.cfg.page_83_data, from.cfg.page_83_data, sizeof to.cfg.page_83_data);
  memcpy(to.volume_label, from.volume_label, sizeof to.volume_label);
  to.volume_identifier = from.volume_identifier;
  std::ranges::fill(from.cfg.page_83_data, 0);
}

void move_to_number(uint32_t from, uint32_t to) {
  entry_of(to) = entry_of(from);
  std::ranges::fill(ris_unit(from).page_83_data, 0);
  unit_pending_flags[to].media_exchanged = unit_pending_flags[from].media_exchanged;
  ris_ctlr_cache& cache_settings = global_ris->ctlr.cache;
  for (auto* map : {&cache_settings.cache_failure_map, &cache_settings.logical_drive_disable_map,
                    &global_ris->array.expand_failure_map}) {
    map_assign(*map, to, map_has(*map, from));
  }
  surface_init();
}

// From the first step until one of the two is removed, the units overlap: the stack lock must not
// be left in between.
void join(const mirror_change& change) {
  const uint8_t flags = change.buffer.split_up_flags;
  append_members(change);
  change.cfg.bios_disable = change.buffer.bios_flags;
  const uint8_t other_state = change.other_cfg.volume_state;
  if (flags & join_takes_identity) {
    take_identity(entry_of(change.other), entry_of(change.unit));
  } else {
    ris_boot_from_successor(change.other_cfg.page_83_data, change.cfg.page_83_data);
  }
  if (flags & join_takes_number) move_to_number(change.unit, change.other);
  ris_clear_unit_entry(flags & join_takes_number ? change.unit : change.other);

  invalidate_unit_cache(change.other);
  ris_group_arrays();
  ris_evaluate_unit(flags & join_takes_number ? change.other : change.unit, host_paths::reevaluate);
  if (flags & join_takes_number) tell_of_other_unit_at(change.other, other_state);
}

bool apply(const mirror_change& change) {
  forget_rebuild_of_unit(change.unit);
  forget_rebuild_of_unit(change.other);
  store_common_fields(change);
  change.buffer.split_up_flags& split_mirror ? split(change) : join(change);
  // After a split, too: a half that waits for a spare's data may have got a number that the search
  // has passed.
  rebuild_needed = 1;
  configure_cache_from_image();
  cache_store_config_signature();
  stamp_config_change();
  clear_abnormal_volume_state();
  return ris_save_change_for_host();
}

enum class change_step : uint8_t { check_only, apply };

// The validation fills in what the host left open, so each time on a copy of the buffer.
bool check_and_apply(const lreq_struct& request, config_buffer buffer, change_step step) {
  stack_lock_guard lock;
  set_cfg_params params;
  if (!set_cfg_validate(request.command, buffer, params)) return false;
  const mirror_change change = {request.unit, buffer, params};
  if (!is_acceptable(change)) return false;
  return step == change_step::check_only || apply(change);
}

bool split_or_join(lreq_struct& request, const config_buffer& buffer) {
  IoPathVars.stop_background_bs = 1;
  // The load would not count a unit of a higher number.
  if (buffer.split_unit >= max_configured_units || buffer.split_unit == request.unit ||
      !check_and_apply(request, buffer, change_step::check_only)) {
    return false;
  }
  const units_at_rest rest(&request, any_unit);
  // Drives and spares may have come and gone meanwhile.
  return rest.is_reached() && check_and_apply(request, buffer, change_step::apply);
}

}  // namespace

handler_result bmic_split_resync(lreq_struct& request) {
  if (request.unit >= unit_count || !global_ris || expand_unit_is_queued(request.unit)) {
    return refuse(request, sense_invalid_field, command_invalid);
  }
  config_buffer buffer;
  uint32_t length;
  if (!fetch_available(request, &buffer, sizeof buffer, length)) return handler_result::done;
  if (split_or_join(request, buffer)) return good(request);
  return refuse(request, sense_invalid_parameter, command_invalid);
}
