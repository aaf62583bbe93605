// Answers for what isn't built yet.
#include "src/encl/common/enclosures.h"
#include "src/encl/common/managed_cables.h"

managed_cable mancab_cable_record[board_port_limit];
bool encl_validate_sas_cabling() { return true; }
bool encl_is_exp_x8_wide_port(const PAL_DEVICE_INFO&) { return false; }
void encl_read_expander_bp_nvram(uint32_t, uint32_t, expander_backplane) {}
void encl_check_redundant_cabling() {}
void encl_cli_register() {}
