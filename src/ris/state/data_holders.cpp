#include "src/ris/state/data_holders.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "src/base/crc32.h"
#include "src/base/set_bits.h"
#include "src/drive/common/drive_params.h"
#include "src/raid/common/members.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/drive_ris_data.h"
#include "src/ris/load/history.h"
#include "src/ris/load/spare_movement.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/volume_state.h"

namespace {

using disk_name = uint32_t;
constexpr disk_name unknown_disk = 0;
constexpr disk_name overwritten_disk = 1;
constexpr disk_name first_name = 2;

// In the records, of a disk with this name that shares its serial number with another one.
constexpr disk_name shared(disk_name name) { return std::max(~name, first_name); }

// The name of the disk with this serial number, of which the image keeps only the first characters.
disk_name name_of(const void* serial) {
  constexpr uint32_t length = sizeof(ris_device::identity);
  const auto* text = static_cast<const char*>(serial);
  if (std::all_of(text, text + length, [](char c) { return c == 0 || c == ' '; })) {
    return unknown_disk;
  }
  return std::max(crc32_ieee(serial, length), first_name);
}
disk_name name_in(const ris_metadata& stored, uint32_t index) {
  return name_of(stored.disk.device[index].identity);
}

uint32_t digest_of(const logical_cfg& unit) {
  return crc32_ieee(unit.page_83_data, sizeof unit.page_83_data);
}

disk_name name_of_drive(uint32_t drive) {
  return shares_its_name(drive) ? unknown_disk : name_of(drive_params[drive].serial_number);
}

uint32_t find_disk(disk_name name) {
  for (const uint32_t drive : set_bits(name < first_name ? 0 : present_drives())) {
    if (name_of(drive_params[drive].serial_number) != name) continue;
    return shares_its_name(drive) ? uint32_t{no_such_drive} : drive;
  }
  return no_such_drive;
}

// A member without data leaves the disk that had it before in the record.
template <class Names>
ris_data_holders find_holders(const ris_metadata& image, uint32_t unit, ris_data_holders before,
                              Names name_at) {
  const logical_cfg& cfg = image.array.logical[unit].cfg;
  ris_data_holders result = before;
  result.members_with_data = 0;
  result.names_a_clone = false;
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    const uint32_t member = cfg.drive_map[position];
    const uint32_t substitute = image.disk.global_spare_map[member];
    const uint32_t holder = cfg.drive_state[member] == drive_good ? member : substitute;
    if (cfg.drive_state[holder] != drive_good) continue;
    const uint32_t bit = 1u << position;
    const uint32_t by_spare = holder == member ? 0 : bit;
    const bool had_data =
        before.members_with_data & bit && (before.held_by_spares & bit) == by_spare;
    result.members_with_data |= bit;
    result.held_by_spares = (result.held_by_spares & ~bit) | by_spare;
    result.disk[position] = name_at(holder, had_data ? before.disk[position] : unknown_disk);
  }
  return result;
}

ris_data_holders& holders_of(uint32_t unit) { return global_ris->disk.data_holders[unit]; }

bool has_failed(const logical_cfg& unit) { return unit.volume_state == volume_FAILED; }

bool is_missed(uint32_t unit, uint32_t position) {
  return has_failed(ris_unit(unit)) && has_bit(holders_of(unit).members_with_data, position);
}

// The drive that has the newest data of a position, wherever it is; or no_such_drive.
uint32_t newest_holder(uint32_t unit, uint32_t position) {
  const ris_data_holders& holders = holders_of(unit);
  if (!has_bit(holders.members_with_data, position)) return no_such_drive;
  return find_disk(holders.disk[position]);
}

// Then the drive can't stand in for the member: the unit has no data there any more, or another
// unit with this member, which would get the same substitute, would write to blocks that aren't its
// own.
bool others_use_its_blocks(uint32_t unit, uint32_t member, uint32_t drive) {
  for (const uint32_t served : existing_units()) {
    const logical_cfg& cfg = ris_unit(served);
    if (served != unit && !std::ranges::count(cfg.members(), member)) continue;
    for (const uint32_t other : existing_units()) {
      if (other != served &&
          ris_range_overlaps_unit(other, 1u << drive, cfg.offset_to_data, cfg.blocks_per_drive)) {
        return true;
      }
    }
  }
  return false;
}

