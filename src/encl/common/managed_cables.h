// The cables in the external connectors, as they describe themselves: a lower page, and upper pages
// of which one shows at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "src/hw/board/board.h"

enum cable_kind : uint8_t {
  cable_unclassified = 0,
  cable_passive_copper = 1,
  cable_active_copper = 2,
  cable_optical = 3,
};
enum cable_state_bit : uint32_t { cable_present = 1 << 0, cable_unreadable = 1 << 16 };

struct managed_cable {
  uint8_t kind;          // cable_kind
  uint32_t cable_state;  // cable_state_bit; 0: there is none
  uint8_t lower_page[128];
  struct {
    uint8_t other_fields[18];
    uint8_t length;      // FFh: more than it can say
    uint8_t technology;  // with a high half of 0 the length counts in steps of two meters
    uint8_t rest[108];
  } upper_page_0;
  uint8_t further_upper_pages[3][128];

  std::span<const uint8_t> pages() const { return {lower_page, 5 * sizeof lower_page}; }
};
static_assert(offsetof(managed_cable, upper_page_0.length) == 154);
static_assert(sizeof(managed_cable) == offsetof(managed_cable, lower_page) + 5 * 128);

// By the connector's position among the external ones. Guarded by the stack lock.
extern managed_cable mancab_cable_record[board_port_limit];

// These wait for the cable and return whether it answered.
bool mancab_read_cable_data(uint32_t connector);
bool mancab_select_page(uint32_t connector, uint32_t page);
bool mancab_read_lower_page(uint32_t connector, uint8_t* page);
bool mancab_read_upper_page(uint32_t connector, uint32_t number, uint8_t* page);
// Bytes moved. `connector` is ignored: the hardware layer takes the cable that is selected.
uint32_t mancab_i2c_read(uint32_t connector, uint32_t offset, uint32_t length, void* buffer);
uint32_t mancab_i2c_write(uint32_t connector, uint32_t offset, uint32_t length, const void* data);

// The logic device beside the connectors. False for a board without one.
bool mancab_cpld_read(uint32_t first_register, uint8_t& value);
bool mancab_cpld_write(uint32_t first_register, uint8_t value);
// By kind: 0, 4, 8 or 12. Others read 0 and are not written.
uint8_t mancab_read_register(uint32_t kind);
void mancab_write_register(uint32_t kind, uint8_t value);

// The debug command "mancab"; the arguments begin with that word.
void cli_mancab(uint32_t argc, char** argv);
