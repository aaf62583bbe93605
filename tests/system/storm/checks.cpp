// What must hold beyond the data of each read: the units' states, and what is on the disks.
#include <algorithm>
#include <cstring>

#include "tests/system/storm/storm.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint64_t blocks_at_a_time = 128;

uint32_t map_of(const auto& disks) {
  uint32_t map = 0;
  for (const unsigned number : disks) map |= 1u << number;
  return map;
}

std::span<const uint8_t> block_of(const std::vector<uint8_t>& data, uint64_t number) {
  return std::span(data).subspan(number * unit_block_size, unit_block_size);
}

}  // namespace

// Its size, identifier, label and device identification.
std::vector<uint8_t> StormRun::identity_of(uint8_t number) {
  const buffer data(118);
  require(controller->run(management_command(BMIC_ID_UNIT, number, data)).good(), "no identity");
  return {data.data() + 26, data.data() + data.size()};
}

StormRun::scan_report StormRun::scan_report_of(const unit_model& unit) {
  constexpr size_t passes = 398, status = 1230;
  const buffer data(4210);
  require(controller->run(management_command(BMIC_SENSE_SURFACE, 0, data)).good(),
          "no answer about the scan");
  scan_report report = {.initialised = (data.data()[status + unit.number] & 1) != 0};
  std::memcpy(&report.passes, data.data() + passes + 4 * unit.number, sizeof report.passes);
  return report;
}

bool StormRun::is_whole(const disk_array& array) {
  return std::ranges::all_of(array.units, [&](const unit_model* each) {
    const unit_status status = unit(each->number).status();
    return status.state == unit_state::ok &&
           (status.failed | status.rebuilding | status.substitutes) == 0;
  });
}

void StormRun::check_states() {
  constexpr unit_state serving[] = {unit_state::ok, unit_state::degraded, unit_state::needs_rebuild,
                                    unit_state::rebuilding};
  for (const disk_array& array : arrays_) {
    const uint32_t hurt = map_of(array.hurt_disks);
    const uint32_t needed_spares = array.impaired().empty() ? 0 : map_of(array.spares);
    for (const unit_model* each : array.units) {
      const nanoseconds asked_at = now();
      const unit_status status = unit(each->number).status();
      require(now() - asked_at <= longest_command, "the status took too long");
      require(std::ranges::count(serving, status.state),
              each->name() + " is " + name_of(status.state));
      require((status.failed & ~hurt) == 0, each->name() +
                                                " has failed a disk that was given no fault: map " +
                                                std::to_string(status.failed));
      require((status.rebuilding & ~hurt & ~needed_spares) == 0,
              each->name() + " rebuilds a disk that was given no fault: map " +
                  std::to_string(status.rebuilding));
      require(identity_of(each->number) == identities_[each->number],
              each->name() + " has another identity");
    }
  }
}

// Of a disk that was pulled just now.
void StormRun::watch_failure(const disk_array& array, unsigned number) {
  require(soon(
              time_to_fail_a_disk, [&] { return status_of(array).failed >> number & 1; }, 10ms),
          "a pulled disk doesn't show as failed");
  if (array.spares.empty() || number == array.spares[0]) return;
  require(soon(
              time_to_start_a_spare, [&] { return status_of(array).substitutes != 0; }, 10ms),
          "the spare doesn't start");
  counts_["spares started"]++;
}

void StormRun::read_everything() {
  for (unit_model& unit : units_) load_.read_everything(unit);
}

// Of an array that is whole.
void StormRun::check_disks(const disk_array& array) {
  drain_module();
  if (module_ && !array.hurt_disks.empty() && !is_whole(array)) return;  // a flush met the fault
  for (const unit_model* unit : array.units) {
    check_data(array, *unit);
    if (array.level == raid_level::raid0) continue;
    if (scan_report_of(*unit).initialised) check_redundancy(array, *unit);
  }
}

