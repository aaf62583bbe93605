// Answers for what isn't built yet.
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/display/device_display.h"
#include "src/drive/common/display/drive_commands.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/identify.h"
#include "src/drive/common/setup/key_names.h"
#include "src/drive/common/setup/parameters.h"
#include "src/drive/common/temperature.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/common/hot_plug.h"
#include "src/encl/common/locations.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"
static drive_params_entry drive_table[MAX_BMIC_DRIVES];
drive_params_entry* drive_params = drive_table;
void connector_mode_update_globals() { IoPathVars.connectors_all_raid = 1; }
void encl_init() {}
uint8_t encl_init_needed;
void drive_init() {}
void drive_params_clear_entry(uint32_t drive, entry_part part, entry_buffers buffers) {}
bool drive_or_non_disk_present(uint32_t device) { return {}; }
bool drive_is_held_4k(uint32_t drive) { return {}; }
bool drive_is_held_zoned(uint32_t drive) { return {}; }
bool drive_is_held_secured(uint32_t drive) { return {}; }
bool drive_is_held(uint32_t drive) { return {}; }
bool drive_counts_as_present(uint32_t drive) { return {}; }
bool drive_is_configured(uint32_t drive) { return {}; }
bool drive_is_host_side(uint32_t drive) { return {}; }
bool drive_is_hba_exposed(uint32_t drive) { return {}; }
bool drive_is_hba_exposed_non_sata(uint32_t drive) { return {}; }
bool drive_is_direct_attached(uint32_t drive) { return {}; }
uint8_t drive_first_ctlr_phy(uint32_t drive) { return {}; }
uint8_t drive_get_bay_number(uint32_t drive) { return {}; }
uint32_t drive_round_up_to_block(uint32_t drive, uint32_t length) { return {}; }
serial_number_text drive_serial_number_trimmed(uint32_t drive) { return {}; }
uint32_t drive_decrement_media_errors(uint32_t drive) { return {}; }
uint8_t drive_get_phy_rate_limit(uint32_t drive, uint32_t phy) { return {}; }
void drive_set_phy_rate_limit(uint32_t drive, uint32_t phy, uint8_t rate) {}
void drive_allocate_max_rates(uint32_t drive, uint32_t phy_count) {}
uint8_t drive_get_link_rate(uint32_t drive) { return {}; }
uint8_t drive_get_intermediate_phy_rate(uint32_t drive) { return {}; }
uint8_t startup_discovery_done;
uint8_t discovery_in_progress;
uint8_t dual_domain_detected;
uint8_t swapped_cables;
void startup_device_discovery() {}
bool discover_devices() { return {}; }
void disable_all_devices() {}
void discovery_complete() {}
void drive_set_write_cache_all() {}
void drive_recheck_write_cache() {}
uint32_t drive_synchronize_cache(uint32_t drive) { return {}; }
void array_synchronize_member_caches(uint32_t unit) {}
const char* drive_temp_state_name(uint32_t state) { return {}; }
void drive_read_ie_log_page(uint32_t drive, std::span<uint8_t> buffer, lreq_struct& request,
                            temperature_reading& reading) {}
