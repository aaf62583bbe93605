// The course of a storm, and how it begins.
#include "tests/system/storm/storm.h"

#include <algorithm>
#include <iostream>
#include <numeric>

using namespace host;
using namespace std::chrono_literals;

server_options StormRun::server_for(const machine_options& machine) {
  dice dice(machine.seed * 3);
  disk_options model = {.solid_state = dice.one_in(2),
                        .takes_real_time = dice.one_in(3) && machine.clock == clock_kind::simulated,
                        .queued_commands = !dice.one_in(10),
                        .physical_block_size = physical_blocks_for(machine) * unit_block_size,
                        .read_effort = disks_try_for_long(machine) ? 7s : 0s,
                        .refuses_partial_repair = dice.one_in(2)};
  model.queue_places = dice.of({32, 16, 5, 1});
  model.queue_errors_logged = !dice.one_in(5);
  model.keeps_settings = !dice.one_in(3);
  server_options options = server_with_disks(
      disk_count, first_data_block_for(machine) + data_blocks, model, {.machine = machine});
  if (machine.clock == clock_kind::simulated && machine.seed % 4 != 0) {
    options.backplanes = {backplane_kind::carriers, backplane_kind::tarvo};
  }
  options.management_processor = machine.seed % 4 != 1;
  choose_hardware(options);
  return with_timings(options);
}

bool StormRun::is_gentle(const machine_options& machine) { return machine.seed % 3 != 0; }

bool StormRun::disks_try_for_long(const machine_options& machine) {
  return is_gentle(machine) && dice(machine.seed * 5).one_in(2);
}

uint32_t StormRun::physical_blocks_for(const machine_options& machine) {
  return dice(machine.seed * 3 + 3).one_in(3) ? 8 : 1;
}

uint64_t StormRun::first_data_block_for(const machine_options& machine) {
  constexpr uint64_t first_far_block = uint64_t{1} << 32;
  return dice(machine.seed * 3 + 4).one_in(4) ? first_far_block - data_blocks / 2 : 0;
}

StormRun::StormRun(const machine_options& machine, tally& counts, board kind)
    : UnitTest(server_for(machine)),
      counts_(counts),
      dice_(machine.seed * 3 + 1),
      load_(units_, machine.seed * 3 + 2),
      next_operator_steps_(in_turn(machine.seed, operator_steps)),
      next_tool_steps_(in_turn(machine.seed, tool_steps)),
      physical_blocks_(physical_blocks_for(machine)),
      first_data_block_(first_data_block_for(machine)),
      disk_caches_(dice_.one_in(3)),
      has_stubborn_disks_(has_stubborn_disks(machine)),
      gentle_(is_gentle(machine)),
      skips_unused_zones_(dice_.one_in(4)) {
  expect_wrong_redundancy();  // the models know where
  if (kind == board::with_cache_module) {
    module_.emplace(server, module_options{.mib = largest_module});
    module_->offer(module_mib_);
  }
  load_.on_broken_write = [this] { account_for_damage(); };
  load_.on_failed_flush = [this](unit_model& unit) { lose_unflushed(unit); };
  load_.on_write = [this](unit_model& unit, block_span blocks) { account_for_write(unit, blocks); };
}

void StormRun::TestBody() {
  blow([this] {
    const bool operated = !dice_.one_in(4);
    if (dice_.one_in(2)) scan(1);  // else parity isn't initialised yet
    for (auto steps = operated ? dice_.between(20, 36) : dice_.between(6, 14); steps > 0; steps--) {
      load_.run(dice_.between(1, 80));
      const uint64_t chance = operated ? dice_.below(7) : 0;
      if (chance < 2) {
        strike();
      } else if (chance < 5) {
        take_next_of(next_operator_steps_);
      } else {
        take_next_of(next_tool_steps_);
      }
      check_states();
      check_quiet_units();
    }

    heal_everything();
    for (const disk_array& array : arrays_) check_disks(array);
    const bool is_scanned = dice_.one_in(2);  // else nothing mends the redundancy before its proof
    if (is_scanned) {
      read_everything();
      scan(2);
      for (const disk_array& array : arrays_) check_disks(array);
    }
    for (unsigned number = 0; number < disk_count; number++) check_untouched(number);
    prove_redundancy();
    if (!is_scanned || dice_.one_in(2)) return;
    heal_everything();
    break_an_array();
  });
}

