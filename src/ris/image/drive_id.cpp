#include "src/ris/image/drive_id.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/block_digest.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/ris/image/carriers.h"
#include "src/ris/ris.h"

uint16_t dot_drive_to_offset[MAX_BMIC_DRIVES];
uint16_t dot_offset_to_drive[driveid_slot_count];

namespace {

constexpr char signature[8] = {'T', 'S', '-', 'D', 'R', 'V', 'I', 'D'};
constexpr uint32_t newest_version = 32;
constexpr driveid free_slot = {};

void start_header(ris_driveid_header& header) {
  header = {.version = 1, .max_ids = driveid_slot_count, .allocated_bytes = sizeof(ris_driveid)};
  std::memcpy(header.signature, signature, sizeof signature);
}

bool has_duplicates(const ris_driveid& section) {
  uint32_t seen = 0;
  for (uint32_t slot = 1; slot < driveid_slot_count && seen < section.header.id_count; slot++) {
    if (section.slot[slot] == free_slot) continue;
    seen++;
    if (driveid_find_slot(section.slot[slot], section, slot) != no_driveid_slot) return true;
  }
  return false;
}

void connect(uint32_t drive, uint32_t slot) {
  dot_drive_to_offset[drive] = static_cast<uint16_t>(slot);
  dot_offset_to_drive[slot] = static_cast<uint16_t>(drive);
}

void release_slot(ris_driveid& section, uint32_t slot) {
  const uint32_t owner = dot_offset_to_drive[slot];
  if (owner == no_such_drive) {
    log_error("%s: D%03u offset %u is invalid! Unable to remove.\n", "dot_delete_drive_at_offset",
              owner, slot);
    return;
  }
  dot_drive_to_offset[owner] = 0;
  dot_offset_to_drive[slot] = no_such_drive;
  section.slot[slot] = free_slot;
  if (section.header.id_count) section.header.id_count--;
}

}  // namespace

void driveid_reset_maps() {
  std::ranges::fill(dot_drive_to_offset, 0);
  std::ranges::fill(dot_offset_to_drive, no_such_drive);
}

driveid driveid_of_drive(uint32_t drive) {
  uint32_t block[16];
  static_assert(sizeof block == sizeof(drive_params_entry::drive_key_name));
  std::memcpy(block, drive_params[drive].drive_key_name, sizeof block);
  driveid identity = {};
  hash_block_transform(identity.word, block);
  return identity;
}

bool driveid_section_is_valid(const ris_driveid& section) {
  const ris_driveid_header& header = section.header;
  return std::memcmp(header.signature, signature, sizeof signature) == 0 && header.version >= 1 &&
         header.version <= newest_version && header.valid_bytes <= sizeof section &&
         header.max_ids == driveid_slot_count;
}

uint32_t driveid_find_slot(const driveid& identity, const ris_driveid& section, uint32_t skip) {
  if (identity == free_slot) return no_driveid_slot;
  for (uint32_t slot = 1; slot < driveid_slot_count; slot++) {
    if (slot != skip && section.slot[slot] == identity) return slot;
  }
  return no_driveid_slot;
}

uint32_t driveid_ris_check() {
  stack_lock_guard lock;
  if (!global_ris) return driveid_failed;
  ris_driveid& section = global_ris->drive_ids;
  if (!driveid_section_is_valid(section)) start_header(section.header);
  if (has_duplicates(section)) return driveid_failed;

  for (const uint32_t drive : set_bits(present_drives())) {
    if (!ris_drive_is_configured(drive)) continue;
    const uint32_t slot = driveid_find_slot(driveid_of_drive(drive), section);
    if (slot != no_driveid_slot) connect(drive, slot);
  }
  dot_delete_drive_at_offset(section);
  return 0;
}

uint32_t driveid_add_drive(ris_driveid& section, uint32_t drive) {
  if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present ||
      section.header.id_count >= driveid_slot_count - 1) {
    return driveid_failed;
  }
  const driveid identity = driveid_of_drive(drive);
  if (driveid_find_slot(identity, section) != no_driveid_slot) return 0;

  for (uint32_t slot = 1; slot < driveid_slot_count; slot++) {
    if (section.slot[slot] != free_slot) continue;
    section.slot[slot] = identity;
    section.header.id_count++;
    connect(drive, slot);
    return 0;
  }
  return driveid_failed;
}

uint32_t dot_delete_drive_at_offset(ris_driveid& section) {
  for (const uint32_t drive : set_bits(present_drives())) {
    const uint32_t slot = dot_drive_to_offset[drive];
    const bool configured = ris_drive_is_configured(drive);
    if (slot && !configured && global_ris) release_slot(section, slot);
    if (!slot && configured && driveid_add_drive(section, drive)) return driveid_failed;
  }
  return 0;
}
