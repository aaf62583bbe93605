/*
 * Reads how much each pool has available from the debug command line and compares a later reading
 * with an earlier one. missing_from() first pauses background work, then polls of() each second
 * until nothing is lacking or a minute is over.
 */
#include "tests/system/pool_levels.h"

#include <sstream>

#include "host/driver/units.h"

using namespace std::chrono_literals;

std::optional<pool_levels> pool_levels::of(host::Controller& life) {
  const std::string table = life.cli("show mem_info");
  pool_levels levels;
  for (const std::string pool : {"SHRAM", "XRRAM", "LREQS", "PREQS"}) {
    // The newline makes a name match at the start of a line, not inside another row.
    const size_t row = table.find("\n" + pool);
    if (row == table.npos) return {};
    uint64_t size, used;
    std::istringstream(table.substr(row + 1 + pool.size())) >> size >> used >>
        levels.available[pool];
  }
  return levels;
}

std::string pool_levels::missing_from(host::Controller& life) const {
  constexpr uint8_t pause_background = 0x98;
  life.run(host::management_command(pause_background, 0));
  // Read-ahead and the recovery of a drive go on without a host command.
  for (const auto end = host::now() + 60s;; host::sleep_for(1s)) {
    const std::optional<pool_levels> found = of(life);
    if (!found) return "no answer from the debug command line";
    std::string missing;
    for (const auto& [pool, level] : available) {
      const uint64_t left = found->available.at(pool);
      // More than before is no fault: with a level of 100, 97 left gives "lacks 3" and 103 gives
      // nothing.
      if (left < level) missing += pool + " lacks " + std::to_string(level - left) + "\n";
    }
    if (missing.empty() || host::now() >= end) return missing;
  }
}
