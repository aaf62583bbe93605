#include "src/ris/load/kept_drives.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/resource/xrram.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/copies.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/history.h"
#include "src/ris/ris.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/drive_return.h"
#include "src/ris/state/volume_state.h"

namespace {

uint32_t kept_drives[MAX_BMIC_DRIVES];  // their fingerprints; guarded by the stack lock

// What the drive says of its past. Blocks while that is read.
class stored_configuration {
 public:
  explicit stored_configuration(uint32_t drive) {
    xrram_node* scratch_node;
    void* const scratch = XRRAM_Alloc(ris_image_sectors, &scratch_node, 1);
    record.ris = static_cast<ris_metadata*>(XRRAM_Alloc(ris_image_sectors, &node_, 1));
    ris_read_drive_copy(drive, record, scratch);
    XRRAM_Free(scratch_node);
  }
  ~stored_configuration() { XRRAM_Free(node_); }
  stored_configuration(const stored_configuration&) = delete;
  bool exists() const { return record.ris_valid && !record.ris_inactive_spare; }

  drive_ris_data record = {};

 private:
  xrram_node* node_;
};

// The drive has a part of the deleted unit, and of none that still exists.
bool belonged_to(const logical_cfg& deleted, uint32_t drive) {
  const stored_configuration own(drive);
  if (!own.exists() || !has_part_of(deleted, own.record)) return false;
  for (const uint32_t unit : existing_units()) {
    if (has_part_of(ris_unit(unit), own.record)) return false;
  }
  return true;
}

bool may_be_written(uint32_t drive) {
  for (uint32_t unit = 0; global_ris && unit < unit_count; unit++) {
    if (ris_drive_is_spare(drive, unit) ||
        (ris_drive_is_member(drive, unit) && ris_volume_is_online(ris_unit(unit)))) {
      return true;
    }
  }
  return false;
}

// The live image is on the drives that are in service.
bool is_newer_than_ours(uint32_t drive, const drive_ris_data& own) {
  // Too much for a thread's stack. Guarded by the stack lock.
  static drive_ris_data drives[MAX_BMIC_DRIVES];
  std::ranges::fill(drives, drive_ris_data{});
  uint32_t serving = 0;
  for (uint32_t other = 0; other < MAX_BMIC_DRIVES; other++) {
    const bool in_service = drive_params[other].drive_present &&
                            ris_drive_is_member(other, any_unit) &&
                            global_ris->array.global_drive_state[other] != drive_failed;
    if (!in_service || other == drive) continue;
    drives[other] = {.ris = global_ris, .bmic_index = static_cast<uint16_t>(other)};
    serving |= 1u << other;
  }
  drives[drive] = own;
  return may_have_newer_data(drives, serving, drive) && !was_replaced(*global_ris, drives, drive);
}

}  // namespace

bool ris_drive_belongs_elsewhere(uint32_t drive) {
  stack_lock_guard lock;
  if (!ris_drive_is_configured(drive)) return false;
  const misplacement place = ris_misplacement_of(drive);
  if (place == misplacement::none) return false;
  const bool is_given_up = std::ranges::count(kept_drives, drive_fingerprint(drive)) != 0;
  if (place == misplacement::has_own_place && is_given_up && may_be_written(drive)) return false;
  const stored_configuration stored(drive);
  const bool is_idle_spare = stored.record.ris_inactive_spare;
  if (!is_idle_spare || ris_drive_is_spare(drive, any_unit)) return stored.exists();
  ris_learn_data_holders(drive, stored.record);  // it may have served others since
  return ris_misplacement_of(drive) == misplacement::is_awaited;
}

bool ris_may_have_data_of_its_own(uint32_t drive) {
  stack_lock_guard lock;
  if (!ris_drive_is_configured(drive)) return false;
  const stored_configuration stored(drive);
  const drive_ris_data& own = stored.record;
  if (!global_ris) return false;
  uint32_t* const kept = std::ranges::find(kept_drives, drive_fingerprint(drive));
  const bool is_given_up = kept != std::end(kept_drives);
  const bool has_copy = stored.exists() && may_be_written(drive);
  // Whoever plugs it in again wants it rebuilt, but its unit has nothing left to rebuild it from.
  ris_learn_data_holders(drive, own);
  const auto is_awaited = [drive] { return ris_unit_that_awaits(drive) != unit_count; };
  const bool has_last_copy = may_have_last_copy(*global_ris, own) && !is_awaited();
  const auto may_be_missed = [&] {
    return was_left_by_failed_unit(*global_ris, own, drive) && !is_awaited();
  };
  const bool result =
      has_copy &&
      (has_last_copy || (!is_given_up && (is_newer_than_ours(drive, own) || may_be_missed())));
  if (result) {  // what is served now is the later state from here on
    uint32_t& saves = global_ris->array.updates_since_set_config;
    saves = std::max(saves, saves_of(*own.ris));
  } else if (is_given_up) {
    *kept = 0;
  }
  if (!result && !ris_drive_is_spare(drive, any_unit)) ris_give_up_data_on(drive);
  return result;
}

uint32_t ris_free_kept_drives(const logical_cfg& deleted, uint32_t drives) {
  stack_lock_guard lock;
  uint32_t with_other_data = 0;
  for (const uint32_t drive : set_bits(drives)) {
    if (!ris_drive_is_kept(drive) || ris_drive_is_configured(drive)) continue;
    if (unfail_device(drive) && !belonged_to(deleted, drive)) with_other_data |= 1u << drive;
  }
  return with_other_data;
}

void ris_keep_drive(uint32_t drive, kept_for reason) {
  stack_lock_guard lock;
  log_warning(reason == kept_for::its_own_bay
                  ? "%s belongs in another bay, and is left as it is until the next start.\n"
                  : "%s may have data that no other disk has, and is left as it is. Once all your "
                    "data is there without it, pull it and insert it again: then it is rebuilt.\n",
              drive_and_bay(drive).text);
  kept_drives[drive] = drive_fingerprint(drive);
  fail_device(drive, nullptr, failure_wrong_replacement);
}

bool ris_drive_is_kept(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES || drive_params[drive].drive_present) return false;
  return drive_params[drive].init_failure_reason == failure_wrong_replacement;
}
