// Sectors go bad where the host works: small reads and writes that overlap there, on disks with
// each bad habit, and often with no other copy left. Only what was in such a sector may be lost,
// and only until it is written again. No block that nobody wrote ever changes.
#include <algorithm>
#include <numeric>

#include "tests/system/fixtures/unit_fixture.h"
#include "tests/system/storm/array.h"
#include "tests/system/storm/load.h"
#include "tests/system/storm/tally.h"
#include "tests/system/storm/timings.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

// Matches the physical_block_size of 4096 below, with blocks of 512 bytes.
constexpr uint64_t sector = 8;  // blocks in a physical one
constexpr unsigned disk_count = 4;
constexpr uint64_t disk_blocks = 4096;

// The disks draw from seed * 13, the test from the next number and the load from the one after. As
// seeds are 13 apart, no two of these streams start from the same number.
server_options server_with(uint64_t seed) {
  dice dice(seed * 13);
  server_options options = with_timings(server_with_disks(disk_count, disk_blocks,
                                                          {.solid_state = dice.one_in(2),
                                                           .takes_real_time = dice.one_in(2),
                                                           .physical_block_size = 4096,
                                                           .read_effort = 1s},
                                                          {.machine = {.seed = seed}}));
  for (disk_options& disk : options.disks) disk.refuses_partial_repair = dice.one_in(2);
  return options;
}

// Keeps its own account of what the bad sectors cost and passes it to the unit's model, which the
// load works with. Each time a sector goes bad or a disk may be given up, the account is made
// again from what the disks can read at that moment; the load's callbacks strike out what is
// written anew.
class BadSectors : public UnitTest {
 public:
  BadSectors(uint64_t seed, tally& counts)
      : UnitTest(server_with(seed)),
        counts_(counts),
        dice_(seed * 13 + 1),
        load_(units_, seed * 13 + 2) {
    expect_wrong_redundancy();  // beside lost blocks
    load_.on_broken_write = [this] { counts_["writes refused beside a lost block"]++; };
    // The written blocks leave lost_ and known_ before the pauses are accounted for, so that
    // account_for_pauses sees only losses that this write left in the sector.
    load_.on_write = [this](unit_model&, block_span blocks) {
      for (uint64_t block = blocks.first; block < blocks.end(); block++) {
        counts_["lost blocks written anew"] += lost_.erase(block);
        known_.erase(block);
      }
      account_for_pauses(blocks);
    };
    load_.on_lost_read = [this](block_span blocks) {
      // Only a read of a single block tells which one is lost. A longer one fails as a whole and
      // says nothing of its parts.
      if (blocks.count == 1 && lost_.contains(blocks.first)) known_.insert(blocks.first);
    };
  }

  void TestBody() override {
    try {
      begin();
      // Three in four units with redundancy work without one disk, so that a single bad sector
      // already costs data. RAID 0 can't spare one.
      const bool lacks_disk = unit_->layout.level != raid_level::raid0 && !dice_.one_in(4);
      if (lacks_disk) lose_disk();
      work_over_bad_sectors();
      if (lacks_disk) replace_disk();
      // Nothing may be under way when the blocks are checked one by one, or a late write could
      // still change which are lost.
      load_.drain();
      check_every_block();
      mend();
    } catch (const broken_promise& broken) {
      note("broken promises", broken.what);
      ADD_FAILURE() << broken.what << "\nThe storm so far:\n"
                    << story_ << unreadable_blocks() << log_tail();
      controller->cut_power();
    }
    counts_["reads of lost blocks"] += load_.reads_of_lost_blocks;
    controller.reset();
  }

 private:
  // The kind of event is the key of the tally, and the detail goes only into the story. So the
  // same event on two disks counts twice under one name.
  void note(const std::string& what, const std::string& detail) {
    counts_[what]++;
    const std::string step = "  moment " + std::to_string(load_.next_moment()) + " at " +
                             std::to_string(now() / 1ms) + " ms: " + what + ", " + detail + "\n";
    story_ += step;
    if (std::getenv("STORY")) std::cout << controller->new_log() << step;
  }

  // Gives disk and block as the disk counts them, not as the unit does: offset 40 of a unit that
  // starts at block 200 appears on disk 0 as 0:240.
  std::string unreadable_blocks() {
    std::string text = "Unreadable now:";
    for (unsigned number = 0; number < disk_count; number++) {
      for (uint64_t at = 0; at < disk_blocks; at++) {
        if (server.drive(number).readable(block{at})) continue;
        text += " " + std::to_string(number) + ":" + std::to_string(at);
      }
    }
    return text + "\n";
  }

