// The replies to the commands that describe a unit. Maps have a bit for each drive. Tools that know
// only the fixed places read the legacy fields; others follow the offsets.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/pal/device_info.h"

constexpr uint8_t bios_flag_unusable = 0x01;
constexpr uint8_t no_bios_unit = 255;

struct id_unit_reply {
  le16 block_size;
  le32 short_block_count;  // all ones when it does not fit
  uint8_t drive_parameter_table[16];
  uint8_t fault_tolerance_mode;
  uint8_t reserved_23;
  uint8_t bios_flag;
  uint8_t bios_unit;
  le32 volume_identifier;
  char volume_label[64];
  le64 block_count;
  uint8_t inquiry_vpd_page_83_id[16];
};
static_assert(offsetof(id_unit_reply, volume_identifier) == 26 && sizeof(id_unit_reply) == 118);
FIELD_TABLE(id_unit_reply, FIELD(bios_unit), FIELD(bios_flag), FIELD(block_size),
            FIELD(fault_tolerance_mode), FIELD(volume_identifier), FIELD(volume_label),
            FIELD(block_count), FIELD(inquiry_vpd_page_83_id).as_block());

constexpr uint8_t expand_has_failed = 0x80;  // added to the reason
constexpr uint32_t unit_is_offline = 0x1;    // in logical_drive_state_bits

struct unit_status_reply {
  uint8_t unit_status;
  uint8_t reserved_1[4];
  le16 missing_drive_count;  // not filled
  uint8_t reserved_7[414];
  le32 short_blocks_left;
  uint8_t first_short_drive_rebuilding;
  uint8_t reserved_426[72];
  uint8_t spare_status;
  uint8_t reserved_499[36];
  uint8_t media_exchanged;
  uint8_t cache_failed;
  uint8_t expand_failure;
  uint8_t unit_flags;
  le32 legacy_failed_map[4];
  le16 legacy_remapped_blocks[128];  // by position
  le32 legacy_rebuilding_map[4];
  le32 legacy_substitute_map[4];
  uint8_t short_served_member[128];  // by substitute
  le32 legacy_marked_ok_map[4];
  uint8_t short_drive_rebuilding;
  le64 blocks_left_to_recover;
  le16 no_access_yet_zones;
  le16 no_write_yet_zones;
  le16 reserved_1000;
  le16 drive_rebuilding;
  le16 offset_to_failed_map;
  le16 offset_to_rebuilding_map;
  le16 offset_to_substitute_map;
  le16 offset_to_marked_ok_map;
  le16 offset_to_served_member;
  le16 offset_to_remapped_blocks;
  le16 offset_to_rebuild_percentage;
  le16 max_physical_devices_supported;
  le32 total_structure_length;
  le16 offset_to_single_path_map;
  uint8_t unit_encryption_flags;
  uint8_t redundant_path_flags;
  le32 legacy_single_path_map[4];
  le32 fixed_fields_length;
  le16 reserved_1048;
  uint8_t raw_state;
  uint8_t additional_unit_encryption_flags;
  le32 logical_drive_state_bits;
  le32 failed_map;
  le32 rebuilding_map;
  le32 substitute_map;
  le32 marked_ok_map;
  le16 served_member[MAX_BMIC_DRIVES];
  le16 remapped_blocks[MAX_BMIC_DRIVES];
  uint8_t drive_rebuild_percentage[MAX_BMIC_DRIVES];
  le32 single_path_map;
  le32 offline_map;
};
static_assert(offsetof(unit_status_reply, short_blocks_left) == 421);
static_assert(offsetof(unit_status_reply, spare_status) == 498);
static_assert(offsetof(unit_status_reply, legacy_failed_map) == 539);
static_assert(offsetof(unit_status_reply, blocks_left_to_recover) == 988);
static_assert(offsetof(unit_status_reply, offset_to_failed_map) == 1004);
static_assert(offsetof(unit_status_reply, raw_state) == 1050);
static_assert(offsetof(unit_status_reply, failed_map) == 1056 && sizeof(unit_status_reply) == 1240);
FIELD_TABLE(unit_status_reply, FIELD(unit_status), FIELD(missing_drive_count), FIELD(spare_status),
            FIELD(media_exchanged), FIELD(cache_failed), FIELD(expand_failure), FIELD(unit_flags),
            FIELD(blocks_left_to_recover), FIELD(no_access_yet_zones), FIELD(no_write_yet_zones),
            FIELD(drive_rebuilding), FIELD(unit_encryption_flags), FIELD(redundant_path_flags),
            FIELD(raw_state), FIELD(logical_drive_state_bits), FIELD(failed_map),
            FIELD(rebuilding_map), FIELD(substitute_map), FIELD(marked_ok_map),
            FIELD(served_member), FIELD(remapped_blocks), FIELD(drive_rebuild_percentage),
            FIELD(single_path_map), FIELD(offline_map));

struct mirror_pairs_reply {
  le16 legacy_partner[256];
  le16 offset_to_partner;
  le16 max_physical_devices_supported;
  le32 total_structure_length;
  le32 fixed_fields_length;
  le16 partner[MAX_BMIC_DRIVES];  // by drive; itself when it has none
};
static_assert(offsetof(mirror_pairs_reply, partner) == 524 && sizeof(mirror_pairs_reply) == 588);
