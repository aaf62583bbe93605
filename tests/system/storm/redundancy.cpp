// What the disks themselves hold, read past the controller: every copy of every block, the parity,
// and what belongs to no unit.
#include "tests/system/fixtures/redundancy.h"

#include <algorithm>

#include "tests/system/storm/storm.h"

using namespace host;

namespace {

constexpr uint64_t blocks_at_a_time = 128;

std::span<const uint8_t> block_of(const std::vector<uint8_t>& data, uint64_t number) {
  return std::span(data).subspan(number * unit_block_size, unit_block_size);
}

}  // namespace

// Between the storm's steps. It waits for all commands, so most steps go without it.
void StormRun::check_quiet_units() {
  if (!dice_.one_in(3)) return;
  load_.drain();
  for (const disk_array& array : arrays_) {
    if (!array.hurt_disks.empty() || array.unit.may_fail || !is_whole(array)) continue;
    counts_["units compared between steps"]++;
    check_disks(array);
  }
}

// Of an array that is whole.
void StormRun::check_disks(const disk_array& array) {
  drain_module();
  if (module_ && !array.hurt_disks.empty() && !is_whole(array)) return;  // a flush met the fault
  if (array.unit.may_fail) return;
  check_data(array);
  if (array.level != raid_level::raid0) check_redundancy(array);
}

// Every copy of every block is where it belongs.
void StormRun::check_data(const disk_array& array) {
  const unit_model& unit = array.unit;
  const moment now = load_.next_moment();
  for (unsigned position = 0; position < array.members.size(); position++) {
    const disk& disk = member(array, position);
    for (uint64_t first = 0; first < unit.layout.blocks_per_drive; first += blocks_at_a_time) {
      const std::vector<uint8_t> data =
          disk.dump(block{unit.layout.first_block + first}, blocks_at_a_time);
      for (uint64_t i = 0; i < blocks_at_a_time; i++) {
        const std::optional<uint64_t> held = unit.block_at(position, first + i);
        if (!held || !disk.readable(block{unit.layout.first_block + first + i})) continue;
        const std::string wrong = unit.check_read(*held, block_of(data, i), now);
        if (wrong.empty()) continue;
        throw broken_promise{"on disk " + std::to_string(array.members[position]) + ", " + wrong};
      }
    }
  }
}

// Outside suspect rows, the copies of a mirror are equal and parity is right. Until the first scan
// has ended, that is so for what was written: check_data() has compared the copies of that.
void StormRun::check_redundancy(const disk_array& array) {
  const unit_model& unit = array.unit;
  const bool initialised = scan_report_of(unit).initialised;
  if (!initialised && array.level == raid_level::raid1) return;
  const auto must_be_right = [&](uint64_t number) {
    const uint64_t offset = number - unit.layout.first_block;
    return !unit.is_suspect(offset) && (initialised || unit.was_written(offset));
  };
  counts_["blocks of redundancy checked"] += unit.layout.blocks_per_drive;
  if (const auto wrong = wrong_redundancy(server, unit.layout, unit.layout.first_block,
                                          unit.layout.blocks_per_drive, must_be_right)) {
    throw broken_promise{"the redundancy of " + unit.name() + " is wrong at block " +
                         std::to_string(*wrong) + " of its disks"};
  }
}

void StormRun::check_untouched(unsigned number) {
  const auto belonged_to_a_unit = [&](uint64_t block) {
    return std::ranges::any_of(bays_[number].used_areas, [&](const block_span& area) {
      return area.overlaps({block, 1});
    });
  };
  for (uint64_t first = first_data_block_; first < end_of_data(); first += blocks_at_a_time) {
    const std::vector<uint8_t> found = server.drive(number).dump(block{first}, blocks_at_a_time);
    const std::vector<uint8_t> before =
        pattern(first, blocks_at_a_time, bays_[number].first_contents);
    for (uint64_t i = 0; i < blocks_at_a_time; i++) {
      if (belonged_to_a_unit(first + i) ||
          std::ranges::equal(block_of(found, i), block_of(before, i))) {
        continue;
      }
      throw broken_promise{"block " + std::to_string(first + i) + " of disk " +
                           std::to_string(number) + " belongs to no unit and was written"};
    }
  }
}
