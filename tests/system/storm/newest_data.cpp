#include "tests/system/storm/newest_data.h"

using namespace host;

newest_data::newest_data(const Server& server, const travelling_array& array,
                         const unit_layout& layout)
    : level_(array.level), first_block_(layout.first_block), strip_(layout.strip) {
  const size_t columns = layout.level == raid_level::raid1   ? layout.members.size() / 2
                         : layout.level == raid_level::raid5 ? layout.members.size() - 1
                                                             : layout.members.size();
  const uint64_t rows = array.blocks / strip_ / columns;
  EXPECT_EQ(rows * columns * strip_, array.blocks) << "the last row isn't whole";
  for (const unsigned bay : layout.members) {
    std::vector<strip_number>& strips = strips_.emplace_back(rows);
    for (uint64_t row = 0; row < rows; row++) {
      const std::vector<uint8_t> found =
          server.disk_in(bay)->dump({first_block_ + row * strip_}, strip_);
      for (uint64_t strip = row * columns; strip < (row + 1) * columns; strip++) {
        if (found == pattern(strip * strip_, strip_, array.version)) strips[row] = strip;
      }
    }
  }
}

std::vector<uint8_t> newest_data::column(size_t position, uint64_t version) const {
  std::vector<uint8_t> blocks;
  for (size_t row = 0; row < strips_[position].size(); row++) {
    std::vector<uint8_t> strip(strip_ * unit_block_size);
    const auto add = [&](uint64_t number) {
      const std::vector<uint8_t> data = pattern(number * strip_, strip_, version);
      for (size_t i = 0; i < data.size(); i++) strip[i] ^= data[i];
    };
    if (const strip_number own = strips_[position][row]) {
      add(*own);
    } else {
      for (const auto& other : strips_) {
        if (other[row]) add(*other[row]);
      }
    }
    blocks.insert(blocks.end(), strip.begin(), strip.end());
  }
  return blocks;
}

bool newest_data::is_on(const disk& disk, size_t position, uint64_t version) const {
  const std::vector<uint8_t> expected = column(position, version);
  return disk.dump({first_block_}, expected.size() / unit_block_size) == expected;
}

bool newest_data::can_be_had(const std::vector<const disk*>& disks, uint64_t version) const {
  size_t missing = 0;
  for (size_t position = 0; position < strips_.size(); position++) {
    const bool is_there = std::ranges::any_of(
        disks, [&](const disk* each) { return is_on(*each, position, version); });
    missing += !is_there;
  }
  if (level_ == raid_level::raid1) return missing < strips_.size();  // a pair
  return missing <= (level_ == raid_level::raid5);
}
