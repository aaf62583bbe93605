// What the stack knows about each drive, by its device index.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/drive/common/monitoring.h"
#include "src/pal/device_info.h"

enum drive_led_bit : uint8_t {
  drive_led_fault = 0x01,
  drive_led_predictive = 0x02,
  drive_led_configured = 0x04,
  drive_led_do_not_remove = 0x08,
  drive_led_inactive = 0x20,
  drive_led_rebuild = 0x40,
  drive_led_initialize = 0x80,
};

constexpr uint8_t led_override_identify = 0x02;  // in `overrides.byte1`

struct drive_led {
  uint8_t update_needed;    // guarded by led_update_lock (drive_leds.cpp)
  uint8_t DriveControlLed;  // drive_led_bit
  struct {
    uint8_t header;
    uint8_t byte0;
    uint8_t byte1;
    uint8_t byte2;
  } overrides;
};
static_assert(sizeof(drive_led) == 6);

struct drive_error_record {
  uint8_t error_type;  // 1 with sense data, 2 without
  uint8_t scsi_operation;
  uint8_t scsi_status;
  uint8_t cam_status;  // `iop_error` of the request
  uint8_t sense_key;
  uint8_t qualifier;
  uint8_t sense_code;
  uint8_t block_valid;
  uint32_t block;
  uint32_t reference_time;  // minutes of service
  uint16_t additional_info;
  uint8_t reserved[2];
};
static_assert(sizeof(drive_error_record) == 20);

struct drive_error_log_record {
  struct {
    uint8_t error_parameter_length;
    uint8_t error_param_offset;
    uint16_t error_log_size;
    uint32_t errors_logged;
  } header;
  drive_error_record log[64];
};
static_assert(sizeof(drive_error_log_record) == 1288);

// Byte 0 of INQUIRY data, for a device that is connected.
enum peripheral_type : uint8_t {
  peripheral_disk = 0x00,
  peripheral_tape = 0x01,
  peripheral_processor = 0x03,
  peripheral_optical = 0x05,
  peripheral_enclosure = 0x0D,
  peripheral_zoned_disk = 0x14,
  peripheral_unknown = 0x1F,
  peripheral_type_mask = 0x1F,  // the rest is the qualifier
  peripheral_not_connected = 0x20,
};

// What the maker's enclosure processors can do, in their INQUIRY data.
enum sep_feature : uint8_t {
  sep_has_io_modules = 0x01,
  sep_has_carriers = 0x04,  // drive carriers with a microcontroller
  sep_has_tarvo = 0x20,     // a microcontroller for the whole backplane
};

// The first 60 bytes of a device's INQUIRY data, as received.
struct [[gnu::packed]] drive_inquiry {
  uint8_t peripheral;
  uint8_t rmb;
  uint8_t versions;
  uint8_t misc;
  uint8_t additional_length;
  uint8_t support_bits[3];
  char vendor_id[8];
  char product_id[16];
  char product_revision[4];
  uint8_t vendor_specific[20];
  uint8_t spi_data;
  uint8_t reserved;
  uint16_t version_desc_1;  // big-endian

  uint8_t sep_features() const { return vendor_specific[18]; }
};
static_assert(sizeof(drive_inquiry) == 60);

enum write_cache_bit : uint8_t {
  write_cache_was_enabled = 0x01,
  write_cache_is_enabled = 0x02,
  write_cache_changeable = 0x04,
  disable_read_ahead_requested = 0x08,
  disable_read_ahead = 0x10,
  is_status_valid = 0x20,        // the other bits can be trusted without asking the drive
  is_status_initialized = 0x40,  // evaluated at least once
  error_on_get_status = 0x80,    // the caching page is unreadable: leave the drive alone
};

enum drive_support_flag : uint32_t {
  support_rapid_parity = 0x3,            // nothing sets these
  support_solid_state_statistics = 0x4,  // the device statistics list holds page 06h
  support_sct = 0x10,
  // As the vendor page tells; bit 40h of it is only kept.
  support_immediate_firmware_update = 0x20,
  support_write_buffer_mode_d = 0x80,
  support_write_buffer_mode_e = 0x100,  // firmware that is activated later
  support_write_buffer_mode_7 = 0x200,
  support_write_buffer_mode_5 = 0x400,
  support_zoned_host_aware = 0x1000,
  support_zoned_host_managed = 0x2000,
  support_zoned_device_managed = 0x4000,
  support_zoned = 0x7000,
  support_ata_security_enabled = 0x100000,
  support_ata_security_locked = 0x200000,
  support_security_hold = 0x160000,
};