void StormRun::short_storm() {
  blow([this] {
    disk_array& array = arrays_.front();
    load_.run(600);
    make_blocks_unreadable(array);
    load_.run(300);
    cut_power();
    load_.run(300);
    hurt(array.members[0]);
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
  counts_["commands by the mailbox"] += load_.sent_by_mailbox;
  controller.reset();
}

void StormRun::set_up() {
  for (unsigned number = 0; number < disk_count; number++) scribble_on(number);
  begin_life();
  unsigned next_disk = 0;
  do {
    next_disk = make_units(next_disk);
  } while (next_disk + 3 <= disk_count && !dice_.one_in(4));

  if (disk_caches_ || skips_unused_zones_) set_drive_flags(disk_caches_);
  if (dice_.one_in(2)) controller->cli("set rebuild_priority 32");
  // Slow disks make rebuilds long enough to be hit; while one lags, rows are half written.
  const nanoseconds slowness = dice_.of<nanoseconds>({0ms, 200us, 3ms});
  for (unsigned number = 0; number < disk_count; number++) {
    server.drive(number).delay(slowness * dice_.between(1, 4));
    // Worn in one place, which it still reads: even all at once, between two injected resets.
    if (!dice_.one_in(16) || server.kernel().options().clock != clock_kind::simulated) continue;
    const block worn{first_data_block_ + dice_.below(data_blocks)};
    note("disks with slow sectors", number);
    server.drive(number).make_slow(worn, 32, dice_.of<nanoseconds>({5ms, 20ms}));
  }
  note(gentle_ ? "gentle storms" : "wild storms", disk_caches_ ? "disk caches on" : "");
  if (dice_.one_in(4)) return;
  begin_life();  // a new configuration has its cache off until then
  miss_caches();
}

// A small read of a disk is a miss: the cache and the background read more at once.
void StormRun::miss_caches() {
  constexpr unsigned reads = 40;
  constexpr uint32_t longest = 8;
  for (unit_model& unit : units_) {
    if (!unit.layout.cached) continue;
    for (unsigned number = 0; number < disk_count; number++) server.drive(number).trace();
    load_.read_here_and_there(unit, reads);
    for (unsigned number = 0; number < disk_count; number++) {
      for (const received_command& command : server.drive(number).trace()) {
        const bool is_miss =
            std::ranges::count(ata_reads, command.opcode) && command.count <= longest;
        counts_["small reads past a cache"] += is_miss;
      }
    }
  }
}

// One or two units on disks from this one on. Returns the first disk that is left.
unsigned StormRun::make_units(unsigned first_disk) {
  const unsigned left = disk_count - first_disk;
  unit_layout wanted = {.level = dice_.of({raid_level::raid1, raid_level::raid5}),
                        .first_block = first_data_block_ + dice_.of({0u, 0u, 8u, 200u})};
  if (first_disk > 0 && dice_.one_in(2)) wanted.level = raid_level::raid0;
  if (wanted.level == raid_level::raid1) {
    wanted.members.resize(left >= 4 && dice_.one_in(2) ? 4 : 2);
  } else {
    wanted.members.resize(dice_.between(wanted.level == raid_level::raid5 ? 3 : 1,
                                        std::min(left, dice_.of({4u, 4u, 5u}))));
  }
  std::iota(wanted.members.begin(), wanted.members.end(), first_disk);
  const bool takes_spare = wanted.level != raid_level::raid0 && wanted.members.size() < left;
  if (takes_spare && !dice_.one_in(3)) {
    wanted.spares = {wanted.members.back() + 1};
    wanted.exchanges_spares = dice_.one_in(4);
    spares_are_exchanged_ |= wanted.exchanges_spares;
  }

  for (auto count = dice_.between(1, 2); count > 0; count--) {
    const auto number = static_cast<uint8_t>(units_.size());
    wanted.strip = dice_.of<uint16_t>({8, 32, 128, 128, 512});
    wanted.cached = dice_.one_in(2);
    wanted.blocks = unit_model::data_members(wanted) * dice_.between(768, 2048) - dice_.below(3);
    create(wanted, number);
    const unit_layout& made = take_in_unit(number).layout;
    require(made.blocks == wanted.blocks && made.members == wanted.members,
            "the unit isn't what was asked for");
    wanted.first_block =
        whole_physical_blocks(made.first_block + made.blocks_per_drive) + dice_.below(2) * 64;
  }
  return first_disk + static_cast<unsigned>(wanted.members.size() + wanted.spares.size());
}

// From now on the storm uses the unit that the controller has under this number.
unit_model& StormRun::take_in_unit(uint8_t number) {
  const std::optional<unit_layout> made = unit(number).layout();
  require(made.has_value(), "a unit is missing");
  unit_model& unit = units_.emplace_back(++ids_, number, *made);
  unit.identity = identity_of(number);
  disk_array& array = arrays_.emplace_back(disk_array{unit});
  inherit_faults(array);
  unit.may_fail = array.level == raid_level::raid0 && !array.hurt_disks.empty();
  find_sore_blocks(array);
  account_for_damage();
  note_use(array);
  note("units", text_of(*made));
  return unit;
}

std::string StormRun::text_of(const unit_layout& unit) {
  std::ostringstream text;
  text << name_of(unit.level) << " on disks";
  for (const unsigned number : unit.members) text << ' ' << number;
  for (const unsigned number : unit.spares) text << ", spare " << number;
  text << ", strip " << unit.strip << ", " << unit.blocks << " blocks from " << unit.first_block
       << (unit.cached ? "" : ", no cache");
  return text.str();
}

void StormRun::note_use(const disk_array& array) {
  const unit_layout& layout = array.unit.layout;
  // A new unit also takes the spare that already stands in for a member that it shares.
  const auto may_use_disks_of = [&](const disk_array& other) {
    return std::ranges::any_of(
        array.members, [&](unsigned number) { return other.position_of(number).has_value(); });
  };
  const uint32_t at_work = status_of(array).substitutes;  // maybe on no list any more
  for (unsigned number = 0; number < disk_count; number++) {
    const bool may_use = std::ranges::any_of(arrays_, [&](const disk_array& other) {
      return std::ranges::count(other.spares, number) && may_use_disks_of(other);
    });
    if (array.uses(number) || may_use || (at_work >> number & 1)) note_area(number, layout);
  }
}

// A repair writes whole physical blocks.
void StormRun::note_area(unsigned number, const unit_layout& layout) {
  bays_[number].used_areas.push_back(
      {layout.first_block, whole_physical_blocks(layout.blocks_per_drive)});
}

// A disk may have been hurt while it was being given to the unit.
void StormRun::inherit_faults(disk_array& array) {
  for (unsigned disk = 0; disk < disk_count; disk++) {
    if (array.uses(disk) && is_hurt(disk)) array.hurt_disks.insert(disk);
  }
}

// A unit that was here before may have left some.
void StormRun::find_sore_blocks(disk_array& array) {
  const unit_layout& layout = array.unit.layout;
  for (unsigned position = 0; position < array.members.size(); position++) {
    const disk& disk = member(array, position);
    if (disk.readable(block{layout.first_block}, layout.blocks_per_drive)) continue;
    for (uint64_t offset = 0; offset < layout.blocks_per_drive; offset++) {
      if (!disk.readable(block{layout.first_block + offset})) {
        array.sore_blocks[offset].insert(position);
      }
    }
  }
}

void StormRun::set_drive_flags(bool disk_caches, nanoseconds limit) {
  const int flags =
      (disk_caches ? 1 : 0) | (skips_unused_zones_ ? 0 : 8) | (spares_for_ailing_ ? 128 : 0);
  controller->cli("set drive_cfg_flags " + std::to_string(flags), limit);
}

bool StormRun::is_in_use(unsigned number) const {
  return std::ranges::any_of(arrays_, [=](const disk_array& array) { return array.uses(number); });
}

// Disks start with different contents: equal ones would hide a rebuild that did nothing.
void StormRun::scribble_on(unsigned number) {
  disk& disk = server.drive(number);
  bays_[number].first_contents = ++scribbles_;
  constexpr uint64_t piece = 128;
  for (uint64_t first = first_data_block_; first < end_of_data(); first += piece) {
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
  if (controller->log().find("Resuming rebuild of") != std::string::npos) {
    counts_["rebuilds that go on in the next life"]++;
  }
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
