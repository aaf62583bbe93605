#include "src/ris/load/vote.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/base/set_bits.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/resource/xrram.h"
#include "src/ris/image/copies.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/load_config.h"

namespace {

void drop_copy(drive_ris_data& record) {
  if (record.xrram_index) XRRAM_Free(record.xrram_index);
  record.xrram_index = nullptr;
  record.ris = nullptr;
}

void share_equal_copy(drive_ris_data& record, std::span<const drive_ris_data> earlier) {
  for (const drive_ris_data& other : earlier) {
    if (!other.xrram_index || !ris_copies_equal(*other.ris, *record.ris)) continue;
    drop_copy(record);
    record.ris = other.ris;
    return;
  }
}

// False: there is no memory for it.
bool read_copy(std::span<drive_ris_data> drives, uint32_t drive, void* scratch) {
  drive_ris_data& record = drives[drive];
  xrram_node* node;
  void* buffer = XRRAM_Alloc_No_Wait(ris_image_sectors, &node);
  if (!buffer) return false;
  record.xrram_index = node;
  record.ris = static_cast<ris_metadata*>(memset(buffer, 0, ris_image_bytes));
  ris_read_drive_copy(drive, record, scratch);
  if (record.ris_inactive_spare || !record.ris_valid) {
    drop_copy(record);
    return true;
  }
  share_equal_copy(record, drives.first(drive));
  ris_load_status &= ~load_status_unsupported;

  drive_params_entry& entry = drive_params[drive];
  entry.disk_has_RIS_present = 1;
  if (!entry.disk_RIS_read_success) {
    debug_printf(0, "%s D%03u was able to read RIS\n", "read_ris_from_all_drives", drive);
    entry.disk_RIS_read_success = 1;
  }
  record.ris_valid = record.config_sig_match;
  return true;
}

uint32_t signature_of(const drive_ris_data& record) {
  return record.ris->array.configuration_signature;
}

// The voter with whom most others agree; the first of those with equally many. Null without voters.
template <class Votes, class Agree>
const drive_ris_data* majority(std::span<const drive_ris_data> drives, Votes votes, Agree agree) {
  const drive_ris_data* winner = nullptr;
  ptrdiff_t most = 0;
  for (const drive_ris_data& candidate : drives) {
    if (!votes(candidate)) continue;
    const ptrdiff_t count = std::ranges::count_if(drives, [&](const drive_ris_data& other) {
      return votes(other) && agree(candidate, other);
    });
    if (count <= most) continue;
    most = count;
    winner = &candidate;
  }
  return winner;
}

void vote_on_signature(std::span<drive_ris_data> drives) {
  debug_printf(0, "load_config() cfg sig in NVRAM (0x%X) does not match any drives\n",
               uint32_t{local_nvram_image.global_config_sig});
  const uint32_t signature = signature_of(*majority(
      drives, [](const drive_ris_data& record) { return record.ris != nullptr; },
      [](const auto& a, const auto& b) { return signature_of(a) == signature_of(b); }));
  for (drive_ris_data& record : drives) {
    if (record.ris) record.ris_valid = record.config_sig_match = signature_of(record) == signature;
  }
}

uint32_t saves_of(const drive_ris_data& record) {
  return record.ris->array.updates_since_set_config;
}

// The same controller wrote the copy later than ours, on a drive that ours has not given up.
bool succeeds(const drive_ris_data& record, const drive_ris_data& ours) {
  const ris_metadata& later = *record.ris;
  const ris_metadata& earlier = *ours.ris;
  const uint32_t index = record.bmic_index;
  if (saves_of(record) <= saves_of(ours) ||
      earlier.array.global_drive_state[index] == drive_failed ||
      !std::ranges::equal(later.ctlr.ctlr_serial_num, earlier.ctlr.ctlr_serial_num)) {
    return false;
  }
  // The change may have replaced the only unit.
  return share_a_unit(later, earlier) || (saves_of(record) == saves_of(ours) + 1 &&
                                          std::ranges::equal(later.disk.device[index].identity,
                                                             earlier.disk.device[index].identity));
}

const drive_ris_data& newest_valid(std::span<const drive_ris_data> drives) {
  return *std::ranges::max_element(drives, {}, [](const drive_ris_data& record) {
    return record.ris_valid ? uint64_t{saves_of(record)} + 1 : 0;
  });
}

// A save that changes the signature may have been cut, and local NVRAM takes the new one only after
// the drives. So copies of one history vote together, and the count of saves decides among them.
void admit_other_signatures(std::span<drive_ris_data> drives) {
  const drive_ris_data& ours = newest_valid(drives);
  for (const drive_ris_data& successor : drives) {
    if (!successor.ris || successor.ris_valid || !succeeds(successor, ours)) continue;
    for (drive_ris_data& record : drives) {
      if (record.ris == successor.ris) record.ris_valid = record.config_sig_match = 1;
    }
  }
  const drive_ris_data& newest = newest_valid(drives);
  for (drive_ris_data& record : drives) {
    if (record.ris && saves_of(record) + 1 == saves_of(newest) && succeeds(newest, record)) {
      record.ris_valid = record.config_sig_match = 1;
    }
  }
}

void invalidate_out_of_date_copies(std::span<drive_ris_data> drives) {
  uint32_t latest = 0;
  for (const drive_ris_data& record : drives) {
    if (record.ris_valid) latest = std::max(latest, saves_of(record));
  }
  for (drive_ris_data& record : drives) {
    if (!record.ris_valid || saves_of(record) == latest) continue;
    record.ris_valid = 0;
    record.out_of_date_ris = 1;
  }
}

// `judge` has gone on without the drive that carries `record`, and not the other way round.
bool has_given_up(const drive_ris_data& judge, const drive_ris_data& record) {
  const auto failed_in = [](const drive_ris_data& image, const drive_ris_data& drive) {
    return image.ris->array.global_drive_state[drive.bmic_index] == drive_failed;
  };
  return judge.ris_valid && judge.ris != record.ris && failed_in(judge, record) &&
         !failed_in(record, judge);
}

// A cut save may reach only drives that the next start misses; its own save then has the same
// count. The writes that came afterwards are only where that second image is.
void invalidate_copies_left_behind(std::span<drive_ris_data> drives) {
  for (drive_ris_data& record : drives) {
    const auto left_it = [&](const drive_ris_data& judge) { return has_given_up(judge, record); };
    if (!record.ris_valid || std::ranges::none_of(drives, left_it)) continue;
    record.ris_valid = 0;
    record.out_of_date_ris = 1;
  }
}

// Equal copies share their buffer, so the pointers tell.
const ris_metadata* vote_and_invalidate_mismatches(std::span<drive_ris_data> drives) {
  const drive_ris_data* winner = majority(
      drives, [](const drive_ris_data& record) { return record.ris_valid != 0; },
      [](const auto& a, const auto& b) { return a.ris == b.ris; });
  if (!winner) return nullptr;

  uint32_t claimed = 0;
  bool claimed_twice = false;
  for (uint32_t drive = 0; drive < drives.size(); drive++) {
    drive_ris_data& record = drives[drive];
    if (!record.ris_valid) continue;
    if (record.ris == winner->ris) {
      claimed_twice |= has_bit(claimed, record.bmic_index);
      claimed |= 1u << record.bmic_index;
    } else {
      record.ris_valid = 0;
      debug_printf(0, "%s D%03u RIS doesn't match vote selection (ris set invalid)\n",
                   "vote_and_invalidate_mismatches", drive);
    }
  }
  return claimed_twice ? nullptr : winner->ris;
}

}  // namespace