// Every copy of every block is where it belongs.
void StormRun::check_data(const disk_array& array, const unit_model& unit) {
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

// Outside suspect rows, the copies of a mirror are equal and parity is right.
void StormRun::check_redundancy(const disk_array& array, const unit_model& unit) {
  std::map<unsigned, drive_set> groups;
  for (unsigned position = 0; position < array.members.size(); position++) {
    groups[array.group_of(position)].push_back(array.members[position]);
  }
  const auto adds_up = [&](uint64_t first, uint64_t count) {
    return std::ranges::all_of(
        groups, [&](const auto& group) { return bool(xor_is_zero(group.second, first, count)); });
  };
  const auto is_readable = [&](uint64_t number) {
    return std::ranges::all_of(
        array.members, [&](unsigned disk) { return server.drive(disk).readable(block{number}); });
  };
  for (uint64_t offset = 0; offset < unit.layout.blocks_per_drive; offset += unit.layout.strip) {
    const uint64_t step =
        std::min<uint64_t>(unit.layout.strip, unit.layout.blocks_per_drive - offset);
    const uint64_t first = unit.layout.first_block + offset;
    if (unit.is_suspect(offset)) continue;
    counts_["blocks of redundancy checked"] += step;
    if (adds_up(first, step)) continue;
    for (uint64_t number = first; number < first + step; number++) {
      if (!is_readable(number) || adds_up(number, 1)) continue;
      throw broken_promise{"the redundancy of " + unit.name() + " is wrong at block " +
                           std::to_string(number) + " of its disks"};
    }
  }
}

void StormRun::check_untouched(unsigned number) {
  const auto belongs_to_a_unit = [&](uint64_t block) {
    return std::ranges::any_of(arrays_, [&](const disk_array& array) {
      const uint32_t disks =
          map_of(array.members) | map_of(array.spares) | map_of(array.former_spares);
      return disks >> number & 1 && array.unit_at(block);
    });
  };
  for (uint64_t first = 0; first < data_blocks; first += blocks_at_a_time) {
    const std::vector<uint8_t> found = server.drive(number).dump(block{first}, blocks_at_a_time);
    const std::vector<uint8_t> before =
        pattern(first, blocks_at_a_time, bays_[number].first_contents);
    for (uint64_t i = 0; i < blocks_at_a_time; i++) {
      if (belongs_to_a_unit(first + i) ||
          std::ranges::equal(block_of(found, i), block_of(before, i))) {
        continue;
      }
      throw broken_promise{"block " + std::to_string(first + i) + " of disk " +
                           std::to_string(number) + " belongs to no unit and was written"};
    }
  }
}

// Beyond its redundancy a unit refuses everything until the operator acts, and other arrays go on.
void StormRun::break_an_array() {
  const disk_array& array = dice_.among(arrays_);
  note("arrays broken", array.name());
  drive_set gone;
  for (unsigned position = 0; position < array.members.size() && gone.size() < 2; position++) {
    if (array.group_of(position) == 0) gone.push_back(array.members[position]);
  }
  for (const unsigned number : gone) server.drive(number).unplug();
  soon(time_to_fail_a_disk, [&] { return status_of(array).state == unit_state::failed; });
  check_refuses(array);
  for (unit_model& other : units_) {
    if (std::ranges::count(array.units, &other)) continue;
    load_.write(other, {0, 64});
    load_.read_everything(other);
  }

  for (const unsigned number : gone) server.drive(number).replace();
  sleep_for(time_to_take_in_a_disk);
  check_refuses(array);
  // With no disk left that knows it, the unit would be gone.
  if (gone.size() < array.members.size() || arrays_.size() > 1) {
    begin_life();
    check_refuses(array);
  }
  for (const unit_model* each : array.units) {
    require(unit(each->number).accept_media().good(), "the new disks aren't accepted");
    write(0, 64, 1, each->number);
    require(holds(0, 64, 1, each->number), each->name() + " doesn't serve again");
  }
}

void StormRun::check_refuses(const disk_array& array) {
  for (const unit_model* each : array.units) {
    Unit broken = unit(each->number);
    require(broken.state() == unit_state::failed,
            each->name() + " has lost its data and is " + name_of(broken.state()));
    std::vector<uint8_t> data(unit_block_size);
    require(!broken.read(0, data).good() && !broken.write(0, data).good(),
            "a failed unit serves data");
  }
}
