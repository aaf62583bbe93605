// Which disks have an array's newest data, read past the controller. What that says can be had back
// has to come back, whatever the controller and its operator make of the disks.
#pragma once

#include <optional>
#include <vector>

#include "tests/system/storm/journey.h"

class newest_data {
 public:
  // Of an array that is whole and was written as a whole, in whole rows.
  newest_data(const host::Server& server, const travelling_array& array,
              const host::unit_layout& layout);

  bool is_on(const host::disk& disk, size_t position, uint64_t version) const;
  // Whether these disks are enough to read that version from.
  bool can_be_had(const std::vector<const host::disk*>& disks, uint64_t version) const;

 private:
  using strip_number = std::optional<uint64_t>;  // none: it is parity
  std::vector<uint8_t> column(size_t position, uint64_t version) const;

  const host::raid_level level_;
  const uint64_t first_block_;
  const uint64_t strip_;
  std::vector<std::vector<strip_number>> strips_;  // by position and row
};
