// ID_CTLR: the first command that configuration tools send. It tells which firmware runs, what the
// controller can do, which drives it has and what its background tasks are doing.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

// Drive maps have a bit for each drive. What has no comment and is never filled is 0.
struct id_ctlr_reply {
  uint8_t configured_logical_drive_count;
  le32 configuration_signature;
  char ascii_firmware_revision[4];
  le32 rom_firmware_revision;
  uint8_t hardware_revision;
  le32 boot_block_version;
  le32 drive_present_map;
  le32 external_drive_map;
  le32 board_id;
  uint8_t swapped_cables;
  le32 non_disk_map;
  uint8_t bad_host_ram_addr;
  uint8_t cpu_revision;
  uint8_t glue_revision;
  uint8_t bridge_revision;
  uint8_t xor_revision;
  char marketing_revision;
  uint8_t ctlr_flags = 0x8C;
  uint8_t host_flags;
  uint8_t expand_disable_code;
  uint8_t scsi_chip_count;
  le32 max_block_count = 65535;
  le32 current_clock;
  uint8_t drives_per_bus;
  le32 big_drive_present_map[4];
  le32 big_external_drive_map[4];
  le32 big_non_disk_map[4];
  le16 task_flags;
  uint8_t icl_bus_map;
  uint8_t redc_supported_modes;
  uint8_t redc_current_mode;
  uint8_t redc_status;
  uint8_t redc_failure_code;
  uint8_t unsupported_nile;
  uint8_t board_revision;
  uint8_t cpld_revision = 0x0F;
  uint8_t fibre_chip_count;
  uint8_t daughterboard_type;
  uint8_t more_swapped_cables;
  uint8_t reserved_115[2];
  uint8_t features_supported[12];
  le32 rom_inactive_image_ver;
  uint8_t current_active_flag;
  uint8_t PPCtoPCI_bridge_status;
  le32 redundant_server_info;
  uint8_t percent_write_cache;
  le16 daughterboard_size_mb;
  uint8_t cache_battery_count;
  le16 total_memory_size;
  uint8_t more_ctlr_flags = 0xE8;
  uint8_t xboard_host_i2c_autorev;
  uint8_t batt_pic_rev;
  char ddff_version[4] = {'0', '2', '0', '2'};
  le16 max_logical_units_supported = 14;
  le16 extended_logical_unit_count;
  le16 max_physical_devices_supported = 32;
  le16 max_drives_per_logical_unit = 32;
  uint8_t enclosure_count;
  uint8_t expander_count;
  le16 offset_to_edp_bitmap = 455;
  le16 offset_to_eedp_bitmap = 459;
  le16 offset_to_end_bitmap = 463;
  uint8_t internal_port_status[8];
  uint8_t external_port_status[8];
  le32 yet_more_ctlr_flags;
  uint8_t last_lockup;  // FFh: there is a code of one
  uint8_t pci_slot;
  le16 build_num;
  le32 max_safe_stripe_size;  // MiB
  le32 total_structure_length = 471;
  char vendor_id[8];
  char product_id[16];
  le32 extd_last_lockup_code;
  le16 max_raid01_strip_size = 512;  // blocks, as all strip sizes here
  le16 max_parity_strip_size;
  le16 max_adg_strip_size = 2048;
  le16 yet_more_swapped_cables;
  uint8_t max_device_paths = 4;
  uint8_t powerup_nvram_flags;
  le16 offset_to_zid_bitmap;
  le32 fixed_fields_length = 455;
  char build_time_stamp[24];
  le32 even_more_ctlr_flags;
  le16 hostinit_size_paragraphs;
  le16 host_config_util_size_paragraphs;
  char ascii_OROM_revision[4];
  le16 OROM_build_number;
  le32 encryption_status;
  le32 extra_controller_flags;
  uint8_t pci_speed;
  uint8_t pci_width;
  uint8_t controller_mode;  // connector_mode
  char spare_part_number[24];
  uint8_t reserved_317[8];
  char fw_tag[32];
  le32 spinup_count = 2;
  le32 spinup_delay = 2;
  le16 pci_device_id;
  le16 pci_vendor_id;
  le16 pci_subsystem_device_id;
  le16 pci_subsystem_vendor_id;
  le32 pci_max_link_rate = 3;
  le32 pci_max_link_width = 8;
  le32 max_host_cmds_supported;
  le16 min_raid01_strip_size = 32;
  le16 min_parity_strip_size = 32;
  char family_id[32];
  uint8_t board_configuration_hash[32];
  le16 extended_pci_slot;
  le32 extended_drive_present_map;
  le32 extended_external_drive_map;
  le32 extended_non_disk_map;
  le32 zoned_in_drive_bitmap;
};
static_assert(offsetof(id_ctlr_reply, big_drive_present_map) == 54);
static_assert(offsetof(id_ctlr_reply, features_supported) == 117);
static_assert(offsetof(id_ctlr_reply, yet_more_ctlr_flags) == 184);
static_assert(offsetof(id_ctlr_reply, extra_controller_flags) == 286);
static_assert(offsetof(id_ctlr_reply, family_id) == 389);
static_assert(offsetof(id_ctlr_reply, extended_drive_present_map) == 455);
static_assert(sizeof(id_ctlr_reply) == 471);
FIELD_TABLE(
    id_ctlr_reply, FIELD(configured_logical_drive_count), FIELD(configuration_signature),
    FIELD(ascii_firmware_revision), FIELD(rom_firmware_revision), FIELD(hardware_revision),
    FIELD(boot_block_version), FIELD(drive_present_map), FIELD(external_drive_map), FIELD(board_id),
    FIELD(swapped_cables), FIELD(non_disk_map), FIELD(bad_host_ram_addr), FIELD(cpu_revision),
    FIELD(glue_revision), FIELD(bridge_revision), FIELD(xor_revision), FIELD(marketing_revision),
    FIELD(ctlr_flags), FIELD(host_flags), FIELD(expand_disable_code), FIELD(scsi_chip_count),
    FIELD(max_block_count), FIELD(current_clock), FIELD(drives_per_bus),
    FIELD(big_drive_present_map), FIELD(big_external_drive_map), FIELD(big_non_disk_map),
    FIELD(task_flags), FIELD(icl_bus_map), FIELD(redc_supported_modes), FIELD(redc_current_mode),
    FIELD(redc_status), FIELD(redc_failure_code), FIELD(unsupported_nile), FIELD(board_revision),
    FIELD(cpld_revision), FIELD(fibre_chip_count), FIELD(daughterboard_type),
    FIELD(more_swapped_cables), FIELD(features_supported).as_block(), FIELD(rom_inactive_image_ver),
    FIELD(current_active_flag), FIELD(PPCtoPCI_bridge_status), FIELD(redundant_server_info),
    FIELD(percent_write_cache), FIELD(daughterboard_size_mb), FIELD(cache_battery_count),
    FIELD(total_memory_size), FIELD(more_ctlr_flags), FIELD(xboard_host_i2c_autorev),
    FIELD(batt_pic_rev), FIELD(ddff_version), FIELD(max_logical_units_supported),
    FIELD(extended_logical_unit_count), FIELD(max_physical_devices_supported),
    FIELD(max_drives_per_logical_unit), FIELD(enclosure_count), FIELD(expander_count),
    FIELD(offset_to_edp_bitmap), FIELD(offset_to_eedp_bitmap), FIELD(offset_to_end_bitmap),
    FIELD(internal_port_status).as_block(), FIELD(external_port_status).as_block(),
    FIELD(yet_more_ctlr_flags), FIELD(last_lockup), FIELD(pci_slot), FIELD(build_num),
    FIELD(max_safe_stripe_size), FIELD(total_structure_length), FIELD(vendor_id), FIELD(product_id),
    FIELD(extd_last_lockup_code), FIELD(max_raid01_strip_size), FIELD(max_parity_strip_size),
    FIELD(max_adg_strip_size), FIELD(yet_more_swapped_cables), FIELD(max_device_paths),
    FIELD(powerup_nvram_flags), FIELD(offset_to_zid_bitmap), FIELD(fixed_fields_length),
    FIELD(build_time_stamp), FIELD(even_more_ctlr_flags), FIELD(hostinit_size_paragraphs),
    FIELD(host_config_util_size_paragraphs), FIELD(ascii_OROM_revision), FIELD(OROM_build_number),
    FIELD(encryption_status), FIELD(extra_controller_flags), FIELD(pci_speed), FIELD(pci_width),
    FIELD(controller_mode), FIELD(spare_part_number), FIELD(fw_tag), FIELD(spinup_count),
    FIELD(spinup_delay), FIELD(pci_device_id), FIELD(pci_vendor_id), FIELD(pci_subsystem_device_id),
    FIELD(pci_subsystem_vendor_id), FIELD(pci_max_link_rate), FIELD(pci_max_link_width),
    FIELD(max_host_cmds_supported), FIELD(min_raid01_strip_size), FIELD(min_parity_strip_size),
    FIELD(family_id), FIELD(board_configuration_hash).as_block(), FIELD(extended_pci_slot),
    FIELD(extended_drive_present_map), FIELD(extended_external_drive_map),
    FIELD(extended_non_disk_map), FIELD(zoned_in_drive_bitmap));

handler_result bmic_id_ctlr(lreq_struct& request);
