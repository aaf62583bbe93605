// What the controller tells the server's management processor about itself, its units, boxes and
// drives. All records lie in one buffer, without gaps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

constexpr uint32_t kivo_buffer_size = 10912;

enum kivo_option : uint32_t {
  kivo_polling_mask = 0x0000FFFF,  // in 1/256 s
  kivo_controller = 1u << 16,
  kivo_units = 1u << 17,
  kivo_internal_boxes = 1u << 18,
  kivo_external_boxes = 1u << 19,
  kivo_internal_drives = 1u << 20,
  kivo_external_drives = 1u << 21,
  kivo_health_log = 1u << 22,
  kivo_leave_channel = 1u << 25,  // the request changes neither the channel nor its polling
  kivo_compact = 1u << 26,        // format 10
  kivo_options = 0x077FFFFF,      // all that are kept
};

enum kivo_header_flag : uint16_t { kivo_cut = 0x01, kivo_background_paused = 0x02 };
struct kivo_header {
  le16 structure_version;
  le16 flags;  // kivo_header_flag
  le32 periodic_sampling_control;
  le32 total_structure_length;
  le32 reserved;
};
static_assert(sizeof(kivo_header) == 16);
FIELD_TABLE(kivo_header, FIELD(structure_version), FIELD(flags), FIELD(periodic_sampling_control),
            FIELD(total_structure_length));

struct kivo_controller_facts {
  le32 length;
  uint8_t slot;
  uint8_t bus;
  uint8_t device;
  uint8_t function;
  le32 ssid;
  char product_id[16];
  char serial_number[16];
  char firmware_version[4];
  le16 max_drives;
  le16 max_units;
  uint8_t last_lockup;
};
static_assert(sizeof(kivo_controller_facts) == 53);

struct kivo_sensor {
  uint8_t temperature_current;
  uint8_t temperature_threshold;
  uint8_t temperature_maximum;
  uint8_t temperature_location;
};
struct kivo_controller_record {
  kivo_controller_facts facts;
  uint8_t marketing_revision;
  uint8_t flags;
  uint8_t survival_mode;
  le32 extended_last_lockup;
  kivo_sensor sensors[3];
  uint8_t reserved[4];
};
static_assert(sizeof(kivo_controller_record) == 76);
FIELD_TABLE(kivo_sensor, FIELD(temperature_current), FIELD(temperature_threshold),
            FIELD(temperature_maximum), FIELD(temperature_location));
FIELD_TABLE(kivo_controller_record, FIELD_AS(facts.length, "length"), FIELD_AS(facts.slot, "slot"),
            FIELD_AS(facts.bus, "bus"), FIELD_AS(facts.device, "device"),
            FIELD_AS(facts.function, "function"), FIELD_AS(facts.ssid, "ssid"),
            FIELD_AS(facts.product_id, "product_id"),
            FIELD_AS(facts.serial_number, "serial_number"),
            FIELD_AS(facts.firmware_version, "firmware_version"),
            FIELD_AS(facts.max_drives, "max_drives"), FIELD_AS(facts.max_units, "max_units"),
            FIELD_AS(facts.last_lockup, "last_lockup"), FIELD(marketing_revision), FIELD(flags),
            FIELD_AS(survival_mode, "Is survival mode active"), FIELD(extended_last_lockup),
            FIELD(sensors));

struct kivo_legacy_controller_record {
  kivo_controller_facts facts;
  uint8_t unknown[2];
  uint8_t reserved_55;
  uint8_t marketing_revision;
  uint8_t reserved_57;
  le32 extended_last_lockup;
  uint8_t reserved_62[2];
};
static_assert(sizeof(kivo_legacy_controller_record) == 64);

struct kivo_list_header {
  le32 total_length;
  le16 num_structs;
  le16 struct_len;
  le16 next_element_index;  // 0: the list is complete. Only in format 10, like the next
  le16 reserved;
};
static_assert(sizeof(kivo_list_header) == 12);
FIELD_TABLE(kivo_list_header, FIELD(total_length), FIELD(num_structs), FIELD(struct_len),
            FIELD(next_element_index));

