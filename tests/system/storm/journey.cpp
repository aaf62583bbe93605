#include "tests/system/storm/journey.h"

#include <iostream>

using namespace host;
using namespace std::chrono_literals;

server_options Journey::server_for(uint64_t seed, unsigned disks, const disk_options& model,
                                   const drive_set& namesakes) {
  server_options options =
      server_with_disks(disks, data_blocks, model, {.machine = {.seed = seed}});
  for (const unsigned disk : namesakes) options.disks[disk].serial_number = "AA0000000000123";
  options.ahci = {{.board_id = board_8_6_split_a}, {.board_id = board_8_6_split_b, .ports = 6}};
  return with_timings(options);
}

Journey::Journey(uint64_t seed, tally& counts, unsigned disks, const disk_options& model,
                 const drive_set& namesakes)
    : UnitTest(server_for(seed, disks, model, namesakes)),
      dice_(seed * 5),
      counts_(counts),
      bay_of_(disks, nowhere),
      last_bay_of_(disks, nowhere) {
  server.kernel().cut_power();  // until the first life begins
  for (unsigned disk = 0; disk < disks; disk++) {
    server.drive(disk).overwrite({0}, pattern(0, data_blocks, 1000 + disk));
  }
}

void Journey::TestBody() {
  travel();
  if (HasFailure()) tell_log();
  if (HasFailure() || std::getenv("STORY")) std::cout << story_;
  controller.reset();
}

void Journey::make(travelling_array& array) {
  unit_layout layout = {
      .level = array.level, .blocks = array.blocks, .first_block = array.first_block};
  for (const unsigned disk : array.disks) layout.members.push_back(bay_of_[disk]);
  layout.signature = signature_;
  uint8_t number = 0;
  while (unit(number).layout()) number++;
  ASSERT_TRUE(unit(number).create(layout).good()) << log_tail();
  write_anew(array);
}

std::optional<Unit> Journey::find(const travelling_array& array) {
  for (uint8_t number = 0; number < most_units; number++) {
    const std::optional<unit_layout> layout = unit(number).layout();
    if (layout && layout->blocks == array.blocks) return unit(number);
  }
  return {};
}

void Journey::write_anew(travelling_array& array) {
  array.version = ++versions_;
  ASSERT_TRUE(find(array)->write(0, pattern(0, array.blocks, array.version)).good()) << log_tail();
}

std::string Journey::trouble_with(const travelling_array& array) {
  std::optional<Unit> served = find(array);
  if (!served) return "it is gone";
  std::vector<uint8_t> data(array.blocks * unit_block_size);
  if (!served->read(0, data).good()) return "it is " + name_of(served->state());
  return data == pattern(0, array.blocks, array.version) ? "" : other_data;
}

std::string Journey::text_of(const travelling_array& array) {
  std::string text;
  for (const unsigned disk : array.disks) text += std::to_string(disk) + " ";
  return array.weak ? text + "(" + std::to_string(*array.weak) + " is behind) " : text;
}

drive_set Journey::follow_members(travelling_array& array) {
  drive_set left = std::exchange(array.disks, {});
  const unit_layout layout = *find(array)->layout();
  for (const unsigned bay : layout.members) {
    const auto disk = std::ranges::find(bay_of_, bay);
    if (disk == bay_of_.end()) {
      ADD_FAILURE() << "a member is in the empty bay " << bay << log_tail();
      return {};
    }
    array.disks.push_back(static_cast<unsigned>(disk - bay_of_.begin()));
  }
  std::erase_if(left, [&array](unsigned disk) { return array.has(disk); });
  return left;
}

bool Journey::is_in_use(unsigned disk) {
  for (uint8_t number = 0; number < most_units; number++) {
    const unit_layout layout = unit(number).layout().value_or(unit_layout{});
    if (std::ranges::count(layout.members, bay_of_[disk])) return true;
  }
  return false;
}

