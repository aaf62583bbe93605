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
#include "src/ris/load/history.h"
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

// A save that changes the signature may have been cut, and local NVRAM takes the new one only after
// the drives.
void admit_successors(std::span<drive_ris_data> drives) {
  for (drive_ris_data& record : drives) {
    if (!record.ris || record.config_sig_match) continue;
    record.ris_valid = std::ranges::any_of(drives, [&](const drive_ris_data& ours) {
      return ours.ris && ours.config_sig_match && replaces(*record.ris, *ours.ris, drives);
    });
  }
}

void invalidate_out_of_date_copies(std::span<drive_ris_data> drives) {
  for (drive_ris_data& record : drives) {
    record.out_of_date_ris =
        record.ris_valid && std::ranges::any_of(drives, [&](const drive_ris_data& other) {
          return other.ris_valid && succeeds(*other.ris, *record.ris, drives);
        });
  }
  for (drive_ris_data& record : drives) record.ris_valid &= !record.out_of_date_ris;
}

// What is left may be of different servers: the copies that find the most of their drives stay.
void invalidate_misfits(std::span<drive_ris_data> drives) {
  int fewest = MAX_BMIC_DRIVES;
  for (const drive_ris_data& record : drives) {
    if (record.ris_valid) fewest = std::min(fewest, count_lost_drives(*record.ris, drives));
  }
  for (drive_ris_data& record : drives) {
    record.ris_valid = record.ris_valid && count_lost_drives(*record.ris, drives) == fewest;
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

void release_copies(std::span<drive_ris_data> drives) {
  for (drive_ris_data& record : drives) drop_copy(record);
}

const ris_metadata* elect_configuration(std::span<drive_ris_data> drives, copies_read read) {
  if (read == copies_read::of_other_signatures) vote_on_signature(drives);
  admit_successors(drives);
  invalidate_out_of_date_copies(drives);
  invalidate_misfits(drives);
  return vote_and_invalidate_mismatches(drives);
}
