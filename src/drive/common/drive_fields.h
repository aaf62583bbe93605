// What the debug command line shows of the drives' table.
#pragma once

#include "src/cli/print/field_desc.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/devices/phys.h"

inline constexpr bit_name drive_led_names[] = {
    {"Fault", drive_led_fault, "Fault LED is on"},
    {"Predictive", drive_led_predictive, "Predictive Failure LED is on"},
    {"Configured", drive_led_configured, "Configured LED is on"},
    {"Do_Not_Remove", drive_led_do_not_remove, "Do Not Remove LED is on"},
    {"Inactive", drive_led_inactive, "LED is inactive"},
    {"Rebuild", drive_led_rebuild, "Rebuilding LED is on"},
    {"Initialize", drive_led_initialize, "Has been initialized"},
};
FIELD_TABLE(decltype(drive_led::overrides), FIELD(header), FIELD(byte0), FIELD(byte1),
            FIELD(byte2));
FIELD_TABLE(drive_led, FIELD(update_needed), FIELD(DriveControlLed).bits(drive_led_names),
            FIELD(overrides));
FIELD_TABLE(drive_error_record, FIELD(error_type), FIELD(scsi_operation), FIELD(scsi_status),
            FIELD(cam_status), FIELD(sense_key), FIELD(qualifier), FIELD(sense_code),
            FIELD(block_valid), FIELD(block), FIELD(reference_time), FIELD(additional_info),
            FIELD(reserved).as_block());
FIELD_TABLE(decltype(drive_error_log_record::header), FIELD(error_parameter_length),
            FIELD(error_param_offset), FIELD(error_log_size), FIELD(errors_logged));
FIELD_TABLE(drive_error_log_record, FIELD(header), FIELD(log));
FIELD_TABLE(drive_inquiry, FIELD(peripheral), FIELD(rmb), FIELD(versions), FIELD(misc),
            FIELD(additional_length), FIELD(support_bits), FIELD(vendor_id), FIELD(product_id),
            FIELD(product_revision), FIELD(vendor_specific).as_block(), FIELD(spi_data),
            FIELD(version_desc_1));

// Formatters.
const char* drive_print_write_cache_status(const void* status, uint32_t size, uint32_t depth);
const char* cli_fmt_form_factor(const void* form_factor, uint32_t size, uint32_t depth);
const char* drive_bandwidth_test_name(const void* state, uint32_t size, uint32_t depth);

FIELD_TABLE(decltype(drive_params_entry::bandwidth), FIELD(reading),
            FIELD(test_state).suffix(drive_bandwidth_test_name),
            FIELD(link_limiting_rate).suffix(phy_rate_name));
FIELD_TABLE(decltype(drive_params_entry::pci_info), FIELD(bus), FIELD(device), FIELD(function),
            FIELD(slot));
FIELD_TABLE(
    drive_params_entry, FIELD(qdepth_limit), FIELD(bmic_qdepth_limit),
    FIELD(qdepth_exceeded_printed),
    FIELD(write_cache_status).printed_by(drive_print_write_cache_status), FIELD(media_error_count),
    FIELD(last_access_time), FIELD(cached_sectors_read), FIELD(cached_sectors_written), FIELD(rpm),
    FIELD(form_factor).printed_by(cli_fmt_form_factor), FIELD(max_unmap_size), FIELD(drive_present),
    FIELD(offline), FIELD(disk_has_RIS_present), FIELD(disk_RIS_read_success), FIELD(krv_vendor_id),
    FIELD(device_vendor), FIELD(non_disk_device_present), FIELD(temp_status),
    FIELD(previously_overheated), FIELD(current_temp), FIELD(max_temp), FIELD(threshold_temp),
    FIELD(last_overheated_check_time), FIELD(init_failure_reason), FIELD(supported_log_page_flags),
    FIELD(smart_supported), FIELD(predictive_failure_logged), FIELD(predictive_failure_detected),
    FIELD(predictive_failure_save_tray_data), FIELD(predictive_failure_ascq), FIELD(serial_number),
    FIELD(bad_drive_model_flags), FIELD(bad_drive_fw_flags), FIELD(firmware_version), FIELD(min_fw),
    FIELD(drive_spin_state), FIELD(ses_array_elem_index_1based),
    FIELD(physical_block_size_shift_factor), FIELD(drive_sanitize_status), FIELD(wce_que_depth),
    FIELD(wcd_que_depth), FIELD(rebuild_queue_depth), FIELD(remembered_len_inf_excpt),
    FIELD(monitor_saves), FIELD(mp_data_fixes_needed), FIELD(blocks), FIELD(metadata_start),
    FIELD(bgms_service_time), FIELD(logical_block_size_shift_factor), FIELD(accel_io_path_enabled),
    FIELD(inquiry_valid), FIELD(addnl_inq_len), FIELD(addnl_inq_ptr), FIELD(inquiry),
    FIELD(drive_key_name), FIELD(short_drive_key_name), FIELD(led), FIELD(drive_installed),
    FIELD(drive_detected_via_sideband), FIELD(box_index), FIELD(phys_bay_in_box),
    FIELD(i2c_device_id), FIELD(i2c_box_number), FIELD(i2c_multipath_bp),
    FIELD(i2c_drive_bp_id).as_block(), FIELD(authentic_kr_hard_drive),
    FIELD(authentic_kr_yarrow_carrier), FIELD(yc_fw_version), FIELD(yc_bootloader_fw_version),
    FIELD(yc_type), FIELD(lun_cnt), FIELD(ext_inq_support_flags), FIELD(ssd_gas_gauge_flags),
    FIELD(power_on_hours), FIELD(ssd_percentage_used), FIELD(support_flags),
    FIELD(errors_logged_since_last_mp_save), FIELD(hot_plugs), FIELD(hot_added), FIELD(ris_resets),
    FIELD(device_handle_swaps), FIELD(previous_device_handles), FIELD(global_spin_up_time),
    FIELD(last_time_value), FIELD(bandwidth), FIELD(acl_buffer), FIELD(power_monitor_data),
    FIELD(factory_monitor_data), FIELD(mp_control_data), FIELD(drive_error_log),
    FIELD(page83_identifier).as_block(), FIELD(max_link_rate), FIELD(max_link_rate_ptr),
    FIELD(ssd_wearout_service_needed), FIELD(pci_info), FIELD(bay_first_seen_time));