enum drive_log_page_flag : uint16_t {
  log_page_application_client = 0x001,
  log_page_self_test_results = 0x002,
  log_page_background_scan = 0x004,
  log_page_informational_exceptions = 0x008,
  log_page_workload = 0x010,
  log_page_protocol_port = 0x020,
  log_page_temperature = 0x040,
  log_page_start_stop_cycles = 0x080,
  log_page_solid_state_media = 0x100,
};

enum drive_smart_flag : uint8_t { smart_is_supported = 0x01, smart_is_enabled = 0x04 };

enum gas_gauge_flag : uint8_t {
  gas_gauge_workload_page = 0x01,
  gas_gauge_worn_out = 0x02,      // and reported
  gas_gauge_out_of_range = 0x04,  // its reading: no more warnings
  gas_gauge_told_few_days = 0x08,
  gas_gauge_told_95_percent = 0x10,
  gas_gauge_told_98_percent = 0x20,
  gas_gauge_endurance = 0x40,
};

enum drive_firmware_flag : uint8_t { firmware_is_old = 0x01, firmware_no_write_cache = 0x02 };

enum carrier_authentication : uint8_t {
  carrier_untested = 0,  // or there is none
  carrier_genuine = 1,
  carrier_unreachable = 2,
  carrier_not_genuine = 255,
};

constexpr uint32_t rpm_solid_state = 1;
constexpr uint32_t rpm_per_thousand = 995;  // so that a drive a little slow keeps its class
constexpr uint8_t block_shift_512 = 9;
constexpr uint8_t block_shift_4k = 12;
constexpr uint8_t form_factor_m2 = 7;
constexpr uint8_t pci_not_reported = 0xFE;  // in `pci_info`: this value or a higher one
constexpr uint32_t pci_slot_not_reported = 0xFFFFFFFE;
constexpr uint8_t default_temperature_limit = 60;
constexpr uint32_t box_count = 16;  // test `box_index` against it before every use as an index
constexpr uint8_t box_not_yet_known = 0xFE;
constexpr uint8_t no_box = 0xFF;
constexpr uint8_t no_bay = 0xFF;
constexpr uint8_t no_ses_element = 0xFF;

// Commands read and change the `interlocked` words. Presence and size change under the stack lock,
// and so do LEDs and monitoring records. The rest is written by the task that sets the drive up,
// and then by the background.
struct drive_params_entry {
  interlocked<uint16_t> qdepth_limit;
  interlocked<uint16_t> bmic_qdepth_limit;  // as reported to the host
  uint8_t qdepth_exceeded_printed;
  interlocked<uint8_t> write_cache_status;  // write_cache_bit
  interlocked<uint32_t> media_error_count;  // guarded by the lock of the media error list
  interlocked<uint32_t> last_access_time;
  interlocked<uint32_t> cached_sectors_read;  // not yet in the monitoring records, as the following
  interlocked<uint32_t> cached_sectors_written;
  interlocked<uint32_t> rpm;  // 1: a solid-state drive, 0: not reported
  uint8_t form_factor;
  uint32_t max_unmap_size;

  interlocked<uint8_t> drive_present;  // in service as a disk
  uint8_t offline;
  uint8_t disk_has_RIS_present;
  uint8_t disk_RIS_read_success;
  uint8_t krv_vendor_id;
  uint8_t device_vendor;
  interlocked<uint8_t> non_disk_device_present;  // there, but no disk for arrays

  uint32_t temp_status;  // temperature_state
  uint8_t previously_overheated;
  uint8_t current_temp;
  uint8_t max_temp;
  uint8_t threshold_temp;
  uint32_t last_overheated_check_time;

  interlocked<uint8_t> init_failure_reason;
  uint16_t supported_log_page_flags;  // drive_log_page_flag
  uint8_t smart_supported;            // drive_smart_flag
  uint8_t predictive_failure_logged;
  interlocked<uint8_t> predictive_failure_detected;
  uint8_t predictive_failure_save_tray_data;
  uint8_t predictive_failure_ascq;