// The image lists the disk that stood in for the member at this index. If the unit exchanges its
// spares, that was the member before, and is nobody's spare while other units have data there.
bool is_listed_substitute(uint32_t drive, uint32_t unit, uint32_t position) {
  const ris_data_holders& holders = holders_of(unit);
  const disk_name name = holders.disk[position];
  if (!has_bit(holders.held_by_spares, position) || name_in(*global_ris, drive) != name) {
    return false;
  }
  const bool exchanges = ris_unit(unit).more_unit_flags & unit_exchanges_spares;
  return ris_drive_is_spare(drive, unit) ||
         (exchanges && name >= first_name && !ris_drive_is_member(drive, unit) &&
          !others_use_its_blocks(unit, ris_unit(unit).drive_map[position], drive));
}

// If the unit exchanges its spares: the disk that was the member before, and is a spare by now. As
// long as the new one was never rebuilt, it still has what was there when it was replaced.
uint32_t replaced_member(uint32_t unit, uint32_t position) {
  const ris_data_holders& holders = holders_of(unit);
  const bool exchanges = ris_unit(unit).more_unit_flags & unit_exchanges_spares;
  if (!exchanges || has_bit(holders.members_with_data, position)) return no_such_drive;
  const uint32_t drive = find_disk(holders.disk[position]);
  return ris_drive_is_spare(drive, unit) ? drive : uint32_t{no_such_drive};
}

// The index of the disk that had the position's newest data: the member, or the one that stood in
// for it.
uint32_t index_of_holder(uint32_t unit, uint32_t position) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (is_listed_substitute(drive, unit, position)) return drive;
  }
  return ris_unit(unit).drive_map[position];
}

// What the log calls the disk that had the position's newest data. The image no longer lists a
// spare once somebody has tried another disk in its place. If it was the only one, its place is
// known.
uint32_t place_of_holder(uint32_t unit, uint32_t position) {
  const uint32_t holder = index_of_holder(unit, position);
  const uint32_t spares = spare_bitmap(ris_unit(unit));
  const bool was_only_spare = holder == ris_unit(unit).drive_map[position] &&
                              has_bit(holders_of(unit).held_by_spares, position) &&
                              std::has_single_bit(spares);
  return was_only_spare ? std::countr_zero(spares) : holder;
}

// The unit could serve with the data of these positions alone.
template <class Test>
bool could_serve(uint32_t unit, Test has_data) {
  logical_cfg cfg = ris_unit(unit);
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    const uint32_t member = cfg.drive_map[position];
    cfg.drive_state[ris_drive_for(member)] = drive_failed;  // its spare may be at work still
    cfg.drive_state[member] = has_data(position) ? drive_good : drive_failed;
  }
  return !ris_volume_would_fail(cfg);
}

// The index of a disk without which the unit can't serve its newest data.
uint32_t missing_holder(uint32_t unit) {
  uint32_t overwritten = no_such_drive;
  for (uint32_t position = 0; position < ris_unit(unit).physical_drive_count; position++) {
    const uint32_t holder = index_of_holder(unit, position);
    const bool may_be_there =
        holders_of(unit).disk[position] == unknown_disk && drive_params[holder].drive_present;
    if (is_missed(unit, position) && !may_be_there &&
        !may_be_newest(ris_data_source(unit, position).data)) {
      return place_of_holder(unit, position);
    }
    if (holders_of(unit).disk[position] == overwritten_disk) {
      overwritten = ris_unit(unit).drive_map[position];
    }
  }
  return overwritten;
}

// Calls `visit` with each unit that has a record, the position and the name there.
template <class Visit>
void for_each_holder(Visit visit) {
  for (const uint32_t unit : existing_units()) {
    if (unit >= max_configured_units) continue;
    for (uint32_t position = 0; position < ris_unit(unit).physical_drive_count; position++) {
      visit(unit, position, holders_of(unit).disk[position]);
    }
  }
}

