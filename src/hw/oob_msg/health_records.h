// What the records of the health log hold. Each record has one table: it gives the schema that the
// management processor gets first, and the struct above it the layout.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "src/base/byte_order.h"
#include "src/base/unit_number.h"

enum health_data : uint8_t {
  health_number = 0x25,
  health_counter = 0x24,  // a number that is told again and again
  health_text = 0x15,
  health_bytes = 0x05,
};

struct health_field {
  const char* name;
  health_data data;
  uint8_t size;  // 0: variable
};
// Specialised for each record.
template <class Record>
struct health_fields;

#define HEALTH_FIELD(member, data, name) \
  health_field { name, data, sizeof(record::member) }
#define HEALTH_RECORD(type, ...) \
  template <> \
  struct health_fields<type> { \
    using record = type; \
    static constexpr health_field rows[] = {__VA_ARGS__}; \
  }

// A connector's characters stand the second first.
struct health_port {
  char second;
  char first;
};

struct health_controller_record {
  le16 controller;
  char firmware_version[5];
  uint8_t boot_block_version[5];
  char hal_version[14];
  char product_id[17];
  uint8_t cpu_revision;
  char serial_number[17];
  char wwid[17];
  uint8_t reserved[32];
  uint8_t pci_revision;
  uint8_t pci_lanes;
  char pci_speed[10];
  le32 memory_size;
  uint8_t cache_pic_revision;
  le16 backup_power_sources;
  uint8_t max_units;
  uint8_t max_drives_per_unit;
  le16 max_drives;
  uint8_t drives;
  uint8_t units;
  uint8_t boxes;
  uint8_t expanders;
  le32 configuration_signature;
  le32 board_id;
  uint8_t marketing_revision;
  uint8_t cpld_revision;
  le16 pci_device_id;
  le16 pci_vendor_id;
  le16 build;
  le16 incarnation;
  uint8_t nvram_flags;
  char previous_host_serial_1[16];
  char previous_host_serial_2[16];
  char spare_part_number[16];
};
static_assert(offsetof(health_controller_record, pci_revision) == 110);
static_assert(offsetof(health_controller_record, configuration_signature) == 137);
static_assert(sizeof(health_controller_record) == 204);
HEALTH_RECORD(health_controller_record, HEALTH_FIELD(controller, health_number, "Controller ID"),
              HEALTH_FIELD(firmware_version, health_text, "Firmware Version"),
              HEALTH_FIELD(boot_block_version, health_text, "Bootblock Version"),
              HEALTH_FIELD(hal_version, health_text, "HAL-PL Version"),
              HEALTH_FIELD(product_id, health_text, "Product ID"),
              HEALTH_FIELD(cpu_revision, health_number, "CPU Revision"),
              HEALTH_FIELD(serial_number, health_text, "Board Serial Number"),
              HEALTH_FIELD(wwid, health_bytes, "Controller WWID"),
              HEALTH_FIELD(pci_revision, health_number, "PCI Revision"),
              HEALTH_FIELD(pci_lanes, health_number, "PCI Lanes Used"),
              HEALTH_FIELD(pci_speed, health_text, "PCI Link Speed"),
              HEALTH_FIELD(memory_size, health_number, "Controller Memory Size"),
              HEALTH_FIELD(cache_pic_revision, health_number, "Cache PIC Revision"),
              HEALTH_FIELD(backup_power_sources, health_number, "Backup Power Source Present"),
              HEALTH_FIELD(max_units, health_number, "Max Logical Drives Supported"),
              HEALTH_FIELD(max_drives_per_unit, health_number, "Max Drives Per Logical Unit"),
              HEALTH_FIELD(max_drives, health_number, "Max Physical Drives Supported"),
              HEALTH_FIELD(drives, health_number, "Number of Physical Drives"),
              HEALTH_FIELD(units, health_number, "Number of Logical Units"),
              HEALTH_FIELD(boxes, health_number, "Number of Enclosures"),
              HEALTH_FIELD(expanders, health_number, "Number of Expanders"),
              HEALTH_FIELD(configuration_signature, health_number, "Configuration Signature"),
              HEALTH_FIELD(board_id, health_number, "Board ID"),
              HEALTH_FIELD(marketing_revision, health_number, "Marketing Revision"),
              HEALTH_FIELD(cpld_revision, health_number, "CPLD Revision"),
              HEALTH_FIELD(pci_device_id, health_number, "PCI Device ID"),
              HEALTH_FIELD(pci_vendor_id, health_number, "PCI Vender ID"),
              HEALTH_FIELD(build, health_number, "Build Number"),
              HEALTH_FIELD(incarnation, health_number, "Incarnation Number"),
              HEALTH_FIELD(nvram_flags, health_number, "NVRAM Flags"),
              HEALTH_FIELD(previous_host_serial_1, health_number, "Previous Host Serial Number 1"),
              HEALTH_FIELD(previous_host_serial_2, health_number, "Previous Host Serial Number 2"),
              HEALTH_FIELD(spare_part_number, health_text, "Spare Part Number"));

