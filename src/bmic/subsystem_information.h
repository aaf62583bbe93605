// SENSE_SUBSYS: the controller's numbers and names, its connectors, and the versions of what it
// works with.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/hw/board/board.h"
#include "src/parse/command_handler.h"

struct subsystem_port {
  le64 ParentPhyMap;
  char connector_name_kr[2];
  le16 ParentDevIndex;
};
static_assert(sizeof(subsystem_port) == 12);
FIELD_TABLE(subsystem_port, FIELD(ParentPhyMap), FIELD(connector_name_kr), FIELD(ParentDevIndex));

struct subsystem_port_details {
  be64 sas_address;
  uint8_t ConnID;
  uint8_t ConnMode;         // connector_mode
  uint8_t ConnModeSupport;  // bit n: mode n is allowed
  uint8_t ConnPhyRateLimit;
  uint8_t ConnectorFlags;
  uint8_t reserved[19];
};
static_assert(sizeof(subsystem_port_details) == 32);
inline constexpr bit_name subsystem_connector_flags[] = {{"Boot Connector", 0x01}};
FIELD_TABLE(subsystem_port_details, FIELD(sas_address), FIELD(ConnID), FIELD(ConnMode),
            FIELD(ConnModeSupport), FIELD(ConnPhyRateLimit),
            FIELD(ConnectorFlags).bits(subsystem_connector_flags));

struct subsystem_misc_info {
  char controller_serial[23];
  char controller_board_rev[3];
  uint8_t bootstrap_nvram_rev = 0xFF;
  uint8_t platform_id;
  uint8_t platform_nvram_format_rev = 0xFF;
  uint8_t platform_nvram_rev = 0xFF;
  uint8_t reserved[2];
};
static_assert(sizeof(subsystem_misc_info) == 32);
FIELD_TABLE(subsystem_misc_info, FIELD(controller_serial), FIELD(controller_board_rev),
            FIELD(bootstrap_nvram_rev), FIELD(platform_id), FIELD(platform_nvram_format_rev),
            FIELD(platform_nvram_rev));

struct subsystem_cable {
  le32 cable_state;
  char vendor_part_number[16];
  char vendor_revision[2];
  char vendor_serial_number[16];
  le16 cable_length;
};
static_assert(sizeof(subsystem_cable) == 40);
FIELD_TABLE(subsystem_cable, FIELD(cable_state), FIELD(vendor_part_number), FIELD(vendor_revision),
            FIELD(vendor_serial_number), FIELD(cable_length));

struct subsystem_reply {
  uint8_t slot;
  uint8_t pcie_ssc_requirement;
  uint8_t reserved_2[2];
  char chassis_serial_number[32];
  uint8_t pri_world_wide_name[8];
  char pri_controller_serial_number[32];
  char pri_cache_board_serial_number[32];
  uint8_t sec_world_wide_name[8];
  char sec_controller_serial_number[32];
  char sec_cache_board_serial_number[32];
  subsystem_misc_info misc_subsys_info;
  uint8_t other_serial_numbers[280];  // of power supplies, fans and the like: none is known
  uint8_t internal_port_count;
  uint8_t external_port_count;
  uint8_t reserved_494[2];
  subsystem_port internal_port_info[board_port_limit];
  subsystem_port external_port_info[board_port_limit];
  char chassis_product_id[16];
  le32 structure_size = 1744;
  subsystem_port_details add_int_port_info[board_port_limit];
  subsystem_port_details add_ext_port_info[board_port_limit];
  uint8_t reserved_1220[4];
  uint8_t hba_firmware_revision[16];
  char hba_option_rom_revision[16];
  le16 mem_width;
  le16 mem_rate;
  subsystem_cable mancab_info[board_port_limit];
  uint8_t reserved_1580[4];
  char internal_connector_name[board_port_limit][8];
  char external_connector_name[board_port_limit][8];
  char host_driver_version[32];
};
static_assert(offsetof(subsystem_reply, misc_subsys_info) == 180);
static_assert(offsetof(subsystem_reply, internal_port_info) == 496);
static_assert(offsetof(subsystem_reply, add_int_port_info) == 708);
static_assert(offsetof(subsystem_reply, mancab_info) == 1260);
static_assert(offsetof(subsystem_reply, host_driver_version) == 1712);
static_assert(sizeof(subsystem_reply) == 1744);
FIELD_TABLE(subsystem_reply, FIELD(slot), FIELD(pcie_ssc_requirement), FIELD(chassis_serial_number),
            FIELD(pri_world_wide_name).as_block(), FIELD(pri_controller_serial_number),
            FIELD(pri_cache_board_serial_number), FIELD(sec_world_wide_name).as_block(),
            FIELD(sec_controller_serial_number), FIELD(sec_cache_board_serial_number),
            FIELD(misc_subsys_info), FIELD(internal_port_count), FIELD(external_port_count),
            FIELD(internal_port_info), FIELD(external_port_info), FIELD(chassis_product_id),
            FIELD(structure_size), FIELD(add_int_port_info), FIELD(add_ext_port_info),
            FIELD(hba_firmware_revision).as_block(), FIELD(hba_option_rom_revision),
            FIELD(mem_width), FIELD(mem_rate), FIELD(mancab_info), FIELD(internal_connector_name),
            FIELD(external_connector_name), FIELD(host_driver_version));

handler_result bmic_sense_subsys(lreq_struct& request);