  char serial_number[40];  // blank-padded
  uint8_t bad_drive_model_flags;
  uint8_t bad_drive_fw_flags;  // drive_firmware_flag
  char firmware_version[8];
  char min_fw[4];
  interlocked<uint8_t> drive_spin_state;
  uint8_t ses_array_elem_index_1based;
  interlocked<uint8_t> physical_block_size_shift_factor;
  uint8_t drive_sanitize_status;

  uint16_t wce_que_depth;
  uint16_t wcd_que_depth;
  interlocked<uint16_t> rebuild_queue_depth;
  uint16_t remembered_len_inf_excpt;
  uint32_t monitor_saves;
  uint8_t mp_data_fixes_needed;

  uint64_t blocks;  // 0: not known yet, and neither is the reserved area
  uint64_t metadata_start;
  uint32_t bgms_service_time;
  interlocked<uint8_t> logical_block_size_shift_factor;  // 0: not read
  interlocked<uint8_t> accel_io_path_enabled;
  uint8_t inquiry_valid;
  uint8_t addnl_inq_len;
  uint8_t* addnl_inq_ptr;
  drive_inquiry inquiry;
  char drive_key_name[64];
  char short_drive_key_name[41];

  drive_led led;
  uint8_t drive_installed;
  uint8_t drive_detected_via_sideband;
  uint8_t box_index;        // FEh not yet known, FFh none
  uint8_t phys_bay_in_box;  // FFh none
  uint8_t i2c_device_id;
  uint8_t i2c_box_number;
  uint8_t i2c_multipath_bp;
  uint8_t i2c_drive_bp_id[2];
  uint8_t authentic_kr_hard_drive;
  uint8_t authentic_kr_yarrow_carrier;  // carrier_authentication
  uint8_t yc_fw_version;
  uint8_t yc_bootloader_fw_version;
  uint8_t yc_type;
  uint8_t tray_data_due;  // notes for the background task (src/encl/common/failure_notes.h)
  uint8_t tray_data_reason;
  uint8_t sep_failover_due;
  uint8_t bay_missed_leds;  // over I2C: the minute's poll sends them again
  uint16_t lun_cnt;
  uint8_t ext_inq_support_flags;
  uint8_t ssd_gas_gauge_flags;  // gas_gauge_flag
  uint16_t power_on_hours;
  uint16_t ssd_percentage_used;
  interlocked<uint32_t> support_flags;  // drive_support_flag

  uint8_t errors_logged_since_last_mp_save;
  uint16_t hot_plugs;
  uint8_t hot_added;
  uint8_t ris_resets;
  uint8_t device_handle_swaps;
  uint64_t previous_device_handles[3];
  uint16_t global_spin_up_time;           // in seconds, of a start that took remarkably long
  interlocked<uint32_t> last_time_value;  // the motor's last start, as OS_timestamp() gives it
  struct {
    uint32_t reading;
    uint32_t test_state;
    uint8_t link_limiting_rate;
  } bandwidth;
  void* acl_buffer;

  monitoring_record power_monitor_data;    // since the drive arrived
  monitoring_record factory_monitor_data;  // over its life
  uint16_t mp_control_data[monitoring_counter_slots];
  drive_error_log_record drive_error_log;
  uint32_t mp_log_word;  // carried unchanged to and from the drive's monitoring log

  // What the recovery remembers, in heartbeat_seconds. Guarded by the stack lock.
  uint32_t slow_at;  // when the drive took far too long for good blocks; 0: never
  struct {
    uint32_t time;
    uint8_t sense_key;  // sense_none: there was none
    uint8_t asc;
  } last_refusal;  // of a write, after all tries

  uint8_t page83_identifier[16];
  uint8_t max_link_rate;        // phy 0 in the low half, phy 1 in the high
  uint8_t* max_link_rate_ptr;   // the same for phys 2 and up
  uint8_t max_link_rate_bytes;  // its size
  interlocked<uint8_t> ssd_wearout_service_needed;
  struct {
    uint8_t bus;
    uint8_t device;
    uint8_t function;
    uint32_t slot;
  } pci_info;
  uint32_t bay_first_seen_time;
  uint16_t sep_log_size;  // of an enclosure processor with device_sep_gives_logs
};

