// The management commands that set and report the cache's configuration.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

// What SET_CACHE brings, and what the reply to SENSE_CACHE begins with.
struct cache_config_header {
  le32 disabled_units;  // the first 32; only reported
  le16 mbytes_for_read_cache;
  le16 mbytes_for_write_cache;
  uint8_t disable_flag;
  le16 disabled_map_offset;  // 0: there is none
  le16 failure_map_offset;
  le16 reserved_13;
  uint8_t cache_cfg_flags;
  le32 total_length;
  le16 units_in_maps;
  le16 reserved_22;
  le32 structure_length;  // says which of the two flag fields count
  le32 more_cache_cfg_flags;
};
// The fields before it take 4 + 2 + 2 + 1 + 2 + 2 + 2 = 15 bytes. This holds only while the le
// types need no alignment; padding would shift all that follows.
static_assert(offsetof(cache_config_header, cache_cfg_flags) == 15);
static_assert(sizeof(cache_config_header) == 32);
FIELD_TABLE(cache_config_header, FIELD(mbytes_for_read_cache), FIELD(mbytes_for_write_cache),
            FIELD(disable_flag), FIELD(cache_cfg_flags), FIELD(more_cache_cfg_flags));

struct sense_cache_error {
  le32 address;
  le32 transfer_count;
};
FIELD_TABLE(sense_cache_error, FIELD(address), FIELD(transfer_count));

// The layout is what the host receives, so fields can't be moved or resized. Names such as
// reserved_144 and constant_215 give the byte offset, which helps to check a change.
struct sense_cache_reply {
  cache_config_header config;
  le32 status;  // cache_status_bit
  le16 disable_code;
  le16 total_memory;  // MiB, as all sizes here
  le16 battery_count;
  le16 good_battery_count;
  le16 read_errors;
  le16 write_errors;
  // Twelve entries of 8 bytes fill the offsets 48 to 143.
  sense_cache_error error_log[12];
  uint8_t reserved_144[64];
  le16 backend_fault;
  uint8_t board_present;
  le32 failed_units;  // the first 32
  // This and constant_217 get their values when the reply is constructed. Zeroing the whole
  // structure afterwards would lose them.
  uint8_t constant_215 = 12;
  uint8_t nvram_load_status;
  uint8_t constant_217 = 10;
  le16 read_region_memory;
  uint8_t reserved_220;
  uint8_t cache_hw_rev;
  le16 module_memory;
  uint8_t reserved_224[4];
  le16 backup_power_ready;
  uint8_t cache_support_flags;
  uint8_t reserved_231;
  uint8_t backup_power_status[11];
  uint8_t gb_status[8];
  uint8_t reserved_251[5];
  uint8_t required_backup_power_type;
  le32 module_words[2];
  le32 dirty_queue_length;
  // Two words of 32 bits have room for 64 units, while disabled_units in the header has it for 32.
  // The same goes for the failure map and failed_units.
  le32 extended_cache_disabled_unit_map[2];
  le32 extended_cache_failure_map[2];
  uint8_t reserved_285[8];
};
static_assert(offsetof(sense_cache_reply, backend_fault) == 208);
static_assert(offsetof(sense_cache_reply, cache_support_flags) == 230);
static_assert(offsetof(sense_cache_reply, required_backup_power_type) == 256);
static_assert(offsetof(sense_cache_reply, extended_cache_disabled_unit_map) == 269);
// The failure map ends at offset 285, and the 8 reserved bytes bring the total to 293. The asserts
// before this one locate a shift more closely.
static_assert(sizeof(sense_cache_reply) == 293);
FIELD_TABLE(sense_cache_reply, FIELD(config), FIELD(status), FIELD(disable_code),
            FIELD(total_memory), FIELD(battery_count), FIELD(good_battery_count),
            FIELD(read_errors), FIELD(write_errors), FIELD(error_log), FIELD(board_present),
            FIELD(cache_hw_rev), FIELD(cache_support_flags), FIELD(backup_power_status),
            FIELD(gb_status), FIELD(required_backup_power_type), FIELD(dirty_queue_length),
            FIELD(extended_cache_disabled_unit_map), FIELD(extended_cache_failure_map));

handler_result bmic_set_cache(lreq_struct& request);
handler_result bmic_sense_cache(lreq_struct& request);

// In lines; what lies outside 1 to 65 becomes 65. The local NVRAM keeps it.
void set_big_block_bypass_limit(uint64_t limit);
