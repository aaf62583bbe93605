// Answers for what isn't built yet.
#include "src/encl/i2c_backplane/backplanes.h"

void i2c_backplane_api_init() {}
void discover_i2c_backplanes() {}
void init_i2c_enclosure() {}
void i2c_check_drive_install_state(uint32_t) {}
void i2c_print_backplanes() {}
void i2c_set_drive_led_state(uint32_t) {}
void tarvo_update_enclosure_drive_info(uint32_t, hotplug_action) {}
void yc_update_enclosure_drive_info(uint32_t, hotplug_action) {}
void update_yarrow_carrier_authentication_based_on_ses_status(uint32_t, uint8_t) {}
void save_yarrow_carrier_tray_data(uint32_t, uint32_t, uint32_t) {}