enum kivo_unit_flag : uint16_t { kivo_unit_waits_for_expansion = 0x01, kivo_unit_encrypted = 0x02 };
struct kivo_unit_record {
  le16 unit;
  le16 flags;  // kivo_unit_flag
  uint8_t identifier[16];
  le16 array;
  uint8_t fault_tolerance;
  uint8_t data_distribution_mode;
  uint8_t logical_unit_status;
  uint8_t reserved[5];
  le16 block_size_in_bytes;
  le64 blocks;
};
static_assert(sizeof(kivo_unit_record) == 40);
FIELD_TABLE(kivo_unit_record, FIELD(unit), FIELD(flags), FIELD(identifier).as_block(), FIELD(array),
            FIELD(fault_tolerance), FIELD(data_distribution_mode), FIELD(logical_unit_status),
            FIELD(block_size_in_bytes), FIELD(blocks));

enum kivo_box_flag : uint16_t {
  kivo_box_external = 0x01,
  kivo_box_is_hot = 0x02,
  kivo_some_drive_is_hot = 0x04,  // of the controller's, wherever it is
};
struct kivo_box_record {
  le16 box;
  le16 flags;  // kivo_box_flag
  char product_id[16];
  char serial_number[40];
  char firmware_version[4];
  le16 bay_count;
  uint8_t temperature_current;
  uint8_t temperature_threshold;
  char connector_name_kr[2];
  uint8_t phys_box_on_port;
  uint8_t valid_alarm_bits;
  uint8_t alarm_status;
  uint8_t temp_status;
  uint8_t fan_status;
  uint8_t yc_backplane_id[2];
  uint8_t reserved[3];
};
static_assert(sizeof(kivo_box_record) == 80);
FIELD_TABLE(kivo_box_record, FIELD(box), FIELD(flags), FIELD(product_id), FIELD(serial_number),
            FIELD(firmware_version), FIELD(bay_count), FIELD(temperature_current),
            FIELD(temperature_threshold), FIELD(connector_name_kr), FIELD(phys_box_on_port),
            FIELD(valid_alarm_bits), FIELD(alarm_status), FIELD(temp_status), FIELD(fan_status),
            FIELD(yc_backplane_id).as_block());

enum kivo_drive_flag : uint16_t {
  kivo_drive_present = 0x001,
  kivo_drive_non_disk = 0x002,
  kivo_drive_configured = 0x004,
  kivo_drive_spare = 0x008,
  kivo_drive_expanding = 0x010,
  kivo_drive_rebuilding = 0x020,
  kivo_drive_needs_rebuild = 0x040,
  kivo_drive_hot = 0x080,
  kivo_drive_at_rest = 0x100,
  kivo_drive_predicts_failure = 0x200,
  kivo_drive_external = 0x400,
};
struct kivo_drive_record {
  le16 drive;
  le16 flags;  // kivo_drive_flag
  le16 array;
  le16 box;
  uint8_t temperature_current;
  uint8_t temperature_threshold;
  uint8_t temperature_maximum;
  uint8_t yc_box;
  le32 read_errors_hard;
  le32 write_errors_hard;
  le32 service_time;
  le16 erase_state;
  uint8_t reserved[6];
};
static_assert(sizeof(kivo_drive_record) == 32);
FIELD_TABLE(kivo_drive_record, FIELD(drive), FIELD(flags), FIELD(array), FIELD(box),
            FIELD(temperature_current), FIELD(temperature_threshold), FIELD(temperature_maximum),
            FIELD(yc_box), FIELD(read_errors_hard), FIELD(write_errors_hard), FIELD(service_time),
            FIELD(erase_state));

struct kivo_legacy_drive_record {
  le16 drive;
  le16 flags;  // kivo_drive_flag
  char vendor_id[8];
  char product_id[16];
  char serial_number[40];
  char firmware_version[4];
  le16 array;
  le16 box;
  le16 bay;
  uint8_t device_type;
  uint8_t temperature_current;
  uint8_t temperature_threshold;
  uint8_t temperature_maximum;
  uint8_t failure_reason;
  uint8_t yc_box;
  le32 read_errors_hard;
  le32 write_errors_hard;
  le32 service_time;
  le64 blocks;
  le32 block_size_in_bytes;
  uint8_t link_rate[2];
  uint8_t yc_backplane_id[2];
};
static_assert(sizeof(kivo_legacy_drive_record) == 112);

// The firmware revision, as the health log has it, too: of a SATA disk's the last four characters,
// unless they are padding.
void kivo_drive_firmware(uint32_t drive, char (&revision)[4]);

// The handler of KIVO_INIT, and how the debug line shows its reply.
handler_result bmic_kivo_init(lreq_struct& request);
void kivo_status_buffer_show(const lreq_struct& request, const void* data, uint32_t size);
