#include "src/ris/image/copies.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/base/crc32.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/raid/common/geometry.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/drive_ris_data.h"
#include "src/ris/load/load_config.h"
#include "src/ris/load/old_format.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"

namespace {

constexpr uint32_t oldest_version = 9;
constexpr uint32_t first_version_with_length = 25;
constexpr uint32_t length_of_early_versions = 269344;
constexpr uint32_t newest_version = 329;
constexpr uint32_t old_offset_to_crc = offsetof(ris_drive_header, header.signature);

constexpr uint64_t largest_drive = uint64_t{1} << 48;  // in blocks
constexpr uint32_t largest_strip = 512;
constexpr uint32_t largest_parity_strip = 1024;

const uint8_t* bytes_of(const ris_metadata& copy) {
  return reinterpret_cast<const uint8_t*>(&copy);
}

ris_copy_result unsupported(uint8_t status_bits = load_status_unsupported) {
  ris_load_status |= status_bits;
  return ris_copy_unsupported;
}

bool strip_is_supported(const logical_cfg& unit) {
  const bool single_parity = facts_of(unit.fault_tolerance_mode).parity_strips == 1;
  const uint32_t limit = single_parity ? largest_parity_strip : largest_strip;
  return std::has_single_bit(unit.strip_size) && unit.blk_size_shift_factor < 16 &&
         uint32_t{unit.strip_size} << unit.blk_size_shift_factor <= limit;
}

// The RAID engines divide by these numbers and index the drive map with them.
bool geometry_is_usable(const logical_cfg& unit) {
  const uint32_t data_drives = unit.primary_drive_count;
  uint32_t needed = data_drives;
  if (unit.fault_tolerance_mode == raid_mirror) needed = 2 * data_drives;
  if (unit.fault_tolerance_mode == raid_n_way_mirror) needed = unit.raid1 * data_drives;
  if (unit.fault_tolerance_mode == raid_5) needed = data_drives + 1;
  if (!data_drives || !needed || unit.physical_drive_count > MAX_BMIC_DRIVES) return false;
  if (!unit.blocks_on_volume || !unit.blocks_per_drive) return false;
  if (std::max({unit.offset_to_data, unit.blocks_per_drive,
                unit.blocks_on_volume / MAX_BMIC_DRIVES}) > largest_drive) {
    return false;
  }
  const bool has_engine = unit.fault_tolerance_mode == raid_0 || needed != data_drives;
  if (!has_engine) return unit.blocks_per_row && needed <= unit.physical_drive_count;
  // Anything else would put blocks on the wrong drive, or beyond the unit's area.
  return needed == unit.physical_drive_count &&
         unit.blocks_per_row == data_drives * unit.strip_size &&
         raid_blocks_per_member(unit.blocks_on_volume, data_drives, unit.strip_size) <=
             unit.blocks_per_drive;
}

bool drives_are_in_range(const logical_cfg& unit) {
  const auto spares_beyond = std::span(unit.spare_assignment_map).subspan(MAX_BMIC_DRIVES / 16);
  return std::ranges::all_of(unit.members(),
                             [](uint32_t drive) { return drive < MAX_BMIC_DRIVES; }) &&
         std::ranges::all_of(spares_beyond, [](uint16_t word) { return word == 0; });
}

ris_copy_result check_layout(uint32_t number, const logical_cfg& unit, uint32_t drive) {
  if (unit.fault_tolerance_mode == raid_6 ||
      unit.data_distribution_mode == distribution_parity_groups || !strip_is_supported(unit) ||
      !geometry_is_usable(unit)) {
    return unsupported();
  }
  if (!drives_are_in_range(unit)) {
    debug_printf(0, "Unsupported RIS on Drive %d\n", drive);
    return unsupported(load_status_inconsistent | load_status_drive_out_of_range);
  }
  return ris_has_distinct_members(number, unit) ? ris_copy_valid
                                                : unsupported(load_status_inconsistent);
}

ris_copy_result check_units(const ris_array& array, uint32_t drive) {
  uint32_t count = 0;
  for (uint32_t unit = 0; unit < ris_unit_slots; unit++) {
    const ris_logical& entry = array.logical[unit];
    if (entry.cfg.volume_state == volume_UNUSED) continue;
    if (unit >= max_configured_units) return ris_copy_invalid;
    count++;
    if (const ris_copy_result result = check_layout(unit, entry.cfg, drive)) return result;
  }
  return count == array.logical_drive_count ? ris_copy_valid : ris_copy_invalid;
}

std::span<const uint8_t> expansion_queue(const ris_array& array) {
  return std::span(array.expand_unit_queue)
      .first(std::min<size_t>(array.expand_unit_count, ris_unit_slots));
}

ris_copy_result check_expansion_queue(const ris_array& array, uint32_t drive) {
  if (array.expand_unit_count > ris_unit_slots) return ris_copy_invalid;
  uint64_t slots = 0;
  for (const uint8_t unit : expansion_queue(array)) {
    if (unit >= ris_unit_slots || array.logical[unit].cfg.volume_state == volume_UNUSED) {
      return ris_copy_invalid;
    }
    const uint32_t slot = array.logical[unit].logical_old_cfg_index;
    if (slot >= ris_unit_slots || has_bit(slots, slot)) return ris_copy_invalid;
    slots |= uint64_t{1} << slot;
    if (const ris_copy_result result = check_layout(unit, array.logical_old_cfg[slot], drive)) {
      return result;
    }
  }
  return ris_copy_valid;
}

ris_copy_result check_counts(const ris_array& array) {
  if (array.logical_drive_count > max_configured_units) {
    ris_load_status_ext |= load_status_ext_too_many_units;
    return ris_copy_invalid;
  }
  if (array.physical_drive_count > MAX_BMIC_DRIVES) {
    ris_load_status_ext |= load_status_ext_too_many_drives;
    return ris_copy_invalid;
  }
  return ris_copy_valid;
}

// The CRC doesn't cover these bytes: after a save that was cut they can be anything.
void clear_beyond_valid_length(ris_metadata& copy) {
  const uint32_t length = ris_valid_length(copy.array.last_unit_in_use);
  std::memset(reinterpret_cast<uint8_t*>(&copy) + length, 0, ris_image_bytes - length);
  ris_clear_unused_units(copy);
}

// In maps with a bit for each position.
uint32_t positions_of(const logical_cfg& unit) {
  return static_cast<uint32_t>((uint64_t{1} << unit.physical_drive_count) - 1);
}

void mend_layout(logical_cfg& unit) {
  for (auto& state : unit.drive_state) {
    if (state > drive_wrong_replacement) state = drive_failed;
  }
  std::ranges::fill(std::span(unit.drive_map).subspan(unit.physical_drive_count), no_such_drive);
  std::ranges::fill(std::span(unit.replaced_marked_ok_map).subspan(MAX_BMIC_DRIVES / 16), 0);
  // Older firmware left these out.
  unit.num_parity_groups = 1;
  unit.drives_per_parity_group = unit.physical_drive_count;
  unit.parity_drive_count = unit.physical_drive_count - unit.primary_drive_count;
  if (unit.fault_tolerance_mode == raid_mirror) unit.raid1 = 2;
}

// Numbers that are not worth a configuration.
void mend_numbers(ris_metadata& copy) {
  ris_array& array = copy.array;
  for (ris_logical& entry : array.logical) {
    if (entry.cfg.volume_state != volume_UNUSED) mend_layout(entry.cfg);
  }
  for (uint32_t unit = 0; unit < max_configured_units; unit++) {
    if (array.logical[unit].cfg.volume_state == volume_UNUSED) continue;
    copy.disk.data_holders[unit].members_with_data &= positions_of(array.logical[unit].cfg);
  }
  for (const uint8_t unit : expansion_queue(array)) {
    logical_cfg& old = array.logical_old_cfg[array.logical[unit].logical_old_cfg_index];
    // The next unit that is transformed takes the first slot that is unused.
    if (old.volume_state == volume_UNUSED) old.volume_state = volume_NOT_AVAILABLE;
    mend_layout(old);
  }
  if (array.remap.bad_blocks > std::size(array.remap.block_saved))
    array.remap.remap_interrupted = 0;
  for (uint16_t drive = 0; drive < image_drive_slots; drive++) {
    auto& substitute = copy.disk.global_spare_map[drive];
    if (drive >= MAX_BMIC_DRIVES || substitute >= MAX_BMIC_DRIVES) substitute = drive;
  }
  if (copy.events.count > event_log_length || copy.events.write_index >= event_log_length) {
    copy.events.count = 0;
    copy.events.write_index = 0;
  }
}

void stop_skipping_zones(ris_ctlr& settings) {
  if (settings.ris_migration_flags & ris_skips_zones_by_intention) return;
  settings.drive_cfg_flags |= drive_cfg_skips_no_zones;
  settings.ris_migration_flags |= ris_skips_zones_by_intention;
}

void migrate(ris_metadata& copy) {
  stop_skipping_zones(copy.ctlr);
  if (!(copy.ctlr.ris_migration_flags & ris_migration_pending)) return;
  for (ris_logical& entry : std::span(copy.array.logical, ris_unit_slots)) {
    if (entry.cfg.fault_tolerance_mode != raid_6) continue;
    surface_record& surface = entry.cfg.surface;
    surface.status =
        static_cast<uint8_t>((surface.status & ~surface_initialised) | surface_migrated);
    surface.block = entry.cfg.offset_to_data;
  }
  copy.ctlr.ris_migration_flags &= ~ris_migration_pending;
}

// Clears the whole record: nobody has checked the rest of it, and not everybody asks whether there
// is a unit.
void clear_layout(logical_cfg& unit) {
  std::memset(static_cast<void*>(&unit), 0, sizeof unit);
  unit.volume_state = volume_UNUSED;
}

bool old_cfg_is_in_use(const ris_array& array, uint32_t slot) {
  return std::ranges::any_of(array.logical, [slot](const auto& entry) {
    return entry.cfg.volume_state != volume_UNUSED && entry.logical_old_cfg_index == slot;
  });
}

void describe_copy(uint32_t drive, drive_ris_data& record, ris_copy_result result) {
  const ris_metadata& copy = *record.ris;
  record.config_sig_match =
      copy.array.configuration_signature == local_nvram_image.global_config_sig;
  record.bmic_index = copy.header.bmic_index;
  record.saves = copy.array.updates_since_set_config;
  ris_describe_units(copy, drive, record);
  std::memcpy(record.hash, &copy.header.driveid_hash, sizeof record.hash);
  if (driveid_section_is_valid(copy.drive_ids)) {
    record.driveid_ris_valid = 1;
    record.driveid_hash_changed = driveid_of_drive(drive) != copy.header.driveid_hash;
  }
  record.ris_valid = result == ris_copy_valid;
  record.ris_inactive_spare = result == ris_copy_idle_spare;
}

}  // namespace

