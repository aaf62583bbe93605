// Answers for what isn't built yet.
#include "src/encl/common/ctlr_led.h"
#include "src/encl/common/enclosures.h"

uint32_t ctlr_led_activity_seconds;
void ctlr_led_activity_update(uint32_t) {}
void encl_init() {}
void encl_cli_register() {}
