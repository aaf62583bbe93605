#include "src/ris/load/history.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <tuple>

#include "src/drive/common/drive_params.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/unit_identity.h"

namespace {

template <class Test>
bool any_unit_of(const ris_metadata& copy, Test passes) {
  return std::ranges::any_of(std::span(copy.array.logical, ris_unit_slots), [&](const auto& entry) {
    return entry.cfg.volume_state != volume_UNUSED && passes(entry.cfg);
  });
}

// A bit for each index of a member, and of a spare that stands in for one. A spare may do so only
// in other units of that member.
uint32_t members_of(const ris_metadata& copy, const logical_cfg& unit) {
  uint32_t substitutes = 0;
  for (const uint32_t member : unit.members()) {
    substitutes |= 1u << copy.disk.global_spare_map[member];
  }
  return member_bitmap(unit) | (substitutes & spare_bitmap(unit));
}

uint32_t without_failed(const ris_metadata& copy, uint32_t indexes) {
  return drives_where(indexes, [&copy](uint32_t index) {
    return copy.array.global_drive_state[index] != drive_failed;
  });
}

uint32_t members_in_service(const ris_metadata& copy) {
  uint32_t members = 0;
  const auto add = [&](const logical_cfg& unit) {
    if (unit.volume_state != volume_UNUSED) members |= members_of(copy, unit);
  };
  for (const ris_logical& entry : std::span(copy.array.logical, ris_unit_slots)) add(entry.cfg);
  for (const logical_cfg& old : copy.array.logical_old_cfg) add(old);
  return without_failed(copy, members);
}

uint32_t idle_spares(const ris_metadata& copy) {
  uint32_t spares = 0;
  for (const ris_logical& entry : std::span(copy.array.logical, ris_unit_slots)) {
    const logical_cfg& unit = entry.cfg;
    if (unit.volume_state != volume_UNUSED && unit.spare_status & spare_assigned) {
      spares |= spare_bitmap(unit);
    }
  }
  return without_failed(copy, spares);
}

uint32_t members_without_data(const logical_cfg& unit) {
  return drives_where(member_bitmap(unit),
                      [&unit](uint32_t member) { return unit.drive_state[member] != drive_good; });
}

const logical_cfg* find_unit(const ris_metadata& copy, const logical_cfg& wanted) {
  for (const ris_logical& entry : std::span(copy.array.logical, ris_unit_slots)) {
    if (entry.cfg.volume_state != volume_UNUSED && is_same_unit(entry.cfg, wanted))
      return &entry.cfg;
  }
  return nullptr;
}
bool has_unit(const ris_metadata& copy, const logical_cfg& wanted) {
  return find_unit(copy, wanted) != nullptr;
}

using serial_number = decltype(ris_device::identity);

bool is_equal(const serial_number& serial, const void* other) {
  return std::memcmp(serial, other, sizeof serial) == 0;
}

// A bit for each index under which the copy lists a drive with this serial number.
uint32_t indexes_of(const ris_metadata& copy, const char* serial) {
  uint32_t indexes = 0;
  for (uint32_t index = 0; index < MAX_BMIC_DRIVES && serial[0]; index++) {
    const ris_device& listed = copy.disk.device[index];
    if (listed.flags & ris_device_configured && is_equal(listed.identity, serial)) {
      indexes |= 1u << index;
    }
  }
  return indexes;
}

// By the drive's own copy, two drives with its serial number were in service. The other one may
// only be away, so the number tells nothing.
bool knows_namesake(const drive_ris_data& record, const char* serial) {
  return record.ris &&
         std::popcount(without_failed(*record.ris, indexes_of(*record.ris, serial))) > 1;
}

bool share_a_unit(const ris_metadata& a, const ris_metadata& b) {
  return any_unit_of(a, [&b](const logical_cfg& unit) { return has_unit(b, unit); });
}

// The copy knows the drive: as a member, as a spare or unused.
bool lists(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  const char* serial = drive_params[drive].serial_number;
  const auto is_it = [serial](const ris_device& listed) {
    return serial[0] && is_equal(listed.identity, serial);
  };
  return index_in(copy, drives, drive) != no_such_drive ||
         std::ranges::any_of(std::span(copy.disk.device, MAX_BMIC_DRIVES), is_it);
}

template <class Test>
bool any_carrier(const ris_metadata& copy, drive_records drives, Test passes) {
  for (uint32_t drive = 0; drive < drives.size(); drive++) {
    if (drives[drive].ris == &copy && passes(drive)) return true;
  }
  return false;
}

bool counts_on_carrier(const ris_metadata& copy, drive_records drives, const ris_metadata& other) {
  return any_carrier(other, drives, [&](uint32_t drive) { return counts_on(copy, drives, drive); });
}

// Also for the drives that carry an earlier copy, since the power went before they had this one.
template <class Test>
bool any_holder(const ris_metadata& copy, drive_records drives, Test passes) {
  for (uint32_t drive = 0; drive < drives.size(); drive++) {
    if (drives[drive].ris && passes(drive) && holds_data_of(copy, drives, drive)) return true;
  }
  return false;
}

// By its own copy, the drive belongs to a unit that the other copy has as well.
bool is_drive_of_common_unit(const ris_metadata& copy, const drive_ris_data& record) {
  return any_unit_of(copy, [&](const logical_cfg& unit) { return has_part_of(unit, record); });
}

// Those of the indexes that belong to a unit which the drive has a part of; or all, if there are
// none. One that stood in for a member is listed as a mere spare since it is gone.
uint32_t indexes_in_own_units(const ris_metadata& copy, const drive_ris_data& record,
                              uint32_t indexes) {
  const uint32_t result = drives_where(record.ris ? indexes : 0, [&](uint32_t index) {
    return any_unit_of(copy, [&](const logical_cfg& unit) {
      return has_bit(members_of(copy, unit) | spare_bitmap(unit), index) &&
             has_part_of(unit, record);
    });
  });
  return result ? result : indexes;
}

// A new disk that waits for its data has nothing that a spare could have got from it.
bool is_member_with_data(const logical_cfg& unit, const drive_ris_data& record) {
  const logical_cfg* const own = find_unit(*record.ris, unit);
  return own && has_bit(member_bitmap(*own), record.bmic_index) &&
         own->drive_state[record.bmic_index] == drive_good;
}

// Each of the copies has a drive with a part of the unit.
bool compete_for(const logical_cfg& unit, drive_records drives, const ris_metadata& copy,
                 const ris_metadata& other) {
  const auto has_a_part = [&](uint32_t drive) { return has_part_of(unit, drives[drive]); };
  return any_holder(copy, drives, has_a_part) && any_holder(other, drives, has_a_part);
}

// The copy's drives have served the unit without any of those that have the other's part of it. A
// spare may have stood in for a member since, but if that is there, the data came from it.
bool served_without(const ris_metadata& copy, drive_records drives, const logical_cfg& unit,
                    const ris_metadata& other) {
  const logical_cfg* const theirs = find_unit(other, unit);
  // A mirror may have been split.
  const auto is_raid_0 = [](const logical_cfg& cfg) { return cfg.fault_tolerance_mode == raid_0; };
  if (!theirs || (is_raid_0(unit) && is_raid_0(*theirs))) return false;
  const auto is_source = [&](uint32_t drive) { return is_member_with_data(unit, drives[drive]); };
  const uint32_t spares = any_holder(other, drives, is_source) ? 0 : idle_spares(copy);
  const uint32_t at_hand = (members_in_service(copy) | spares) & ~members_without_data(unit);
  const auto was_there = [&](uint32_t drive) {
    return has_part_of(unit, drives[drive]) && has_bit(at_hand, index_in(copy, drives, drive));
  };
  return compete_for(unit, drives, copy, other) && !any_holder(other, drives, was_there);
}

bool compete_for_a_unit(const ris_metadata& copy, drive_records drives, const ris_metadata& other) {
  return any_unit_of(
      copy, [&](const logical_cfg& unit) { return compete_for(unit, drives, copy, other); });
}

// The copy counts on a drive that holds the other's data.
bool leads_to(const ris_metadata& copy, drive_records drives, const ris_metadata& other) {
  return drives_where(present_drives(), [&](uint32_t drive) {
    return counts_on(copy, drives, drive) && holds_data_of(other, drives, drive);
  });
}

bool went_on_without(const ris_metadata& copy, drive_records drives, const ris_metadata& other) {
  return any_unit_of(
      copy, [&](const logical_cfg& unit) { return served_without(copy, drives, unit, other); });
}

// For the indexes under which the copy lists the drives that carry the other.
template <class Test>
bool any_listed_carrier(const ris_metadata& copy, drive_records drives, const ris_metadata& other,
                        Test passes) {
  return any_carrier(other, drives, [&](uint32_t drive) {
    const uint32_t index = index_in(copy, drives, drive);
    return index != no_such_drive && passes(index);
  });
}

bool names_image(const ris_earlier_images& earlier, uint32_t image) {
  return earlier.taken == image || std::ranges::count(earlier.refused, image) != 0;
}

// The other copy went on from this one: it knows that a drive may have this one still.
bool is_earlier_state(const ris_metadata& copy, drive_records drives, const ris_metadata& other) {
  return any_listed_carrier(other, drives, copy, [&](uint32_t index) {
    return names_image(other.disk.earlier_images[index], copy.header.header.crc);
  });
}

// The other copy still counts on the drives that carry this one, which calls its drives failed.
bool has_given_up(const ris_metadata& copy, drive_records drives, const ris_metadata& other) {
  const auto has_failed = [&copy](uint32_t index) {
    return copy.array.global_drive_state[index] == drive_failed;
  };
  return any_listed_carrier(copy, drives, other, has_failed) &&
         !counts_on_carrier(copy, drives, other) && counts_on_carrier(other, drives, copy);
}

// One that carries no copy has been wiped or replaced since, though it may be listed.
int count_missing_drives(const ris_metadata& copy, drive_records drives) {
  int missing = std::popcount(members_in_service(copy));
  for (uint32_t drive = 0; drive < drives.size(); drive++) {
    missing -= drives[drive].ris && counts_on(copy, drives, drive);
  }
  return missing;
}

bool may_be_later(const ris_metadata& copy, const ris_metadata& other, drive_records drives) {
  return is_later(copy, other, drives) ||
         (saves_of(copy) > saves_of(other) && !is_later(other, copy, drives));
}

// The copy has our signature, or may be a later state of a unit in one that has.
bool is_ours(const ris_metadata& copy, drive_records drives) {
  return std::ranges::any_of(drives, [&](const drive_ris_data& record) {
    return record.ris && record.config_sig_match &&
           (record.ris == &copy ||
            (share_a_unit(copy, *record.ris) && may_be_later(copy, *record.ris, drives)));
  });
}

// If neither is later, it counts that the other copy was on a drive that was seen here, perhaps
// unused: its units may have been deleted.
bool outdoes(const ris_metadata& copy, const ris_metadata& other, drive_records drives) {
  const auto is_listed = [&](uint32_t drive) { return lists(copy, drives, drive); };
  return is_later(copy, other, drives) ||
         (may_be_later(copy, other, drives) && any_carrier(other, drives, is_listed));
}

// By the drive's own copy of the unit, which may have failed since. One member of a RAID 5 can't
// serve alone.
bool may_have_served(const logical_cfg& unit, const drive_ris_data& record) {
  return state_serves_data(unit.volume_state) ||
         (is_mirror_level(unit.fault_tolerance_mode) &&
          unit.drive_state[record.bmic_index] == drive_good);
}

// The copy keeps a drive of the other one as it is, by rule 7.
bool has_put_aside(const ris_metadata& copy, drive_records drives, const ris_metadata& other) {
  return any_listed_carrier(copy, drives, other, [&copy](uint32_t index) {
    return copy.array.last_failure_reason[index] == failure_wrong_replacement;
  });
}

ptrdiff_t count_carriers(const ris_metadata& copy, drive_records drives) {
  return std::ranges::count(drives, &copy, &drive_ris_data::ris);
}

// Two halves of a mirror that have run alone may have as many saves.
auto seniority_of(const ris_metadata& copy, drive_records drives) {
  const auto first = std::ranges::find(drives, &copy, &drive_ris_data::ris);
  return std::tuple(saves_of(copy), count_carriers(copy, drives), drives.end() - first);
}

}  // namespace

