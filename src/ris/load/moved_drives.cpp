// Drives that were found at another index than the image knows them by.
#include <algorithm>
#include <array>
#include <cstring>

#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/raid/common/geometry.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/history.h"
#include "src/ris/load/load_config.h"
#include "src/ris/load/reconcile.h"
#include "src/ris/ris.h"
#include "src/ris/state/data_holders.h"

namespace {

// For each index in the image, the index that the drive has now. No two drives get the same.
using renumbering = std::array<uint16_t, MAX_BMIC_DRIVES>;

// No write to any of the drive's units has been acknowledged yet.
bool has_only_unwritten_units(uint32_t index) {
  for (const uint32_t unit : existing_units()) {
    const logical_cfg& cfg = ris_unit(unit);
    const uint16_t zones = raid_region_mask(cfg, 0, cfg.blocks_on_volume);
    const bool written = (cfg.no_write_yet_zones & zones) != zones || expand_unit_is_queued(unit);
    if (written && ris_drive_is_member(index, unit)) return false;
  }
  return ris_drive_is_member(index, any_unit) && !ris_drive_is_old_member(index, any_unit);
}

// A new drive may sit at the index that is left for a missing one. If that was a good member, it
// would look as if somebody had exchanged it.
void keep_missing_members_from_newcomers(renumbering& now, const config_load& load) {
  const auto is_free = [&now](uint32_t index) {
    return now[index] == index && !drive_params[index].drive_present &&
           !ris_drive_is_configured(index);
  };
  for (uint32_t index = 0; index < now.size(); index++) {
    const uint32_t left = now[index];
    const bool is_newcomers = left != index && drive_params[left].drive_present &&
                              load.index_in_image[left] == no_such_drive;
    const bool was_good = global_ris->array.global_drive_state[index] == drive_good;
    if (!is_newcomers || !was_good || !ris_drive_is_member(index, any_unit)) continue;
    uint32_t other = 0;
    while (other < now.size() && !is_free(other)) other++;
    if (other < now.size()) std::swap(now[index], now[other]);
  }
}

// A drive that has moved takes its index along. Whatever the image had at the index that it
// occupies now goes to an index that was vacated: else two drives would share one.
renumbering renumber(const config_load& load) {
  renumbering now;
  for (uint16_t index = 0; index < now.size(); index++) {
    uint16_t vacated = index;
    const auto claimant = std::ranges::find(load.index_in_image, index);
    if (claimant != std::end(load.index_in_image)) {
      now[index] = static_cast<uint16_t>(claimant - load.index_in_image);
      continue;
    }
    while (load.index_in_image[vacated] != no_such_drive) vacated = load.index_in_image[vacated];
    now[index] = vacated;
  }
  keep_missing_members_from_newcomers(now, load);
  return now;
}

template <class Entry, size_t size>
void move_entries(Entry (&table)[size], const renumbering& now) {
  Entry before[MAX_BMIC_DRIVES];
  std::copy_n(table, MAX_BMIC_DRIVES, before);
  // As bytes, also of shared words: while the configuration is loaded no I/O runs.
  for (uint32_t index = 0; index < MAX_BMIC_DRIVES; index++) {
    std::memcpy(&table[now[index]], &before[index], sizeof(Entry));
  }
}

void move_bits(uint16_t (&map)[64], const renumbering& now) {
  const uint16_t before[] = {map[0], map[1]};
  for (uint32_t index = 0; index < MAX_BMIC_DRIVES; index++) {
    map_assign(map, now[index], map_has(before, index));
  }
}

void move_drives_of(logical_cfg& cfg, const renumbering& now, uint32_t vacated) {
  for (uint16_t& member : cfg.members()) member = now[member];
  move_entries(cfg.drive_state, now);
  move_bits(cfg.spare_assignment_map, now);
  move_bits(cfg.replaced_marked_ok_map, now);
  for (const uint32_t index : set_bits(vacated & ~spare_bitmap(cfg))) {
    if (!ris_drive_in_cfg(index, &cfg)) cfg.drive_state[index] = drive_failed;
  }
}

void move_image_tables(const renumbering& now) {
  ris_array& array = global_ris->array;
  for (rebuild_record& checkpoint : array.rebuild) checkpoint = {};
  move_entries(array.global_drive_state, now);
  move_entries(array.last_failure_reason, now);
  move_entries(array.remap.remapped_blocks, now);
  if (array.remap.drive_to_remap < MAX_BMIC_DRIVES) {
    array.remap.drive_to_remap = now[array.remap.drive_to_remap];
  }
  move_entries(global_ris->disk.device, now);
  move_entries(global_ris->disk.earlier_images, now);
  move_entries(global_ris->disk.global_spare_map, now);
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    global_spare_map[drive] = now[global_spare_map[drive]];
  }
}

