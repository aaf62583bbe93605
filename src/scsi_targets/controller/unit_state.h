// The unit that a command addresses, and what its state means to the host.
#pragma once

#include <cstdint>

struct logical_cfg;
struct lreq_struct;

// The record of the addressed unit, which may be unused. While the unit is being transformed, or
// waits for that, the host still sees the layout from before, so it is that record. Null without a
// configuration, or if no unit can have the number.
logical_cfg* find_request_unit(const lreq_struct& request);
// Null when there is no such unit: then the command is answered.
logical_cfg* resolve_request_unit(lreq_struct& request);

// Fails the request, with the sense data of a unit in this state (volume_state) if it has any.
void set_unit_state_sense(lreq_struct& request, uint8_t state);
