// ID_PHYS_DRIVE: who a drive is, where it sits, how it is linked and how it does.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

constexpr uint32_t reported_phys = 256;
constexpr uint32_t reported_ports = 8;

struct id_phys_drive_connectors {
  uint8_t mode;      // connector_mode
  uint8_t index[4];  // by path; no_port: none
};
FIELD_TABLE(id_phys_drive_connectors, FIELD(mode), FIELD(index));

enum id_more_flag : uint8_t {
  id_predicts_failure = 0x02,
  id_predicted_failure_since_power = 0x08,
  id_on_external_connector = 0x10,
  id_configured = 0x20,
  id_used_as_spare = 0x40,
  id_write_cache_was_on = 0x80,
};
inline constexpr bit_name id_more_flag_names[] = {
    {"Smart supported", 0x01},
    {"Smart enabled", 0x04},
    {"Smart Errors", id_predicts_failure},
    {"Smart since power", id_predicted_failure_since_power},
    {"On a External Connector", id_on_external_connector},
    {"Configured", id_configured},
    {"Used as Spare", id_used_as_spare},
    {"Write Cache was enabled", id_write_cache_was_on},
};

enum id_yet_more_flag : uint8_t {
  id_non_redundant = 0x20,
  id_write_cache_is_on = 0x40,
  id_write_cache_changeable = 0x80,
};
inline constexpr bit_name id_yet_more_flag_names[] = {
    {"Non-Redundant", id_non_redundant},
    {"Write cache is enabled", id_write_cache_is_on},
    {"Write cache is changeable", id_write_cache_changeable},
};

enum id_even_more_flag : uint8_t {
  id_overheated = 0x08,
  id_phy_to_phy_support = 0x10,
  id_ncq_supported = 0x40,
  id_ncq_enabled = 0x80,
};
inline constexpr bit_name id_even_more_flag_names[] = {
    {"Drive is over heated", id_overheated},
    {"Phy to phy support", id_phy_to_phy_support},
    {"NCQ Supported", id_ncq_supported},
    {"NCQ Enabled", id_ncq_enabled},
};

enum id_extra_flag : uint16_t {
  id_previously_overheated = 1 << 1,
  id_bad_firmware = 1 << 2,
  id_offline = 1 << 3,
  id_ssd = 1 << 5,
  id_first_with_bad_firmware = 1 << 7,
  id_spun_down = 1 << 8,
  id_worn_out = 1 << 9,
  id_reports_wear = 1 << 10,
  id_rapid_parity = 1 << 14,
  id_immediate_firmware_update = 1 << 15,
};
inline constexpr bit_name id_extra_flag_names[] = {
    {"Drive was previously over heated", id_previously_overheated},
    {"Bad firmware version", id_bad_firmware},
    {"Drive is offline", id_offline},
    {"SSD Device", id_ssd},
    {"Lowest-numbered drive of this model that has bad firmware (for HostInit)",
     id_first_with_bad_firmware},
    {"Drive is spun down for power conservation", id_spun_down},
    {"Drive has reported a SMART error, indicating it has reached 0% (Gas Gauge)", id_worn_out},
    {"Drive supports reporting percent used and power on hours (Gas Gauge)", id_reports_wear},
    {"Drive is capable of performing Rapid Parity Initialization using high-speed commands such as "
     "Write Same, Unmap, or Trim.",
     id_rapid_parity},
    {"Drive supports Immediate mode disk drive firmware updates", id_immediate_firmware_update},
};

