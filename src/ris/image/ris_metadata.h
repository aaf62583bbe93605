// The layout of the configuration image. It is the same in memory and on the drives, but for the
// byte order of four fields of its header.
//
// From the first release on, the stored image is a promise: no field moves or changes its meaning.
// One that has no task any more becomes reserved, and a new one takes the place of reserved bytes.
// Firmware that doesn't know it leaves those blank, or as they were.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/base/interlocked.h"
#include "src/bkgnd/rebuild.h"
#include "src/cli/print/field_desc.h"
#include "src/drive/common/reserved_area.h"
#include "src/event/event_log.h"
#include "src/ris/logical_cfg.h"

constexpr uint32_t ris_image_bytes = 0xAA000;
constexpr uint32_t ris_image_sectors = ris_image_bytes / 512;
constexpr uint16_t ris_version = 280;  // of this layout; lower ones are converted when read
inline constexpr char ris_signature[8] = {'K', 'R', 'T', 'S', '_', 'R', 'I', 'S'};

constexpr uint32_t max_configured_units = 14;  // only units 0 to 13 may be configured
constexpr uint32_t ris_unit_slots = 64;
constexpr uint32_t ris_logical_entries = 255;
constexpr uint32_t ris_box_count = 16;

// Where a reader looks for a copy, in this order.
inline constexpr uint32_t ris_copy_sectors[] = {reserved_image_first, reserved_image_old_second,
                                                reserved_image_second};
static_assert(reserved_image_second == reserved_image_first + ris_image_sectors);

// The identity of a drive: a hash of its drive_key_name. All zero: none.
struct driveid {
  uint32_t word[4];
  bool operator==(const driveid&) const = default;
};
FIELD_TABLE(driveid, FIELD_AS(word, "driveid"));

// In memory the numbers are the host's; on a drive some are big-endian: ris_stored_header.
struct ris_header {
  uint32_t crc;  // of the bytes from offset_to_crc up to valid_length
  char signature[8];
  uint16_t version;
  uint16_t size_in_blks;
  uint32_t update_counter;
  uint32_t valid_length;
  uint8_t inactive_spare_drive;  // 1: an idle spare's copy, which elects no configuration
  uint8_t reserved[7];
};
FIELD_TABLE(ris_header, FIELD(crc), FIELD(signature), FIELD(version), FIELD(size_in_blks),
            FIELD(update_counter), FIELD(valid_length), FIELD(inactive_spare_drive));

// std::bit_cast turns a ris_header that came from a drive into this, and back.
struct ris_stored_header {
  be32 crc;
  char signature[8];
  be16 version;
  le16 size_in_blks;
  be32 update_counter;
  be32 valid_length;
  uint8_t inactive_spare_drive;
  uint8_t reserved[7];
};
static_assert(sizeof(ris_header) == 32 && sizeof(ris_stored_header) == 32);

// The part of a copy that differs from drive to drive. The CRC does not cover it.
struct ris_drive_header {
  uint16_t bmic_index;  // of the drive that carries this copy
  uint16_t offset_to_crc;
  ris_header header;
  driveid driveid_hash;
};
static_assert(offsetof(ris_drive_header, driveid_hash) == 36 && sizeof(ris_drive_header) == 52);
FIELD_TABLE(ris_drive_header, FIELD(bmic_index), FIELD(offset_to_crc), FIELD(header),
            FIELD(driveid_hash));

// Bits of the cache record's cache_status.
enum ris_cache_status : uint8_t {
  cache_status_configured = 0x01,
  cache_status_permanently_disabled = 0x02,
  cache_status_lacks_backup_power = 0x04,  // the write cache is held back
  cache_status_configure_while_disabled = 0x08,
};

// Bits of cache_cfg_flags.
enum cache_cfg_flag : uint8_t {
  cache_cfg_no_backup_power_needed = 0x02,  // for write caching; FUA writes then go through
  cache_cfg_no_sequential_write_bypass = 0x04,
  cache_cfg_write_through_when_full = 0x08,
  cache_cfg_read_ahead_of_large_reads = 0x10,
  cache_cfg_no_partial_write_mode = 0x20,
  cache_cfg_always_partial_write_mode = 0x40,
  cache_cfg_post_only_sequential_writes = 0x80,
};