  // The stack takes a disk that tries for so long for one that hangs. It fails it, unless a unit
  // needs it.
  bool may_be_given_up(unsigned number) {
    // The answer changes as the test goes on: a disk that the unit can't lose while another is out
    // can be lost once that one is rebuilt. Whoever changes hurt_disks or spoilt_ has to account
    // for it again.
    return spoilt_.contains(number) && array_->can_lose(number) &&
           server.drive(number).read_effort() >= 20s;
  }

  void begin() {
    start();
    load_.attach(*controller);
    unit_layout wanted = {.level = dice_.of({raid_level::raid0, raid_level::raid1,
                                             raid_level::raid5, raid_level::raid5}),
                          .strip = dice_.of<uint16_t>({8, 32, 128}),
                          .first_block = dice_.of({0u, 200u}),
                          .cached = dice_.one_in(2)};
    wanted.members.resize(wanted.level == raid_level::raid0   ? dice_.between(1, 2)
                          : wanted.level == raid_level::raid1 ? dice_.of({2, 4})
                                                              : dice_.between(3, 4));
    std::iota(wanted.members.begin(), wanted.members.end(), 0u);
    wanted.blocks = unit_model::data_members(wanted) * 1024;
    create(wanted);
    // The model is built from the layout that the controller reports, not from the one asked for.
    unit_ = &units_.emplace_back(uint16_t{1}, uint8_t{0}, *unit().layout());
    array_.emplace(disk_array{*unit_});
    note("units", name_of(wanted.level) + " of " + std::to_string(wanted.members.size()) +
                      " disks, strip " + std::to_string(wanted.strip));
    for (const unsigned number : wanted.members) {
      const disk& disk = server.drive(number);
      story_ += "  disk " + std::to_string(number) + " tries for " +
                std::to_string(disk.read_effort() / 1ms) + " ms\n";
    }
    // Every row is written once, so that each block has contents that the load knows before a
    // sector goes bad.
    for (uint64_t first = 0; first < wanted.blocks; first += unit_->row_blocks())
      load_.write(*unit_, unit_->rows_of({first, 1}));
    load_.drain();
    if (wanted.level != raid_level::raid0 && dice_.one_in(2)) {
      controller->cli("set continuous_scan 1");
      // Up to 1200 looks, a second apart, give the scan twenty minutes.
      for (int i = 0; i < 1200 && !unit().scans()->initialised; i++) sleep_for(1s);
      require(unit().scans()->initialised, "the unit isn't scanned");
      controller->cli("set continuous_scan 0");
    }
    for (unsigned i = 0; i < 3; i++) {
      // A multiple of 8, counted from the unit's first block on the disk: a draw of 5 gives offset
      // 40. Both possible first blocks, 0 and 200, are multiples of 8 too, so each offset is the
      // start of a physical sector. The same one may be drawn twice, which only means fewer sore
      // places.
      sore_.push_back(dice_.below(unit_->layout.blocks_per_drive / sector) * sector);
    }
  }

  // Takes a position in the unit, while hurt_disks, spoilt_ and the bits of the status go by the
  // number of the disk. The two are equal here only because begin() numbers the members from 0.
  disk& member(unsigned position) { return server.drive(array_->members[position]); }

  void lose_disk() {
    const unsigned lost = dice_.among(array_->members);
    note("pulled disks", "disk " + std::to_string(lost));
    array_->hurt_disks.insert(lost);
    server.drive(lost).unplug();
    sleep_for(30s);
  }

  // What no other disk has a copy of, or what it takes to compute it.
  void account_for(uint64_t offset) {
    // A member counts as gone at this offset if it is out, may be given up or can't read the
    // block.
    std::map<unsigned, std::vector<unsigned>> gone;  // by group
    for (unsigned position = 0; position < array_->members.size(); position++) {
      const unsigned number = array_->members[position];
      const bool has_block = !array_->hurt_disks.contains(number) && !may_be_given_up(number) &&
                             member(position).readable(block{unit_->layout.first_block + offset});
      if (!has_block) gone[array_->group_of(position)].push_back(position);
    }
    for (const auto& [group, positions] : gone) {
      // One gap in a group is made good by the others; from two on, all of them are lost. With
      // disk 2 of a RAID 5 pulled and a bad sector on disk 0, the blocks of both are gone at that
      // offset, not just the one in the bad sector.
      if (array_->level != raid_level::raid0 && positions.size() < 2) continue;
      for (const unsigned position : positions) {
        const std::optional<uint64_t> lost = unit_->block_at(position, offset);
        // A member may hold no block of the unit there, as with parity.
        if (!lost) continue;
        lost_.insert(*lost);
        unit_->lose(*lost, load_.next_moment());
      }
    }
  }