bool is_same_unit(const logical_cfg& a, const logical_cfg& b) {
  if (a.page_83_data[0] >> 4 == page_83_naa_type && b.page_83_data[0] >> 4 == page_83_naa_type) {
    return std::ranges::equal(a.page_83_data, b.page_83_data);
  }
  const bool same_groups = a.num_parity_groups == b.num_parity_groups &&
                           a.drives_per_parity_group == b.drives_per_parity_group;
  return a.configuration_signature == b.configuration_signature &&
         a.data_distribution_mode == b.data_distribution_mode &&
         a.physical_drive_count == b.physical_drive_count &&
         a.primary_drive_count == b.primary_drive_count &&
         a.fault_tolerance_mode == b.fault_tolerance_mode &&
         a.backed_out_write_drives == b.backed_out_write_drives &&
         a.parity_distribution_mode == b.parity_distribution_mode && a.strip_size == b.strip_size &&
         a.operating_system == b.operating_system && a.blocks_per_row == b.blocks_per_row &&
         a.offset_to_data == b.offset_to_data && a.blocks_per_drive == b.blocks_per_drive &&
         a.blocks_on_volume == b.blocks_on_volume && a.bytes_per_group == b.bytes_per_group &&
         (same_groups || a.data_distribution_mode != distribution_parity_groups);
}