// The disk whose data the units miss at this index, if the image lists another disk there.
// unknown_disk unless that holds for all units that have the index as a member or a spare at work,
// and all of them have failed.
disk_name missed_at(const ris_metadata& stored, uint32_t index) {
  const disk_name listed = name_in(stored, index);  // by other firmware perhaps nobody
  disk_name missed = unknown_disk;
  for (uint32_t unit = 0; unit < max_configured_units; unit++) {
    const logical_cfg& cfg = stored.array.logical[unit].cfg;
    if (cfg.volume_state == volume_UNUSED) continue;
    const ris_data_holders holders = ris_data_holders_of(stored, unit);
    for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
      const uint32_t member = cfg.drive_map[position];
      if (member != index && stored.disk.global_spare_map[member] != index) continue;
      missed = holders.disk[position];
      const bool is_hidden = missed != listed && missed != shared(listed) &&
                             listed != unknown_disk && missed >= first_name;
      // The clone's original is still listed, unless another disk was tried in its bay.
      const bool is_original = holders.names_a_clone && !map_has(cfg.replaced_marked_ok_map, index);
      if (!has_failed(cfg) || is_original || has_bit(holders.held_by_spares, position) ||
          !is_hidden) {
        return unknown_disk;
      }
    }
  }
  return missed;
}

void list_missing_disk(ris_metadata& stored, uint32_t index, disk_name name) {
  for (ris_logical& entry : std::span(stored.array.logical, ris_unit_slots)) {
    if (!std::ranges::count(entry.cfg.members(), index)) continue;
    entry.cfg.drive_state[index] = drive_failed;
    map_remove(entry.cfg.replaced_marked_ok_map, index);
  }
  for (logical_cfg& old : stored.array.logical_old_cfg) {
    if (std::ranges::count(old.members(), index)) old.drive_state[index] = drive_failed;
  }
  stored.array.global_drive_state[index] = drive_failed;
  ris_device& listed = stored.disk.device[index];
  std::memset(listed.identity, 0, sizeof listed.identity);
  for (const uint32_t drive : set_bits(present_drives())) {
    const char* const serial = drive_params[drive].serial_number;
    if (name_of_drive(drive) == name || shared(name_of(serial)) == name) {
      std::memcpy(listed.identity, serial, sizeof listed.identity);
    }
  }
}

void give_up(uint32_t unit, uint32_t position) {
  ris_data_holders& holders = holders_of(unit);
  holders.members_with_data &= ~(1u << position);
  holders.disk[position] = overwritten_disk;
  holders.changed_at = ris_updates_since_set_config() + 1;
}

// What the copy says of the unit, which may have another number there.
ris_data_holders holders_in(const ris_metadata& stored, const logical_cfg& unit) {
  for (uint32_t theirs = 0; theirs < max_configured_units; theirs++) {
    const logical_cfg& cfg = stored.array.logical[theirs].cfg;
    if (cfg.volume_state != volume_UNUSED && is_same_unit(cfg, unit)) {
      return ris_data_holders_of(stored, theirs);
    }
  }
  return {};
}

void learn_from_copy(const ris_metadata& stored) {
  for (const uint32_t unit : existing_units()) {
    if (!ris_knows_data_holders(unit) || !has_failed(ris_unit(unit))) continue;
    const ris_data_holders theirs = holders_in(stored, ris_unit(unit));
    if (theirs.changed_at > holders_of(unit).changed_at) holders_of(unit) = theirs;
  }
}

bool are_all_there(const ris_data_holders& record) {
  for (const uint32_t position : set_bits(record.members_with_data)) {
    if (find_disk(record.disk[position]) == no_such_drive) return false;
  }
  return true;
}

const ris_metadata* latest_copy_that_knows(const logical_cfg& unit, drive_records drives) {
  const ris_metadata* latest = nullptr;
  uint32_t changed_at = 0;
  for (const drive_ris_data& record : drives) {
    const uint32_t known = record.ris ? holders_in(*record.ris, unit).changed_at : 0;
    if (known <= changed_at) continue;
    latest = record.ris;
    changed_at = known;
  }
  return latest;
}

// The disks that the elected copy lists for the unit all had a place in the other one, too. A new
// disk may have been accepted, and written since.
bool have_only_changed_places(const ris_metadata& elected, const logical_cfg& unit,
                              const ris_metadata& other) {
  return std::ranges::all_of(unit.members(), [&](uint32_t member) {
    const disk_name name = name_in(elected, member);
    for (uint32_t index = 0; index < MAX_BMIC_DRIVES; index++) {
      if (other.disk.device[index].flags & ris_device_configured && name_in(other, index) == name) {
        return true;
      }
    }
    return name == unknown_disk;
  });
}

