#include "tests/system/configuration/disks_with_a_past.h"

#include "host/kernel/clock.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

void DisksWithAPast::make(uint8_t number, unit_layout layout, uint64_t fill, uint32_t signature) {
  layout.blocks = blocks;
  layout.signature = signature;
  create(layout, number);
  write(0, blocks, fill, number);
}

void DisksWithAPast::save(unsigned times) {
  while (times--) controller->cli("set rebuild_priority 16");
}

void DisksWithAPast::place(const std::vector<std::pair<unsigned, unsigned>>& disks_and_bays) {
  controller.reset();
  for (unsigned disk = 0; disk < 8; disk++) server.drive(disk).unplug();
  for (const auto& [disk, bay] : disks_and_bays) server.drive(disk).move_to(server.bay(bay), 0s);
}

void DisksWithAPast::start_with(const std::vector<std::pair<unsigned, unsigned>>& disks_and_bays) {
  place(disks_and_bays);
  start();
}

void DisksWithAPast::wipe_all_disks() {
  place({});
  const bytes zeros(2 * copy_sectors * 512);
  for (unsigned disk = 0; disk < 8; disk++) {
    server.drive(disk).overwrite(block{block_of(server.drive(disk))}, zeros);
  }
}

void DisksWithAPast::start_with_disk_beside_mirror() {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.members = {0}}, 1);
  make(1, {.level = raid1, .members = {1, 2}}, 2);
}

void DisksWithAPast::run_stale_half_of_mirror() {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(0).unplug();
  sleep_for(20s);
  write(0, blocks, 2);
  start_with({{0, 0}});
  sleep_for(20s);
}

void DisksWithAPast::help_out_in_another_server(unsigned disk) {
  start_with({{3, 3}, {4, 4}});
  server.drive(disk).move_to(server.bay(5));
  sleep_for(20s);
  create({.level = raid1, .members = {3, 4}, .spares = {5}, .blocks = blocks});
  server.drive(3).unplug();
  sleep_for(60s);
  server.drive(6).move_to(server.bay(3));
  sleep_for(2min);
}

void DisksWithAPast::cut_save(const drive_set& late, const std::function<void()>& cause) {
  for (const unsigned disk : late) {
    server.drive(disk).add_rule({.opcodes = ata_writes, .action = rule_action::hold});
  }
  cause();
  controller->cut_power();
  controller.reset();
  for (const unsigned disk : late) server.drive(disk).clear_rules();
}

void DisksWithAPast::cut_start(const drive_set& late) {
  load();
  cut_save(late, [this] { controller->start(3s); });
}

void DisksWithAPast::start_and_lose(unsigned disk) {
  const block second_copy{block_of(server.drive(disk)) + copy_sectors};
  server.drive(disk).overwrite(second_copy, bytes(copy_sectors * 512));
  server.drive(disk).add_rule(
      {.opcodes = ata_writes, .times = always, .action = rule_action::hold});
  load();
  controller->start(20s);
  ASSERT_TRUE(server.drive(disk).held());
  server.drive(disk).hang();
  sleep_for(20min);
}

void DisksWithAPast::copy_disk(unsigned from, unsigned to) {
  constexpr uint64_t at_once = 2048;
  for (uint64_t at = 0; at < server.drive(from).blocks(); at += at_once) {
    server.drive(to).overwrite(block{at}, server.drive(from).dump(block{at}, at_once));
  }
}

void DisksWithAPast::start_raid0_with_old_copy_of_its_disk() {
  start_with({{0, 0}, {1, 1}});
  make(0, {.members = {0, 1}}, 1);
  place({});
  copy_disk(0, 2);
  start_with({{0, 0}, {1, 1}});
  write(0, blocks, 9);
}

testing::AssertionResult DisksWithAPast::some_unit_holds(uint64_t fill) {
  for (uint8_t number = 0; number < 4; number++) {
    if (holds(0, blocks, fill, number)) return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << "no unit holds pattern " << fill << '\n' << log_tail();
}

void DisksWithAPast::expect_to_keep(uint64_t fill) {
  EXPECT_TRUE(some_unit_holds(fill));
  sleep_for(60s);
  EXPECT_TRUE(some_unit_holds(fill));
}
