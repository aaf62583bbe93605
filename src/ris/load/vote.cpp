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
#include "src/ris/state/data_holders.h"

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
  return true;
}

// The one in local NVRAM is on no drive: the most frequent one is ours.
void vote_on_signature(std::span<drive_ris_data> drives) {
  ptrdiff_t most = 0;
  uint32_t ours = 0;
  for (const drive_ris_data& candidate : drives) {
    const ptrdiff_t votes = std::ranges::count_if(drives, [&](const drive_ris_data& record) {
      return candidate.ris && record.ris &&
             signature_of(*record.ris) == signature_of(*candidate.ris);
    });
    if (votes > most) ours = signature_of(*candidate.ris);
    most = std::max(most, votes);
  }
  if (!most) return;
  debug_printf(0, "load_config() cfg sig in NVRAM (0x%X) does not match any drives\n",
               uint32_t{local_nvram_image.global_config_sig});
  for (drive_ris_data& record : drives) {
    if (record.ris) record.config_sig_match = signature_of(*record.ris) == ours;
  }
}

// Somebody tried them in the bay of a failed unit's member. They are new disks again.
void forget_tried_disks(std::span<drive_ris_data> drives, ris_metadata& winner) {
  for (uint32_t index = 0; index < MAX_BMIC_DRIVES; index++) {
    if (!ris_forget_tried_disk(winner, index)) continue;
    log_info("Whatever has been in the place of D%03u since its unit failed doesn't count\n",
             index);
    for (drive_ris_data& record : drives) {
      if (record.ris != &winner || record.bmic_index != index) continue;
      record.ris = nullptr;
      record.holds_elected_data = 0;
    }
  }
}

// The copy can't tell which of them is which.
bool is_claimed_twice(const ris_metadata& copy, std::span<const drive_ris_data> drives) {
  uint32_t claimed = 0;
  for (const drive_ris_data& record : drives) {
    if (record.ris != &copy) continue;
    if (has_bit(claimed, record.bmic_index)) return true;
    claimed |= 1u << record.bmic_index;
  }
  return false;
}

}  // namespace

bool read_ris_from_all_drives(std::span<drive_ris_data> drives) {
  xrram_node* scratch_node;
  void* scratch = XRRAM_Alloc(ris_image_sectors, &scratch_node, 1);
  if (!scratch) {
    debug_printf(0, "%s not enough memory\n", "read_ris_from_all_drives");
    return false;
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
    return false;
  }
  return true;
}

void release_copies(std::span<drive_ris_data> drives) {
  for (drive_ris_data& record : drives) drop_copy(record);
}

const ris_metadata* elect_configuration(std::span<drive_ris_data> drives) {
  const auto is_ours = [](const drive_ris_data& record) {
    return record.ris && record.config_sig_match;
  };
  if (std::ranges::none_of(drives, is_ours)) vote_on_signature(drives);
  const ris_metadata* const winner = latest_copy(drives);
  const auto carrier = std::ranges::find(drives, winner, &drive_ris_data::ris);
  if (winner) {
    ris_complete_data_holders(*carrier->ris, drives);
    // Judged before the tried disks are forgotten: one of them may be the copy's only carrier.
    for (uint32_t drive = 0; drive < drives.size(); drive++) {
      drives[drive].holds_elected_data = holds_data_of(*winner, drives, drive);
    }
    forget_tried_disks(drives, *carrier->ris);
  }
  for (uint32_t drive = 0; drive < drives.size(); drive++) {
    if (!drives[drive].ris || drives[drive].ris == winner) continue;
    debug_printf(0, "%s D%03u RIS doesn't match vote selection (ris set invalid)\n",
                 "vote_and_invalidate_mismatches", drive);
  }
  return winner && is_claimed_twice(*winner, drives) ? nullptr : winner;
}
