#include "tests/system/storm/model.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <sstream>

using namespace host;

namespace {

struct block_label {
  uint64_t unit;
  uint64_t block;
  uint64_t serial;
};

block_label label_of(std::span<const uint8_t> block) {
  block_label label;
  std::memcpy(&label, block.data(), sizeof label);
  return label;
}

}  // namespace

unit_model::unit_model(uint16_t unit_id, uint8_t unit_number, const unit_layout& unit)
    : id(unit_id), number(unit_number) {
  grow(unit);
}

void unit_model::grow(const unit_layout& longer) {
  layout = longer;
  suspect_since_.resize((layout.blocks_per_drive + layout.strip - 1) / layout.strip);
  values_.resize(suspect_since_.size() * row_blocks(), {{anything, 0}});
  flush_cut_at_.resize(suspect_since_.size());
}

unsigned unit_model::data_members(const unit_layout& layout) {
  const auto members = static_cast<unsigned>(layout.members.size());
  if (layout.level == raid_level::raid1) return members / 2;
  return layout.level == raid_level::raid5 ? members - 1 : members;
}

block_span unit_model::whole_rows_of(block_span blocks) const {
  const uint64_t first = blocks.first / row_blocks() * row_blocks();
  const uint64_t end = (blocks.end() + row_blocks() - 1) / row_blocks() * row_blocks();
  return {first, end - first};
}

block_span unit_model::rows_of(block_span blocks) const {
  const block_span rows = whole_rows_of(blocks);
  return {rows.first, std::min(rows.end(), layout.blocks) - rows.first};
}

block_span unit_model::row_at(uint64_t offset) const {
  return rows_of({offset / layout.strip * row_blocks(), 1});
}

std::optional<uint64_t> unit_model::place_at(unsigned position, uint64_t offset) const {
  const uint64_t row = offset / layout.strip;
  unsigned column = position % data_members();
  if (layout.level == raid_level::raid5) {
    const uint64_t parity = data_members() - row % layout.members.size();
    if (position == parity) return {};
    column = position - (position > parity);
  }
  return row * row_blocks() + uint64_t{column} * layout.strip + offset % layout.strip;
}

std::optional<uint64_t> unit_model::block_at(unsigned position, uint64_t offset) const {
  const std::optional<uint64_t> place = place_at(position, offset);
  return place < layout.blocks ? place : std::nullopt;
}

void unit_model::fill(std::span<uint8_t> data, uint64_t first, uint64_t serial) const {
  for (uint64_t block = first; !data.empty(); block++, data = data.subspan(unit_block_size)) {
    uint64_t words[unit_block_size / sizeof(uint64_t)] = {id, block, serial};
    const uint64_t word = (serial << 24 ^ block << 4 ^ id) * 0x9E3779B97F4A7C15;
    for (size_t i = 3; i < std::size(words); i++) words[i] = (word + i) * (word | 1);
    std::memcpy(data.data(), words, sizeof words);
  }
}

bool unit_model::allowed(uint64_t block, uint64_t serial, moment since) const {
  return std::any_of(values_[block].rbegin(), values_[block].rend(), [&](const value& each) {
    return each.serial == serial && each.retired > since;
  });
}

void unit_model::write_began(block_span blocks, moment serial) {
  for (uint64_t block = blocks.first; block < blocks.end(); block++) {
    values_[block].push_back({.serial = serial, .added = serial});
  }
}

void unit_model::write_succeeded(block_span blocks, uint64_t serial, moment now) {
  for (uint64_t block = blocks.first; block < blocks.end(); block++) {
    // What was added while the write ran may be what a fault made of the new data.
    const auto own = std::ranges::find(values_[block], serial, &value::serial);
    for (auto older = values_[block].begin(); older != own; ++older) {
      older->retired = std::min(older->retired, now);
    }
  }
  for (uint64_t row = (blocks.first + row_blocks() - 1) / row_blocks();
       (row + 1) * row_blocks() <= blocks.end(); row++) {
    made_consistent(row * layout.strip, serial);
  }
}

void unit_model::suspect(block_span blocks, moment now) {
  for (uint64_t row = blocks.first / row_blocks(); row * row_blocks() < blocks.end(); row++) {
    suspect_since_[row] = now;
  }
}

void unit_model::made_consistent(uint64_t offset, moment began) {
  moment& since = suspect_since_[offset / layout.strip];
  if (since < began) since = 0;
}

