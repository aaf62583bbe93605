#include "host/driver/units.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <ostream>

#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"

namespace host {

using namespace std::chrono_literals;

namespace {

// Little-endian fields of a buffer.
struct field {
  size_t offset;
  size_t size;

  uint64_t of(const buffer& data) const {
    uint64_t value = 0;
    std::memcpy(&value, data.data() + offset, size);
    return value;
  }
  void set(std::vector<uint8_t>& data, uint64_t value) const {
    std::memcpy(&data[offset], &value, size);
  }
};

namespace config {
constexpr size_t length = 372;
constexpr field signature{0, 4}, distribution{6, 1}, controller_drives{8, 2}, unit_drives{10, 2},
    level{12, 2}, blocks{16, 8}, more_flags{26, 1}, strip{50, 2}, flags{57, 1},
    short_first_block{66, 4}, members{98, 4}, spares{114, 4}, first_block{234, 8},
    blocks_per_drive{242, 8};
constexpr size_t drive_list = 308;
constexpr uint8_t striped = 2;
constexpr uint8_t exchange_spares = 0x01;  // of more_flags, like the next
constexpr uint8_t cache_off = 0x08;
constexpr uint8_t keep_order = 0x08;  // of flags
constexpr uint8_t accept_absent_drives = 0x04;
}  // namespace config

namespace status_reply {
constexpr size_t length = 1240;
constexpr field state{0, 1}, media_exchanged{535, 1}, blocks_left{988, 8}, failed{1056, 4},
    rebuilding{1060, 4}, substitutes{1064, 4};
}  // namespace status_reply

namespace surface_reply {
constexpr size_t length = 4210;
constexpr field status(uint8_t unit) { return {size_t{1230} + unit, 1}; }
constexpr field passes(uint8_t unit) { return {size_t{398} + 4 * unit, 4}; }
constexpr uint8_t initialised = 0x01;
}  // namespace surface_reply

uint32_t bits_of(const drive_set& drives) {
  uint32_t bits = 0;
  for (const unsigned drive : drives) bits |= 1u << drive;
  return bits;
}

void append_big_endian(std::vector<uint8_t>& cdb, uint64_t value, int bytes) {
  while (bytes-- > 0) cdb.push_back(static_cast<uint8_t>(value >> 8 * bytes));
}

std::vector<uint8_t> data_cdb(bool writes, uint64_t block, uint64_t count) {
  const bool is_short = block <= UINT32_MAX && count <= UINT16_MAX;
  const uint8_t read_opcode = is_short ? SCSI_READ_10 : SCSI_READ_16;
  std::vector<uint8_t> cdb = {static_cast<uint8_t>(read_opcode + (writes ? 2 : 0)), 0};
  append_big_endian(cdb, block, is_short ? 4 : 8);
  append_big_endian(cdb, count, is_short ? 3 : 4);
  cdb.resize(is_short ? 10 : 16);
  return cdb;
}

}  // namespace

std::string name_of(unit_state state) {
  switch (state) {
    case unit_state::ok:
      return "ok";
    case unit_state::failed:
      return "failed";
    case unit_state::unused:
      return "unused";
    case unit_state::degraded:
      return "degraded";
    case unit_state::needs_rebuild:
      return "needs rebuild";
    case unit_state::rebuilding:
      return "rebuilding";
    case unit_state::wrong_replacement:
      return "wrong disk replaced";
    case unit_state::loose_cable:
      return "disks missing";
    case unit_state::not_available:
      return "not available";
    case unit_state::no_answer:
      return "no answer";
  }
  return "state " + std::to_string(static_cast<unsigned>(state));
}

std::string name_of(raid_level level) {
  switch (level) {
    case raid_level::raid0:
      return "raid0";
    case raid_level::raid1:
      return "raid1";
    case raid_level::raid5:
      return "raid5";
  }
  return "level " + std::to_string(static_cast<unsigned>(level));
}

std::ostream& operator<<(std::ostream& out, unit_state state) { return out << name_of(state); }

command management_command(uint8_t code, uint8_t unit, std::optional<buffer> data,
                           bool to_controller) {
  std::vector<uint8_t> cdb = {
      to_controller ? SCSI_BMIC_DATA_OUT : SCSI_BMIC_DATA_IN, unit, 0, 0, 0, 0, code};
  append_big_endian(cdb, data ? data->size() : 0, 2);
  cdb.push_back(0);
  return {.cdb = cdb, .data = data};
}

std::vector<uint8_t> configuration_buffer(const unit_layout& layout) {
  std::vector<uint8_t> data(config::length);
  config::signature.set(data, layout.signature);
  config::distribution.set(data, config::striped);
  config::controller_drives.set(data, std::max<size_t>(layout.members.size(), most_units));
  config::unit_drives.set(data, layout.members.size());
  config::level.set(data, static_cast<uint8_t>(layout.level));
  config::blocks.set(data, layout.blocks);
  config::more_flags.set(data, (layout.cached ? 0 : config::cache_off) |
                                   (layout.exchanges_spares ? config::exchange_spares : 0));
  config::strip.set(data, layout.strip);
  config::flags.set(
      data, config::keep_order | (layout.accepts_absent_drives ? config::accept_absent_drives : 0));
  config::short_first_block.set(data, std::min<uint64_t>(layout.first_block, UINT32_MAX));
  config::first_block.set(data, layout.first_block);
  config::members.set(data, bits_of(layout.members));
  config::spares.set(data, bits_of(layout.spares));
  return data;
}

reply Unit::create(const unit_layout& layout) { return configure(configuration_buffer(layout)); }

reply Unit::configure(const std::vector<uint8_t>& configuration) {
  return controller_.run(management_command(BMIC_SET_CONFIG, number_, buffer(configuration), true));
}

reply Unit::remove() { return create({}); }

reply Unit::accept_media() {
  return controller_.run(management_command(BMIC_ACCEPT_MEDIA, number_, {}, true));
}

reply Unit::synchronize() { return controller_.run(synchronize_command()); }

command Unit::synchronize_command() const {
  return {.lun = unit_lun(number_), .cdb = {SCSI_SYNC_CACHE_10, 0, 0, 0, 0, 0, 0, 0, 0, 0}};
}

std::optional<unit_layout> Unit::layout() {
  const buffer data(config::length);
  if (!controller_.run(management_command(BMIC_SENSE_CONFIG, number_, data)).good()) return {};
  const size_t member_count = std::min<uint64_t>(config::unit_drives.of(data), 32);
  if (member_count == 0) return {};
  unit_layout layout = {
      .level = static_cast<raid_level>(config::level.of(data)),
      .strip = static_cast<uint16_t>(config::strip.of(data)),
      .blocks = config::blocks.of(data),
      .first_block = config::first_block.of(data),
      .cached = !(config::more_flags.of(data) & config::cache_off),
      .blocks_per_drive = config::blocks_per_drive.of(data),
      .exchanges_spares = (config::more_flags.of(data) & config::exchange_spares) != 0};
  for (size_t i = 0; i < member_count; i++) {
    layout.members.push_back(static_cast<unsigned>(field{config::drive_list + 2 * i, 2}.of(data)));
  }
  for (unsigned drive = 0; drive < 32; drive++) {
    if (config::spares.of(data) >> drive & 1) layout.spares.push_back(drive);
  }
  return layout;
}

unit_status Unit::status() {
  const buffer data(status_reply::length);
  if (!controller_.run(management_command(BMIC_SENSE_UNIT_STATUS, number_, data)).good()) return {};
  return {.state = static_cast<unit_state>(status_reply::state.of(data)),
          .failed = static_cast<uint32_t>(status_reply::failed.of(data)),
          .rebuilding = static_cast<uint32_t>(status_reply::rebuilding.of(data)),
          .substitutes = static_cast<uint32_t>(status_reply::substitutes.of(data)),
          .blocks_left = status_reply::blocks_left.of(data),
          .media_exchanged = status_reply::media_exchanged.of(data) != 0};
}

std::optional<scan_report> Unit::scans() {
  const buffer data(surface_reply::length);
  if (!controller_.run(management_command(BMIC_SENSE_SURFACE, 0, data)).good()) return {};
  return scan_report{
      .passes = static_cast<uint32_t>(surface_reply::passes(number_).of(data)),
      .initialised = (surface_reply::status(number_).of(data) & surface_reply::initialised) != 0};
}

bool Unit::wait_for(unit_state wanted, nanoseconds limit) {
  for (const nanoseconds end = now() + limit;; sleep_for(250ms)) {
    const unit_state found = state();
    if (found == wanted) return true;
    if (found == unit_state::no_answer || now() >= end) return false;
  }
}

command Unit::read_command(uint64_t block, const buffer& data) const {
  return {.lun = unit_lun(number_),
          .cdb = data_cdb(false, block, data.size() / unit_block_size),
          .data = data};
}

command Unit::write_command(uint64_t block, const buffer& data) const {
  return {.lun = unit_lun(number_),
          .cdb = data_cdb(true, block, data.size() / unit_block_size),
          .data = data};
}

reply Unit::read(uint64_t block, std::span<uint8_t> data) { return transfer(block, data, false); }

reply Unit::write(uint64_t block, std::span<const uint8_t> data) {
  return transfer(block, {const_cast<uint8_t*>(data.data()), data.size()}, true);
}

reply Unit::transfer(uint64_t block, std::span<uint8_t> data, bool writes) {
  constexpr size_t piece_size = 1 << 20;
  constexpr size_t depth = 16;
  struct piece {
    std::span<uint8_t> place;
    buffer memory;
    pending_reply answer;
  };
  std::deque<piece> in_flight;
  reply result;
  for (size_t sent = 0; !in_flight.empty() || (sent < data.size() && result.good());) {
    if (sent < data.size() && result.good() && in_flight.size() < depth) {
      const std::span<uint8_t> place = data.subspan(sent, std::min(piece_size, data.size() - sent));
      const buffer memory(place.size());
      const uint64_t first = block + sent / unit_block_size;
      if (writes) std::ranges::copy(place, memory.data());
      in_flight.push_back(
          {place, memory,
           controller_.begin(writes ? write_command(first, memory) : read_command(first, memory))});
      sent += place.size();
      continue;
    }
    const piece& oldest = in_flight.front();
    const reply answer = controller_.await(oldest.answer);
    if (result.good()) result = answer;
    if (!writes) std::copy_n(oldest.memory.data(), oldest.place.size(), oldest.place.data());
    in_flight.pop_front();
  }
  return result;
}

std::vector<uint8_t> pattern(uint64_t block, uint64_t count, uint64_t number) {
  constexpr uint64_t words_a_block = unit_block_size / sizeof(uint64_t);
  std::vector<uint8_t> data(count * unit_block_size);
  for (uint64_t i = 0; i < count * words_a_block; i++) {
    // Multiplied, so that the XOR of a row's blocks is no pattern again.
    const uint64_t word = (block * words_a_block + i + (number << 48)) * 0x9E3779B97F4A7C15;
    std::memcpy(&data[i * sizeof word], &word, sizeof word);
  }
  return data;
}

}  // namespace host