struct health_cache_module_record {
  uint8_t controller;
  char serial_number[16];
  char transfer_rate_reason[32];
  le16 transfer_rate;
  le16 data_width;
  uint8_t dram_vendor;
  uint8_t dram_revision;
  uint8_t buffer_vendor;
  uint8_t buffer_revision;
  uint8_t flash_vendor;
  uint8_t flash_revision;
  uint8_t flash_grade;
  uint8_t pcb_vendor;
  char spare_part_number[16];
};
static_assert(sizeof(health_cache_module_record) == 77);
HEALTH_RECORD(health_cache_module_record, HEALTH_FIELD(controller, health_number, "Controller ID"),
              HEALTH_FIELD(serial_number, health_text, "Serial Number"),
              HEALTH_FIELD(transfer_rate_reason, health_text, "Transfer Rate Reason"),
              HEALTH_FIELD(transfer_rate, health_number, "Transfer Rate"),
              HEALTH_FIELD(data_width, health_number, "Data Width"),
              HEALTH_FIELD(dram_vendor, health_number, "DRAM Manufacturer"),
              HEALTH_FIELD(dram_revision, health_number, "DRAM Die Revision"),
              HEALTH_FIELD(buffer_vendor, health_number, "Registered Buffer Manufacturer"),
              HEALTH_FIELD(buffer_revision, health_number, "Registered Buffer Revision"),
              HEALTH_FIELD(flash_vendor, health_number, "NAND Flash Manufacturer"),
              HEALTH_FIELD(flash_revision, health_number, "NAND Flash Revision"),
              HEALTH_FIELD(flash_grade, health_number, "NAND Flash Grade"),
              HEALTH_FIELD(pcb_vendor, health_number, "PCB Manufacturer"),
              HEALTH_FIELD(spare_part_number, health_text, "Spare Part Number"));

struct health_cache_record {
  uint8_t controller;
  le16 read_size;
  le16 write_size;
  uint8_t write_percentage;
  uint8_t disabled;
  le16 memory_size;
};
static_assert(sizeof(health_cache_record) == 9);
HEALTH_RECORD(health_cache_record, HEALTH_FIELD(controller, health_number, "Controller ID"),
              HEALTH_FIELD(read_size, health_number, "Read Size"),
              HEALTH_FIELD(write_size, health_number, "Write Size"),
              HEALTH_FIELD(write_percentage, health_number, "Write Cache Percentage"),
              HEALTH_FIELD(disabled, health_number, "Disable Flag"),
              HEALTH_FIELD(memory_size, health_number, "Cache Memory Size"));