bool shares_its_name(uint32_t drive) {
  const uint32_t namesakes = drives_where(present_drives(), [drive](uint32_t other) {
    return std::ranges::equal(drive_params[other].serial_number, drive_params[drive].serial_number);
  });
  return !std::has_single_bit(namesakes);
}

uint32_t index_in(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  const drive_ris_data& record = drives[drive];
  const uint32_t own = record.bmic_index;
  if (record.ris == &copy) return own;
  const char* serial = drive_params[drive].serial_number;
  if (const uint32_t all = indexes_of(copy, serial)) {
    const bool is_unique = !shares_its_name(drive) && !knows_namesake(record, serial);
    const uint32_t in_service = without_failed(copy, all);
    // A drive that has failed at one index may serve at another since. Once it has failed there,
    // too, only its own copy tells where it was last.
    uint32_t listed = in_service ? all : indexes_in_own_units(copy, record, all);
    if (is_unique && std::has_single_bit(in_service)) listed = in_service;
    if (has_bit(listed, own)) return own;
    const bool is_found = is_unique && std::has_single_bit(listed);
    return is_found ? std::countr_zero(listed) : uint32_t{no_such_drive};
  }
  // Other firmware may not have kept these records: then they are blank or stale in both copies.
  const bool is_same_record =
      record.ris && !record.driveid_hash_changed && is_drive_of_common_unit(copy, record) &&
      is_equal(copy.disk.device[own].identity, record.ris->disk.device[own].identity);
  return is_same_record ? own : uint32_t{no_such_drive};
}