  void spoil_sector() {
    const auto position = static_cast<unsigned>(dice_.below(array_->members.size()));
    const uint64_t first = dice_.among(sore_);
    if (array_->impaired().contains(position)) return;
    const unsigned number = array_->members[position];
    const block place{unit_->layout.first_block + first};
    // The place that a disk takes for a bad sector in its repair lasts for a while.
    const bool is_repaired =
        !spoilt_[number].insert(first).second && member(position).readable(place);
    if (is_repaired) sleep_for(10s);
    note("bad sectors",
         "disk " + std::to_string(number) + " block " + std::to_string(place.number));
    member(position).make_unreadable(place);
    account_for_refused_writes(number, first);
    // Has to follow make_unreadable, since it asks the disks what they can still read.
    account_for_sector(first);
    account_for_disks_to_be_given_up();
  }

  // A disk may refuse to write only a part of a bad sector. Each such write gets the rest from the
  // other disks, even if another write has had the sector repaired by now, and fails if they lose
  // it.
  void account_for_refused_writes(unsigned spoilt, uint64_t first) {
    // spoilt_ keeps a sector after its repair, which is what this needs: a write that began while
    // it was bad may still depend on the other disks.
    const bool was_bad_elsewhere = std::ranges::any_of(spoilt_, [=](const auto& each) {
      return each.first != spoilt && each.second.contains(first);
    });
    if (was_bad_elsewhere) load_.excuse_writes(*unit_, unit_->row_at(first));
  }

  void account_for_sector(uint64_t first) {
    for (uint64_t offset = first; offset < first + sector; offset++) account_for(offset);
  }

  std::vector<uint64_t> blocks_of_sector(unsigned position, uint64_t first) const {
    std::vector<uint64_t> blocks;
    for (uint64_t offset = first; offset < first + sector; offset++) {
      if (const auto block = unit_->block_at(position, offset)) blocks.push_back(*block);
    }
    return blocks;
  }

  // The stack takes a disk that pauses for more than 2 s for one that tries to read a damaged
  // sector, unless it knows a lost block there. Then nothing in the sector can be read until the
  // next write.
  void account_for_pauses(block_span written) {
    // Say blocks 40 to 47 share a sector, 44 is lost and no read has found that out. A write of 41
    // then puts all eight in doubt. A write of all eight leaves none lost, and nothing is noted.
    // These doubts go only to the model, not into lost_, which keeps to what is really gone.
    for (unsigned position = 0; position < array_->members.size(); position++) {
      if (member(position).pace().longest_pause <= 2s) continue;
      for (const uint64_t first : sore_) {
        const std::vector<uint64_t> blocks = blocks_of_sector(position, first);
        const auto any_in = [&](const std::set<uint64_t>& some) {
          return std::ranges::any_of(blocks, [&](uint64_t block) { return some.contains(block); });
        };
        const auto is_written = [&](uint64_t block) { return written.overlaps({block, 1}); };
        if (std::ranges::none_of(blocks, is_written) || !any_in(lost_) || any_in(known_)) continue;
        for (const uint64_t block : blocks) unit_->lose(block, load_.next_moment());
      }
    }
  }

  void account_for_disks_to_be_given_up() {
    const auto may_go = [this](unsigned number) { return may_be_given_up(number); };
    if (std::ranges::none_of(array_->members, may_go)) return;
    // Elsewhere the other disks can stand in for the one that goes. Only at the sore places may a
    // second copy be missing.
    for (const uint64_t first : sore_) account_for_sector(first);
  }

  void use_sore_sectors(unsigned commands) {
    for (; commands > 0; commands--) {
      // Starts from 8 blocks before the sore sector to 15 after its start: for one at 40, from 32
      // to 55. So commands reach into it from before, lie within it or just miss it.
      const uint64_t offset = dice_.among(sore_) + dice_.below(3 * sector);
      const auto position = static_cast<unsigned>(dice_.below(array_->members.size()));
      // Near the start of the disk, the subtraction would wrap around: with a sore sector at 0 and
      // a draw of 5, there is no offset 8 blocks earlier. Such a command is left out but still
      // counts as one of the number asked for.
      const std::optional<uint64_t> first =
          offset < sector ? std::nullopt : unit_->block_at(position, offset - sector);
      if (!first) continue;
      const uint64_t count = dice_.between(1, dice_.of({1, 8, 8, 24}));
      // The last blocks of the unit cut the command short.
      const block_span blocks = {*first, std::min(count, unit_->layout.blocks - *first)};
      dice_.one_in(2) ? load_.write(*unit_, blocks) : load_.read(*unit_, blocks);
    }
  }

