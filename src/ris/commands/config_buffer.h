// A unit as configuration tools describe it: the data of SET_CONFIG, SENSE_CONFIG and SPLIT_RESYNC.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"

// The geometry that the BIOS is told.
struct bios_geometry {
  le16 cylinders;
  uint8_t heads;
  uint8_t translation_sig;  // Axh: the physical fields hold the size
  uint8_t physical_sectors;
  uint8_t reserved_5[4];
  le16 physical_cylinders_shuffled;
  uint8_t physical_heads;
  uint8_t reserved_12[2];
  uint8_t sectors;
  uint8_t reserved_15;
};
static_assert(sizeof(bios_geometry) == 16);
FIELD_TABLE(bios_geometry, FIELD(cylinders), FIELD(heads), FIELD(translation_sig),
            FIELD(physical_sectors), FIELD(physical_cylinders_shuffled), FIELD(physical_heads),
            FIELD(sectors));

enum config_flag : uint8_t {
  config_row_too_large = 0x01,  // only reported
  config_expanding = 0x02,      // only reported
  config_accept_absent_drives = 0x04,
  config_keep_drive_order = 0x08,
};

enum split_up_flag : uint8_t {
  split_mirror = 0x01,
  join_mirror = 0x02,
  join_takes_identity = 0x04,  // of the other unit
  join_takes_number = 0x08,
};

constexpr uint8_t rapid_parity_init_requested = 0x01;
constexpr uint32_t see_64_bit_field = 0xFFFFFFFF;

struct config_buffer {
  le32 cfg_sig;
  le16 compatibility_port_address;
  uint8_t data_dist_mode;
  uint8_t sa_ctl;
  le16 drv_cnt_ctlr;
  le16 drv_cnt_unit;  // 0: delete the unit
  le16 ft_mode;
  le16 drv_cnt_parity;
  le64 blocks_u64;  // 0: as large as possible
  le16 block_size;  // 0: 512
  uint8_t more_unit_flags;
  uint8_t reserved_27;
  uint8_t rapid_parity_init;
  uint8_t parity_groups;
  bios_geometry dpt;
  le32 old_drive_bitmap;
  le16 strip_size;
  le32 old_spare_bitmap;
  uint8_t split_up_flags;
  uint8_t cfg_flags;
  le32 split_cfg_sig;
  le16 operating_system;
  uint8_t reserved_64;
  uint8_t additional_information;
  le32 offset_to_data_u32;
  uint8_t drv_cnt_bow;
  uint8_t parity_dist_mode;
  uint8_t parity_shift_factor;
  uint8_t bios_flags;
  le32 blocks_u32;
  le32 blocks_per_drive_u32;
  uint8_t scratch_pad[16];
  le32 big_drive_bitmap[4];
  le32 big_spare_assignment_map[4];
  uint8_t snapshot_source_unit;
  uint8_t drive_type_mix;
  uint8_t reserved_for_mdc_support[96];
  uint8_t snapshot_resource_vol_flag;
  uint8_t snapshot_ris_counter;
  le16 extd_snapshot_source_unit;
  le16 split_unit;
  le64 offset_to_data_u64;
  le64 blocks_per_drive;
  // Where in this buffer the extended member map, spare map and member order lie; 0: nowhere.
  le16 offset_to_eda_map;
  le16 offset_to_esa_map;
  le16 offset_to_epdl_array;
  le32 total_structure_length;
  le16 max_physical_devices_supported;
  le16 max_drives_per_logical_unit;
  le32 fixed_fields_length;
  uint8_t ris_lu_cache[32];
  // The usual places of the three.
  le32 drive_bitmap;
  le32 spare_bitmap;
  le16 drive_list[32];
};
static_assert(offsetof(config_buffer, dpt) == 30 && offsetof(config_buffer, strip_size) == 50);
static_assert(offsetof(config_buffer, offset_to_data_u32) == 66);
static_assert(offsetof(config_buffer, big_drive_bitmap) == 98);
static_assert(offsetof(config_buffer, split_unit) == 232);
static_assert(offsetof(config_buffer, total_structure_length) == 256);
static_assert(offsetof(config_buffer, drive_bitmap) == 300 && sizeof(config_buffer) == 372);
FIELD_TABLE(config_buffer, FIELD(cfg_sig), FIELD(compatibility_port_address), FIELD(data_dist_mode),
            FIELD(sa_ctl), FIELD(drv_cnt_ctlr), FIELD(drv_cnt_unit), FIELD(ft_mode),
            FIELD(drv_cnt_parity), FIELD(blocks_u64), FIELD(block_size), FIELD(more_unit_flags),
            FIELD(rapid_parity_init), FIELD(parity_groups), FIELD(dpt), FIELD(old_drive_bitmap),
            FIELD(strip_size), FIELD(old_spare_bitmap), FIELD(split_up_flags), FIELD(cfg_flags),
            FIELD(split_cfg_sig), FIELD(operating_system), FIELD(additional_information),
            FIELD(offset_to_data_u32), FIELD(drv_cnt_bow), FIELD(parity_dist_mode),
            FIELD(parity_shift_factor), FIELD(bios_flags), FIELD(blocks_u32),
            FIELD(blocks_per_drive_u32), FIELD(scratch_pad).as_block(), FIELD(big_drive_bitmap),
            FIELD(big_spare_assignment_map), FIELD(snapshot_source_unit), FIELD(drive_type_mix),
            FIELD(snapshot_resource_vol_flag), FIELD(snapshot_ris_counter),
            FIELD(extd_snapshot_source_unit), FIELD(split_unit), FIELD(offset_to_data_u64),
            FIELD(blocks_per_drive), FIELD(offset_to_eda_map), FIELD(offset_to_esa_map),
            FIELD(offset_to_epdl_array), FIELD(total_structure_length),
            FIELD(max_physical_devices_supported), FIELD(max_drives_per_logical_unit),
            FIELD(fixed_fields_length), FIELD(ris_lu_cache).as_block(), FIELD(drive_bitmap),
            FIELD(spare_bitmap), FIELD(drive_list));