// Bits of more_cache_cfg_flags.
enum more_cache_cfg_flag : uint32_t {
  cache_cfg_no_cursor_rewind_after_flush = 0x0001,
  cache_cfg_cursor_rewind_at_all_levels = 0x0002,
  cache_cfg_flush_to_saturated_drives = 0x0004,
  cache_cfg_abandon_flush_at_stripe_lock = 0x0008,
  cache_cfg_end_flush_at_full_stripe = 0x0010,
  cache_cfg_flush_young_lines = 0x0020,
  cache_cfg_no_sorting = 0x0040,
  cache_cfg_cursor_follows_gathered_lines = 0x0100,
  cache_cfg_flush_only_for_space = 0x0400,
  cache_cfg_no_flush_reads = 0x0800,
  cache_cfg_no_write_share_per_unit = 0x1000,
  cache_cfg_no_filler_lines = 0x2000,
  cache_cfg_no_stripe_lock_check = 0x4000,
};

struct ris_cache_error {
  uint32_t address;
  uint32_t transfer_count;
};
FIELD_TABLE(ris_cache_error, FIELD(address), FIELD(transfer_count));

// Stored here; the cache gives it its meaning.
struct ris_ctlr_cache {
  uint16_t total_memory;
  uint16_t non_battery_backed_memory;
  uint16_t posted_write_memory;
  uint16_t read_cache_memory;
  uint16_t parity_read_errors;
  uint16_t parity_write_errors;
  uint8_t cache_status;  // ris_cache_status bits
  uint8_t perm_disable_code;
  uint8_t reserved_14;
  interlocked<uint8_t> cache_cfg_flags;
  ris_cache_error error_log[12];
  interlocked<uint32_t> more_cache_cfg_flags;
  uint32_t logical_drive_disable_map[8];  // by unit: the cache is off for it
  uint32_t cache_failure_map[8];          // by unit: it lost cached data
  uint8_t reserved_180[332];
};
static_assert(offsetof(ris_ctlr_cache, more_cache_cfg_flags) == 112);
static_assert(sizeof(ris_ctlr_cache) == 512);
FIELD_TABLE(ris_ctlr_cache, FIELD(total_memory), FIELD(non_battery_backed_memory),
            FIELD(posted_write_memory), FIELD(read_cache_memory), FIELD(parity_read_errors),
            FIELD(parity_write_errors), FIELD(cache_status), FIELD(perm_disable_code),
            FIELD(cache_cfg_flags), FIELD(error_log), FIELD(more_cache_cfg_flags),
            FIELD(logical_drive_disable_map), FIELD(cache_failure_map));

// Bits of drive_cfg_flags.
enum drive_cfg_flag : uint8_t {
  drive_cfg_write_caches_on = 0x01,
  // SENSE_CTLR_PARAMS has it set during a data retention test, too.
  drive_cfg_retention_test = 0x02,
  drive_cfg_transformation_skips_no_zones = 0x04,
  drive_cfg_rebuild_skips_no_zones = 0x08,
  drive_cfg_zones_by_writes = 0x10,  // a zone that was only read counts as unused
  drive_cfg_write_caches_off = 0x20,
  drive_cfg_predictive_failure_fails_drive = 0x40,
  drive_cfg_spares_for_predictive_failures = 0x80,  // and RAID 0 units may have spares
};
// Zones that nobody has written since the unit was made may hold data all the same: somebody may
// have deleted the unit by mistake, and made it again. So none is skipped unless somebody wants it.
constexpr uint8_t drive_cfg_skips_no_zones =
    drive_cfg_rebuild_skips_no_zones | drive_cfg_transformation_skips_no_zones;

// Bits of misc_cfg_flags, here and in IoPathVars.
enum misc_cfg_flag : uint8_t {
  misc_cfg_degraded_whole_row_reads = 0x08,
  misc_cfg_report_mirror_inconsistencies = 0x10,
  misc_cfg_no_parity_inconsistency_events = 0x20,
  misc_cfg_buffer_mirror_writes = 0x40,
};

// In ris_migration_flags.
constexpr uint8_t ris_migration_pending = 0x07;  // work that is due when the copy is validated
constexpr uint8_t ris_skips_zones_by_intention = 0x80;  // other firmware skips them unasked