// A disk had the newest data by the one record, and had been left behind by the other.
bool left_a_holder_behind(const ris_data_holders& record, const ris_data_holders& other) {
  for (uint32_t position = 0; position < std::size(record.disk); position++) {
    if (record.disk[position] == other.disk[position] &&
        has_bit(other.members_with_data & ~record.members_with_data, position)) {
      return true;
    }
  }
  return false;
}

// By the spare's copy, the unit waits for its data; or the save that released it was cut.
// Another server's copy doesn't have the unit, and the spare may have served there.
bool is_still_its_spare(const logical_cfg& unit, const drive_ris_data& own) {
  const auto entry = std::ranges::find(own.units, digest_of(unit));
  return entry != std::end(own.units) && (has_bit(own.held_units, entry - own.units) ||
                                          own.saves == ris_updates_since_set_config() + 1);
}

void follow_clone(uint32_t drive, disk_name original) {
  if (original == unknown_disk || find_disk(original) != no_such_drive) return;
  for_each_holder([=](uint32_t unit, uint32_t position, disk_name holder) {
    if (holder != original) return;
    holders_of(unit).disk[position] = name_of_drive(drive);
    holders_of(unit).names_a_clone = true;
  });
}

// The clone was only tried: the unit hasn't served since, or its record would have changed.
void return_to_original(disk_name original, const ris_metadata& copy) {
  for_each_holder([&](uint32_t unit, uint32_t position, disk_name) {
    ris_data_holders& holders = holders_of(unit);
    if (!holders.names_a_clone) return;
    const ris_data_holders theirs = holders_in(copy, ris_unit(unit));
    if (theirs.changed_at == holders.changed_at && theirs.disk[position] == original) {
      holders.disk[position] = original;
    }
  });
}

}  // namespace

void ris_note_data_holders(uint32_t unit) {
  if (unit >= max_configured_units) return;
  ris_data_holders& stored = holders_of(unit);
  ris_data_holders now =
      find_holders(*global_ris, unit, stored, [](uint32_t drive, disk_name before) {
        const disk_name name = name_of(drive_params[drive].serial_number);
        const bool was_shared = before == shared(name);
        // The namesake may only be away.
        return name != unknown_disk && (was_shared || shares_its_name(drive)) ? shared(name) : name;
      });
  if (std::memcmp(&now, &stored, sizeof now) == 0) return;
  now.changed_at = ris_updates_since_set_config() + 1;
  stored = now;
}

void ris_forget_data_holders(uint32_t unit) {
  if (unit < max_configured_units) holders_of(unit) = {};
}

void ris_give_up_data_on(uint32_t drive) {
  const disk_name name = name_of_drive(drive);
  if (name == unknown_disk) return;
  for_each_holder([=](uint32_t unit, uint32_t position, disk_name holder) {
    const logical_cfg& cfg = ris_unit(unit);
    const bool may_be_missed = has_failed(cfg) || replaced_member(unit, position) == drive;
    if (holder == name && may_be_missed && cfg.drive_map[position] != drive) {
      give_up(unit, position);
    }
  });
}

ris_data_holders ris_data_holders_of(const ris_metadata& stored, uint32_t unit) {
  if (unit >= max_configured_units) return {};
  if (stored.disk.data_holders_saved_at == saves_of(stored)) return stored.disk.data_holders[unit];
  if (has_failed(stored.array.logical[unit].cfg)) return {};
  return find_holders(stored, unit, {.changed_at = saves_of(stored)},
                      [&stored](uint32_t index, disk_name) { return name_in(stored, index); });
}

void ris_complete_data_holders(ris_metadata& elected, drive_records drives) {
  for (uint32_t unit = 0; unit < max_configured_units; unit++) {
    const logical_cfg& cfg = elected.array.logical[unit].cfg;
    ris_data_holders holders = ris_data_holders_of(elected, unit);
    const bool is_unknown = has_failed(cfg) && !holders.changed_at;
    if (is_unknown && cfg.fault_tolerance_mode == raid_0) {
      const ris_metadata* const other = latest_copy_that_knows(cfg, drives);
      if (other && have_only_changed_places(elected, cfg, *other)) {
        const ris_data_holders before = holders_in(*other, cfg);
        if (are_all_there(before)) holders = before;
      }
    }
    elected.disk.data_holders[unit] = holders;
  }
  elected.disk.data_holders_saved_at = saves_of(elected);
}

