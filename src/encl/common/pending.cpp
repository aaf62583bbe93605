// Answers for what isn't built yet.
#include "src/encl/common/ctlr_led.h"
#include "src/encl/common/enclosures.h"

uint32_t ctlr_led_activity_seconds;
uint32_t ctlr_led_activity_update(bool) { return 0; }
void encl_init() {}
void encl_check_redundant_cabling() {}
void encl_cli_register() {}