enum id_miscellaneous_flag : uint32_t {
  id_write_buffer_mode_d = 1 << 3,
  id_write_buffer_mode_e = 1 << 4,
  id_write_buffer_mode_7 = 1 << 5,
  id_write_buffer_mode_5 = 1 << 6,
  id_in_hba_mode = 1 << 8,
  id_boots_as_primary = 1 << 9,
  id_boots_as_secondary = 1 << 10,
  id_zoned_host_aware = 1 << 11,
  id_zoned_host_managed = 1 << 12,
  id_zoned_drive_managed = 1 << 13,
  id_exposed_to_host = 1 << 14,
  id_on_boot_connector = 1 << 15,
};
inline constexpr bit_name id_miscellaneous_flag_names[] = {
    {"This drive supports Write Buffer mode D for drive microcode download",
     id_write_buffer_mode_d},
    {"This drive supports Write Buffer mode E for drive microcode download",
     id_write_buffer_mode_e},
    {"This drive supports Write Buffer mode 7 for drive microcode download",
     id_write_buffer_mode_7},
    {"This drive supports Write Buffer mode 5 for drive microcode download",
     id_write_buffer_mode_5},
    {"This drive is in HBA mode, if not set then it's in RAID mode", id_in_hba_mode},
    {"This drive is targeted to be a bootable HBA device - primary", id_boots_as_primary},
    {"This drive is targeted to be a bootable HBA device - secondary", id_boots_as_secondary},
    {"This drive is a host aware SMR zoned block device", id_zoned_host_aware},
    {"This drive is a host managed SMR zoned block device", id_zoned_host_managed},
    {"This drive is a drive managed SMR zoned block device", id_zoned_drive_managed},
    {"This device is exposed to the host", id_exposed_to_host},
    {"This drive is connected to a boot connector", id_on_boot_connector},
};