void ris_learn_data_holders(uint32_t drive, const drive_ris_data& own) {
  const bool was_only_tried = own.ris_valid && !own.ris;
  if (was_only_tried || own.is_unreadable) return;
  const ris_metadata* const copy = own.ris_valid ? own.ris : nullptr;
  if (copy) learn_from_copy(*copy);
  if (copy && own.driveid_hash_changed) follow_clone(drive, name_in(*copy, own.bmic_index));
  const disk_name name = name_of_drive(drive);
  if (name == unknown_disk) return;
  if (copy) return_to_original(name, *copy);
  for_each_holder([&](uint32_t unit, uint32_t position, disk_name holder) {
    const bool has_part =
        (copy && has_part_of(ris_unit(unit), own)) || is_still_its_spare(ris_unit(unit), own);
    if (holder == name && !has_part) give_up(unit, position);
  });
}

void ris_describe_units(const ris_metadata& stored, uint32_t drive, drive_ris_data& record) {
  const disk_name name = name_of(drive_params[drive].serial_number);
  record.held_units = 0;
  for (uint32_t unit = 0; unit < max_configured_units; unit++) {
    record.units[unit] = digest_of(stored.array.logical[unit].cfg);
    if (std::ranges::count(stored.disk.data_holders[unit].disk, name)) {
      record.held_units |= 1u << unit;
    }
  }
}

bool ris_knows_our_units(const drive_ris_data& own) {
  for (const uint32_t unit : existing_units()) {
    if (std::ranges::count(own.units, digest_of(ris_unit(unit)))) return true;
  }
  return false;
}

held_data ris_data_held_by(uint32_t drive, uint32_t unit, uint32_t position) {
  if (unit >= max_configured_units) return held_data::none;
  const ris_data_holders& holders = holders_of(unit);
  const disk_name holder = holders.disk[position];
  const disk_name name = name_of(drive_params[drive].serial_number);
  const bool is_known = holder != unknown_disk && name != unknown_disk;
  const bool is_holder = is_known && holder == name_of_drive(drive);
  const bool had_spare = has_bit(holders.held_by_spares, position);
  if (!is_holder && had_spare) return held_data::perhaps_earlier;
  if (is_known && holder != name && holder != shared(name)) return held_data::none;
  if (!has_bit(holders.members_with_data, position)) return held_data::earlier;
  return is_holder ? held_data::newest : held_data::perhaps_newest;
}

data_source ris_data_source(uint32_t unit, uint32_t position) {
  const uint32_t member = ris_unit(unit).drive_map[position];
  if (unit >= max_configured_units) return {member, held_data::none};
  const uint32_t newest = newest_holder(unit, position);
  const uint32_t substitute = ris_drive_for(member);
  const bool may_stand_in =
      ris_drive_is_spare(newest, unit) ||
      (newest != no_such_drive && is_listed_substitute(newest, unit, position));
  if (newest != member && may_stand_in &&
      (substitute == newest || (substitute == member && !spare_serves_a_member(newest)))) {
    return {newest, held_data::newest};
  }
  const bool is_there = drive_params[member].drive_present;
  return {member, is_there ? ris_data_held_by(member, unit, position) : held_data::none};
}

data_outlook ris_data_outlook(uint32_t unit) {
  if (!ris_knows_data_holders(unit)) return {outlook::unknown};
  const auto data_of = [unit](uint32_t position) { return ris_data_source(unit, position).data; };
  const auto has_newest = [=](uint32_t position) { return data_of(position) == held_data::newest; };
  if (!could_serve(unit, [=](uint32_t position) { return may_be_newest(data_of(position)); })) {
    const uint32_t missing = missing_holder(unit);
    if (missing == no_such_drive) return {outlook::unknown};
    return {outlook::old_data, static_cast<uint8_t>(missing)};
  }
  if (!could_serve(unit, has_newest)) return {outlook::unknown};
  for (const uint32_t position : set_bits(holders_of(unit).members_with_data)) {
    if (!has_newest(position)) return {outlook::newest_data};
  }
  return {outlook::all_disks};
}

