// What must hold beyond the data of each read: the units' states, and what a loss may cost.
#include <algorithm>

#include "tests/system/storm/storm.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

// A save of the configuration waits three times for all disks to flush.
constexpr nanoseconds longest_save = 3 * longest_silence;

uint32_t map_of(const auto& disks) {
  uint32_t map = 0;
  for (const unsigned number : disks) map |= 1u << number;
  return map;
}

}  // namespace

// Its size, identifier, label and device identification.
std::vector<uint8_t> StormRun::identity_of(uint8_t number) {
  const buffer data(118);
  require(controller->run(management_command(BMIC_ID_UNIT, number, data)).good(), "no identity");
  return {data.data() + 26, data.data() + data.size()};
}

scan_report StormRun::scan_report_of(const unit_model& model) {
  const std::optional<scan_report> report = unit(model.number).scans();
  require(report.has_value(), "no answer about the scan");
  return *report;
}

void StormRun::check_states() {
  constexpr unit_state serving[] = {unit_state::ok, unit_state::degraded, unit_state::needs_rebuild,
                                    unit_state::rebuilding};
  for (disk_array& array : arrays_) {
    const unit_model& unit = array.unit;
    const nanoseconds asked_at = now();
    unit_status status;
    do {
      status = status_of(array);
    } while (follow_layouts());
    require(now() - asked_at <= load_.longest_answer(), "the status took too long");
    require(identity_of(unit.number) == unit.identity, unit.name() + " has another identity");
    if (unit.may_fail) continue;
    // A spare of other units may stand in for a member that this one shares with them.
    const uint32_t own = map_of(array.members) | map_of(array.spares);
    uint32_t hurt = map_of(array.hurt_disks) | ~own;
    // A unit is whole without the new spare that the stack is still setting up.
    for (const unsigned spare : array.spares) {
      if (asked_at < bays_[spare].taken_in_by.value_or(0s)) hurt |= 1u << spare;
    }
    const uint32_t needed_spares = array.impaired().empty() ? 0 : map_of(array.spares);
    require(std::ranges::count(serving, status.state),
            unit.name() + " is " + name_of(status.state));
    require((status.failed & ~hurt) == 0, unit.name() +
                                              " has failed a disk that was given no fault: map " +
                                              std::to_string(status.failed));
    require((status.rebuilding & ~hurt & ~needed_spares) == 0,
            unit.name() + " rebuilds a disk that was given no fault: map " +
                std::to_string(status.rebuilding));
  }
}

// The stack hears that a disk has gone after it has taken in those that arrived before, and writes
// down what has happened.
nanoseconds StormRun::time_to_notice_a_loss() const {
  return all_are_taken_in_by() - now() + 5s + longest_save;
}

// Of a disk that was pulled just now.
void StormRun::watch_failure(const disk_array& array, unsigned number) {
  // It shows as failed until a spare becomes the member in its place, which may be at once.
  const auto has_failed = [&] {
    return (status_of(array).failed >> number & 1) ||
           unit(array.unit.number).layout()->members != array.members;
  };
  require(soon(time_to_notice_a_loss(), has_failed, 10ms), "a pulled disk doesn't show as failed");
  if (array.spares.empty() || number == array.spares[0]) return;
  // Either way of taking a spare: the unit may share it with others that have the other way. Of the
  // spares of all units that share the member, only one can stand in for it.
  const auto has_started = [&] {
    return std::ranges::any_of(arrays_, [&](const disk_array& each) {
      return each.position_of(number) && (status_of(each).substitutes != 0 ||
                                          unit(each.unit.number).layout()->members != each.members);
    });
  };
  // The background prepares spares. It may have to wait for two saves before: the one that was
  // under way, and the one that says who has failed.
  const nanoseconds limit = longest_save + time_to_notice_a_loss();
  require(soon(limit, has_started, 10ms), "the spare doesn't start");
  counts_["spares started"]++;
}