struct health_unit_record {
  uint8_t controller;
  uint8_t unit;
  char raid_level[4];
  le32 strip_bytes;
  char state[28];
  le16 drives;
  le16 data_drives;
  le16 parity_drives;
  uint8_t parity_groups;
  uint8_t spares;
  le64 size_in_mib;
  char cache_attribute[9];
  uint8_t drive_map[128];
  uint8_t spare_map[128];
  char scan_status[11];
  uint8_t consistency_check_failed;
  uint8_t waits_for_first_write;
  uint8_t unrecoverable_blocks;
  uint8_t new_unrecoverable_blocks;
  char data_security[10];
  le32 configuration_signature;
  le16 block_size;
  le64 blocks;
  uint8_t cache_enabled;
  char direct_path[9];
  uint8_t unique_id[16];
  uint8_t spare_state;
  uint8_t active_spare_map[128];
};
static_assert(offsetof(health_unit_record, spare_map) == 191);
static_assert(offsetof(health_unit_record, configuration_signature) == 344);
static_assert(sizeof(health_unit_record) == 513);
HEALTH_RECORD(health_unit_record, HEALTH_FIELD(controller, health_number, "Controller ID"),
              HEALTH_FIELD(unit, health_number, "Logical Unit Handle"),
              HEALTH_FIELD(raid_level, health_text, "RAID Level"),
              HEALTH_FIELD(strip_bytes, health_number, "Strip Size in Bytes"),
              HEALTH_FIELD(state, health_text, "Logical Unit State"),
              HEALTH_FIELD(drives, health_number, "Number of Drives in Logical Unit"),
              HEALTH_FIELD(data_drives, health_number, "Number of Data Drives in Logical Unit"),
              HEALTH_FIELD(parity_drives, health_number, "Number of Parity Drives in Logical Unit"),
              HEALTH_FIELD(parity_groups, health_number, "Number of Parity Groups"),
              HEALTH_FIELD(spares, health_number, "Total Number of Spares"),
              HEALTH_FIELD(size_in_mib, health_number, "Logical Unit Size in MiB"),
              HEALTH_FIELD(cache_attribute, health_text, "Logical Unit Cache Attribute"),
              HEALTH_FIELD(drive_map, health_bytes, "Drive Map"),
              HEALTH_FIELD(spare_map, health_bytes, "Spare Map"),
              HEALTH_FIELD(scan_status, health_text, "Surface Scan Status"),
              HEALTH_FIELD(consistency_check_failed, health_number,
                           "Consistency Check Failed During Surface Scan"),
              HEALTH_FIELD(waits_for_first_write, health_number,
                           "Waiting for First Write During Surface Scan"),
              HEALTH_FIELD(unrecoverable_blocks, health_number,
                           "Unrecoverable Blocks During Surface Scan"),
              HEALTH_FIELD(new_unrecoverable_blocks, health_number,
                           "New Unrecoverable Blocks During Surface Scan"),
              HEALTH_FIELD(data_security, health_text, "Data Security"),
              HEALTH_FIELD(configuration_signature, health_number,
                           "Logical Unit Configuration Signature"),
              HEALTH_FIELD(block_size, health_number, "Block Size"),
              HEALTH_FIELD(blocks, health_number, "Blocks on Volume"),
              HEALTH_FIELD(cache_enabled, health_number, "Cache Enabled"),
              HEALTH_FIELD(direct_path, health_text, "Accelerated IO Status"),
              HEALTH_FIELD(unique_id, health_bytes, "Unique ID"),
              HEALTH_FIELD(spare_state, health_number, "Spare State"),
              // Declared with 4 bytes, though this map is as long as the other two.
              health_field{"Active Spare Map", health_number, 4});

struct health_drive_record {
  uint8_t controller;
  le16 drive;
  health_port port;
  le16 box;
  le16 bay;
  le64 wwid;
  char type[5];
  char model[17];
  char firmware[5];
  char serial_number[21];
  uint8_t authentication;
  uint8_t carrier_authentication;
  uint8_t carrier_firmware;
  uint8_t carrier_boot_loader;
  uint8_t logical_link_rate;
  le64 size;
  char extended_firmware[9];
  le32 rpm;
  uint8_t max_link_rate;
  uint8_t form_factor;
  uint8_t physical_link_rate;
};
static_assert(sizeof(health_drive_record) == 94);
HEALTH_RECORD(
    health_drive_record, HEALTH_FIELD(controller, health_number, "Controller ID"),
    HEALTH_FIELD(drive, health_number, "Drive Handle"),
    HEALTH_FIELD(port, health_number, "Port Number"),
    HEALTH_FIELD(box, health_number, "Box Number"), HEALTH_FIELD(bay, health_number, "Bay Number"),
    HEALTH_FIELD(wwid, health_bytes, "Drive WWID"), HEALTH_FIELD(type, health_text, "Drive Type"),
    HEALTH_FIELD(model, health_text, "Drive Model"),
    HEALTH_FIELD(firmware, health_text, "Drive Firmware"),
    HEALTH_FIELD(serial_number, health_text, "Drive Serial Number"),
    HEALTH_FIELD(authentication, health_number, "Drive Authentication"),
    HEALTH_FIELD(carrier_authentication, health_number, "Yarrow Carrier Authentication"),
    HEALTH_FIELD(carrier_firmware, health_number, "Yarrow Carrier Firmware Version"),
    HEALTH_FIELD(carrier_boot_loader, health_number, "Yarrow Carrier Bootloader Version"),
    HEALTH_FIELD(logical_link_rate, health_number, "Drive Negotiated Logical Link Rate"),
    HEALTH_FIELD(size, health_number, "Drive Size"),
    HEALTH_FIELD(extended_firmware, health_text, "Drive Extended Firmware"),
    HEALTH_FIELD(rpm, health_number, "Drive RPM"),
    HEALTH_FIELD(max_link_rate, health_number, "Max Link Rate"),
    HEALTH_FIELD(form_factor, health_number, "Drive Form Factor"),
    HEALTH_FIELD(physical_link_rate, health_number, "Drive Negotiated Physical Link Rate"));

