// The configuration image before version 280, as far as the conversion reads it. Most of its
// numbers are big-endian on the drive; these records show it after they have been turned round.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/ris/image/ris_metadata.h"

constexpr uint32_t old_drive_slots = 256;

struct old_box {
  uint8_t sas_address[8];
  uint8_t protocol;
  uint8_t reserved_9;
  char connector_name[2];
  uint8_t box_on_port;
  uint8_t reserved_13;
  uint8_t flags;
  uint8_t reserved_15[3];
  uint8_t starting_drive_index;
  uint8_t num_drive_entries;
  uint8_t reserved_20[4];
};
static_assert(sizeof(old_box) == 24);

struct old_disk {
  uint8_t header[32];
  ris_device device[old_drive_slots];
  uint16_t erase[old_drive_slots];
  uint8_t reserved_7712[64];
  old_box box[ris_box_count];
  uint8_t reserved_8160[32];
};
static_assert(offsetof(old_disk, box) == 7776 && sizeof(old_disk) == 8192);

struct old_rebuild {
  uint8_t rebuild_unit;
  uint8_t drive_rebuilding;
  uint8_t source_drive;
  uint8_t main_drive;
  uint8_t mirror_drive;
  uint8_t spare_drive;
  uint8_t mirror_spare_drive;
  uint8_t spare_building;
  uint8_t spare_replaced_drive;
  uint8_t read_err_drive;
  uint16_t hot_plugs;
  uint32_t count;
  uint32_t current_block;
  uint32_t blocks_left_to_rebuild;
  uint32_t reserved_24;
  uint32_t just_check;
  uint32_t consistency_counter;
  uint32_t reserved_36;
  uint32_t start_time;
  uint32_t reserved_44;
  uint64_t large_current_block;
  uint64_t big_blocks_left_to_rebuild;
};
static_assert(sizeof(old_rebuild) == 64);

struct old_unit {
  uint8_t first_bytes[16];  // as in logical_cfg
  uint8_t drive_map[128];
  uint16_t spare_assignment_map[16];
  uint8_t drive_state[old_drive_slots];
  uint16_t replaced_marked_ok_map[16];
  uint16_t operating_system;
  uint16_t reserved_466;
  uint16_t strip_size;
  uint16_t reserved_470;
  uint16_t no_access_yet_zones;
  uint16_t no_write_yet_zones;
  uint8_t num_parity_groups;
  uint8_t drives_per_parity_group;
  uint8_t parity_drive_count;
  uint8_t redundant_path_flags;
  uint64_t blocks_on_volume;
  uint32_t blocks_per_row;
  uint16_t erase;
  uint8_t more_unit_flags;
  uint8_t blk_size_shift_factor;
  uint64_t offset_to_data;
  uint64_t blocks_per_drive;
  uint32_t bytes_per_group;
  uint8_t drive_parameter_table[16];
  uint32_t miscellaneous_unit_flags;
  uint8_t surface_control;
  uint8_t surface_status;
  uint8_t waiting_for_first_write;
  uint8_t days_since_last_sa_pass;
  uint32_t volume_inconsistencies_repaired;
  uint64_t surface_block;
  uint32_t pass_time;
  uint32_t passes;
  uint32_t resets;
  uint32_t blocks_reassigned;
  uint32_t configuration_signature;
  uint8_t scratch_pad[16];
  uint8_t page_83_data[16];
  uint8_t reserved_604[3];
  uint8_t unit_encryption_flags;
  uint32_t split_config_sig;
  uint8_t substitute[old_drive_slots];  // the drive that stands in for each
  uint8_t raid1;
  uint8_t additional_unit_encryption_flags;
  uint8_t reserved_870[2];
  uint64_t progress_data;
  lu_cache_record ris_lu_cache;
  uint8_t reserved_912[64];
};
static_assert(offsetof(old_unit, blocks_on_volume) == 480 && offsetof(old_unit, passes) == 556);
static_assert(offsetof(old_unit, substitute) == 612 && sizeof(old_unit) == 976);

struct old_logical {
  char volume_label[64];
  uint32_t volume_identifier;
  uint8_t reserved[60];
  old_unit cfg;
  old_unit previous;
};
static_assert(sizeof(old_logical) == 2080);

struct old_array {
  uint8_t section_header[32];
  uint32_t reserved_32;
  uint32_t configuration_signature;
  uint32_t updates_since_set_config;
  uint8_t logical_drive_count;
  uint8_t physical_drive_count;
  uint8_t last_unit_in_use;
  uint8_t reserved_47;
  uint8_t global_drive_state[old_drive_slots];
  uint8_t last_failure_reason[old_drive_slots];
  uint8_t reserved_560[256];
  uint8_t expand_unit_count;
  uint8_t expand_running;
  uint8_t reserved_818[6];
  uint8_t expand_unit_queue[ris_unit_slots];
  uint8_t reserved_888[64];
  uint32_t expand_failure_map[2];
  uint8_t reserved_960[120];
  uint16_t remapped_blocks[old_drive_slots];
  uint8_t remap_interrupted;
  uint8_t remap_interrupted_unit;
  uint8_t drive_to_remap;
  uint8_t remap_interrupted_expand_old_unit;
  uint8_t reserved_1596[4];
  uint64_t block_to_remap[8];
  uint64_t block_saved[8];
  uint16_t bad_blocks;
  uint8_t reserved_1730[382];
  uint32_t last_cfg_change_ymd;
  uint32_t last_cfg_change_hms;
  old_rebuild rebuild[4];
  uint8_t reserved_2376[1728];
  old_logical logical[ris_unit_slots];
};
static_assert(offsetof(old_array, remapped_blocks) == 1080 && offsetof(old_array, rebuild) == 2120);

struct old_image {
  ris_drive_header header;  // but its bmic_index is one byte
  uint8_t reserved_52[4096 - sizeof(ris_drive_header)];
  ris_ctlr ctlr;
  uint8_t events[8192];
  old_disk disk;
  old_array array;
};
static_assert(offsetof(old_image, array) == 24576 && offsetof(old_image, array.logical) == 28680);