// Somebody pulls the disk whose fault LED is lit. Not every server has any.
void StormRun::check_light(const disk_array& array, unsigned number) {
  const auto has_failed = [&] { return bool(status_of(array).failed >> number & 1); };
  // A spare may become the member in the failed disk's place at any moment. The LED stays lit then.
  const auto is_exchanged = [&] {
    return unit(array.unit.number).layout()->members != array.members;
  };
  const auto is_right = [&] {
    const auto place = server.place_of(number);
    return !place || bool(place->leds & led_fault) == has_failed() || is_exchanged();
  };
  if (has_failed() && server.place_of(number)) counts_["fault LEDs looked for"]++;
  // It stays dark while the stack sets the disk up, which one that hangs holds up.
  const nanoseconds limit = std::max<nanoseconds>(2min, held_up_until_ - now());
  require(soon(limit, is_right), "the fault LED of disk " + std::to_string(number) + " is " +
                                     (has_failed() ? "dark" : "lit"));
}

void StormRun::read_everything() {
  for (unit_model& unit : units_) load_.read_everything(unit);
}

// As its user would find out: a member goes, and every block is still there.
void StormRun::prove_redundancy() {
  for (disk_array& array : arrays_) {
    if (array.unit.may_fail) continue;
    load_.write_into_every_zone(array.unit);
    const unsigned number = dice_.among(array.members);
    if (!all_can_lose(number)) continue;
    if (gentle_ && !mend_units_on(number)) continue;
    note("members pulled at the end", number);
    hurt(number);
    pull(number);
    sleep_for(time_to_notice_a_loss());
  }
  read_everything();
}

// Beyond its redundancy a unit refuses everything until the operator acts, and other units go on.
void StormRun::break_an_array() {
  const disk_array& array = dice_.among(arrays_);
  // A spare that still stands in would have the data of a member that goes.
  for (const disk_array& each : arrays_) {
    if (unit(each.unit.number).status().substitutes) return;
  }
  drive_set gone;
  for (unsigned position = 0; position < array.members.size() && gone.size() < 2; position++) {
    if (array.group_of(position) == 0) gone.push_back(array.members[position]);
  }
  // Units that share one of these disks are broken, too, or degraded.
  const auto groups_hit = [&](const disk_array& each) {
    std::multiset<unsigned> groups;
    for (const unsigned number : gone) {
      if (const auto position = each.position_of(number)) groups.insert(each.group_of(*position));
    }
    return groups;
  };
  std::vector<disk_array*> broken;
  for (disk_array& each : arrays_) {
    const std::multiset<unsigned> groups = groups_hit(each);
    const auto is_lost = [&](unsigned group) {
      return each.level == raid_level::raid0 || groups.count(group) > 1;
    };
    if (std::ranges::any_of(groups, is_lost)) broken.push_back(&each);
  }
  note("arrays broken", array.name());
  for (const unsigned number : gone) {
    hurt(number);  // units that bear this may lose what they can't compute without the disk
    pull(number);
  }
  soon(time_to_notice_a_loss(), [&] {
    return std::ranges::all_of(broken, [this](const disk_array* each) {
      return status_of(*each).state == unit_state::failed;
    });
  });
  const auto check_refusals = [&] {
    for (const disk_array* each : broken) check_refuses(*each);
  };
  check_refusals();
  for (disk_array& other : arrays_) {
    if (std::ranges::count(broken, &other)) continue;
    load_.write(other.unit, {0, 64});
    load_.read_everything(other.unit);
  }

  for (const unsigned number : gone) server.drive(number).replace();
  sleep_for(time_to_take_in_a_disk);
  check_refusals();
  // With no disk left that knows it, the unit would be gone.
  const auto knows_the_units = [&](const disk_array& each) {
    return std::ranges::any_of(each.members,
                               [&](unsigned number) { return !std::ranges::count(gone, number); });
  };
  if (std::ranges::any_of(arrays_, knows_the_units)) {
    begin_life();
    check_refusals();
  }
  for (const disk_array* each : broken) {
    const uint8_t number = each->unit.number;
    require(unit(number).accept_media().good(), "the new disks aren't accepted");
    write(0, 64, 1, number);
    require(holds(0, 64, 1, number), each->unit.name() + " doesn't serve again");
  }
}

void StormRun::check_refuses(const disk_array& array) {
  Unit broken = unit(array.unit.number);
  require(broken.state() == unit_state::failed,
          array.unit.name() + " has lost its data and is " + name_of(broken.state()));
  std::vector<uint8_t> data(unit_block_size);
  require(!broken.read(0, data).good() && !broken.write(0, data).good(),
          "a failed unit serves data");
}
