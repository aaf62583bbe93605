// The data of the two management commands of the surface analysis.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/base/unit_number.h"
#include "src/cli/print/field_desc.h"
#include "src/pal/device_info.h"

struct surface_settings {
  le16 delay;  // in tenths of a second
  uint8_t parallel_scan_count;
  uint8_t reserved_3;
  le16 surface_scan_period_seconds;  // 0: as it is
  uint8_t reserved_6[506];
};
static_assert(sizeof(surface_settings) == 512);
FIELD_TABLE(surface_settings, FIELD(delay), FIELD(parallel_scan_count),
            FIELD(surface_scan_period_seconds));

// Older tools know so many units; they find them in the front part of the reply.
constexpr uint32_t oldest_unit_limit = 8;
constexpr uint32_t old_unit_limit = 32;

struct surface_reply {
  uint8_t reserved_0[98];
  le16 timer_remaining;
  le16 surface_delay;
  uint8_t reserved_102[128];
  uint8_t oldest_status[oldest_unit_limit];
  uint8_t reserved_238[32];
  le32 old_pass_time[old_unit_limit];
  le32 old_pass_count[old_unit_limit];
  le16 old_resets[old_unit_limit];
  le32 old_blocks_reassigned[old_unit_limit];
  le32 old_current_block[MAX_BMIC_DRIVES];
  uint8_t reserved_846[384];
  uint8_t old_status[old_unit_limit];
  le32 old_inconsistent_sector[old_unit_limit];
  le16 current_volume;
  uint8_t initialization_percent_complete;
  uint8_t reserved_1393;
  le32 status_offset;
  le32 pass_time_offset;
  le32 pass_count_offset;
  le32 resets_offset;
  le32 blocks_reassigned_offset;
  le32 inconsistent_sector_offset;
  le32 current_block_offset;
  le32 length;
  le16 units;
  le16 drives;
  le32 arrays_offset;
  le32 volume_inconsistencies_offset;
  le32 drive_inconsistencies_offset;
  le32 progress_offset;
  uint8_t max_parallel_scan_limit;
  uint8_t current_parallel_scan_limit;
  le16 current_surface_scan_period;
  le32 initial_hours_offset;
  le32 hours_offset;
  le16 extended_status[unit_count];
  le32 extended_pass_time[unit_count];
  le32 extended_pass_count[unit_count];
  le16 extended_controller_resets[unit_count];
  le32 extended_blocks_reassigned[unit_count];
  le64 extended_inconsistent_sector[unit_count];
  le64 extended_current_block[MAX_BMIC_DRIVES];
  le32 volume_inconsistencies_repaired[unit_count];
  le32 drive_inconsistencies_repaired[MAX_BMIC_DRIVES];
  uint8_t progress[unit_count];
  le32 initial_hours_until_next_scan[unit_count];
  le32 hours_until_next_scan[unit_count];
};
static_assert(offsetof(surface_reply, old_pass_time) == 270);
static_assert(offsetof(surface_reply, old_status) == 1230);
static_assert(offsetof(surface_reply, length) == 1422);
static_assert(offsetof(surface_reply, extended_status) == 1458);
static_assert(offsetof(surface_reply, progress) == 3634);
static_assert(sizeof(surface_reply) == 4210);
FIELD_TABLE(surface_reply, FIELD(timer_remaining), FIELD(surface_delay), FIELD(current_volume),
            FIELD(initialization_percent_complete), FIELD(max_parallel_scan_limit),
            FIELD(current_parallel_scan_limit), FIELD(current_surface_scan_period),
            FIELD_AS(extended_status, "extended_s.a.-status"),
            FIELD_AS(extended_pass_time, "extended_s.a.-pass_time"),
            FIELD_AS(extended_pass_count, "extended_s.a.-pass_count"),
            FIELD(extended_controller_resets), FIELD(extended_blocks_reassigned),
            FIELD(extended_inconsistent_sector), FIELD(extended_current_block),
            FIELD(volume_inconsistencies_repaired), FIELD(drive_inconsistencies_repaired),
            FIELD(progress), FIELD(initial_hours_until_next_scan), FIELD(hours_until_next_scan));