struct ris_ctlr {
  uint8_t section_header[32];
  char subsys_name[64];
  char ctlr_serial_num[16];
  uint8_t led_control_field;
  uint8_t disable_elevator;
  uint8_t validate_command_list;
  uint8_t auto_drive_slamming;
  uint16_t max_drive_queue_depth;
  uint16_t elevator_trend_count;
  uint16_t reserved_120;
  interlocked<uint16_t> performance_time_delay;  // minutes between monitoring passes; 0: none
  interlocked<uint8_t> drive_cfg_flags;
  uint8_t post_prompt_timeout;
  interlocked<uint8_t> rebuild_priority;
  interlocked<uint8_t> expand_priority;
  uint8_t reserved_128;
  uint8_t dev_path_sel_method;
  interlocked<uint8_t> misc_cfg_flags;
  uint8_t ris_migration_flags;
  interlocked<uint32_t> surface_time_delay;  // in tenths of a second; 0: no surface analysis
  uint32_t os_specific;
  uint32_t ctlr_pci_id;
  uint16_t ctlr_fw_version;  // major * 100 + minor
  uint16_t ctlr_fw_build_num;
  uint32_t more_cfg_flags;  // manual_rebuild_mode
  uint16_t elevator_settings;
  uint8_t parallel_surface_scan_limit;
  uint8_t reserved_155[357];
  ris_ctlr_cache cache;
  uint8_t reserved_1024[3072];
};
static_assert(offsetof(ris_ctlr, drive_cfg_flags) == 124);
static_assert(offsetof(ris_ctlr, surface_time_delay) == 132);
static_assert(offsetof(ris_ctlr, cache) == 512 && sizeof(ris_ctlr) == 4096);
FIELD_TABLE(ris_ctlr, FIELD(subsys_name), FIELD(ctlr_serial_num), FIELD(led_control_field),
            FIELD(disable_elevator), FIELD(validate_command_list), FIELD(auto_drive_slamming),
            FIELD(max_drive_queue_depth), FIELD(elevator_trend_count),
            FIELD(performance_time_delay), FIELD(drive_cfg_flags), FIELD(post_prompt_timeout),
            FIELD(rebuild_priority), FIELD(expand_priority), FIELD(dev_path_sel_method),
            FIELD(misc_cfg_flags), FIELD(ris_migration_flags), FIELD(surface_time_delay),
            FIELD(os_specific), FIELD(ctlr_pci_id), FIELD(ctlr_fw_version),
            FIELD(ctlr_fw_build_num), FIELD(more_cfg_flags), FIELD(elevator_settings),
            FIELD(parallel_surface_scan_limit), FIELD(cache));

enum ris_device_flag : uint8_t {
  ris_device_disk_present = 0x01,
  ris_device_other_present = 0x02,
  ris_device_configured = 0x04,  // member, old member or spare of some unit
  ris_device_spare = 0x08,
};

struct ris_device {
  uint8_t identity[20];  // a disk's serial number; of another device its world-wide name
  uint8_t device_type;
  uint8_t box_index;
  uint8_t phys_bay_in_box;
  uint8_t flags;
  uint8_t reserved[4];
};
static_assert(sizeof(ris_device) == 28);
FIELD_TABLE(ris_device, FIELD(identity).as_block(), FIELD(device_type), FIELD(box_index),
            FIELD(phys_bay_in_box), FIELD(flags));

enum ris_box_flag : uint8_t {
  ris_box_present = 0x01,
  ris_box_external = 0x02,
  ris_box_missing = 0x04,           // configured, but not found by the last load
  ris_box_address_reported = 0x08,  // sas_address is the expander's own word, big-endian
};

struct ris_box {
  uint8_t sas_address[8];  // of the box's expander, or zero
  uint8_t protocol;
  uint8_t reserved_9;
  char connector_name[2];
  uint16_t starting_drive_index;
  uint8_t box_on_port;
  uint8_t flags;
  uint8_t num_drive_entries;
  uint8_t reserved_17[7];
};
static_assert(sizeof(ris_box) == 24);
FIELD_TABLE(ris_box, FIELD(sas_address).as_block(), FIELD(protocol), FIELD(connector_name),
            FIELD(starting_drive_index), FIELD(box_on_port), FIELD(flags),
            FIELD(num_drive_entries));