// MAX_BMIC_DRIVES entries, from drive_init on.
extern drive_params_entry* drive_params;

inline bool drive_is_ssd(uint32_t drive) { return drive_params[drive].rpm == rpm_solid_state; }

// Makes the table. Later services read it, so it runs before any drive is known.
void drive_init();

enum class entry_part : uint8_t {
  presence,  // identification's findings; `drive_present`, counters, logs, a backplane's bay stay
  all,       // but `acl_buffer`, `i2c_box_number` and a backplane's bay
};
enum class entry_buffers : uint8_t { release, keep };  // keep: somebody else has taken them over
// Also forgets the drive's bad blocks and its self-test.
void drive_params_clear_entry(uint32_t drive, entry_part part,
                              entry_buffers buffers = entry_buffers::release);

// Tells the drive from another one at its index.
uint32_t drive_fingerprint(uint32_t drive);

// What a device is. All predicates take any index and are false for one outside the table.

// In service as a disk or as a non-disk device.
bool drive_or_non_disk_present(uint32_t device);
// Disks that are kept out of arrays, as non-disk devices, without being failed.
bool drive_is_held_4k(uint32_t drive);  // 4096-byte logical blocks
bool drive_is_held_zoned(uint32_t drive);
bool drive_is_held_secured(uint32_t drive);  // one of `support_security_hold`
bool drive_is_held(uint32_t drive);          // any of the three
// Present, or held: what management commands count as a drive.
bool drive_counts_as_present(uint32_t drive);

// The drive's counter of predicted failures is available, and above 0.
bool drive_has_predicted_failure(uint32_t drive, mp_copy copy = mp_copy::lifetime);

// The connector test: behind a connector in HBA mode, or behind a mixed one and no business of the
// arrays. Any other drive is an array drive.
bool drive_is_host_side(uint32_t drive);
// The drive is presented to the host itself instead of being used in arrays.
bool drive_is_hba_exposed(uint32_t drive);
bool drive_is_hba_exposed_non_sata(uint32_t drive);

// The drive's carrier failed its authentication, or could not be asked. Only for the table's
// drives.
inline bool drive_carrier_is_suspect(uint32_t drive) {
  const uint8_t carrier = drive_params[drive].authentic_kr_yarrow_carrier;
  return carrier == carrier_unreachable || carrier == carrier_not_genuine;
}

// Where a device is.

bool drive_is_direct_attached(uint32_t drive);
// 32 when its path has no phy, controller_phy_limit when it isn't directly attached.
uint8_t drive_first_ctlr_phy(uint32_t drive);
uint8_t drive_get_bay_number(uint32_t drive);
// Box and bay in one word, as events carry them.
inline uint32_t drive_location(uint32_t drive) {
  return uint32_t{drive_params[drive].box_index} << 8 | drive_params[drive].phys_bay_in_box;
}

// "D002 (bay 3)", for whoever has to touch the disk. Without the bay while that isn't known.
struct drive_and_bay_text {
  char text[20];
};
drive_and_bay_text drive_and_bay(uint32_t drive);

// At least one block; of 4096 bytes while the drive's block size is unknown.
uint32_t drive_round_up_to_block(uint32_t drive, uint32_t length);
// Without leading blanks, and terminated: `drive_serial_number_trimmed(d).text`.
struct serial_number_text {
  char text[sizeof(drive_params_entry::serial_number) + 1];
};
serial_number_text drive_serial_number_trimmed(uint32_t drive);

// Link rates, as link_rate_code; 0: unknown.

// While no limit is known, the negotiated rate.
uint8_t drive_get_phy_rate_limit(uint32_t drive, uint32_t phy);
void drive_set_phy_rate_limit(uint32_t drive, uint32_t phy, uint8_t rate);
// Makes room for the limits of that many phys.
void drive_allocate_max_rates(uint32_t drive, uint32_t phy_count);
uint8_t drive_get_link_rate(uint32_t drive);
// The lowest rate on the way from the controller to the drive's parent.
uint8_t drive_get_intermediate_phy_rate(uint32_t drive);
