#include "src/ris/load/history.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "src/drive/common/drive_params.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/ris_metadata.h"

namespace {

template <class Test>
bool any_unit_of(const ris_metadata& copy, Test passes) {
  return std::ranges::any_of(std::span(copy.array.logical, ris_unit_slots), [&](const auto& entry) {
    return entry.cfg.volume_state != volume_UNUSED && passes(entry.cfg);
  });
}

// A bit for each index of a member, and of a spare that stands in for one.
uint32_t members_of(const ris_metadata& copy, const logical_cfg& unit) {
  uint32_t members = 0;
  for (const uint32_t member : unit.members()) {
    members |= 1u << member | 1u << copy.disk.global_spare_map[member];
  }
  return members;
}

uint32_t members_in_service(const ris_metadata& copy) {
  uint32_t members = 0;
  const auto add = [&](const logical_cfg& unit) {
    if (unit.volume_state != volume_UNUSED) members |= members_of(copy, unit);
  };
  for (const ris_logical& entry : std::span(copy.array.logical, ris_unit_slots)) add(entry.cfg);
  for (const logical_cfg& old : copy.array.logical_old_cfg) add(old);
  return drives_where(members, [&](uint32_t index) {
    return copy.array.global_drive_state[index] != drive_failed;
  });
}

bool has_unit(const ris_metadata& copy, const logical_cfg& wanted) {
  return any_unit_of(copy, [&wanted](const logical_cfg& unit) {
    return std::ranges::equal(unit.page_83_data, wanted.page_83_data);
  });
}

using serial_number = decltype(ris_device::identity);

bool is_equal(const serial_number& serial, const void* other) {
  return std::memcmp(serial, other, sizeof serial) == 0;
}

bool counts_on_carrier(const ris_metadata& copy, drive_records drives, const ris_metadata& other) {
  for (uint32_t drive = 0; drive < drives.size(); drive++) {
    if (drives[drive].ris == &other && counts_on(copy, drives, drive)) return true;
  }
  return false;
}

}  // namespace

bool knows_drive(const ris_metadata& copy, const drive_ris_data& record) {
  return any_unit_of(*record.ris, [&](const logical_cfg& unit) {
    return has_bit(members_of(*record.ris, unit), record.bmic_index) && has_unit(copy, unit);
  });
}

uint32_t index_in(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  const drive_ris_data& record = drives[drive];
  const uint32_t own = record.bmic_index;
  if (record.ris == &copy) return own;
  const char* serial = drive_params[drive].serial_number;
  uint32_t found = no_such_drive;
  for (uint32_t index = 0; index < MAX_BMIC_DRIVES && serial[0]; index++) {
    const ris_device& listed = copy.disk.device[index];
    if (!(listed.flags & ris_device_configured) || !is_equal(listed.identity, serial)) continue;
    // A drive that has failed at one index may serve at another since.
    if (copy.array.global_drive_state[index] != drive_failed) return index;
    found = index;
  }
  // Other firmware may not have kept these records: then they are blank or stale in both copies.
  if (found == no_such_drive && record.ris && knows_drive(copy, record) &&
      is_equal(copy.disk.device[own].identity, record.ris->disk.device[own].identity)) {
    return own;
  }
  return found;
}

bool counts_on(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  return has_bit(members_in_service(copy), index_in(copy, drives, drive));
}

bool succeeds(const ris_metadata& later, const ris_metadata& earlier, drive_records drives) {
  return &later != &earlier && counts_on_carrier(earlier, drives, later) &&
         (!counts_on_carrier(later, drives, earlier) ||
          later.array.updates_since_set_config > earlier.array.updates_since_set_config);
}

bool replaces(const ris_metadata& later, const ris_metadata& earlier, drive_records drives) {
  return succeeds(later, earlier, drives) &&
         std::ranges::all_of(drives, [&](const drive_ris_data& record) {
           return record.ris != &earlier || knows_drive(later, record);
         });
}

bool holds_data_of(const ris_metadata& copy, drive_records drives, uint32_t drive) {
  return drives[drive].ris && counts_on(copy, drives, drive) &&
         counts_on_carrier(*drives[drive].ris, drives, copy);
}

int count_lost_drives(const ris_metadata& copy, drive_records drives) {
  int lost = std::popcount(members_in_service(copy));
  for (uint32_t drive = 0; drive < drives.size(); drive++) {
    lost -= counts_on(copy, drives, drive);
  }
  return lost;
}

bool share_a_unit(const ris_metadata& a, const ris_metadata& b) {
  return any_unit_of(a, [&b](const logical_cfg& unit) { return has_unit(b, unit); });
}
