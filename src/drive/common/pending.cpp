// Answers for what isn't built yet.
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/phy_settings.h"
#include "src/drive/common/self_test.h"
#include "src/tasks/io_path.h"

static drive_params_entry drive_table[MAX_BMIC_DRIVES];
drive_params_entry* drive_params = drive_table;

void drive_init() {}
void startup_device_discovery() {}
uint8_t startup_discovery_done;
bool discover_devices() { return false; }
void show_devices() {}
void drive_led_request_update(uint32_t) {}
void update_drive_leds() {}
blink_record blink_request;
uint32_t blink_start_time;
void mp_init_counter_layout() {}
void mp_increment_counter(uint32_t, uint32_t) {}
bool drive_is_hba_exposed(uint32_t) { return false; }

void connector_mode_update_globals() {
  IoPathVars.connectors_all_hba = 0;
  IoPathVars.connectors_all_raid = 1;
}
void connector_mode_print_restrictions() {}
const char* cli_fmt_connector_mode(const void*, uint32_t, uint32_t) { return nullptr; }
uint32_t phy_enable_sas_phys(uint32_t) { return 0; }
bool phy_set_connector_rate_limit(uint32_t, uint8_t) { return false; }
void ctrlr_mode_cli_init() {}
void phy_cli_init() {}
void drive_leds_initialize() {}
void mp_write_drive_log(uint32_t) {}
void mp_read_raid_drive_logs() {}
uint8_t mp_log_busy;
uint8_t mp_command_busy;
uint8_t mp_drive_error_recorded;
uint8_t drive_attention_flag;
void check_phy_errors() {}
uint32_t last_phy_error_check_time;
uint8_t bkgnd_phy_event_flag;
bool take_expander_phy_event(uint32_t) { return false; }
void check_expander_phy_status(uint32_t) {}
void drive_self_test_control(uint32_t) {}
void drive_set_write_cache(uint32_t) {}
uint32_t drive_synchronize_cache(uint32_t) { return 0; }
