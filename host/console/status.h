// The tables of units and disks.
#pragma once

#include <optional>

#include "host/console/session.h"
#include "host/driver/units.h"

namespace console {

// A disk as the controller knows it; asking sends the disk nothing.
struct known_disk {
  bool present;
  std::string model;
  uint64_t bytes;
  uint64_t room;  // blocks for units
};
known_disk identify_disk(host::Controller& controller, unsigned disk);

// True if only the operator can have the unit served again.
bool waits_for_operator(const host::unit_status& status);
// What the controller has last said to do about a unit that has failed, or waits for its old disk.
std::string advice_on(host::Controller& controller, uint8_t unit, host::unit_state state);

void status_command(session& session, words& line);
void print_unit_line(session& session, uint8_t number);

// None unless the unit is being rebuilt.
std::optional<unsigned> rebuilt_percent(const host::unit_layout& layout,
                                        const host::unit_status& status);

}  // namespace console