struct health_box_record {
  uint8_t controller;
  le16 box;
  health_port port;
  le16 box_on_port;
  uint8_t external;
  char model[21];
  char firmware[5];
  char serial_number[21];
  le16 bay_count;
  le64 wwid;
  uint8_t protocol;
};
static_assert(sizeof(health_box_record) == 66);
HEALTH_RECORD(health_box_record, HEALTH_FIELD(controller, health_number, "Controller ID"),
              HEALTH_FIELD(box, health_number, "Enclosure Handle"),
              HEALTH_FIELD(port, health_number, "Enclosure Port ID"),
              HEALTH_FIELD(box_on_port, health_number, "Enclosure Box Index"),
              HEALTH_FIELD(external, health_number, "Enclosure External"),
              HEALTH_FIELD(model, health_text, "Enclosure Model"),
              HEALTH_FIELD(firmware, health_text, "Enclosure Firmware"),
              HEALTH_FIELD(serial_number, health_text, "Enclosure Serial Number"),
              HEALTH_FIELD(bay_count, health_number, "Enclosure Bay Count"),
              HEALTH_FIELD(wwid, health_bytes, "Enclosure WWID"),
              HEALTH_FIELD(protocol, health_number, "Enclosure Protocol"));

// Nothing here reads the cables' state, so no such record is sent.
struct health_cable_record {
  uint8_t controller;
  le16 cable;
  le32 state;
  char part_number[16];
  char revision[2];
  char serial_number[16];
  le16 length;
};
static_assert(sizeof(health_cable_record) == 43);
HEALTH_RECORD(health_cable_record, HEALTH_FIELD(controller, health_number, "Controller ID"),
              HEALTH_FIELD(cable, health_number, "Cable Handle"),
              HEALTH_FIELD(state, health_number, "Cable State"),
              HEALTH_FIELD(part_number, health_text, "Vender Part Number"),
              HEALTH_FIELD(revision, health_text, "Vender Revision"),
              HEALTH_FIELD(serial_number, health_text, "Vender Serial"),
              HEALTH_FIELD(length, health_number, "Cable Length"));

// A time and a text follow, with a terminator.
struct health_event_record {
  uint8_t event_code;
  le16 message_code;
};
static_assert(sizeof(health_event_record) == 3);
HEALTH_RECORD(health_event_record, HEALTH_FIELD(event_code, health_number, "Event Code"),
              HEALTH_FIELD(message_code, health_number, "Extended Code"),
              health_field{"Event Message", health_text, 0});

struct health_drive_error_record {
  uint8_t controller;
  uint8_t error_type;
  uint8_t scsi_operation;
  uint8_t scsi_status;
  uint8_t cam_status;
  uint8_t sense_key;
  uint8_t qualifier;
  uint8_t sense_code;
  uint8_t block_valid;
  le32 block;
  le32 time;
  le16 additional_info;
  le32 reference_time;
  le32 errors_logged;
  le64 wwid;
};
static_assert(sizeof(health_drive_error_record) == 35);
HEALTH_RECORD(health_drive_error_record, HEALTH_FIELD(controller, health_number, "Controller ID"),
              HEALTH_FIELD(error_type, health_number, "Error Type"),
              HEALTH_FIELD(scsi_operation, health_number, "SCSI Operation"),
              HEALTH_FIELD(scsi_status, health_number, "SCSI Status"),
              HEALTH_FIELD(cam_status, health_number, "CAM Status"),
              HEALTH_FIELD(sense_key, health_number, "Sense Key"),
              HEALTH_FIELD(qualifier, health_number, "Qualifier"),
              HEALTH_FIELD(sense_code, health_number, "Sense Code"),
              HEALTH_FIELD(block_valid, health_number, "Block Valid"),
              HEALTH_FIELD(block, health_number, "Block"),
              HEALTH_FIELD(time, health_number, "Time of Event"),
              HEALTH_FIELD(additional_info, health_number, "Additional Info"),
              HEALTH_FIELD(reference_time, health_number, "Current Reference Time"),
              HEALTH_FIELD(errors_logged, health_number, "Total Errors Logged"),
              HEALTH_FIELD(wwid, health_bytes, "WWID"));