void drive_temp_update(uint32_t drive, uint32_t state, const temperature_reading* reading) {}
void drive_temp_message_prefix(uint32_t drive) {}
blink_record blink_request;
uint32_t blink_start_time;
void drive_led_request_update(uint32_t drive) {}
void update_drive_leds() {}
void drive_led_reset(uint32_t drive) {}
bool drive_led_use_overrides(uint32_t drive) { return {}; }
predictive_led drive_predictive_led(uint32_t drive) { return {}; }
handler_result bmic_blink_drive_leds(lreq_struct& request) { return {}; }
handler_result bmic_sense_blinking(lreq_struct& request) { return {}; }
void drive_leds_initialize() {}
uint8_t connector_supported_modes[connector_limit];
uint32_t connector_flags[connector_limit];
uint8_t connector_mode_flags;
uint32_t connector_count() { return {}; }
connector_mode connector_mode_of(uint32_t connector) { return {}; }
const char* connector_mode_name(uint32_t mode) { return {}; }
connector_mode controller_mode() { return {}; }
void connector_mode_apply(const local_nvram_ctrlr_mode& modes, mode_change origin) {}
bool connector_mode_set(const local_nvram_ctrlr_mode& modes, mode_change origin) { return {}; }
bool connector_mode_validate(const local_nvram_ctrlr_mode& modes) { return {}; }
uint32_t connector_mode_check_path_change(uint32_t device, uint32_t proposed, uint32_t current) {
  return proposed;
}
bool box_is_hba_exposed(uint32_t box) { return {}; }
void connector_mode_print_restrictions() {}
const char* cli_fmt_connector_mode(const void* element, uint32_t size, uint32_t depth) {
  return {};
}
void ctrlr_mode_cli_init() {}
void identify_device(uint32_t device, lreq_struct& request, drive_setup_buffer buffer) {}
uint32_t drive_read_unit_serial_number(uint32_t drive, lreq_struct* request,
                                       std::span<uint8_t> buffer) {
  return {};
}
uint32_t drive_read_ata_information(uint32_t drive, lreq_struct* request,
                                    std::span<uint8_t> buffer) {
  return {};
}
void drive_apply_ata_security(uint32_t drive, uint16_t security) {}
void drive_check_ata_security_all() {}
void drive_hold_as_non_disk(uint32_t drive) {}
void drive_make_usable(uint32_t drive) {}
void drive_check_model_quirks(uint32_t drive) {}
uint8_t ata_log_debug;
void drive_get_parameters(uint32_t drive, lreq_struct& request, drive_setup_buffer buffer) {}
uint32_t set_drive_param_read_capacity(uint32_t drive, lreq_struct* request,
                                       std::span<uint8_t> buffer) {
  return {};
}
uint32_t drive_setup_mode_pages(uint32_t drive, lreq_struct& request, drive_setup_buffer buffer) {
  return {};
}
uint32_t drive_read_phy_mode_page(uint32_t drive, lreq_struct* request, drive_setup_buffer buffer) {
  return {};
}
bool drive_version_descriptor_listed(uint32_t drive) { return {}; }
bool drive_read_sata_log_page(uint32_t drive, uint8_t address, std::span<uint8_t> buffer) {
  return {};
}
void drive_build_key_names(uint32_t drive) {}
void drive_key_name_digest(uint32_t drive, uint8_t (&digest)[16]) {}
void show_devices() {}
void show_device_row(uint32_t device, uint32_t columns) {}
void show_phy_link_rates() {}
void show_dev_paths() {}
void show_dev_path_detail(uint32_t argc, char** argv) {}
uint32_t sas_hashed_address(uint64_t address) { return {}; }
void drive_cli_register() {}
void drive_print_error_log(uint32_t drive) {}
void drive_show_temp(uint32_t argc, char** argv) {}
void drive_print_workload_page(const drive_workload_page& page) {}
uint32_t hot_plug_drive;
uint32_t last_expander_arrival_time;
void encl_device_added(uint32_t device) {}
void encl_device_removed(uint32_t device, uint32_t path) {}
void encl_fill_event_box_bay(PALMGR_EVT& event) {}
void encl_bring_up_drive(uint32_t drive, drive_setup_buffer buffer) {}
void encl_reintegrate_drive(uint32_t drive) {}
SAS_ENCLOSURE_DATA sas_enclosure[box_count + 1];
const char* encl_protocol_name(const void* protocol, uint32_t size, uint32_t depth) { return {}; }
void encl_reset_boxes() {}
void encl_clear_box(uint32_t box) {}
void encl_init_i2c_box(uint32_t box, uint32_t bay_count) {}
void encl_init_expander_box(uint32_t device) {}
void alloc_bay_hotplug_count(SAS_ENCLOSURE_DATA& box, uint32_t bay_count) {}
bool add_expander_to_enclosure_list(uint32_t expander, expander_set check) { return {}; }
uint32_t get_io_module(uint32_t box, uint32_t wanted) { return {}; }
void free_io_module(uint32_t box, uint32_t module) {}
void encl_select_active_io_module(uint32_t box, uint32_t module) {}
uint32_t encl_get_io_module_of_expander(uint32_t box, uint32_t expander) { return {}; }
bool encl_is_sideband_box(uint32_t box) { return {}; }
uint32_t get_backplane_presence_map() { return {}; }
uint32_t encl_count_boxes(box_summary* summary) { return {}; }
void encl_log_error(std::source_location place, uint32_t box, uint32_t type, const char* text) {}
uint8_t encl_hex_pair_to_byte(const char* digits) { return {}; }
uint32_t get_box_on_port(uint32_t device, uint32_t path) { return {}; }
bool is_switch_exp_upstream(uint32_t device) { return {}; }
const char* get_switch_exp_connector(uint32_t device, uint32_t path) { return {}; }
void encl_set_phy_connector_name(uint32_t expander, uint32_t phy, const char* name) {}
void encl_update_box_connections() {}
bool encl_ses_show_box_number(uint32_t box) { return {}; }
uint32_t encl_signal_group_first_phy(uint32_t signal_group, connector_side side) { return {}; }
uint32_t encl_box_of_direct_drive(uint32_t drive) { return {}; }
uint32_t encl_bay_index_of_direct_drive(uint32_t drive) { return {}; }
void encl_set_direct_attached_bay(uint32_t drive, bay_occupancy occupancy) {}
void encl_set_drive_box_from_expander(uint32_t drive) {}
uint32_t encl_find_device_in_bay(uint32_t box, uint32_t bay) { return {}; }
bool drive_set_write_cache(uint32_t, std::span<uint8_t>, lreq_struct*) { return false; }
void drive_check_temperature(uint32_t, lreq_struct*, std::span<uint8_t>) {}
void show_device_prefix(uint32_t, uint32_t) {}