// In the lists by phy only the first `phy_count` elements count.
struct id_phys_drive_reply {
  uint8_t scsi_bus;
  uint8_t scsi_id;
  le16 block_size_in_bytes;
  le32 blocks;  // all ones when it doesn't fit
  le32 blocks_in_32_mib;
  char vendor[8];
  char model[32];
  char serial_number[40];
  char firmware_revision[8];
  uint8_t inquiry_support_bits;
  uint8_t mp_supported;
  uint8_t last_failure_reason;   // failure_reason
  uint8_t physical_drive_flags;  // 1: a drive, 2: another device, 0: nothing there
  uint8_t more_flags;            // id_more_flag, and drive_smart_flag
  uint8_t scsi_lun;
  uint8_t yet_more_flags;                           // id_yet_more_flag
  uint8_t even_more_flags = id_phy_to_phy_support;  // id_even_more_flag
  le32 spi_speed_rules;
  char box_connector_name_kr[2];
  uint8_t phys_box_on_port;
  uint8_t phys_bay_in_box;
  le32 rpm;
  uint8_t drive_type;  // device_type
  uint8_t sata_version;
  le64 total_blocks;
  le64 ris_starting_lba;
  le32 ris_size;  // blocks
  uint8_t WWID[20];
  le64 controller_phy_map;
  uint8_t reserved_170[24];
  le16 phy_count;
  uint8_t phy_connected_device_type[reported_phys];
  uint8_t phy_to_drive_bay_number[reported_phys];
  le16 phy_to_device_index[reported_phys];
  uint8_t box_index;
  uint8_t drive_support_codes;
  le16 extra_flags;  // id_extra_flag
  uint8_t negotiated_logical_link_rate[reported_phys];
  uint8_t phy_to_phy_map[reported_phys];
  uint8_t path_present_map;
  uint8_t path_failure_map;
  uint8_t active_path_number;
  char alt_paths_connector_names[reported_ports][2];
  uint8_t alt_paths_phys_box_on_port[reported_ports];
  uint8_t multi_lun_device_lun_count;
  char min_firmware_revision[8];
  uint8_t inquiry_unique[20];
  uint8_t temperature_current;
  uint8_t temperature_threshold;
  uint8_t temperature_maximum;
  uint8_t phys_block_size_shift_factor;
  le16 current_qdepth_limit;
  uint8_t reserved_1798[60];
  le16 power_on_hours;
  le16 percent_endurance_used;
  uint8_t drive_authentication;
  uint8_t yarrow_carrier_authentication;
  uint8_t yarrow_carrier_app_fw_version;
  uint8_t yarrow_carrier_bl_fw_version;
  uint8_t sanitize_support_flags;
  uint8_t drive_key_flags;
  char drive_key_name[64];
  le32 miscellaneous_drive_flags;  // id_miscellaneous_flag
  le16 drive_dek_index;
  le16 hba_drive_encryption_flags;
  le16 max_overwrite_time;
  le16 max_block_erase_time;
  le16 max_crypto_erase_time;
  id_phys_drive_connectors connector_info;
  char connector_name[reported_ports][8];
  uint8_t page_83_identifier[16];
  uint8_t maximum_link_rate[reported_phys];
  uint8_t negotiated_physical_link_rate[reported_phys];
  char box_connector_name[8];
  uint8_t active_connector_map;
  uint8_t drive_sanitize_policy_status;
  uint8_t connector_map;
  le32 drive_feature_flags;
  uint8_t reserved_2558[2];
};
static_assert(offsetof(id_phys_drive_reply, physical_drive_flags) == 103);
static_assert(offsetof(id_phys_drive_reply, ris_starting_lba) == 130);
static_assert(offsetof(id_phys_drive_reply, phy_to_device_index) == 708);
static_assert(offsetof(id_phys_drive_reply, path_present_map) == 1736);
static_assert(offsetof(id_phys_drive_reply, temperature_current) == 1792);
static_assert(offsetof(id_phys_drive_reply, miscellaneous_drive_flags) == 1932);
static_assert(offsetof(id_phys_drive_reply, connector_info) == 1946);
static_assert(offsetof(id_phys_drive_reply, box_connector_name) == 2543);
static_assert(sizeof(id_phys_drive_reply) == 2560);
FIELD_TABLE(
    id_phys_drive_reply, FIELD(scsi_bus), FIELD(scsi_id), FIELD(block_size_in_bytes), FIELD(blocks),
    FIELD(vendor), FIELD(model), FIELD(serial_number), FIELD(firmware_revision),
    FIELD(inquiry_support_bits), FIELD(mp_supported), FIELD(last_failure_reason),
    FIELD(physical_drive_flags), FIELD(more_flags).bits(id_more_flag_names), FIELD(scsi_lun),
    FIELD(yet_more_flags).bits(id_yet_more_flag_names),
    FIELD(even_more_flags).bits(id_even_more_flag_names), FIELD(spi_speed_rules),
    FIELD(box_connector_name_kr), FIELD(phys_box_on_port), FIELD(phys_bay_in_box), FIELD(rpm),
    FIELD(drive_type), FIELD(sata_version), FIELD(total_blocks), FIELD(ris_starting_lba),
    FIELD(ris_size), FIELD(WWID).as_block(), FIELD(controller_phy_map), FIELD(phy_count),
    FIELD(phy_connected_device_type), FIELD(phy_to_drive_bay_number), FIELD(phy_to_device_index),
    FIELD(box_index), FIELD(drive_support_codes), FIELD(extra_flags).bits(id_extra_flag_names),
    FIELD(negotiated_logical_link_rate), FIELD(phy_to_phy_map), FIELD(path_present_map),
    FIELD(path_failure_map), FIELD(active_path_number), FIELD(alt_paths_connector_names),
    FIELD(alt_paths_phys_box_on_port), FIELD(multi_lun_device_lun_count),
    FIELD(min_firmware_revision), FIELD(inquiry_unique).as_block(), FIELD(temperature_current),
    FIELD(temperature_threshold), FIELD(temperature_maximum), FIELD(phys_block_size_shift_factor),
    FIELD(current_qdepth_limit), FIELD(power_on_hours), FIELD(percent_endurance_used),
    FIELD(drive_authentication), FIELD(yarrow_carrier_authentication),
    FIELD(yarrow_carrier_app_fw_version), FIELD(yarrow_carrier_bl_fw_version),
    FIELD(sanitize_support_flags), FIELD(drive_key_flags), FIELD(drive_key_name),
    FIELD(miscellaneous_drive_flags).bits(id_miscellaneous_flag_names), FIELD(drive_dek_index),
    FIELD(hba_drive_encryption_flags), FIELD(max_overwrite_time), FIELD(max_block_erase_time),
    FIELD(max_crypto_erase_time), FIELD(connector_info), FIELD(connector_name),
    FIELD(page_83_identifier).as_block(), FIELD(maximum_link_rate),
    FIELD(negotiated_physical_link_rate), FIELD(box_connector_name), FIELD(active_connector_map),
    FIELD(drive_sanitize_policy_status), FIELD(connector_map), FIELD(drive_feature_flags));

handler_result bmic_id_phys_drive(lreq_struct& request);
// For the debug command line; the request says which drive it is.
void id_phys_drive_field_show(const lreq_struct& request, const void* data, uint32_t size);
