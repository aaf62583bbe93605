// The one record through which configuration tools read and change the controller's settings. They
// live where they are used: in the configuration image, in the local NVRAM, and some only in
// memory. The image is saved when a setting in it has changed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "hal_ostrel/misc/nvram/nvram_flag_names.h"
#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

struct reported_timer {
  uint8_t type;  // periodic_timer_type
  uint8_t parameter;
  uint8_t reserved[2];
  le32 minutes;
};

struct ctlr_params {
  uint8_t led_control_field;
  uint8_t validate_command_lists;
  uint8_t reserved_2[3];
  uint8_t misc_cfg_flags;
  le16 max_drive_queue_depth;
  le16 elevator_trend_count;
  uint8_t disable_elevator;
  uint8_t force_scan_complete;  // set only
  uint8_t reserved_12[2];
  uint8_t rebuild_priority;
  uint8_t expand_priority;
  uint8_t reserved_16[2];
  char subsystem_name[64];
  uint8_t reserved_82[32];
  uint8_t bridge_revision;
  uint8_t reserved_115;
  le32 os_specific;
  uint8_t post_prompt_timeout;
  uint8_t auto_drive_slamming;
  uint8_t device_path_selection_method;  // reads as 0
  uint8_t nvram_flags;
  uint8_t cache_nvram_flags;
  uint8_t drive_cfg_flags;
  uint8_t reserved_126[5];
  uint8_t coalesce_max;
  le32 coalesce_delay;
  uint8_t reserved_136[20];
  uint8_t primary_boot_unit_id[16];
  uint8_t secondary_boot_unit_id[16];
  le32 total_structure_length;
  le16 ram_drive_number;
  le16 ram_drive_mb;
  le32 more_cfg_flags;
  le32 more_nvram_flags;
  le16 elevator_setting;
  uint8_t sas_request_fairness_queueing_mode;
  uint8_t ctrlr_mode[16];
  uint8_t os_bootable_drives;
  le32 big_block_bypass_limit;
  le32 rtc_century;
  le32 rtc_year;
  le32 rtc_month;
  le32 rtc_day;
  le32 rtc_hour;
  le32 rtc_minute;
  le32 rtc_second;
  // From here on only the write-verify status, the rate limits and the upper half of the sanitize
  // policy can be set.
  uint8_t dcache_error_handling;
  uint8_t icache_error_handling;
  uint8_t write_verify_status;
  uint8_t connector_max_phy_rate_limit[16];
  uint8_t periodic_timers_cnt;
  le16 periodic_timers_offset;
  uint8_t connector_mode_flags;
  uint8_t sanitize_policy;
  uint8_t reserved_280[6];
  reported_timer periodic_timers[6];
};
static_assert(offsetof(ctlr_params, subsystem_name) == 18);
static_assert(offsetof(ctlr_params, drive_cfg_flags) == 125);
static_assert(offsetof(ctlr_params, primary_boot_unit_id) == 156);
static_assert(offsetof(ctlr_params, more_cfg_flags) == 196);
static_assert(offsetof(ctlr_params, big_block_bypass_limit) == 224);
static_assert(offsetof(ctlr_params, connector_max_phy_rate_limit) == 259);
static_assert(offsetof(ctlr_params, periodic_timers) == 286);
static_assert(sizeof(ctlr_params) == 334);
FIELD_TABLE(ctlr_params, FIELD(led_control_field), FIELD(validate_command_lists),
            FIELD(misc_cfg_flags), FIELD(max_drive_queue_depth), FIELD(elevator_trend_count),
            FIELD(disable_elevator), FIELD(force_scan_complete), FIELD(rebuild_priority),
            FIELD(expand_priority), FIELD(subsystem_name), FIELD(bridge_revision),
            FIELD(os_specific), FIELD(post_prompt_timeout), FIELD(auto_drive_slamming),
            FIELD(device_path_selection_method), FIELD(nvram_flags).bits(nvram_flag_names),
            FIELD(cache_nvram_flags), FIELD(drive_cfg_flags), FIELD(coalesce_max),
            FIELD(coalesce_delay), FIELD(primary_boot_unit_id), FIELD(secondary_boot_unit_id),
            FIELD(total_structure_length), FIELD(ram_drive_number), FIELD(ram_drive_mb),
            FIELD(more_cfg_flags), FIELD(more_nvram_flags), FIELD(elevator_setting),
            FIELD(sas_request_fairness_queueing_mode), FIELD(ctrlr_mode), FIELD(os_bootable_drives),
            FIELD(big_block_bypass_limit), FIELD(rtc_century), FIELD(rtc_year), FIELD(rtc_month),
            FIELD(rtc_day), FIELD(rtc_hour), FIELD(rtc_minute), FIELD(rtc_second),
            FIELD(dcache_error_handling), FIELD(icache_error_handling), FIELD(write_verify_status),
            FIELD(connector_max_phy_rate_limit), FIELD(periodic_timers_cnt), FIELD(sanitize_policy),
            FIELD_AS(periodic_timers[0].minutes, "drive temp poll interval"),
            FIELD_AS(periodic_timers[1].minutes, "predic drive fail poll interval"),
            FIELD_AS(periodic_timers[2].minutes, "ssd drive usage poll interval"),
            FIELD_AS(periodic_timers[3].minutes, "drive wce setting poll interval"),
            FIELD_AS(periodic_timers[4].minutes, "sep status poll interval"),
            FIELD_AS(periodic_timers[5].minutes, "expander status poll interval"));

ctlr_params build_controller_parameter_buffer();

handler_result bmic_sense_ctlr_params(lreq_struct& request);
handler_result bmic_set_ctlr_params(lreq_struct& request);