uint32_t ris_intact_length(const ris_metadata& stored) {
  const auto header = std::bit_cast<ris_stored_header>(stored.header.header);
  if (std::memcmp(header.signature, ris_signature, sizeof ris_signature) != 0) return 0;

  uint32_t length = header.valid_length;
  if (length == 0 || length > ris_longest_valid_length) length = ris_longest_valid_length;
  if (header.version < first_version_with_length) length = length_of_early_versions;
  if (length <= sizeof(ris_drive_header)) return 0;

  const uint32_t start =
      header.version < ris_version ? old_offset_to_crc : sizeof(ris_drive_header);
  return crc32_ieee(bytes_of(stored) + start, length - start) == header.crc ? length : 0;
}

ris_copy_result ris_validate_copy(ris_metadata& copy, uint32_t drive) {
  if (!ris_intact_length(copy)) return ris_copy_invalid;
  const auto header = std::bit_cast<ris_stored_header>(copy.header.header);
  if (header.version < oldest_version) return ris_copy_unsupported;
  if (header.version > newest_version) return unsupported();

  // The CRC doesn't cover the index. Before our layout it was one byte.
  if (header.version < ris_version) copy.header.bmic_index &= 0xFF;
  if (copy.header.bmic_index >= MAX_BMIC_DRIVES) return ris_copy_invalid;
  if (header.inactive_spare_drive) return ris_copy_idle_spare;

  update_ris_format(copy, drive);
  if (const ris_copy_result result = check_counts(copy.array)) return result;
  clear_beyond_valid_length(copy);
  if (const ris_copy_result result = check_units(copy.array, drive)) return result;
  if (const ris_copy_result result = check_expansion_queue(copy.array, drive)) return result;
  mend_numbers(copy);
  migrate(copy);
  return ris_copy_valid;
}

