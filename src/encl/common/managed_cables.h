// The cables in the external connectors, as they describe themselves.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/hw/board/board.h"

enum cable_kind : uint8_t {
  cable_unclassified = 0,
  cable_passive_copper = 1,
  cable_active_copper = 2,
  cable_optical = 3,
};

struct managed_cable {
  uint8_t kind;  // cable_kind
  uint32_t cable_state;
  uint8_t lower_page[128];
  struct {
    uint8_t other_fields[18];
    uint8_t length;      // FFh: more than it can say
    uint8_t technology;  // with a high half of 0 the length counts in steps of two meters
    uint8_t rest[108];
  } upper_page_0;
  uint8_t further_upper_pages[3][128];
};
static_assert(offsetof(managed_cable, upper_page_0.length) == 154);

// By the connector's position among the external ones. Guarded by the stack lock.
extern managed_cable mancab_cable_record[board_port_limit];