void Journey::plug_in(const drive_set& disks) {
  for (unsigned disk = 0; disk < bay_of_.size(); disk++) {
    server.drive(disk).unplug();
    if (!std::ranges::count(disks, disk)) bay_of_[disk] = nowhere;
  }
  for (const unsigned disk : disks) {
    if (bay_of_[disk] == nowhere) bay_of_[disk] = free_bay();
    server.drive(disk).move_to(server.bay(bay_of_[disk]), 0s);
  }
  tell_bays();
}

void Journey::take_out(unsigned disk) {
  server.drive(disk).unplug();
  last_bay_of_[disk] = std::exchange(bay_of_[disk], nowhere);
}

void Journey::shuffle_between_starts() {
  note("shuffles between cut starts");
  const drive_set disks = plugged();
  std::ranges::fill(bay_of_, nowhere);
  plug_in(disks);
}

unsigned Journey::free_bay() {
  unsigned bay;
  do bay = static_cast<unsigned>(dice_.below(bays));
  while (std::ranges::count(bay_of_, bay));
  return bay;
}

drive_set Journey::plugged() const {
  drive_set disks;
  for (unsigned disk = 0; disk < bay_of_.size(); disk++) {
    if (bay_of_[disk] != nowhere) disks.push_back(disk);
  }
  return disks;
}

void Journey::begin_life() {
  start();
  counts_["lives"]++;
}

void Journey::cut_start() {
  load();
  disk& watched = server.drive(dice_.among(ours_[0].disks));
  watched.add_rule(
      {.opcodes = dice_.one_in(2) ? ata_reads : ata_writes, .action = rule_action::hold});
  const uint64_t calls = dice_.between(1, dice_.of({100, 3000}));
  server.kernel().spawn("power", [&] {
    while (!watched.held() && !controller->ready()) sleep_for(50ms);
    watched.release();
    server.kernel().cut_power_at_call(calls);
  });
  controller->start();
  server.kernel().join_spawned();
  controller->cut_power();
  tell_log();
  controller.reset();
  watched.clear_rules();
}

void Journey::end_life() {
  if (!controller) return;
  switch (dice_.below(4)) {
    case 0:
      note("clean stops");
      controller.reset();
      return;
    case 1:
      note("power cuts in saves");
      return cut_power_in_save([this] { controller->cli("set rebuild_priority 16", 10ms); });
    case 2:
      pull_under_power();
      [[fallthrough]];
    default:
      note("power cuts");
      controller->cut_power();
      controller.reset();
  }
}

void Journey::save(uint64_t times) {
  while (times--) controller->cli("set rebuild_priority 16");
}

void Journey::cut_power_in_save(const std::function<void()>& cause) {
  drive_set late;
  for (const unsigned disk : plugged()) {
    if (!dice_.one_in(2)) continue;
    late.push_back(disk);
    server.drive(disk).add_rule({.opcodes = ata_writes,
                                 .first = data_blocks,
                                 .count = reserved_blocks,
                                 .action = rule_action::hold});
  }
  cause();
  sleep_for(50ms);
  note("disks that miss a save", late);
  controller->cut_power();
  controller.reset();
  for (const unsigned disk : late) server.drive(disk).clear_rules();
}

// The write that is acknowledged next must not be lost if that disk comes back.
void Journey::pull_under_power() {
  for (travelling_array& array : ours_) {
    if (array.weak || array.away || !array.redundant()) continue;
    array.weak = dice_.among(array.disks);
    note("disks pulled under power", {*array.weak});
    take_out(*array.weak);
    return write_anew(array);
  }
}

void Journey::note(const std::string& what, const drive_set& disks) {
  counts_[what.substr(0, what.find(':'))]++;
  tell_log();
  story_ += "  " + what;
  for (const unsigned disk : disks) story_ += " " + std::to_string(disk);
  story_ += "\n";
}

void Journey::tell_log() {
  static const bool wanted = std::getenv("STORY");
  if (wanted && controller) story_ += controller->new_log();
}

void Journey::tell_bays() {
  story_ += "    bays:";
  for (const unsigned disk : plugged()) {
    story_ += " " + std::to_string(disk) + " in " + std::to_string(bay_of_[disk]) + ",";
  }
  story_ += "\n";
}