copies_read read_ris_from_all_drives(std::span<drive_ris_data> drives) {
  xrram_node* scratch_node;
  void* scratch = XRRAM_Alloc(ris_image_sectors, &scratch_node, 1);
  if (!scratch) {
    debug_printf(0, "%s not enough memory\n", "read_ris_from_all_drives");
    return copies_read::out_of_memory;
  }
  bool had_memory = true;
  for (uint32_t drive = 0; drive < drives.size() && had_memory; drive++) {
    if (!drive_params[drive].drive_present || drive_is_on_hba_connector(drive)) continue;
    had_memory = read_copy(drives, drive, scratch);
  }
  XRRAM_Free(scratch_node);

  if (!had_memory) {
    enter_abnormal_volume_state(abort_load_config);
    ris_load_status_ext |= load_status_ext_no_memory;
    log_error("Failed to load ris from drives. Aborting loading the config\n");
    release_copies(drives);
    return copies_read::out_of_memory;
  }
  if (std::ranges::any_of(drives, &drive_ris_data::ris_valid)) return copies_read::of_our_signature;
  return std::ranges::any_of(drives, &drive_ris_data::ris) ? copies_read::of_other_signatures
                                                           : copies_read::none;
}

bool share_a_unit(const ris_metadata& a, const ris_metadata& b) {
  for (const ris_logical& one : std::span(a.array.logical).first(max_configured_units)) {
    for (const ris_logical& other : std::span(b.array.logical).first(max_configured_units)) {
      if (one.cfg.volume_state != volume_UNUSED && other.cfg.volume_state != volume_UNUSED &&
          std::ranges::equal(one.cfg.page_83_data, other.cfg.page_83_data)) {
        return true;
      }
    }
  }
  return false;
}

void release_copies(std::span<drive_ris_data> drives) {
  for (drive_ris_data& record : drives) drop_copy(record);
}

const ris_metadata* elect_configuration(std::span<drive_ris_data> drives, copies_read read) {
  if (read == copies_read::of_other_signatures) vote_on_signature(drives);
  if (read != copies_read::none) admit_other_signatures(drives);
  invalidate_out_of_date_copies(drives);
  invalidate_copies_left_behind(drives);
  return vote_and_invalidate_mismatches(drives);
}
