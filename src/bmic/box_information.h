// SENSE_BUS_PARAMS: one box, its bays and drives, and the connectors through which it is reached.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

constexpr uint32_t box_reply_ports = 8;
constexpr uint32_t box_reply_bays = 256;
constexpr uint32_t box_reply_old_bays = 32;

struct box_alarm_data {
  uint8_t alarm_status;
  uint8_t temp_status;
  uint8_t valid_alarm_bits;
  le16 alarm_count;
  le16 specific_alarm_counts[8];
};
static_assert(sizeof(box_alarm_data) == 21);
FIELD_TABLE(box_alarm_data, FIELD(alarm_status), FIELD(temp_status), FIELD(valid_alarm_bits),
            FIELD(alarm_count), FIELD(specific_alarm_counts));

struct box_expander_error {
  le32 index;
  le32 flags;
};
FIELD_TABLE(box_expander_error, FIELD(index), FIELD(flags));

struct box_inquiry {
  uint8_t peripheral;
  uint8_t rmb;
  uint8_t versions;
  uint8_t misc;
  uint8_t additional_length;
  uint8_t req_sense_lenth;
  uint8_t support_bits[2];
  char vendor_id[8];
  char product_id[16];
  char product_revision[4];
};
static_assert(sizeof(box_inquiry) == 36);
FIELD_TABLE(box_inquiry, FIELD(peripheral), FIELD(rmb), FIELD(versions), FIELD(misc),
            FIELD(additional_length), FIELD(req_sense_lenth), FIELD(support_bits), FIELD(vendor_id),
            FIELD(product_id), FIELD(product_revision));