std::string unit_model::check_read(uint64_t first, std::span<const uint8_t> data,
                                   moment began) const {
  for (uint64_t block = first; !data.empty(); block++, data = data.subspan(unit_block_size)) {
    if (allowed(block, anything, began)) continue;
    const std::span<const uint8_t> found = data.first(unit_block_size);
    const uint64_t serial = label_of(found).serial;
    uint8_t expected[unit_block_size];
    fill(expected, block, serial);
    if (!allowed(block, serial, began) || std::memcmp(expected, found.data(), sizeof expected)) {
      return story(block, found, began);
    }
  }
  return "";
}

void unit_model::lose_writes_since(moment durable, moment now) {
  for (uint64_t block = 0; block < layout.blocks; block++) {
    for (value& each : values_[block]) {
      if (each.retired == never || each.retired < durable) continue;
      each.retired = never;
      suspect({block, 1}, now);
    }
  }
}

void unit_model::disk_caches_lost(moment now) {
  lose_writes_since(durable_, now);
  durable_ = caches_lost_at_ = now;
}

void unit_model::drained(moment sent) {
  flushed(sent);
  drained_ = std::max(drained_, sent);
  std::ranges::replace_if(
      flush_cut_at_, [sent](moment cut) { return cut < sent; }, 0);
}

void unit_model::flushes_broke_off(moment now) {
  // Clean blocks join a flush, up to the fewest whole rows that are whole cache lines.
  constexpr uint64_t line_blocks = 32;
  const uint64_t span = std::lcm(row_blocks(), line_blocks);
  const auto is_recent = [&](const value& each) {
    return each.added > drained_ || (each.retired != never && each.retired > drained_);
  };
  for (uint64_t block = 0; block < layout.blocks; block++) {
    if (std::ranges::none_of(values_[block], is_recent)) continue;
    const block_span rows = rows_of({block - block % span, span});
    for (uint64_t first = rows.first; first < rows.end(); first += row_blocks()) {
      flush_cut_at_[first / row_blocks()] = now;
    }
  }
}

std::vector<block_span> unit_model::suspect_rows() const {
  std::vector<block_span> rows;
  for (size_t row = 0; row < suspect_since_.size(); row++) {
    if (suspect_since_[row] && row * row_blocks() < layout.blocks)
      rows.push_back(row_at(row * layout.strip));
  }
  return rows;
}

uint64_t unit_model::must_be_computed(unsigned position, uint64_t first_offset, uint64_t count,
                                      moment now) {
  if (layout.level != raid_level::raid5) return 0;
  uint64_t affected = 0;
  for (uint64_t offset = first_offset; offset < first_offset + count; offset++) {
    const std::optional<uint64_t> block = block_at(position, offset);
    if (!block || !(is_suspect(offset) || flush_cut_at_[offset / layout.strip])) continue;
    values_[*block].push_back({anything, now});
    affected++;
  }
  return affected;
}

bool unit_model::was_written(uint64_t offset) const {
  const block_span row = row_at(offset);
  for (uint64_t block = row.first + offset % layout.strip; block < row.end();
       block += layout.strip) {
    if (values_[block].front().retired != never) return true;  // what it held at first
  }
  return false;
}

void unit_model::lose(uint64_t block, moment now) { values_[block].push_back({read_error, now}); }

bool unit_model::may_be_lost(block_span blocks, moment since) const {
  for (uint64_t block = blocks.first; block < blocks.end(); block++) {
    if (allowed(block, read_error, since)) return true;
  }
  return false;
}

std::string unit_model::story(uint64_t block, std::span<const uint8_t> found, moment began) const {
  std::ostringstream text;
  const block_label label = label_of(found);
  text << "unit " << +number << " block " << block << " (row " << block / row_blocks()
       << "), read from moment " << began << ", holds ";
  if (label.unit <= UINT16_MAX && label.serial < UINT32_MAX) {
    text << "what begins like block " << label.block << " of write " << label.serial;
  } else {
    text << "nothing that was ever written";
  }
  for (const value& each : values_[block]) {
    text << "\n  moment " << each.added << ": ";
    if (each.serial == anything) {
      text << "anything";
    } else if (each.serial == read_error) {
      text << "lost";
    } else {
      text << "write " << each.serial;
    }
    if (each.retired != never) text << ", overwritten at " << each.retired;
  }
  return text.str();
}
