// The record of one unit in the configuration image: the same in memory and on the drives.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "src/base/interlocked.h"
#include "src/cli/print/field_desc.h"
#include "src/pal/device_info.h"

enum volume_state : uint8_t {
  volume_OK = 0,
  volume_FAILED = 1,
  volume_UNUSED = 2,
  volume_DEGRADED = 3,
  volume_NEEDS_REBUILD = 4,
  volume_REBUILDING = 5,
  volume_WRONG_REPLACE = 6,
  volume_LOOSE_CABLE = 7,
  volume_OVERHEATING = 8,
  volume_OVERHEATED = 9,
  volume_EXPANDING = 10,
  volume_NOT_AVAILABLE = 11,
  volume_NEEDS_EXPAND = 12,
  volume_SCSI_ID_CONFLICT = 13,
  volume_EJECTED = 14,
  volume_ERASING = 15,
  volume_RESERVED = 16,
  volume_NEEDS_PS_REBUILD = 17,
  volume_RPI_ONGOING = 18,
  volume_RPI_PENDING = 19,
  // Only reported, never stored: they follow from the unit's encryption flags.
  volume_NEED_CRYPTO_KEY = 20,
  volume_PLAINTEXT_LOCKOUT = 21,
  volume_PLAINTEXT_CONVERTING = 22,
  volume_DEK_REKEYING = 23,
  volume_CIPHERTEXT_LOCKOUT = 24,
  volume_PLAINTEXT_CONVERSION_QUEUED = 25,
  volume_DEK_REKEY_QUEUED = 26,
  volume_UNSUPPORTED = 27,
};
// Of a unit that is in service.
constexpr bool state_serves_data(uint8_t state) {
  switch (state) {
    case volume_OK:
    case volume_DEGRADED:
    case volume_NEEDS_REBUILD:
    case volume_REBUILDING:
    case volume_PLAINTEXT_CONVERTING:
    case volume_DEK_REKEYING:
    case volume_PLAINTEXT_CONVERSION_QUEUED:
    case volume_DEK_REKEY_QUEUED:
      return true;
    default:
      return false;
  }
}

enum raid_level : uint8_t {
  raid_0 = 0,
  raid_4 = 1,
  raid_mirror = 2,  // RAID 1 and 1+0
  raid_5 = 3,
  raid_5_1 = 4,
  raid_6 = 5,
  raid_n_way_mirror = 6,
  raid_vram = 7,
  raid_0_parity = 8,
};

enum data_distribution : uint8_t {
  distribution_direct = 1,  // members one after the other
  distribution_striped = 2,
  distribution_parity_groups = 7,
  distribution_0_parity = 8,
};

// A drive's state within one unit, and its summary in global_drive_state.
enum drive_state : uint8_t {
  drive_good = 0,
  drive_failed = 1,  // or missing
  drive_rebuilding = 2,
  drive_wrong_replacement = 3,
};

// Bits of unit_flags.
enum unit_flag : uint8_t {
  unit_rebuild_read_error = 0x01,   // has ended the last rebuild
  unit_rebuild_write_error = 0x02,  // the same
  unit_media_exchanged = 0x04,
  unit_transformation_skipped_zones = 0x08,
  unit_rebuild_skipped_blocks = 0x10,  // zones never written, or blocks marked bad
  unit_read_protected = 0x20,
  unit_ejected = 0x40,
  unit_write_protected = 0x80,
};

// Bits of more_unit_flags.
enum more_unit_flag : uint8_t {
  unit_exchanges_spares = 0x01,     // a spare becomes the member instead of standing in for it
  unit_direct_path_allowed = 0x08,  // which also keeps the cache off for the unit
  unit_hybrid_mirror = 0x10,        // one copy is on solid-state drives
};

// Bits of spare_status.
enum spare_status_bit : uint8_t {
  spare_assigned = 0x01,
  spare_being_built = 0x02,
  spare_in_service = 0x04,  // a substitute holds all of its member's data
  spare_failed = 0x08,
  spare_activated = 0x10,  // some member has a substitute
  spare_available = 0x20,
  spare_being_built_for_predictive_failure = 0x40,
  spare_serves_predictive_failure = 0x80,
};

// Bits of redundant_path_flags.
enum redundant_path_flag : uint8_t {
  paths_redundant = 0x01,  // every member has two
  paths_redundancy_lost = 0x02,
  paths_redundancy_lost_before = 0x04,  // the host has accepted the loss
};