void ris_clear_unused_units(ris_metadata& copy) {
  ris_array& array = copy.array;
  const uint32_t first_unused = std::min<uint32_t>(array.last_unit_in_use + 1, ris_unit_slots);
  for (uint32_t unit = 0; unit < ris_logical_entries; unit++) {
    logical_cfg& cfg = array.logical[unit].cfg;
    if (unit < first_unused && cfg.volume_state != volume_UNUSED) continue;
    clear_layout(cfg);
    if (unit < max_configured_units) copy.disk.data_holders[unit] = {};
    map_remove(copy.ctlr.cache.cache_failure_map, unit);
    map_remove(array.expand_failure_map, unit);
  }
  // A unit that isn't queued has no layout before.
  for (uint32_t unit = 0; unit < ris_logical_entries; unit++) {
    if (!std::ranges::count(expansion_queue(array), unit)) {
      array.logical[unit].logical_old_cfg_index = no_old_cfg;
    }
  }
  for (uint32_t slot = 0; slot < ris_unit_slots; slot++) {
    if (!old_cfg_is_in_use(array, slot)) clear_layout(array.logical_old_cfg[slot]);
  }
}

void ris_read_drive_copy(uint32_t drive, drive_ris_data& record, void* scratch) {
  record.ris->header = {};
  record.driveid_ris_valid = 0;
  record.is_unreadable = 1;
  bool first_is_blank = false;
  for (const uint32_t sector : ris_copy_sectors) {
    if (!ris_probe_region(drive, sector, scratch, ris_image_bytes, *get_thread_logical())) continue;
    record.is_unreadable = 0;
    std::memcpy(static_cast<void*>(record.ris), scratch, ris_image_bytes);
    const ris_copy_result result = ris_validate_copy(*record.ris, drive);
    if (result == ris_copy_unsupported) break;
    if (result != ris_copy_invalid) return describe_copy(drive, record, result);

    if (sector == reserved_image_first) first_is_blank = ris_starts_blank(scratch);
    if (sector == reserved_image_old_second && first_is_blank && ris_starts_blank(scratch)) break;
  }
  record.ris_valid = 0;
  record.ris_inactive_spare = 0;
  record.bmic_index = no_such_drive;
}

bool ris_copies_equal(const ris_metadata& a, const ris_metadata& b) {
  if (&a == &b) return true;
  static bool mismatch_logged;  // only the load compares copies
  if (a.header.offset_to_crc != b.header.offset_to_crc && !std::exchange(mismatch_logged, true)) {
    log_info("offset_to_crc mismatch. ris1=0x%x ris2=0x%x\n", a.header.offset_to_crc,
             b.header.offset_to_crc);
  }
  return ris_same_content(a, b, ris_image_bytes);
}

bool ris_same_content(const ris_metadata& a, const ris_metadata& b, uint32_t length) {
  constexpr uint32_t start = sizeof(ris_drive_header);
  return std::memcmp(&a.header.header, &b.header.header, sizeof(ris_header)) == 0 &&
         std::memcmp(bytes_of(a) + start, bytes_of(b) + start, length - start) == 0;
}