// Drive maps have a bit for each drive.
struct sense_bus_parameters_reply {
  box_inquiry inquiry;
  uint8_t inquiry_valid;
  le32 installed_drive_map;
  le16 hot_plug_count[box_reply_old_bays];
  uint8_t phys_box_on_port;
  uint8_t reserved_106;
  box_alarm_data sas_alarm_data;
  le16 connection_info;
  uint8_t scsi_device_revision;
  uint8_t sas_fan_status;
  uint8_t unique_inquiry_bytes[64];
  le32 scsi_device_type;
  le32 bus_bit_map;
  le32 interrupt_count;
  le32 ultra_bus_faults;
  uint8_t scsi_initiator_id;
  uint8_t scsi_target_id;
  char connector_name_kr[2];
  le32 big_installed_drive_map[4];
  le32 big_bus_bit_map[4];
  le32 big_box_bit_map[4];
  uint8_t installed_box_map;
  uint8_t more_connection_info;
  uint8_t bay_count;
  uint8_t expander_count;
  char box_serial_number[40];
  le32 sync_bus_faults;
  le32 ultra2_bus_faults;
  le32 ultra160_bus_faults;
  le32 ultra320_bus_faults;
  uint8_t sep_count;
  uint8_t sep_device_protocol;  // box_protocol
  uint8_t reserved_326[15];
  le16 sep_device_numbers[16];
  le16 expander_device_numbers[16];
  le16 offset_to_eid_map = 1276;
  le16 offset_to_extended_bus_map = 1280;
  le16 offset_to_extended_box_map = 1284;
  uint8_t yet_more_connection_info = 2;
  le32 total_structure_length = 1288;
  le16 offset_to_ETMC;
  le16 max_physical_devices_supported = 32;
  uint8_t io_module_present_map;
  uint8_t active_io_module_number;
  uint8_t io_module_failure_map;
  uint8_t path_present_map;  // by port, as the following
  uint8_t path_failure_map;
  uint8_t active_path_number;
  char alt_paths_connector_name_kr[box_reply_ports][2];
  uint8_t alt_paths_phys_box_on_port[box_reply_ports];
  uint8_t zoned_in_bay_map[32];
  le32 fixed_fields_length = 1276;
  le16 big_hot_plug_count[box_reply_bays];
  uint8_t switch_name_and_port[60];
  le32 io_module_err_map;
  box_expander_error exp_err_info[16];
  uint8_t tarvo_pic_application_firmware_version;
  uint8_t tarvo_pic_bootloader_firmware_version;
  uint8_t tarvo_pic_type;
  uint8_t tarvo_pic_in_bootloader;
  char tarvo_pic_product_string[16];
  char connector_name[box_reply_ports][8];
  uint8_t active_connector_map;
  uint8_t connector_map;
  le32 extended_installed_drive_map;
  le32 extended_bus_bit_map;
  le32 extended_box_bit_map;
};
static_assert(offsetof(sense_bus_parameters_reply, connection_info) == 128);
static_assert(offsetof(sense_bus_parameters_reply, connector_name_kr) == 214);
static_assert(offsetof(sense_bus_parameters_reply, bay_count) == 266);
static_assert(offsetof(sense_bus_parameters_reply, sep_count) == 324);
static_assert(offsetof(sense_bus_parameters_reply, offset_to_eid_map) == 405);
static_assert(offsetof(sense_bus_parameters_reply, path_present_map) == 423);
static_assert(offsetof(sense_bus_parameters_reply, big_hot_plug_count) == 486);
static_assert(offsetof(sense_bus_parameters_reply, io_module_err_map) == 1058);
static_assert(offsetof(sense_bus_parameters_reply, connector_name) == 1210);
static_assert(sizeof(sense_bus_parameters_reply) == 1288);
FIELD_TABLE(sense_bus_parameters_reply, FIELD(inquiry), FIELD(inquiry_valid),
            FIELD(installed_drive_map), FIELD(hot_plug_count), FIELD(phys_box_on_port),
            FIELD(sas_alarm_data), FIELD(connection_info), FIELD(scsi_device_revision),
            FIELD(sas_fan_status), FIELD(unique_inquiry_bytes).as_block(), FIELD(scsi_device_type),
            FIELD(bus_bit_map), FIELD(interrupt_count), FIELD(ultra_bus_faults),
            FIELD(scsi_initiator_id), FIELD(scsi_target_id), FIELD(connector_name_kr),
            FIELD(big_installed_drive_map), FIELD(big_bus_bit_map), FIELD(big_box_bit_map),
            FIELD(installed_box_map), FIELD(more_connection_info), FIELD(bay_count),
            FIELD(expander_count), FIELD(box_serial_number), FIELD(sync_bus_faults),
            FIELD(ultra2_bus_faults), FIELD(ultra160_bus_faults), FIELD(ultra320_bus_faults),
            FIELD(sep_count), FIELD(sep_device_protocol), FIELD(sep_device_numbers),
            FIELD(expander_device_numbers), FIELD(offset_to_eid_map),
            FIELD(offset_to_extended_bus_map), FIELD(offset_to_extended_box_map),
            FIELD(yet_more_connection_info), FIELD(total_structure_length), FIELD(offset_to_ETMC),
            FIELD(max_physical_devices_supported), FIELD(io_module_present_map),
            FIELD(active_io_module_number), FIELD(io_module_failure_map), FIELD(path_present_map),
            FIELD(path_failure_map), FIELD(active_path_number), FIELD(alt_paths_connector_name_kr),
            FIELD(alt_paths_phys_box_on_port), FIELD(zoned_in_bay_map), FIELD(fixed_fields_length),
            FIELD(big_hot_plug_count), FIELD(io_module_err_map), FIELD(exp_err_info),
            FIELD(tarvo_pic_application_firmware_version),
            FIELD(tarvo_pic_bootloader_firmware_version), FIELD(tarvo_pic_type),
            FIELD(tarvo_pic_in_bootloader), FIELD(tarvo_pic_product_string), FIELD(connector_name),
            FIELD(active_connector_map), FIELD(connector_map), FIELD(extended_installed_drive_map),
            FIELD(extended_bus_bit_map), FIELD(extended_box_bit_map));

handler_result sense_bus_parameters(lreq_struct& request);
// For the debug command line; the request says which box it is.
void sense_bus_parameters_show(const lreq_struct& request, const void* buffer, uint32_t size);