// Who had a unit's newest data when it last served (src/ris/state/data_holders.h). A disk is known
// by a digest of its serial number; 0: it has none.
struct ris_data_holders {
  uint32_t members_with_data;  // a bit for each position
  uint32_t held_by_spares;     // those whose data a spare had
  uint32_t changed_at;         // the count of saves
  uint16_t reserved;
  uint16_t names_a_clone;          // in place of the disk that the unit last served with
  uint32_t disk[MAX_BMIC_DRIVES];  // by position: a member, or the spare that stood in for it
};

// By their CRCs, the images before this one that a drive may have. A write that fails may land all
// the same.
struct ris_earlier_images {
  uint32_t taken;        // the last one
  uint32_t refused[11];  // since then: the first ones and the latest
};

struct ris_disk {
  uint8_t header[32];
  ris_device device[image_drive_slots];
  uint16_t erase[image_drive_slots];
  interlocked<uint16_t>
      global_spare_map[image_drive_slots];  // the drive that stands in; itself when none
  ris_box box[ris_box_count];
  ris_data_holders data_holders[max_configured_units];  // by unit
  uint32_t data_holders_saved_at;                       // the last save by firmware that keeps them
  ris_earlier_images earlier_images[MAX_BMIC_DRIVES];   // by drive
  uint8_t reserved[124];
};
static_assert(offsetof(ris_disk, global_spare_map) == 30752 && offsetof(ris_disk, box) == 32800);
static_assert(offsetof(ris_disk, data_holders) == 33184);
static_assert(offsetof(ris_disk, earlier_images) == 35204);
static_assert(sizeof(ris_disk) == 36864);
FIELD_TABLE(ris_disk, FIELD(header).as_block(), FIELD(device).shown_as(field_display::drives),
            FIELD(erase).drives_except(0),
            FIELD(global_spare_map).shown_as(field_display::drives_except_index), FIELD(box));

constexpr uint32_t driveid_slot_count = 2048;  // slot 0 is never used

struct ris_driveid_header {
  char signature[8];
  uint32_t version;
  uint32_t valid_bytes;
  uint32_t id_count;  // occupied slots
  uint32_t unit_count;
  uint32_t max_ids;
  uint32_t max_units;
  uint32_t allocated_bytes;
  uint8_t reserved[28];
};
static_assert(sizeof(ris_driveid_header) == 64);
FIELD_TABLE(ris_driveid_header, FIELD(signature), FIELD(version),
            FIELD_AS(valid_bytes, "valid bytes"), FIELD_AS(id_count, "# ids"),
            FIELD_AS(unit_count, "# units"), FIELD_AS(max_ids, "Max ids"),
            FIELD_AS(max_units, "Max units"), FIELD_AS(allocated_bytes, "allocated Bytes"));

struct ris_driveid {
  uint8_t section_header[32];
  ris_driveid_header header;
  driveid slot[driveid_slot_count];
  uint8_t reserved[4000];
};
static_assert(offsetof(ris_driveid, slot) == 96 && sizeof(ris_driveid) == 0x9000);

// A block repair that a power cut must not leave half done.
struct ris_remap {
  // Both name the bad blocks, but in different orders: `block_to_remap` is ascending, as REASSIGN
  // BLOCKS wants it; `block_saved` is in the order in which they were found, since the data of its
  // entry n is in the drive's saved copy n. All ones there: no data to restore.
  uint64_t block_to_remap[8];
  uint64_t block_saved[8];
  uint16_t remapped_blocks[image_drive_slots];  // by drive
  uint16_t drive_to_remap;
  uint16_t bad_blocks;
  uint8_t remap_interrupted;
  uint8_t remap_interrupted_unit;
  uint8_t remap_interrupted_expand_old_unit;
  uint8_t reserved;
};
static_assert(offsetof(ris_remap, drive_to_remap) == 2176 && sizeof(ris_remap) == 2184);
FIELD_TABLE(ris_remap, FIELD(block_to_remap), FIELD(block_saved),
            FIELD(remapped_blocks).shown_as(field_display::drives), FIELD(drive_to_remap),
            FIELD(bad_blocks), FIELD(remap_interrupted), FIELD(remap_interrupted_unit),
            FIELD(remap_interrupted_expand_old_unit));

struct ris_expand {
  uint8_t expand_failure_reason;
  uint8_t direction_up;
  uint8_t reserved_2[2];
  uint32_t iteration_block_count;
  uint8_t reserved_8[24];
};
FIELD_TABLE(ris_expand, FIELD(expand_failure_reason), FIELD(direction_up),
            FIELD(iteration_block_count));

