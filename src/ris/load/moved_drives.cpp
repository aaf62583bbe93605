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
#include "src/ris/load/load_config.h"
#include "src/ris/load/reconcile.h"
#include "src/ris/ris.h"

namespace {

// By the index in the image: the index now. No two drives get the same.
using renumbering = std::array<uint16_t, MAX_BMIC_DRIVES>;

uint32_t saves_of(const ris_metadata& image) { return image.array.updates_since_set_config; }

// The save that wrote the image saw this very drive at this index. An older copy on the drive may
// still name the index that it had before.
bool sits_where_recorded(uint32_t drive) {
  const ris_device& record = global_ris->disk.device[drive];
  return drive_params[drive].drive_present && record.flags & ris_device_disk_present &&
         memcmp(record.identity, drive_params[drive].serial_number, sizeof record.identity) == 0;
}

// The drive is a member, and no write to any of its units has been acknowledged yet.
bool has_only_unwritten_units(uint32_t drive) {
  for (const uint32_t unit : existing_units()) {
    const logical_cfg& cfg = ris_unit(unit);
    const uint16_t zones = raid_region_mask(cfg, 0, cfg.blocks_on_volume);
    const bool written = (cfg.no_write_yet_zones & zones) != zones || expand_unit_is_queued(unit);
    if (written && ris_drive_is_member(drive, unit)) return false;
  }
  return ris_drive_is_member(drive, any_unit) && !ris_drive_is_old_member(drive, any_unit);
}

bool is_one_save_behind(const drive_ris_data& record) {
  return record.out_of_date_ris && saves_of(*record.ris) + 1 == saves_of(*global_ris);
}

// What the image says about this index holds for the drive, though it does not carry the image.
bool missed_only_the_last_save(const drive_ris_data& record, uint32_t drive, uint32_t index) {
  const uint8_t state = global_ris->array.global_drive_state[index];
  // While it is rebuilt for one unit, it may hold the only data of another.
  if (is_one_save_behind(record)) return state == drive_good || state == drive_rebuilding;
  // A new member has no earlier copy that could vouch for it.
  const bool lacks_the_image = !record.ris || record.out_of_date_ris;
  return lacks_the_image && state == drive_good && index == drive && sits_where_recorded(drive) &&
         has_only_unwritten_units(drive);
}

// A spare may have taken the drive's place since this copy was written.
bool served_with_spares(const drive_ris_data& record) {
  for (const ris_logical& entry : std::span(record.ris->array.logical).first(unit_count)) {
    if (entry.cfg.spare_status && ris_drive_in_cfg(record.bmic_index, &entry.cfg)) return true;
  }
  return false;
}

bool has_rival(std::span<const drive_ris_data> drives, const drive_ris_data& record) {
  return std::ranges::any_of(drives, [&record](const drive_ris_data& other) {
    return &other != &record && (other.ris_valid || other.out_of_date_ris) &&
           other.bmic_index == record.bmic_index && saves_of(*other.ris) >= saves_of(*record.ris);
  });
}

// Whether the index in a copy that did not win still counts.
bool may_claim_its_index(const config_load& load, uint32_t drive) {
  const drive_ris_data& record = load.drives[drive];
  if (!record.config_sig_match) return false;
  if (record.ris_inactive_spare) return !ris_drive_is_member(record.bmic_index, any_unit);
  if (!record.out_of_date_ris) return false;
  return record.bmic_index == drive ||
         (!served_with_spares(record) && !has_rival(load.drives, record));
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
  return now;
}

template <class Entry, size_t size>
void move_entries(Entry (&table)[size], const renumbering& now) {
  Entry before[MAX_BMIC_DRIVES];
  std::copy_n(table, MAX_BMIC_DRIVES, before);
  for (uint32_t index = 0; index < MAX_BMIC_DRIVES; index++) table[now[index]] = before[index];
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

void locate_drives_in_image(config_load& load) {
  std::ranges::fill(load.index_in_image, no_such_drive);
  const auto claim = [&load](uint32_t drive, uint32_t index) {
    const bool free = std::ranges::count(load.index_in_image, index) == 0;
    if (free && load.index_in_image[drive] == no_such_drive) {
      load.index_in_image[drive] = static_cast<uint16_t>(index);
    }
  };
  // The better evidence comes first.
  const auto drives = static_cast<uint32_t>(load.drives.size());
  for (uint32_t drive = 0; drive < drives; drive++) {
    if (load.drives[drive].ris_valid) claim(drive, load.drives[drive].bmic_index);
  }
  for (uint32_t drive = 0; drive < drives; drive++) {
    const drive_ris_data& record = load.drives[drive];
    const bool ours =
        record.out_of_date_ris || record.ris_inactive_spare || has_only_unwritten_units(drive);
    if (ours && sits_where_recorded(drive)) claim(drive, drive);
  }
  for (uint32_t drive = 0; drive < drives; drive++) {
    if (may_claim_its_index(load, drive)) claim(drive, load.drives[drive].bmic_index);
  }

  for (uint32_t drive = 0; drive < drives; drive++) {
    const uint32_t index = load.index_in_image[drive];
    if (index != no_such_drive && missed_only_the_last_save(load.drives[drive], drive, index)) {
      load.cut_off_drives |= 1u << drive;
    }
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
  for (const uint32_t unit : existing_units()) {
    move_drives_of(ris_unit(unit), now, vacated);
    for (const uint32_t spare : set_bits(moved & spare_bitmap(ris_unit(unit)))) {
      load.drives[spare].flags_per_unit[unit] |= spare_moved_here;
    }
  }
  for (const uint32_t index : set_bits(vacated)) forget_vacated_index(index);
  ris_load_status |= load_status_drives_moved;
  load.ris_update_needed = true;
}
