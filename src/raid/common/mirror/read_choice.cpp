// Which copy serves a read: solid-state copies take turns or go by load, rotating ones by load and
// by where their heads have been.
#include <algorithm>
#include <optional>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/drive_params.h"
#include "src/raid/common/members.h"
#include "src/raid/common/mirror/operations.h"
#include "src/raid/common/raid1.h"
#include "src/ris/load/replacement.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t history_length = 32;
constexpr uint32_t tolerated_extra_load = 5;  // on the copy that a read continues

// By drive; positions count from offset_to_data. Guarded by the stack lock.
bool mirror_ssd_read_token[MAX_BMIC_DRIVES];  // it served its column's latest alternating read
uint64_t mirror_next_lba[MAX_BMIC_DRIVES];
uint32_t mirror_lba_history[MAX_BMIC_DRIVES][history_length];  // each divided by history_length,
uint64_t mirror_lba_history_sum[MAX_BMIC_DRIVES];              // so that this is their average
uint8_t mirror_lba_history_index[MAX_BMIC_DRIVES];

using copy_choice = std::optional<uint32_t>;

class read_candidates {
 public:
  read_candidates(const logical_cfg& unit, uint32_t column) : unit_(unit), copies_(unit, column) {}
  uint32_t size() const { return copies_.size(); }
  uint16_t member(uint32_t copy) const { return copies_[copy]; }
  uint16_t drive(uint32_t copy) const { return service_of(unit_, copies_[copy]).reader(); }
  bool usable(uint32_t copy) const {
    return unit_.drive_state[drive(copy)] == drive_good ||
           IoPathVars.diags_options & diags_use_unusable_members;
  }
  bool usable_ssd(uint32_t copy) const { return usable(copy) && drive_is_ssd(drive(copy)); }
  uint32_t load(uint32_t copy) const {
    const drive_queue_struct& queue = drive_queues[drive(copy)];
    const uint32_t requests = queue.outstanding + queue.queued;
    return drive_is_ssd(drive(copy)) ? requests * 8 + 8 : requests;
  }

 private:
  const logical_cfg& unit_;
  column_copies copies_;
};

copy_choice raid1_forced_read_copy(const read_candidates& copies) {
  const uint32_t options = IoPathVars.diags_options;
  if (!(options & (diags_read_first_copy | diags_read_second_copy))) return {};
  const uint32_t copy = options & diags_read_first_copy ? 0 : 1;
  return copy < copies.size() && copies.usable(copy) ? copy : copy_choice{};
}

uint32_t least_loaded_copy(const read_candidates& copies) {
  uint32_t best = 0;
  uint32_t least = UINT32_MAX;
  for (uint32_t copy = 0; copy < copies.size(); copy++) {
    const uint32_t load = copies.usable(copy) ? copies.load(copy) : UINT32_MAX;
    if (load < least) best = copy, least = load;
  }
  return best;
}

// The next solid-state copy behind the one that holds the token.
copy_choice next_solid_state_copy(const read_candidates& copies) {
  stack_lock_guard lock;
  uint32_t first = 0;
  for (uint32_t copy = 0; copy < copies.size() && first == 0; copy++) {
    if (std::exchange(mirror_ssd_read_token[copies.drive(copy)], false)) first = copy + 1;
  }
  for (uint32_t step = 0; step < copies.size(); step++) {
    const uint32_t copy = (first + step) % copies.size();
    if (!copies.usable_ssd(copy)) continue;
    mirror_ssd_read_token[copies.drive(copy)] = true;
    return copy;
  }
  return {};
}

uint32_t nearest_copy_locked(const read_candidates& copies, const uint32_t* loads, uint32_t least,
                             uint64_t offset) {
  REQUIRE_STACK_LOCK();
  uint32_t best = 0;
  uint64_t shortest = UINT64_MAX;
  for (uint32_t copy = 0; copy < copies.size(); copy++) {
    if (loads[copy] - least > 1) continue;
    const uint64_t heads = mirror_lba_history_sum[copies.drive(copy)];
    const uint64_t distance = heads > offset ? heads - offset : offset - heads;
    if (distance < shortest) best = copy, shortest = distance;
  }
  return best;
}

uint32_t copy_by_position_locked(const read_candidates& copies, uint64_t offset) {
  REQUIRE_STACK_LOCK();
  uint32_t loads[MAX_BMIC_DRIVES];
  uint32_t total = 0;
  copy_choice idlest, continued;
  for (uint32_t copy = 0; copy < copies.size(); copy++) {
    loads[copy] = UINT32_MAX;
    if (!copies.usable(copy)) continue;
    total += loads[copy] = copies.load(copy);
    if (!idlest || loads[copy] <= loads[*idlest]) idlest = copy;
    if (mirror_next_lba[copies.drive(copy)] == offset) continued = copy;
  }
  if (!idlest) return 0;
  if (!continued) return nearest_copy_locked(copies, loads, loads[*idlest], offset);
  const uint32_t tolerated = std::max(total / copies.size(), tolerated_extra_load);
  return loads[*continued] - loads[*idlest] < tolerated ? *continued : *idlest;
}

void remember_read_locked(uint32_t drive, uint64_t offset, uint32_t count) {
  REQUIRE_STACK_LOCK();
  mirror_next_lba[drive] = offset + count;
  uint8_t& index = mirror_lba_history_index[drive];
  uint32_t& entry = mirror_lba_history[drive][index];
  mirror_lba_history_sum[drive] -= entry;
  entry = static_cast<uint32_t>(offset / history_length);
  mirror_lba_history_sum[drive] += entry;
  index = (index + 1) % history_length;
}

uint32_t raid1_choose_read_copy(const read_candidates& copies, uint8_t mix, uint64_t offset,
                                uint32_t count) {
  if (const copy_choice forced = raid1_forced_read_copy(copies)) return *forced;
  if (mix_is_solid_state(mix)) return least_loaded_copy(copies);
  if (mix == mix_sas || mix == mix_sata) {
    if (const copy_choice next = next_solid_state_copy(copies)) return *next;
  }
  stack_lock_guard lock;
  const uint32_t copy = copy_by_position_locked(copies, offset);
  remember_read_locked(copies.drive(copy), offset, count);
  return copy;
}

}  // namespace

uint16_t raid1_select_read_drive(uint32_t column, uint64_t member_offset, uint32_t count,
                                 const logical_cfg& unit) {
  const read_candidates copies(unit, column);
  return copies.member(
      raid1_choose_read_copy(copies, unit.drive_type_mix_allowance, member_offset, count));
}