serial_number_text ris_serial_number_of_holder(uint32_t unit, uint32_t index) {
  const auto& listed = global_ris->disk.device[index].identity;
  serial_number_text serial = {};
  for (uint32_t position = 0; position < ris_unit(unit).physical_drive_count; position++) {
    const bool is_listed = holders_of(unit).disk[position] == name_of(listed);
    if (!is_listed || place_of_holder(unit, position) != index) continue;
    std::ranges::copy_if(listed, serial.text, [](uint8_t character) { return character != ' '; });
  }
  return serial;
}

uint32_t ris_place_in_failed_unit(uint32_t drive) {
  const disk_name name = name_of_drive(drive);
  uint32_t place = no_such_drive;
  for_each_holder([&](uint32_t unit, uint32_t position, disk_name holder) {
    const bool is_members = !has_bit(holders_of(unit).held_by_spares, position);
    if (holder == name && has_failed(ris_unit(unit)) && is_members) {
      place = ris_unit(unit).drive_map[position];
    }
  });
  return name == unknown_disk ? uint32_t{no_such_drive} : place;
}

bool ris_went_on_apart(uint32_t unit, const ris_metadata& stored) {
  if (unit >= max_configured_units) return false;
  const ris_data_holders theirs = holders_in(stored, ris_unit(unit));
  return theirs.changed_at && left_a_holder_behind(theirs, holders_of(unit)) &&
         left_a_holder_behind(holders_of(unit), theirs);
}

uint32_t ris_unit_that_awaits(uint32_t spare) {
  uint32_t awaiting = unit_count;
  for_each_holder([&](uint32_t unit, uint32_t position, disk_name) {
    if (!has_failed(ris_unit(unit))) return;
    const bool has_newest = is_missed(unit, position) &&
                            ris_unit(unit).drive_map[position] != spare &&
                            ris_data_source(unit, position).drive == spare;
    if (has_newest || replaced_member(unit, position) == spare) awaiting = unit;
  });
  return awaiting;
}

bool ris_settle_for_replaced_member(uint32_t unit, uint32_t position) {
  if (ris_data_outlook(unit).when_accepted != outlook::old_data ||
      replaced_member(unit, position) == no_such_drive) {
    return false;
  }
  holders_of(unit).members_with_data |= 1u << position;
  holders_of(unit).held_by_spares |= 1u << position;
  return true;
}

uint32_t ris_spares_with_newest_data(uint32_t unit) {
  if (unit >= max_configured_units) return 0;
  uint32_t spares = 0;
  const ris_data_holders& holders = holders_of(unit);
  for (const uint32_t position : set_bits(holders.members_with_data & holders.held_by_spares)) {
    spares |= 1u << index_of_holder(unit, position);
  }
  return spares & spare_bitmap(ris_unit(unit));
}

bool ris_knows_data_holders(uint32_t unit) {
  return unit < max_configured_units && holders_of(unit).changed_at != 0;
}

bool ris_forget_tried_disk(ris_metadata& stored, uint32_t index) {
  const disk_name missed = missed_at(stored, index);
  if (missed == unknown_disk) return false;
  list_missing_disk(stored, index, missed);
  return true;
}

misplacement ris_misplacement_of(uint32_t drive) {
  const disk_name name = name_of_drive(drive);
  if (name == unknown_disk) return misplacement::none;
  bool is_awaited = false;
  bool has_own_place = false;
  bool is_of_failed_unit = false;
  bool hides_another = false;
  const disk_name listed = name_in(*global_ris, drive);
  for_each_holder([&](uint32_t unit, uint32_t position, disk_name holder) {
    const bool is_member = ris_unit(unit).drive_map[position] == drive;
    if (holder != name) {
      hides_another |= (is_member || holder == listed) && is_missed(unit, position);
    } else if (!is_member && !(listed == name && ris_drive_is_spare(drive, unit))) {
      is_awaited |= is_missed(unit, position);
      is_of_failed_unit |= has_failed(ris_unit(unit));
      has_own_place = true;
    }
  });
  if (is_awaited) return misplacement::is_awaited;
  if (is_of_failed_unit || (has_own_place && hides_another)) return misplacement::has_own_place;
  return misplacement::none;
}