void forget_vacated_index(uint32_t index) {
  if (drive_params[index].drive_present || ris_drive_is_configured(index)) return;
  ris_array& array = global_ris->array;
  array.global_drive_state[index] = drive_failed;
  array.last_failure_reason[index] = 0;
  array.remap.remapped_blocks[index] = 0;
}

}  // namespace

void locate_drives_in_image(config_load& load, const ris_metadata& winner) {
  std::ranges::fill(load.index_in_image, no_such_drive);
  const auto claim = [&load](uint32_t drive, uint32_t index) {
    const bool free = std::ranges::count(load.index_in_image, index) == 0;
    if (free && index != no_such_drive) load.index_in_image[drive] = static_cast<uint16_t>(index);
    return free;
  };
  // The better evidence comes first.
  const auto drives = static_cast<uint32_t>(load.drives.size());
  for (uint32_t drive = 0; drive < drives; drive++) {
    if (load.drives[drive].ris != &winner) continue;
    claim(drive, load.drives[drive].bmic_index);
    load.standing[drive] = drive_standing::holds_data;
  }
  for (uint32_t drive = 0; drive < drives; drive++) {
    const drive_ris_data& record = load.drives[drive];
    if (record.ris == &winner || !drive_params[drive].drive_present) continue;
    const uint32_t index = index_in(winner, load.drives, drive);
    // A new member has no earlier copy that could vouch for it.
    const bool is_new_member =
        !record.ris && counts_on(winner, load.drives, drive) && has_only_unwritten_units(index);
    // The power went while the release of a spare was being saved, and so before any write that it
    // missed. A copy from a later save, or from another server, is of a spare that may have served
    // other units since.
    const bool was_at_work = record.ris_inactive_spare && ris_knows_our_units(record) &&
                             record.saves <= saves_of(winner) + 1 &&
                             counts_on(winner, load.drives, drive);
    if ((is_new_member || was_at_work || record.holds_elected_data) && claim(drive, index)) {
      load.standing[drive] = drive_standing::holds_data;
    }
  }
  for (uint32_t drive = 0; drive < drives; drive++) {
    const ris_metadata* const own = load.drives[drive].ris;
    if (load.holds_data(drive) || !drive_params[drive].drive_present) continue;
    const bool is_outdated = !own || is_later(winner, *own, load.drives);
    const uint32_t listed = is_outdated ? index_in(winner, load.drives, drive) : no_such_drive;
    // Where it was only plugged in, a failed unit's record knows its place better.
    const bool has_task = listed != no_such_drive && ris_drive_is_configured(listed);
    const uint32_t place = has_task ? no_such_drive : ris_place_in_failed_unit(drive);
    claim(drive, place == no_such_drive ? listed : place);
  }
}

// All moves are made at once. One after the other, two drives that changed places would each find
// the other's entries already overwritten.
void follow_moved_drives(config_load& load) {
  uint32_t moved = 0;
  uint32_t left = 0;
  for (uint32_t drive = 0; drive < load.drives.size(); drive++) {
    const uint32_t previous = load.index_in_image[drive];
    if (previous == no_such_drive || previous == drive) continue;
    debug_printf(0, "%s D%03u was previously in position D%03u\n", "MoveDrive", drive, previous);
    moved |= 1u << drive;
    left |= 1u << previous;
  }
  if (!moved) return;

  const renumbering now = renumber(load);
  const uint32_t vacated = left & ~moved;
  move_image_tables(now);
  for (logical_cfg& old : global_ris->array.logical_old_cfg) {
    if (old.volume_state != volume_UNUSED) move_drives_of(old, now, vacated);
  }
  for (const uint32_t unit : existing_units()) move_drives_of(ris_unit(unit), now, vacated);
  for (const uint32_t index : set_bits(vacated)) forget_vacated_index(index);
  ris_load_status |= load_status_drives_moved;
  load.ris_update_needed = true;
}
