// Servers and disks as they are sold: wired in any order, with a will of their own, and worn out.
#include <algorithm>

#include "tests/system/storm/storm.h"

using namespace host;

bool StormRun::has_stubborn_disks(const machine_options& machine) {
  return dice(machine.seed * 3 + 4).one_in(8);
}

void StormRun::choose_hardware(server_options& options) {
  dice dice(options.machine.seed * 3 + 5);
  options.connectors =
      dice.of<std::vector<sata_connector>>({usual_connectors,
                                            {{2, 4, 7}, {1, 0, 3}},
                                            {{1, 0, 1}, {2, 2, 3}, {3, 4, 7}},
                                            {{1, 0, 3}, {port_map_no_connector, 4, 5}, {2, 6, 7}}});
  const bool some_are_stubborn = has_stubborn_disks(options.machine);
  for (disk_options& disk : options.disks) {
    disk.keeps_cache_on = some_are_stubborn && dice.one_in(2);
  }
}

// Solid-state disks end like this: they refuse all writes, and what they hold can still be read.
bool StormRun::wear_out(disk_array& array) {
  const auto shares_disks = [&](const disk_array& each) {
    return &each != &array &&
           std::ranges::any_of(array.members, [&](unsigned number) { return each.uses(number); });
  };
  const bool is_alone = std::ranges::none_of(arrays_, shares_disks);
  if (array.level == raid_level::raid5 || !array.hurt_disks.empty() || !is_alone) return false;
  if (!has_unit_beside(array)) return false;  // then nobody deletes it

  note("units with worn-out disks", array.name());
  array.unit.may_fail = true;  // its writes
  for (const unsigned number : array.members) {
    hurt(number);
    server.drive(number).add_rule({.opcodes = ata_writes, .times = always});
  }
  load_.run(dice_.between(10, 100));
  if (dice_.one_in(2)) {
    power_off();
    begin_life();
  }
  load_.read_everything(array.unit);
  require(unit(array.unit.number).state() != unit_state::failed,
          "a unit has failed though its disks can be read");
  return true;
}
