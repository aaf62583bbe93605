// The course of a storm, and how it begins.
#include "tests/system/storm/storm.h"

#include <iostream>
#include <numeric>

using namespace host;
using namespace std::chrono_literals;

server_options StormRun::server_for(const machine_options& machine) {
  dice dice(machine.seed * 3);
  const disk_options model = {
      .solid_state = dice.one_in(2),
      .takes_real_time = dice.one_in(3) && machine.clock == clock_kind::simulated,
      .queued_commands = !dice.one_in(10)};
  server_options options = server_with_disks(disk_count, data_blocks, model, {.machine = machine});
  if (machine.clock == clock_kind::simulated && machine.seed % 4 == 3) {
    options.backplanes = {backplane_kind::carriers, backplane_kind::tarvo};
  }
  return options;
}

StormRun::StormRun(const machine_options& machine, tally& counts, board kind)
    : UnitTest(server_for(machine)),
      counts_(counts),
      dice_(machine.seed * 3 + 1),
      load_(units_, machine.seed * 3 + 2),
      disk_caches_(dice_.one_in(3)),
      gentle_(!dice_.one_in(4)) {
  if (kind == board::with_cache_module) module_.emplace(server, module_options{});
  load_.on_broken_write = [this] { account_for_damage(); };
}

void StormRun::TestBody() {
  blow([this] {
    if (dice_.one_in(2)) scan(1);  // else parity isn't initialised yet
    for (auto steps = dice_.between(6, 14); steps > 0; steps--) {
      load_.run(dice_.between(1, 80));
      strike();
      check_states();
    }

    for (disk_array& array : arrays_) repair_disks(array);
    for (disk_array& array : arrays_) heal(array);
    for (const disk_array& array : arrays_) check_disks(array);
    read_everything();
    scan(2);
    for (const disk_array& array : arrays_) check_disks(array);
    for (unsigned number = 0; number < disk_count; number++) check_untouched(number);
    if (dice_.one_in(4)) break_an_array();
  });
}

void StormRun::short_storm() {
  blow([this] {
    disk_array& array = arrays_[0];
    load_.run(600);
    make_blocks_unreadable(array);
    load_.run(300);
    cut_power();
    load_.run(300);
    hurt(array, array.members[0]);
    pull(array.members[0]);
    load_.run(600);
    read_everything();
  });
}

void StormRun::blow(const std::function<void()>& weather) {
  try {
    set_up();
    weather();
    load_.drain();
  } catch (const broken_promise& broken) {
    tell("  the promise is broken\n");
    ADD_FAILURE() << broken.what << "\nThe storm so far:\n" << story_ << log_tail();
    controller->cut_power();
  }
  counts_["blocks checked"] += load_.blocks_checked;
  counts_["reads of lost blocks"] += load_.reads_of_lost_blocks;
  controller.reset();
}

void StormRun::set_up() {
  for (unsigned number = 0; number < disk_count; number++) scribble_on(number);
  begin_life();
  unsigned next_disk = 0;
  do {
    make_array(next_disk);
    next_disk += arrays_.back().members.size() + arrays_.back().spares.size();
  } while (next_disk + 3 <= disk_count && dice_.one_in(2));

  if (disk_caches_) controller->cli("set drive_cfg_flags 1");
  if (dice_.one_in(2)) controller->cli("set rebuild_priority 32");
  // Slow disks make rebuilds long enough to be hit.
  const nanoseconds slowness = dice_.of<nanoseconds>({0ms, 200us, 3ms});
  for (unsigned number = 0; number < disk_count; number++) server.drive(number).delay(slowness);
  note(gentle_ ? "gentle storms" : "wild storms", disk_caches_ ? "disk caches on" : "");
  if (!dice_.one_in(4)) begin_life();  // a new configuration has its cache off until then
}

void StormRun::make_array(unsigned first_disk) {
  const unsigned left = disk_count - first_disk;
  disk_array& array = arrays_.emplace_back();
  array.level = dice_.of({raid_level::raid1, raid_level::raid5, raid_level::raid5});
  if (arrays_.size() > 1 && dice_.one_in(2)) array.level = raid_level::raid0;
  if (array.level == raid_level::raid1) {
    array.members.resize(left >= 4 && dice_.one_in(2) ? 4 : 2);
  } else {
    array.members.resize(
        dice_.between(array.level == raid_level::raid5 ? 3 : 1, std::min(left, 5u)));
  }
  std::iota(array.members.begin(), array.members.end(), first_disk);
  const bool takes_spare = array.level != raid_level::raid0 && array.members.size() < left;
  if (takes_spare && dice_.one_in(2)) array.spares = {array.members.back() + 1};
  create_units(array);
}

void StormRun::create_units(disk_array& array) {
  uint64_t first_block = dice_.of({0, 0, 8, 200});
  for (auto count = dice_.between(1, 2); count > 0; count--) {
    const auto number = static_cast<uint8_t>(units_.size());
    unit_layout wanted = {.level = array.level,
                          .members = array.members,
                          .spares = array.spares,
                          .strip = dice_.of<uint16_t>({8, 32, 128, 128, 512}),
                          .first_block = first_block,
                          .cached = dice_.one_in(2)};
    wanted.blocks = unit_model::data_members(wanted) * dice_.between(768, 2048) - dice_.below(3);
    create(wanted, number);
    const std::optional<unit_layout> made = unit(number).layout();
    require(made && made->blocks == wanted.blocks && made->members == array.members,
            "the unit isn't what was asked for");
    array.units.push_back(&units_.emplace_back(number, *made));
    identities_.push_back(identity_of(number));
    first_block += made->blocks_per_drive + dice_.below(2) * 64;

    std::ostringstream text;
    text << name_of(array.level) << " on disks " << array.members.front() << '-'
         << array.members.back() << (array.spares.empty() ? "" : " and a spare") << ", strip "
         << wanted.strip << ", " << wanted.blocks << " blocks from " << wanted.first_block
         << (wanted.cached ? "" : ", no cache");
    note("units", text.str());
  }
}

// Disks start with different contents: equal ones would hide a rebuild that did nothing.
void StormRun::scribble_on(unsigned number) {
  disk& disk = server.drive(number);
  bays_[number].first_contents = ++scribbles_;
  constexpr uint64_t piece = 128;
  for (uint64_t first = 0; first < data_blocks; first += piece) {
    disk.overwrite(block{first}, pattern(first, piece, scribbles_));
  }
  disk.at_power_loss(dice_.of({unflushed::some_survive, unflushed::lost, unflushed::scattered}));
}

void StormRun::begin_life() {
  tell("  a life begins\n");
  start();
  require(!HasFailure(), "the life before, or this start, went wrong");
  load_.attach(*controller);
  counts_["lives"]++;
  if (controller->log().find("dirty cache found!") != std::string::npos) {
    counts_["starts with preserved data"]++;
  }
}

void StormRun::note(const std::string& what, const std::string& detail) {
  counts_[what]++;
  const std::string step = "  moment " + std::to_string(load_.next_moment()) + " at " +
                           std::to_string(now() / 1ms) + " ms: " + what +
                           (detail.empty() ? "" : ": ") + detail + "\n";
  story_ += step;
  tell(step);
}

void StormRun::tell(const std::string& step) {
  static const bool wanted = std::getenv("STORY");
  if (wanted) std::cout << (controller ? controller->new_log() : "") << step;
}

bool StormRun::soon(nanoseconds limit, const std::function<bool()>& condition, nanoseconds step) {
  for (const nanoseconds end = now() + limit; !condition(); sleep_for(step)) {
    if (now() > end) return false;
  }
  return true;
}