bool has_part_of(const logical_cfg& unit, const drive_ris_data& record) {
  const logical_cfg* const own = find_unit(*record.ris, unit);
  return own && has_bit(members_of(*record.ris, *own), record.bmic_index);
}

bool counts_on(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  return has_bit(members_in_service(copy), index_in(copy, drives, drive));
}

bool knows_image_of(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  const uint32_t index = index_in(copy, drives, drive);
  if (index == no_such_drive) return false;
  const drive_ris_data& record = drives[drive];
  const ris_earlier_images& earlier = copy.disk.earlier_images[index];
  // No image names itself. So if the drive was taken out with the power off, its last one isn't
  // named anywhere, only the one before.
  const uint32_t before_its_own = record.ris->disk.earlier_images[record.bmic_index].taken;
  return earlier.taken == 0 || earlier.taken == before_its_own ||
         names_image(earlier, record.ris->header.header.crc);
}

uint32_t signature_of(const ris_metadata& copy) { return copy.array.configuration_signature; }
uint32_t saves_of(const ris_metadata& copy) { return copy.array.updates_since_set_config; }

bool is_later(const ris_metadata& copy, const ris_metadata& other, drive_records drives) {
  if (&copy == &other) return false;
  if (is_earlier_state(other, drives, copy)) return true;
  if (is_earlier_state(copy, drives, other)) return false;
  const bool is_more_senior = seniority_of(copy, drives) > seniority_of(other, drives);
  if (share_a_unit(copy, other)) {
    const bool went_on = went_on_without(copy, drives, other);
    if (went_on != went_on_without(other, drives, copy)) return went_on;
    if (has_given_up(copy, drives, other)) return true;
    return is_more_senior && !has_given_up(other, drives, copy) &&
           (compete_for_a_unit(copy, drives, other) || leads_to(other, drives, copy));
  }
  if (signature_of(copy) != signature_of(other)) return false;
  const bool counts_on_other = counts_on_carrier(copy, drives, other);
  const bool is_counted_on = counts_on_carrier(other, drives, copy);
  return is_counted_on && (!counts_on_other || is_more_senior);
}

