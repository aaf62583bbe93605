// Errors on the links to drives and expanders. A count that rises above its baseline by more than a
// limit raises an event; baselines are taken anew once a day.
//
// The counts are compared after a discovery, every 11 minutes, and within 3 after an error on a
// link.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

// Asks every drive and expander, and waits for the answers. Does nothing during a discovery.
void check_phy_errors();
extern interlocked<uint8_t> link_error_seen;  // since the last comparison
extern interlocked<uint32_t>
    last_phy_error_check_time;  // in ticks; 0: never. Read and written interlocked.

extern interlocked<uint8_t> bkgnd_phy_event_flag;  // a phy of some expander went down
// Tells, once, whether it was one of this expander's.
bool take_expander_phy_event(uint32_t expander);
// Asks the expander's enclosure processor whether the phys that went down have failed.
void check_expander_phy_status(uint32_t expander);
