// Units on drives whose copy lost the vote: they come from another controller, or were away while
// the configuration went on.
#include <algorithm>
#include <array>
#include <cstring>

#include "src/base/set_bits.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/history.h"
#include "src/ris/load/load_config.h"
#include "src/ris/load/reconcile.h"
#include "src/ris/load/replacement.h"
#include "src/ris/load/spare_movement.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/volume_state.h"

namespace {

constexpr uint32_t no_unit = unit_count;

// One of the losing copies, and where the drives are now that hold what it says of them.
struct branch {
  const ris_metadata& copy;
  bool is_earlier;  // than the elected one
  config_load& load;
  std::array<uint16_t, MAX_BMIC_DRIVES> now;  // by the index in the copy; or no_such_drive
};

uint32_t find_same_unit(const logical_cfg& wanted) {
  for (const uint32_t unit : existing_units()) {
    if (is_same_unit(ris_unit(unit), wanted)) return unit;
  }
  return no_unit;
}

uint32_t claim_free_unit(const branch& from, uint32_t origin) {
  uint32_t unit = 0;
  while (unit < max_configured_units && ris_unit(unit).volume_state != volume_UNUSED) unit++;
  if (unit == max_configured_units) {
    ris_load_status |= load_status_no_room_for_unit;
    return no_unit;
  }
  global_ris->array.logical_drive_count++;
  global_ris->array.logical[unit].logical_old_cfg_index = no_old_cfg;
  const ris_ctlr_cache& theirs = from.copy.ctlr.cache;
  map_assign(global_ris->ctlr.cache.logical_drive_disable_map, unit,
             !(theirs.cache_status & cache_status_configured) ||
                 map_has(theirs.logical_drive_disable_map, origin));
  return unit;
}

using member_indexes = std::array<uint16_t, MAX_BMIC_DRIVES>;  // by position

// The spare that stood in for a member, or no_such_drive. Nobody has used it since: it carries the
// copy.
uint16_t substitute_for(const branch& from, uint32_t old_member) {
  const uint16_t spare = from.copy.disk.global_spare_map[old_member];
  return spare == old_member ? uint16_t{no_such_drive} : from.now[spare];
}

// The image's unit has failed for want of the branch's drives, and no others have taken their
// places. So it hasn't been written since. That isn't certain if the branch knows a member without
// data: its rebuild may have ended with a save that the branch has missed.
bool waits_for_drives_of(const branch& from, const logical_cfg& theirs, uint32_t unit) {
  logical_cfg& ours = ris_unit(unit);
  if (ours.volume_state != volume_FAILED || !ris_volume_lacks_data(ours)) return false;
  for (uint32_t position = 0; position < theirs.physical_drive_count; position++) {
    const uint16_t old = theirs.drive_map[position];
    const uint16_t drive = from.now[old];
    const bool is_listed =
        drive == no_such_drive ||
        (ours.drive_map[position] == drive && from.load.index_in_image[drive] != no_such_drive);
    if (!is_listed || theirs.drive_state[old] != drive_good) return false;
  }
  return true;
}

bool kept_its_data(const branch& from, const logical_cfg& ours, uint32_t drive) {
  return from.load.holds_data(drive) && ours.drive_state[drive] == drive_good &&
         !map_has(ours.replaced_marked_ok_map, drive);
}

// False if a member with data is missing, or if none is left. Those that went on with the image
// count, too, if the unit has only waited since. One without data may be missing, if the image
// still has an index for it.
bool find_members(const branch& from, const logical_cfg& theirs, uint32_t unit,
                  member_indexes& found) {
  const bool has_waited = unit != no_unit && waits_for_drives_of(from, theirs, unit);
  uint32_t in_service = 0;
  for (uint32_t position = 0; position < theirs.physical_drive_count; position++) {
    const uint16_t old = theirs.drive_map[position];
    const bool had_data = theirs.drive_state[old] == drive_good;
    in_service += had_data || substitute_for(from, old) != no_such_drive;
    found[position] = from.now[old];
    if (found[position] != no_such_drive) continue;
    if (unit == no_unit) return false;
    const uint16_t drive = found[position] = ris_unit(unit).drive_map[position];
    if (std::ranges::count(from.now, drive)) return false;
    // When its rebuild ended, its substitute was released, and has missed writes.
    const bool rebuild_has_ended = from.is_earlier && theirs.drive_state[old] == drive_rebuilding &&
                                   ris_unit(unit).drive_state[drive] != drive_rebuilding;
    if (rebuild_has_ended && substitute_for(from, old) != no_such_drive) return false;
    if (had_data && !(has_waited && kept_its_data(from, ris_unit(unit), drive))) return false;
  }
  return in_service != 0;
}

// False: another unit has blocks of its own there. The host has used the space again while these
// drives were out of service, or one of them has the place of a missing member. Taking the unit
// over would make the image inconsistent.
bool has_room(const logical_cfg& theirs, uint32_t unit, const member_indexes& found) {
  uint32_t drives = 0;
  for (uint32_t position = 0; position < theirs.physical_drive_count; position++) {
    drives |= 1u << found[position];
  }
  for (const uint32_t other : existing_units()) {
    if (other != unit &&
        ris_range_overlaps_unit(other, drives, theirs.offset_to_data, theirs.blocks_per_drive)) {
      return false;
    }
  }
  return true;
}

// The data of the member's spare counts only while that stands in for nobody else.
void put_substitute_in_service(const branch& from, const logical_cfg& theirs, uint32_t old_member,
                               uint32_t member, logical_cfg& ours) {
  const uint16_t old_spare = from.copy.disk.global_spare_map[old_member];
  const uint16_t spare = substitute_for(from, old_member);
  if (spare == no_such_drive || ris_drive_is_member(spare, any_unit)) return;
  const bool is_at_work = ris_drive_for(member) == spare;
  if (!is_at_work && (ris_drive_for(member) != member || spare_serves_a_member(spare))) return;
  global_spare_map[member] = spare;
  ours.drive_state[spare] = theirs.drive_state[old_spare].number();
  global_ris->array.global_drive_state[spare] = from.copy.array.global_drive_state[old_spare];
  if (!map_has(ours.spare_assignment_map, spare) && map_has(ours.spare_assignment_map, old_spare)) {
    map_remove(ours.spare_assignment_map, old_spare);
    map_add(ours.spare_assignment_map, spare);
  }
  from.load.standing[spare] = drive_standing::brings_units;
}

void note_members(const branch& from, const logical_cfg& theirs) {
  for (const uint32_t old : theirs.members()) {
    const uint16_t drive = from.now[old];
    if (drive != no_such_drive) from.load.standing[drive] = drive_standing::brings_units;
  }
}

// Goes by position, and by the branch's own record: the old and the new indexes may overlap.
void translate_members(const branch& from, const logical_cfg& theirs, const member_indexes& found,
                       logical_cfg& ours) {
  for (auto& state : ours.drive_state) state = drive_failed;
  std::ranges::fill(ours.replaced_marked_ok_map, 0);
  for (uint32_t position = 0; position < theirs.physical_drive_count; position++) {
    const uint16_t old = theirs.drive_map[position];
    const uint16_t drive = found[position];
    ours.drive_map[position] = drive;
    ours.drive_state[drive] = theirs.drive_state[old].number();
    map_assign(ours.replaced_marked_ok_map, drive, map_has(theirs.replaced_marked_ok_map, old));
    global_ris->array.global_drive_state[drive] = from.copy.array.global_drive_state[old];
  }
  note_members(from, theirs);
  // The old indexes may belong to other drives here, whose substitutes have to stay.
  for (const uint16_t old : theirs.members()) {
    if (!ris_drive_is_member(old, any_unit)) global_spare_map[old] = old;
  }
  for (uint32_t position = 0; position < theirs.physical_drive_count; position++) {
    put_substitute_in_service(from, theirs, theirs.drive_map[position], found[position], ours);
  }
}

enum class array_relation : uint8_t { same, other };
bool is_spare_of_array(uint32_t drive, uint32_t unit, array_relation relation) {
  for (const uint32_t other : existing_units()) {
    const bool same = ris_units_same_array(unit, other);
    if (same == (relation == array_relation::same) && ris_drive_is_spare(drive, other)) return true;
  }
  return false;
}

bool could_be_its_spare(uint32_t drive, uint32_t unit) {
  if (drive >= MAX_BMIC_DRIVES || !drive_params[drive].drive_present) return false;
  const logical_cfg& cfg = ris_unit(unit);
  return (!ris_drive_is_configured(drive) ||
          is_spare_of_array(drive, unit, array_relation::same)) &&
         !ris_drive_is_member(drive, any_unit) &&
         drive_params[drive].blocks >= blocks_needed_for(cfg) &&
         spare_fits_mix(drive, cfg.drive_type_mix_allowance);
}

// Where the unit names a spare that is another array's here, and not the drive that it means, its
// own has probably moved as far as its members have.
void find_moved_spares(const branch& from, uint32_t unit, uint32_t shift) {
  logical_cfg& cfg = ris_unit(unit);
  if (!(cfg.spare_status & spare_assigned)) return;
  uint32_t found = 0;
  uint32_t last_tried = 0;
  for (const uint32_t spare : set_bits(spare_bitmap(cfg))) {
    if (spare_serves_a_member(spare) || !drive_params[spare].drive_present ||
        !is_spare_of_array(spare, unit, array_relation::other) ||
        index_in(from.copy, from.load.drives, spare) == spare) {
      continue;
    }
    remove_spare(cfg, spare);
    last_tried = spare + shift;
    if (!could_be_its_spare(last_tried, unit)) continue;
    found |= 1u << last_tried;
    cfg.drive_state[last_tried] = drive_rebuilding;
  }
  if (!last_tried) return;
  set_spare_bitmap(cfg, found);
  if (found) cfg.spare_status |= spare_assigned;  // it went with the last of the old ones
}

// The drives of the branch have missed no write since. One that was out of service may be anywhere,
// if it still is.
bool is_as_in_image(const branch& from, const logical_cfg& theirs, uint32_t unit) {
  const logical_cfg& ours = ris_unit(unit);
  bool is_equal = ours.physical_drive_count == theirs.physical_drive_count;
  for (uint32_t position = 0; is_equal && position < theirs.physical_drive_count; position++) {
    const uint32_t old = theirs.drive_map[position];
    const uint32_t drive = ours.drive_map[position];
    const uint32_t state_there = theirs.drive_state[old];
    const uint32_t state = ours.drive_state[drive];
    if (from.now[old] != no_such_drive) {
      is_equal = from.now[old] == drive && from.load.index_in_image[drive] != no_such_drive &&
                 state == state_there;
    } else if (state_there == drive_good) {
      is_equal = state == drive_good && !drive_params[drive].drive_present;
    } else {
      is_equal = state != drive_good;
    }
  }
  return is_equal;
}

// The unit has failed in the image, and had served without one of the branch's drives before.
bool unit_went_on_without(const branch& from, const logical_cfg& theirs, uint32_t unit) {
  if (ris_unit(unit).volume_state != volume_FAILED || !ris_knows_data_holders(unit)) return false;
  for (uint32_t position = 0; position < theirs.physical_drive_count; position++) {
    const uint32_t old = theirs.drive_map[position];
    const uint32_t drive = from.now[old];
    if (drive == no_such_drive || theirs.drive_state[old] != drive_good) continue;
    if (!may_be_newest(ris_data_held_by(drive, unit, position))) return true;
  }
  return false;
}

// Gives the number in the image of a unit whose data the branch's drives have from now on, else
// no_unit.
uint32_t merge_unit(const branch& from, uint32_t origin) {
  const ris_logical& theirs = from.copy.array.logical[origin];
  uint32_t unit = find_same_unit(theirs.cfg);
  if (unit != no_unit) {
    if (theirs.cfg.volume_state == volume_FAILED) return no_unit;
    if (is_superseded(from.copy, from.load.drives, theirs.cfg)) return no_unit;
    if (unit_went_on_without(from, theirs.cfg, unit)) return no_unit;
    // The later copy knows better, unless the unit has been away.
    if (from.is_earlier && ris_unit(unit).volume_state != volume_FAILED) {
      // The power may have gone before the unit's own drives had that copy.
      if (!is_as_in_image(from, theirs.cfg, unit)) return no_unit;
      note_members(from, theirs.cfg);
      return unit;
    }
  }
  // Only the image has followed a spare that was moved since.
  const bool keeps_spares = unit != no_unit && from.is_earlier && ris_spares_with_newest_data(unit);
  member_indexes members;
  if (!find_members(from, theirs.cfg, unit, members)) return no_unit;
  if (!has_room(theirs.cfg, unit, members)) return no_unit;
  if (unit == no_unit) {
    unit = claim_free_unit(from, origin);
  } else if (signature_of(from.copy) != signature_of(*global_ris)) {
    debug_printf(0, "Re-merging previously branched unit U%02u\n", unit);
    remerged_unit_map |= uint64_t{1} << unit;
  }
  if (unit == no_unit) return no_unit;

  ris_logical& ours = global_ris->array.logical[unit];
  memcpy(ours.volume_label, theirs.volume_label, sizeof ours.volume_label);
  ours.volume_identifier = theirs.volume_identifier;
  const uint32_t spares = spare_bitmap(ours.cfg);
  const uint8_t spare_status = ours.cfg.spare_status;
  ours.cfg = theirs.cfg;
  if (keeps_spares) {
    set_spare_bitmap(ours.cfg, spares);
    ours.cfg.spare_status = spare_status;
  }
  global_ris->disk.data_holders[unit] = ris_data_holders_of(from.copy, origin);
  // Its disks may have lost the data since.
  for (const uint32_t drive : set_bits(present_drives())) {
    ris_learn_data_holders(drive, from.load.drives[drive]);
  }
  translate_members(from, theirs.cfg, members, ours.cfg);
  if (!keeps_spares) {
    find_moved_spares(from, unit,
                      uint32_t{ours.cfg.members().back()} - theirs.cfg.members().back());
  }
  ris_load_status |= load_status_units_merged;
  from.load.units_to_evaluate |= uint64_t{1} << unit;
  return unit;
}

// Gives a bit for each unit of the image whose data the branch's drives have from now on.
uint64_t alloc_and_init_new_array(const branch& from, uint32_t left_out) {
  if (from.copy.array.expand_unit_count) return 0;
  uint64_t merged = 0;
  for (uint32_t origin = 0; origin < max_configured_units; origin++) {
    if (from.copy.array.logical[origin].cfg.volume_state == volume_UNUSED) continue;
    if (has_bit(left_out, origin)) continue;
    const uint32_t unit = merge_unit(from, origin);
    if (unit != no_unit) merged |= uint64_t{1} << unit;
  }
  return merged;
}

// A bit for each unit of the copy that these drives have a part of, and the image doesn't have.
uint32_t unknown_units(const branch& from) {
  uint32_t units = 0;
  for (uint32_t unit = 0; unit < max_configured_units; unit++) {
    const logical_cfg& cfg = from.copy.array.logical[unit].cfg;
    if (cfg.volume_state == volume_UNUSED || find_same_unit(cfg) != no_unit) continue;
    for (const uint32_t old : cfg.members()) {
      if (from.now[old] != no_such_drive) units |= 1u << unit;
    }
  }
  return units;
}

// Only whole units come along, and only into free space. False: some members of this one are
// missing, have missed writes, or have the place of a missing member.
bool can_come_along(const branch& from, const logical_cfg& theirs) {
  member_indexes members;
  return find_members(from, theirs, no_unit, members) && has_room(theirs, no_unit, members);
}

// A bit for each unit of the copy that stays where it is. So do those that share a drive with it:
// the drives of a unit that comes along forget all others.
uint32_t units_to_leave_out(const branch& from) {
  const uint32_t unknown = unknown_units(from);
  uint32_t left_out = 0;
  uint32_t drives = 0;  // of theirs
  for (uint32_t before = ~0u; before != left_out;) {
    before = left_out;
    for (const uint32_t unit : set_bits(unknown & ~left_out)) {
      const logical_cfg& cfg = from.copy.array.logical[unit].cfg;
      if (!(member_bitmap(cfg) & drives) && can_come_along(from, cfg)) continue;
      left_out |= 1u << unit;
      drives |= member_bitmap(cfg);
    }
  }
  return left_out;
}

// Either copy may be the one that the host knows. If the drives' caches were off there, the host
// relies on each write.
void keep_write_caches_off(const ris_metadata& copy) {
  if (signature_of(copy) != signature_of(*global_ris)) return;
  if (copy.ctlr.drive_cfg_flags & drive_cfg_write_caches_on) return;
  global_ris->ctlr.drive_cfg_flags &= ~drive_cfg_write_caches_on;
}

// This load has found out which members have the data of such a unit.
bool has_data_of_merged_unit(const config_load& load, uint32_t unit, uint32_t drive) {
  return has_bit(load.merged_units, unit) && ris_drive_is_member(drive, unit) &&
         ris_unit(unit).drive_state[drive] == drive_good;
}

// The drive brings units back. But another one has gone on without it, and the drive may have newer
// data of that: a rebuild would overwrite them, and any save would let the drive forget them.
bool has_rival_data(const config_load& load, uint32_t serving, uint32_t drive) {
  for (const uint32_t unit : existing_units()) {
    const logical_cfg& cfg = ris_unit(unit);
    // Another one may serve only the units that it brings back.
    const uint32_t others = drives_where(serving & member_bitmap(cfg), [&](uint32_t other) {
      return other != drive && cfg.drive_state[other] == drive_good;
    });
    if (cfg.volume_state != volume_FAILED && !has_data_of_merged_unit(load, unit, drive) &&
        may_have_newer_data_of(cfg, load.drives, others, drive)) {
      return true;
    }
  }
  return false;
}

void keep_drives_that_may_have_newer_data(config_load& load) {
  const uint32_t serving = drives_where(present_drives(), [&load](uint32_t drive) {
    // A new member may have missed its first save.
    return load.drives[drive].ris && load.has_units_data(drive);
  });
  for (uint32_t drive = 0; drive < load.drives.size(); drive++) {
    const drive_ris_data& record = load.drives[drive];
    if (!record.ris || load.holds_data(drive)) continue;
    if (load.standing[drive] == drive_standing::to_keep) continue;
    if (load.standing[drive] == drive_standing::brings_units) {
      if (!has_rival_data(load, serving, drive)) continue;
      // Else it would look as if somebody had exchanged a good one.
      global_ris->array.global_drive_state[drive] = drive_failed;
    } else if (!may_have_newer_data(load.drives, serving, drive)) {
      const bool has_data_of_failed_unit = may_have_last_copy(*global_ris, record) ||
                                           was_left_by_failed_unit(*global_ris, record, drive);
      if (!has_data_of_failed_unit || ris_unit_that_awaits(drive) != unit_count) continue;
    }
    load.standing[drive] = drive_standing::to_keep;
    load.latest_save = std::max(load.latest_save, saves_of(*record.ris));
  }
}

// One of the disks has come back under power, and the host was told to accept that.
bool waits_for_host(uint32_t unit) {
  const logical_cfg& cfg = ris_unit(unit);
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    const uint32_t member = cfg.drive_map[position];
    const auto [drive, data] = ris_data_source(unit, position);
    if (map_has(cfg.replaced_marked_ok_map, member) && drive == member &&
        data == held_data::newest) {
      return true;
    }
  }
  return false;
}