  void work_over_bad_sectors() {
    for (auto rounds = dice_.between(3, 10); rounds > 0; rounds--) {
      if (!dice_.one_in(3)) spoil_sector();
      use_sore_sectors(static_cast<unsigned>(dice_.between(1, 30)));
      // In the other rounds, commands may still be under way when the next sector goes bad.
      if (dice_.one_in(3)) load_.drain();
      if (dice_.one_in(3)) sleep_for(1ms * dice_.below(60'000));
    }
  }

  // Needs lose_disk() before it, as it takes the disk from hurt_disks.
  void replace_disk() {
    const unsigned number = *array_->hurt_disks.begin();
    note("disks replaced", "disk " + std::to_string(number));
    server.drive(number).replace();
    const auto is_rebuilt = [&] {
      const unit_status status = unit().status();
      // No bit for the disk isn't enough: the unit may still be waiting for its rebuild.
      return !((status.failed | status.rebuilding) >> number & 1) &&
             status.state != unit_state::rebuilding && status.state != unit_state::needs_rebuild;
    };
    for (const nanoseconds begun = now(); !is_rebuilt(); sleep_for(1s)) {
      require(now() - begun < 30min, "the new disk isn't rebuilt");
      // About every twentieth second the host gets in the way of the rebuild, at the sore places.
      if (dice_.one_in(20)) use_sore_sectors(4);
    }
    // From here on the unit has its redundancy back and can do without a slow disk that it had to
    // keep before. So the account of such disks comes after both lines. The new disk has no bad
    // sectors of its own.
    array_->hurt_disks.clear();
    spoilt_.erase(number);
    account_for_disks_to_be_given_up();
  }

  // Each alone, since a read fails with its worst block.
  void check_every_block() {
    for (unsigned position = 0; position < array_->members.size(); position++) {
      for (const uint64_t first : sore_) {
        const std::vector<uint64_t> blocks = blocks_of_sector(position, first);
        const auto lost =
            std::ranges::count_if(blocks, [this](uint64_t block) { return lost_.contains(block); });
        // Counted before the reads, by member, so a block that two members hold may count for
        // each.
        if (lost > 0) counts_["good blocks beside lost ones"] += blocks.size() - lost;
        for (const uint64_t block : blocks) load_.read(*unit_, {block, 1});
      }
    }
    load_.read_everything(*unit_);
  }

  // Whoever writes whole rows has good ones again.
  void mend() {
    // A whole row brings all that its parity is made of, so nothing has to be read from a bad
    // sector first.
    for (const uint64_t offset : sore_) load_.write(*unit_, unit_->row_at(offset));
    load_.drain();
    for (const uint64_t offset : sore_) {
      require(!unit_->may_be_lost(unit_->row_at(offset), load_.next_moment()),
              "a whole row can't be written");
    }
    load_.read_everything(*unit_);
    // Leaves the controller time to fail a disk over what it met, before the status is judged.
    sleep_for(5min);
    const unit_status status = unit().status();
    for (const unsigned number : array_->members) {
      require(!(status.failed >> number & 1) || may_be_given_up(number),
              "disk " + std::to_string(number) + " was given up");
    }
  }

  tally& counts_;
  dice dice_;
  // Has to stand before load_, whose constructor is given it: members are initialised in the order
  // of their declaration. As a list, it never moves the unit that unit_ points to.
  std::list<unit_model> units_;
  unit_model* unit_ = nullptr;
  std::optional<disk_array> array_;
  std::vector<uint64_t> sore_;  // offsets of the sectors that go bad, on any member
  std::map<unsigned, std::set<uint64_t>> spoilt_;  // those that have gone bad, by disk
  std::set<uint64_t> lost_;   // the unit's blocks, until they are written again
  std::set<uint64_t> known_;  // those of them that a read has failed for
  storm_load load_;
  std::string story_;
};

TEST(BadSectors, CostOnlyThemselves) {
  // The names are keys of the tally and have to be spelled as where they are counted; the first
  // two come from note().
  run_seeds(24,
            {"bad sectors", "disks replaced", "reads of lost blocks",
             "writes refused beside a lost block", "lost blocks written anew",
             "good blocks beside lost ones"},
            [](uint64_t seed, tally& counts) { BadSectors(seed, counts).TestBody(); });
}

}  // namespace
