// Errors on the links to drives and expanders. A count that rises above its baseline by more than a
// limit raises an event; baselines are taken anew once a day.
//
// The counts are compared after a discovery, every 11 minutes, and after an error on a link.
#pragma once

#include <cstdint>
#include <span>

#include "src/base/interlocked.h"

struct lreq_struct;  // src/resource/lreq.h

// Without a request the calling task's own serves; with a buffer of phy_check_buffer_size bytes it
// waits for no memory.
constexpr uint32_t phy_check_buffer_size = 4096;
void check_phy_errors(lreq_struct* request = nullptr, std::span<uint8_t> buffer = {});
extern interlocked<uint32_t>
    last_phy_error_check_time;  // in ticks; 0: never. Read and written interlocked.

extern interlocked<uint8_t> bkgnd_phy_event_flag;  // a phy of some expander went down
// Tells, once, whether it was one of this expander's.
bool take_expander_phy_event(uint32_t expander);
// Asks the expander's enclosure processor whether the phys that went down have failed.
void check_expander_phy_status(uint32_t expander);