// Bits of unit_encryption_flags.
enum unit_encryption_flag : uint8_t {
  unit_encrypted = 0x01,
  unit_needs_key = 0x02,
  unit_rekey_queued = 0x04,
  unit_rekeying = 0x08,
  unit_conversion_queued = 0x10,  // from plain text
  unit_converting = 0x20,
};

constexpr uint8_t bios_hides_unit = 0x02;        // in bios_disable: not listed, not booted from
constexpr uint32_t unit_not_served = 1;          // in miscellaneous_unit_flags
constexpr uint8_t surface_write_protect = 0x80;  // in the control byte of the surface record

// The image has room for more drives than a controller takes.
constexpr uint32_t image_drive_slots = 1024;
// What a search for a drive gives when there is none.
constexpr uint32_t no_such_drive = MAX_BMIC_DRIVES;

// Bit maps in the image, over drives or units: map_has(unit.spare_assignment_map, drive).
template <class Word, size_t words>
constexpr bool map_has(const Word (&map)[words], uint32_t index) {
  constexpr uint32_t bits = 8 * sizeof(Word);
  return (map[index / bits] >> index % bits & 1) != 0;
}
template <class Word, size_t words>
constexpr void map_add(Word (&map)[words], uint32_t index) {
  constexpr uint32_t bits = 8 * sizeof(Word);
  map[index / bits] |= static_cast<Word>(Word{1} << index % bits);
}
template <class Word, size_t words>
constexpr void map_remove(Word (&map)[words], uint32_t index) {
  constexpr uint32_t bits = 8 * sizeof(Word);
  map[index / bits] &= static_cast<Word>(~(Word{1} << index % bits));
}
template <class Word, size_t words>
constexpr void map_assign(Word (&map)[words], uint32_t index, bool set) {
  set ? map_add(map, index) : map_remove(map, index);
}

struct surface_record {
  uint64_t block;
  uint32_t volume_inconsistencies_repaired;
  uint32_t pass_time;
  uint32_t passes;
  uint32_t resets;  // of the controller, during this pass
  uint32_t blocks_reassigned;
  int32_t scan_interval;
  int32_t scan_interval_countdown;
  uint8_t control;
  interlocked<uint8_t> status;
  interlocked<uint8_t> waiting_for_first_write;
  uint8_t days_since_last_sa_pass;
};
static_assert(sizeof(surface_record) == 40);
FIELD_TABLE(surface_record, FIELD(block), FIELD(volume_inconsistencies_repaired), FIELD(pass_time),
            FIELD(passes), FIELD(resets), FIELD(blocks_reassigned), FIELD(scan_interval),
            FIELD(scan_interval_countdown), FIELD(control), FIELD(status),
            FIELD(waiting_for_first_write), FIELD(days_since_last_sa_pass));

// Carried along for other firmware.
struct [[gnu::packed]] lu_cache_record {
  uint8_t flags;
  uint8_t state;
  uint8_t number_of_lu;
  uint16_t other_lu;
  uint8_t algorithm;
  uint8_t write_policy;
  uint32_t cache_line_size;
  uint8_t max_write_cmds;
  uint8_t max_read_cmds;
  uint8_t cmm_instance_idx;
  uint8_t restore_failure;
  uint8_t reserved;
  uint8_t reserved_16[4];
  uint8_t params[12];
};
static_assert(offsetof(lu_cache_record, params) == 20 && sizeof(lu_cache_record) == 32);
FIELD_TABLE(lu_cache_record, FIELD(flags), FIELD(state), FIELD(number_of_lu), FIELD(other_lu),
            FIELD(algorithm), FIELD(write_policy), FIELD(cache_line_size), FIELD(max_write_cmds),
            FIELD(max_read_cmds), FIELD(cmm_instance_idx), FIELD(restore_failure), FIELD(reserved),
            FIELD(params).as_block());

