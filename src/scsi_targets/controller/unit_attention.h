// What happened to a unit since the host last spoke to it: told once, with its next command.
#pragma once

#include <cstdint>

struct lreq_struct;

enum unit_attention : uint8_t {
  attention_reset = 0x02,
  attention_unit_changed = 0x04,
  attention_drives_changed = 0x08,
  attention_mode_page_changed = 0x20,
};

// Numbers that no unit can have give 4, others 0.
uint32_t set_unit_attention(uint32_t unit, uint8_t attentions);
uint32_t clear_unit_attention(uint32_t unit);
// True when the command is answered and goes no further: with the unit's attention, or because no
// unit can have this number.
bool report_unit_attention(lreq_struct& request);