constexpr uint32_t deleted_volume_identifier = 0xFFFFFFFF;
constexpr uint8_t no_old_cfg = ris_unit_slots;

struct ris_logical {
  char volume_label[64];
  uint32_t volume_identifier;
  ris_expand expand;
  uint8_t logical_old_cfg_index;  // its layout before a transformation, or no_old_cfg
  uint8_t reserved[27];
  logical_cfg cfg;
};
static_assert(offsetof(ris_logical, logical_old_cfg_index) == 100);
static_assert(offsetof(ris_logical, cfg) == 128 && sizeof(ris_logical) == 1904);
FIELD_TABLE(ris_logical, FIELD(volume_label), FIELD(volume_identifier), FIELD(expand),
            FIELD(logical_old_cfg_index), FIELD(cfg));

struct ris_array {
  uint8_t section_header[32];
  uint32_t configuration_signature;   // local NVRAM keeps it, too
  uint32_t updates_since_set_config;  // counts the saves
  ris_remap remap;
  uint32_t last_cfg_change_ymd;
  uint32_t last_cfg_change_hms;
  uint32_t expand_failure_map[8];                  // by unit
  uint8_t global_drive_state[image_drive_slots];   // drive_state, across the units
  uint8_t last_failure_reason[image_drive_slots];  // failure_reason
  uint8_t expand_unit_queue[ris_unit_slots];
  uint8_t expand_unit_count;
  uint8_t expand_running;
  uint8_t logical_drive_count;
  uint8_t last_unit_in_use;
  uint16_t physical_drive_count;
  uint16_t bmic_index_of_missing_drive;
  rebuild_record rebuild[4];
  logical_cfg logical_old_cfg[ris_unit_slots];
  ris_logical logical[ris_logical_entries];
  uint8_t reserved[2384];
};
static_assert(offsetof(ris_array, global_drive_state) == 2264);
static_assert(offsetof(ris_array, rebuild) == 4384 && offsetof(ris_array, logical) == 118304);
// The units are listed apart, and only those in use.
FIELD_TABLE(ris_array, FIELD(configuration_signature), FIELD(updates_since_set_config),
            FIELD(remap), FIELD(last_cfg_change_ymd), FIELD(last_cfg_change_hms),
            FIELD(expand_failure_map), FIELD(global_drive_state).shown_as(field_display::drives),
            FIELD(last_failure_reason).shown_as(field_display::drives), FIELD(expand_unit_queue),
            FIELD(expand_unit_count), FIELD(expand_running), FIELD(logical_drive_count),
            FIELD(last_unit_in_use), FIELD(physical_drive_count),
            FIELD(bmic_index_of_missing_drive), FIELD(rebuild), FIELD(logical_old_cfg).hide(),
            FIELD(logical).hide());

struct ris_metadata {
  ris_drive_header header;
  uint8_t reserved_52[4096 - sizeof(ris_drive_header)];
  ris_ctlr ctlr;
  event_log_section events;
  uint8_t reserved_events[8192 - sizeof(event_log_section)];
  ris_disk disk;
  ris_driveid drive_ids;
  ris_array array;
};
static_assert(offsetof(ris_metadata, ctlr) == 4096 && offsetof(ris_metadata, events) == 8192);
static_assert(offsetof(ris_metadata, disk) == 16384 && offsetof(ris_metadata, drive_ids) == 53248);
static_assert(offsetof(ris_metadata, array) == 90112);
static_assert(offsetof(ris_metadata, array.logical) == 208416);
static_assert(sizeof(ris_metadata) == ris_image_bytes);
FIELD_TABLE(ris_metadata, FIELD(header), FIELD(ctlr), FIELD(disk), FIELD(array));

// The bytes that count in an image whose highest unit is this one.
constexpr uint32_t ris_valid_length(uint32_t last_unit_in_use) {
  const uint32_t entries =
      last_unit_in_use < ris_unit_slots ? last_unit_in_use + 1 : ris_unit_slots;
  return static_cast<uint32_t>(offsetof(ris_metadata, array.logical) +
                               entries * sizeof(ris_logical));
}
constexpr uint32_t ris_longest_valid_length = ris_valid_length(ris_unit_slots);
constexpr uint32_t ris_idle_spare_length = offsetof(ris_metadata, ctlr);
static_assert(ris_valid_length(0) == 210320 && ris_longest_valid_length == 330272);
