// Answers for what isn't built yet.
#include "src/drive/common/expanders.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/phy_settings.h"
#include "src/pal/device_info.h"

uint32_t phy_enable_sas_phys(uint32_t) { return 0; }
bool phy_set_connector_rate_limit(uint32_t, uint8_t) { return false; }
uint32_t phy_useful_bandwidth() { return 0; }
uint8_t phy_persistent_warning_given;
void phy_cli_init() {}
void check_phy_errors() {}
uint32_t last_phy_error_check_time;
uint8_t bkgnd_phy_event_flag;
bool take_expander_phy_event(uint32_t) { return false; }
void check_expander_phy_status(uint32_t) {}

constexpr uint32_t smp_not_sent = 4;
void smp_expander_setup(uint32_t) {}
void smp_expander_discover_phys(uint32_t) {}
void smp_expander_reread_identity(uint32_t) {}
uint32_t get_smp_discover(uint32_t, uint32_t, lreq_struct*, std::span<uint8_t>) {
  return smp_not_sent;
}
uint32_t send_smp_phy_control_link_reset(uint32_t, lreq_struct*, std::span<uint8_t>) {
  return smp_not_sent;
}
uint32_t find_expander_in_same_box(uint32_t) { return device_not_found; }
known_device pal_find_known_device(const PAL_DEVICE_DESCRIPTOR&, uint32_t*) {
  return known_device::no;
}
bool expander_shares_parent_box_id(uint32_t) { return false; }
void expander_apply_board_flags(uint32_t) {}