bool may_have_newer_data_of(const logical_cfg& unit, drive_records drives, uint32_t serving,
                            uint32_t drive) {
  const ris_metadata& copy = *drives[drive].ris;
  const logical_cfg* const own = find_unit(copy, unit);
  const auto ran_without = [&](uint32_t other) {
    return has_part_of(*own, drives[other]) &&
           served_without(copy, drives, *own, *drives[other].ris);
  };
  return own && may_have_served(*own, drives[drive]) && has_part_of(*own, drives[drive]) &&
         own->drive_state[drives[drive].bmic_index] == drive_good &&
         drives_where(serving, ran_without) != 0;
}

bool may_have_newer_data(drive_records drives, uint32_t serving, uint32_t drive) {
  return any_unit_of(*drives[drive].ris, [&](const logical_cfg& unit) {
    return may_have_newer_data_of(unit, drives, serving, drive);
  });
}

bool was_replaced(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  const ris_metadata& own = *drives[drive].ris;
  const auto lists_successor = [&](const logical_cfg& unit) {
    return has_part_of(unit, drives[drive]) && any_holder(copy, drives, [&](uint32_t other) {
             return has_part_of(unit, drives[other]) && lists(own, drives, other);
           });
  };
  return saves_of(own) <= saves_of(copy) && !any_unit_of(own, lists_successor);
}

bool may_have_last_copy(const ris_metadata& copy, const drive_ris_data& record) {
  const ris_metadata& own = *record.ris;
  const auto stands_in = [&](uint32_t member) {
    return member != record.bmic_index && own.disk.global_spare_map[member] == record.bmic_index;
  };
  return any_unit_of(own, [&](const logical_cfg& unit) {
    const logical_cfg* const now = find_unit(copy, unit);
    return state_serves_data(unit.volume_state) && now && now->volume_state == volume_FAILED &&
           unit.drive_state[record.bmic_index] == drive_good &&
           std::ranges::any_of(unit.members(), stands_in);
  });
}

bool was_left_by_failed_unit(const ris_metadata& copy, const drive_ris_data& record,
                             uint32_t drive) {
  return any_unit_of(*record.ris, [&](const logical_cfg& unit) {
    const logical_cfg* const now = find_unit(copy, unit);
    return has_part_of(unit, record) && unit.drive_state[record.bmic_index] == drive_good && now &&
           now->volume_state == volume_FAILED && !has_bit(member_bitmap(*now), drive);
  });
}

bool is_superseded(const ris_metadata& copy, drive_records drives, const logical_cfg& unit) {
  return std::ranges::any_of(drives, [&](const drive_ris_data& record) {
    if (!record.ris || record.ris == &copy) return false;
    const logical_cfg* const theirs = find_unit(*record.ris, unit);
    return theirs &&
           (state_serves_data(theirs->volume_state) || has_put_aside(*record.ris, drives, copy)) &&
           served_without(*record.ris, drives, *theirs, copy) &&
           (!served_without(copy, drives, unit, *record.ris) ||
            saves_of(*record.ris) >= saves_of(copy));
  });
}

const ris_metadata* latest_copy(drive_records drives) {
  const uint32_t ours = drives_where(present_drives(), [drives](uint32_t drive) {
    return drives[drive].ris && is_ours(*drives[drive].ris, drives);
  });
  // The strongest reason comes first.
  const auto merits_of = [&](const ris_metadata& copy) {
    const uint32_t later = drives_where(
        ours, [&](uint32_t other) { return outdoes(*drives[other].ris, copy, drives); });
    return std::tuple(later == 0, -count_missing_drives(copy, drives), count_carriers(copy, drives),
                      seniority_of(copy, drives));
  };
  const ris_metadata* latest = nullptr;
  for (const uint32_t drive : set_bits(ours)) {
    const ris_metadata* const copy = drives[drive].ris;
    if (!latest || merits_of(*copy) > merits_of(*latest)) latest = copy;
  }
  return latest;
}

bool holds_data_of(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  const ris_metadata* const own = drives[drive].ris;
  if (!own || own == &copy) return own == &copy;
  if (!counts_on(copy, drives, drive)) return false;
  const uint32_t at_hand = members_in_service(*own) | idle_spares(*own);
  const auto was_there = [&](uint32_t carrier) {
    return has_bit(at_hand, index_in(*own, drives, carrier));
  };
  // One that refuses writes has an old copy, which may know none of those that are good now.
  return any_carrier(copy, drives, was_there) || is_earlier_state(*own, drives, copy);
}
