// Errors on the links to drives and expanders.
#pragma once

#include <cstdint>

void check_phy_errors();
extern uint32_t last_phy_error_check_time;  // in ticks; 0: never

extern uint8_t bkgnd_phy_event_flag;  // a phy of some expander went down
// Tells, once, whether it was one of this expander's.
bool take_expander_phy_event(uint32_t expander);
void check_expander_phy_status(uint32_t expander);