// Both are texts of any length.
struct health_lockup_text;
template <>
struct health_fields<health_lockup_text> {
  static constexpr health_field rows[] = {{"Last Lockup Stack", health_text, 0}};
};
struct health_log_text;
template <>
struct health_fields<health_log_text> {
  static constexpr health_field rows[] = {{"SOB Data", health_text, 0}};
};

// Sent again and again.

struct health_drive_counters {
  le16 drive;
  le64 sectors_read;
  le64 sectors_written;
  le32 service_time;
  le32 hot_plugs;
  le32 errors_logged;
  le32 temperature;
  le32 read_errors;
  le32 write_errors;
  le16 media_errors;
  health_port port;
  uint8_t box;
  uint8_t bay;
  le16 power_on_hours;
  le16 endurance_used;
};
static_assert(sizeof(health_drive_counters) == 52);
HEALTH_RECORD(health_drive_counters, HEALTH_FIELD(drive, health_number, "Drive Number"),
              HEALTH_FIELD(sectors_read, health_counter, "Sectors Read"),
              HEALTH_FIELD(sectors_written, health_counter, "Sectors Written"),
              HEALTH_FIELD(service_time, health_counter, "Service Time in minutes"),
              HEALTH_FIELD(hot_plugs, health_counter, "Hot Plug Count"),
              HEALTH_FIELD(errors_logged, health_counter, "Total Drive Errors Logged"),
              HEALTH_FIELD(temperature, health_counter, "Current Temperature"),
              HEALTH_FIELD(read_errors, health_counter, "Unrecoverable Read Errors"),
              HEALTH_FIELD(write_errors, health_counter, "Unrecoverable Write Errors"),
              HEALTH_FIELD(media_errors, health_counter, "Media Errors"),
              HEALTH_FIELD(port, health_number, "Port ID"),
              HEALTH_FIELD(box, health_counter, "Box Number"),
              HEALTH_FIELD(bay, health_counter, "Bay Number"),
              HEALTH_FIELD(power_on_hours, health_counter, "Power on Hours"),
              HEALTH_FIELD(endurance_used, health_counter, "SSD Percent Endurance Used"));

struct health_unit_counters {
  uint8_t unit;
  le32 scan_passes;
  le32 pass_time;
  le32 blocks_reassigned;
  le32 inconsistencies_repaired;
};
static_assert(sizeof(health_unit_counters) == 17);
HEALTH_RECORD(health_unit_counters, HEALTH_FIELD(unit, health_counter, "Logical Unit"),
              HEALTH_FIELD(scan_passes, health_counter, "Number of Surface Scan Passes"),
              HEALTH_FIELD(pass_time, health_counter, "Surface Scan Pass Time"),
              HEALTH_FIELD(blocks_reassigned, health_counter, "Blocks Reassinged"),
              HEALTH_FIELD(inconsistencies_repaired, health_counter, "Inconsistencies Repaired"));

struct health_processor_load {
  le32 processor;
  uint8_t percent_utilized;  // FFh: not measured
};
static_assert(sizeof(health_processor_load) == 5);
HEALTH_RECORD(health_processor_load, HEALTH_FIELD(processor, health_counter, "Processor Number"),
              HEALTH_FIELD(percent_utilized, health_counter, "Percent Utilized"));

struct health_cache_temperatures {
  le32 module;
  le32 backup_power;
};
HEALTH_RECORD(health_cache_temperatures,
              HEALTH_FIELD(module, health_counter, "Cache Module Temperature"),
              HEALTH_FIELD(backup_power, health_counter, "Supercap Temperature"));

struct health_memory_errors {
  le32 count;
};
HEALTH_RECORD(health_memory_errors, HEALTH_FIELD(count, health_counter, "Memory ECC Errors"));

struct health_controller_temperature {
  le32 temperature;
};
HEALTH_RECORD(health_controller_temperature,
              HEALTH_FIELD(temperature, health_counter, "Controller Temperature"));