struct logical_cfg {
  uint8_t reserved_0[3];
  uint8_t drive_type_mix_allowance;
  interlocked<uint8_t> volume_state;
  uint8_t data_distribution_mode;
  uint8_t backed_out_write_drives;
  uint8_t parity_distribution_mode;
  interlocked<uint8_t> unit_flags;
  uint8_t physical_drive_count;
  uint8_t primary_drive_count;
  uint8_t fault_tolerance_mode;  // raid_level
  uint8_t parity_shift_factor;
  uint8_t spare_status;
  uint8_t additional_information;
  interlocked<uint8_t> bios_disable;
  uint16_t drive_map[128];
  uint16_t spare_assignment_map[64];
  interlocked<uint8_t> drive_state[image_drive_slots];  // by drive
  uint16_t replaced_marked_ok_map[64];
  uint16_t operating_system;
  uint16_t strip_size;                        // in blocks of 512 bytes, as all sizes here
  interlocked<uint16_t> no_access_yet_zones;  // a bit for each sixteenth of the unit
  interlocked<uint16_t> no_write_yet_zones;
  uint64_t blocks_on_volume;
  uint64_t offset_to_data;
  uint64_t blocks_per_drive;
  uint8_t num_parity_groups;
  uint8_t drives_per_parity_group;
  uint8_t parity_drive_count;
  uint8_t redundant_path_flags;
  uint32_t blocks_per_row;
  uint16_t erase;
  uint8_t more_unit_flags;
  uint8_t blk_size_shift_factor;
  uint32_t bytes_per_group;
  uint8_t drive_parameter_table[16];
  uint32_t miscellaneous_unit_flags;
  uint32_t configuration_signature;
  surface_record surface;
  uint8_t scratch_pad[16];
  uint8_t page_83_data[16];
  uint32_t split_config_sig;
  uint8_t raid1;  // copies of a mirror
  uint8_t unit_encryption_flags;
  uint8_t additional_unit_encryption_flags;
  uint64_t progress_data;
  lu_cache_record ris_lu_cache;
  uint8_t reserved_1744[32];

  // The members' drive indexes, in member order. A drive may stand in for one: ris_drive_for.
  constexpr std::span<uint16_t> members() { return {drive_map, physical_drive_count}; }
  constexpr std::span<const uint16_t> members() const { return {drive_map, physical_drive_count}; }
};
static_assert(offsetof(logical_cfg, drive_state) == 400);
static_assert(offsetof(logical_cfg, strip_size) == 1554);
static_assert(offsetof(logical_cfg, blocks_on_volume) == 1560);
static_assert(offsetof(logical_cfg, blocks_per_row) == 1588);
static_assert(offsetof(logical_cfg, miscellaneous_unit_flags) == 1616);
static_assert(offsetof(logical_cfg, surface) == 1624);
static_assert(offsetof(logical_cfg, page_83_data) == 1680);
static_assert(offsetof(logical_cfg, raid1) == 1700);
static_assert(offsetof(logical_cfg, reserved_1744) == 1744);
static_assert(sizeof(logical_cfg) == 1776);
FIELD_TABLE(logical_cfg, FIELD(drive_type_mix_allowance), FIELD(volume_state),
            FIELD(data_distribution_mode), FIELD(backed_out_write_drives),
            FIELD(parity_distribution_mode), FIELD(unit_flags), FIELD(physical_drive_count),
            FIELD(primary_drive_count), FIELD(fault_tolerance_mode), FIELD(parity_shift_factor),
            FIELD(spare_status), FIELD(additional_information), FIELD(bios_disable),
            FIELD(drive_map).drives_except(MAX_BMIC_DRIVES), FIELD(spare_assignment_map),
            FIELD(drive_state), FIELD(replaced_marked_ok_map), FIELD(operating_system),
            FIELD(strip_size), FIELD(no_access_yet_zones), FIELD(no_write_yet_zones),
            FIELD(blocks_on_volume), FIELD(offset_to_data), FIELD(blocks_per_drive),
            FIELD(num_parity_groups), FIELD(drives_per_parity_group), FIELD(parity_drive_count),
            FIELD(redundant_path_flags), FIELD(blocks_per_row), FIELD(erase),
            FIELD(more_unit_flags), FIELD(blk_size_shift_factor), FIELD(bytes_per_group),
            FIELD(drive_parameter_table).as_block(), FIELD(miscellaneous_unit_flags),
            FIELD(configuration_signature), FIELD(surface), FIELD(scratch_pad).as_block(),
            FIELD(page_83_data).as_block(), FIELD(split_config_sig), FIELD(raid1),
            FIELD(unit_encryption_flags), FIELD(additional_unit_encryption_flags),
            FIELD(progress_data), FIELD(ris_lu_cache));