// The record of who has the unit's data tells which drives are good: nobody has written the unit
// since.
void take_back_failed_unit(config_load& load, uint32_t unit) {
  logical_cfg& cfg = ris_unit(unit);
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    const uint32_t member = cfg.drive_map[position];
    const auto [holder, data] = ris_data_source(unit, position);
    const bool has_newest = data == held_data::newest;
    cfg.drive_state[member] = has_newest && holder == member ? drive_good : drive_failed;
    map_remove(cfg.replaced_marked_ok_map, member);
    if (!has_newest) continue;
    global_ris->array.global_drive_state[holder] = drive_good;
    if (load.standing[holder] == drive_standing::free) {
      load.standing[holder] = drive_standing::brings_units;
    }
  }
  cfg.volume_state = volume_DEGRADED;
  load.merged_units |= uint64_t{1} << unit;
  load.units_to_evaluate |= uint64_t{1} << unit;
}

void take_back_failed_units(config_load& load) {
  for (const uint32_t unit : existing_units()) {
    const logical_cfg& cfg = ris_unit(unit);
    const auto contradicts = [unit](const drive_ris_data& record) {
      return record.ris && ris_went_on_apart(unit, *record.ris);
    };
    if (cfg.volume_state == volume_FAILED && !expand_unit_is_queued(unit) &&
        !waits_for_host(unit) && ris_data_outlook(unit).when_accepted == outlook::all_disks &&
        std::ranges::none_of(load.drives, contradicts)) {
      take_back_failed_unit(load, unit);
    }
  }
}

}  // namespace

// A copy that an interrupted save left behind is no branch: its units may be ones that the host has
// just deleted or laid out anew.
void merge_branched_units(config_load& load, const ris_metadata& winner) {
  uint32_t handled =
      drives_where(present_drives(), [&load](uint32_t drive) { return load.holds_data(drive); });
  for (uint32_t first = 0; first < load.drives.size(); first++) {
    const ris_metadata* const copy = load.drives[first].ris;
    if (!copy || has_bit(handled, first)) continue;
    branch from = {*copy, is_later(winner, *copy, load.drives), load, {}};
    from.now.fill(no_such_drive);
    uint32_t carriers = 0;
    for (uint32_t drive = first; drive < load.drives.size(); drive++) {
      if (has_bit(handled, drive) || !holds_data_of(*copy, load.drives, drive)) continue;
      from.now[index_in(*copy, load.drives, drive)] = static_cast<uint16_t>(drive);
      carriers |= 1u << drive;
    }
    handled |= carriers;
    // What only its own copy has was deleted while it was listed, or made elsewhere.
    const uint32_t outdated = drives_where(carriers, [&](uint32_t drive) {
      return from.is_earlier && knows_image_of(winner, load.drives, drive);
    });
    const uint32_t left_out = outdated == carriers ? 0 : units_to_leave_out(from);
    // This copy may be our own configuration, and the adopted one a stranger's. Then ours comes
    // back unchanged when the stranger is pulled.
    const bool may_be_ours = load.drives[first].config_sig_match && !from.is_earlier;
    if (!left_out || !may_be_ours) {
      const uint64_t merged = alloc_and_init_new_array(from, left_out);
      if (merged) {
        load.latest_save = std::max(load.latest_save, saves_of(*copy));
        keep_write_caches_off(*copy);
      }
      load.merged_units |= merged;
    }
    if (!unknown_units(from)) continue;
    for (const uint32_t drive : set_bits(carriers & ~outdated)) {
      if (load.standing[drive] == drive_standing::free) {
        load.standing[drive] = drive_standing::to_keep;
      }
    }
  }
  take_back_failed_units(load);
  keep_drives_that_may_have_newer_data(load);
  if (load.merged_units) load.ris_update_needed = true;
}
