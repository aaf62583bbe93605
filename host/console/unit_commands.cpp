#include "host/console/unit_commands.h"

#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <span>
#include <sstream>

#include "host/console/server_commands.h"
#include "host/console/status.h"
#include "host/driver/units.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"

namespace console {

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint64_t blocks_a_mib = MiB / unit_block_size;
constexpr uint16_t largest_strip = 512;  // blocks

uint8_t read_unit_number(words& line) {
  const uint64_t unit = line.next_number();
  if (unit >= most_units)
    throw failure{"a unit has a number from 0 to " + std::to_string(most_units - 1)};
  return static_cast<uint8_t>(unit);
}

Unit existing_unit(session& session, uint8_t number) {
  Unit unit(session.controller(), number);
  if (!unit.layout()) throw failure{"there is no unit " + std::to_string(number)};
  return unit;
}

// A line that only names a unit.
Unit only_unit(session& session, words& line) {
  const uint8_t number = read_unit_number(line);
  line.finish();
  return existing_unit(session, number);
}

void require_good(const reply& answer) {
  if (!answer.good()) throw failure{sense_in_words(answer)};
}

// What the controller logged about a configuration that it refused; empty when nothing.
std::string logged_reason(const std::string& log) {
  for (const std::string prefix :
       {"set_cfg: ", "set_config buffer: ", "Set Configuration failure: "}) {
    const size_t at = log.rfind(prefix);
    if (at == log.npos) continue;
    std::string reason = log.substr(at + prefix.size(), log.find('\n', at) - at - prefix.size());
    std::erase(reason, '!');
    return reason;
  }
  return "";
}

// The signature tells this server's disks from another's, so the first unit brings a random one.
uint32_t signature_of_configuration(Controller& controller) {
  constexpr size_t length = 471, unit_count_at = 0, signature_at = 1;
  buffer data(length);
  require_good(controller.read_management(BMIC_ID_CTLR, data));
  uint32_t signature;
  std::memcpy(&signature, data.data() + signature_at, sizeof signature);
  return data.data()[unit_count_at] ? signature : std::random_device()();
}

void configure(session& session, uint8_t number, unit_layout layout) {
  Controller& controller = session.controller();
  layout.signature = signature_of_configuration(controller);
  const size_t logged_before = controller.log().size();
  const reply answer = Unit(controller, number).create(layout);
  if (answer.good()) return;
  const std::string reason = logged_reason(controller.log().substr(logged_before));
  throw failure{reason.empty() ? sense_in_words(answer) : reason};
}

// A new configuration has its cache off until the next start, or until somebody switches it on.
void switch_cache_on(Controller& controller) {
  constexpr size_t sense_length = 293, is_off_at = 8;
  buffer state(sense_length);
  require_good(controller.read_management(BMIC_SENSE_CACHE, state));
  if (!state.data()[is_off_at]) return;

  constexpr uint8_t map_offset_at = 9, map_length_at = 20;
  constexpr uint8_t map_at = 32, units_in_map = 32;  // of the units that the cache doesn't serve
  std::vector<uint8_t> settings(map_at + units_in_map / 8);
  settings[map_offset_at] = map_at;
  settings[map_length_at] = units_in_map;
  for (uint8_t number = 0; number < most_units; number++) {
    const std::optional<unit_layout> unit = Unit(controller, number).layout();
    if (unit && !unit->cached) settings[map_at + number / 8] |= 1 << number % 8;
  }
  require_good(controller.write_management(BMIC_SET_CACHE, settings));
}

raid_level read_level(words& line) {
  for (const raid_level level : {raid_level::raid0, raid_level::raid1, raid_level::raid5}) {
    if (line.take(name_of(level))) return level;
  }
  throw wrong_usage{};
}

// Like 0,1,2 or 0-3.
drive_set read_disks(session& session, words& line) {
  const auto disk = [&](const std::string& text) {
    const uint64_t found = number(text);
    if (found >= session.disk_count()) throw failure{"no such disk: " + text};
    return static_cast<unsigned>(found);
  };
  drive_set disks;
  std::istringstream list(line.next());
  for (std::string range; std::getline(list, range, ',');) {
    const size_t dash = range.find('-');
    const unsigned first = disk(range.substr(0, dash));
    const unsigned last = dash == range.npos ? first : disk(range.substr(dash + 1));
    if (last < first) throw failure{"not a range of disks: " + range};
    for (unsigned each = first; each <= last; each++) {
      if (std::ranges::count(disks, each))
        throw failure{"disk " + std::to_string(each) + " is named twice"};
      disks.push_back(each);
    }
  }
  return disks;
}

// A stretch that is free on all disks of a unit.
struct gap {
  uint64_t first;
  uint64_t blocks;
};

known_disk usable_disk(Controller& controller, unsigned disk) {
  known_disk known = identify_disk(controller, disk);
  if (known.present) return known;
  throw failure{"the controller can't use disk " + std::to_string(disk) +
                ": see `status`. A new one takes 12 seconds."};
}

// Before, between and behind the units that these disks already carry. Each begins at a whole MiB.
std::vector<gap> gaps_on(Controller& controller, const drive_set& disks) {
  constexpr uint64_t kept_behind_units = blocks_a_mib;
  uint64_t end = UINT64_MAX;
  for (const unsigned disk : disks) {
    const uint64_t room = usable_disk(controller, disk).room;
    end = std::min(end, room - std::min(room, kept_behind_units));
  }
  std::vector<gap> taken = {{end, 0}};
  for (uint8_t number = 0; number < most_units; number++) {
    const std::optional<unit_layout> other = Unit(controller, number).layout();
    if (other && std::ranges::find_first_of(other->members, disks) != other->members.end()) {
      taken.push_back({other->first_block, other->blocks_per_drive});
    }
  }
  std::ranges::sort(taken, {}, &gap::first);
  std::vector<gap> gaps;
  uint64_t free_from = 0;
  for (const gap& area : taken) {
    const uint64_t first = (free_from + blocks_a_mib - 1) / blocks_a_mib * blocks_a_mib;
    if (first < std::min(area.first, end)) gaps.push_back({first, area.first - first});
    free_from = std::max(free_from, area.first + area.blocks);
  }
  return gaps;
}

uint64_t disks_of_data(const unit_layout& layout) {
  const uint64_t members = layout.members.size();
  const uint64_t disks = layout.level == raid_level::raid1   ? members / 2
                         : layout.level == raid_level::raid5 ? members - 1
                                                             : members;
  return std::max<uint64_t>(disks, 1);
}

// The first gap that is large enough; the largest for a unit without a size.
void place_unit(Controller& controller, unit_layout& layout) {
  const std::vector<gap> gaps = gaps_on(controller, layout.members);
  const uint64_t strip = std::max<uint64_t>(layout.strip, 1), disks = disks_of_data(layout);
  const auto largest = std::ranges::max_element(gaps, {}, &gap::blocks);
  const uint64_t most = largest == gaps.end() ? 0 : largest->blocks / strip * strip * disks;
  if (layout.blocks == 0) layout.blocks = most / blocks_a_mib * blocks_a_mib;
  const uint64_t rows = (layout.blocks + strip * disks - 1) / (strip * disks);
  const auto found =
      std::ranges::find_if(gaps, [&](const gap& each) { return rows * strip <= each.blocks; });
  if (most < blocks_a_mib) throw failure{"the disks are full"};
  if (found == gaps.end()) {
    throw failure{"the disks have no room for " + std::to_string(layout.blocks / blocks_a_mib) +
                  " MiB: " + std::to_string(most / blocks_a_mib) + " are free in one piece"};
  }
  layout.first_block = found->first;
}

// A disk is either a member or a spare: the controller would drop it from a unit's spares, and the
// unit would have lost them with nobody told.
void require_one_role(Controller& controller, const unit_layout& layout) {
  for (uint8_t number = 0; number < most_units; number++) {
    const unit_layout other = Unit(controller, number).layout().value_or(unit_layout{});
    const auto require_none = [&](const drive_set& disks, const drive_set& taken,
                                  const char* role) {
      const auto found = std::ranges::find_first_of(disks, taken);
      if (found == disks.end()) return;
      throw failure{"disk " + std::to_string(*found) + " is a " + role + " of unit " +
                    std::to_string(number)};
    };
    require_none(layout.members, other.spares, "spare");
    require_none(layout.spares, other.members, "member");
  }
}

// The controller's area on a disk begins with a mark if the disk has a part of some unit.
bool has_part_of_unit(Controller& controller, unsigned disk) {
  constexpr std::string_view mark = "KRTS_RIS";
  constexpr size_t mark_at = 8;
  const uint64_t room = usable_disk(controller, disk).room;
  std::vector<uint8_t> cdb = {SCSI_READ_16, 0};
  for (int shift = 56; shift >= 0; shift -= 8) cdb.push_back(static_cast<uint8_t>(room >> shift));
  cdb.insert(cdb.end(), {0, 0, 0, 1, 0, 0});
  buffer data(unit_block_size);
  const reply answer =
      controller.run({.lun = drive_lun(static_cast<uint8_t>(disk)), .cdb = cdb, .data = data});
  if (!answer.good()) throw failure{"disk " + std::to_string(disk) + " can't be read"};
  return std::ranges::equal(mark, std::span(data.data() + mark_at, mark.size()));
}

// A disk that no unit uses may yet have data that somebody needs: another server's, say.
void require_no_other_parts(Controller& controller, const unit_layout& layout) {
  drive_set known;
  for (uint8_t number = 0; number < most_units; number++) {
    const unit_layout unit = Unit(controller, number).layout().value_or(unit_layout{});
    known.insert(known.end(), unit.members.begin(), unit.members.end());
    known.insert(known.end(), unit.spares.begin(), unit.spares.end());
  }
  for (const drive_set& disks : {layout.members, layout.spares}) {
    for (const unsigned disk : disks) {
      if (std::ranges::count(known, disk) || !has_part_of_unit(controller, disk)) continue;
      throw failure{"disk " + std::to_string(disk) +
                    " has a part of a unit: add `anyway` to overwrite it"};
    }
  }
}

unit_state read_state(words& line) {
  for (const unit_state state :
       {unit_state::ok, unit_state::degraded, unit_state::rebuilding, unit_state::failed}) {
    if (line.take(name_of(state))) return state;
  }
  throw wrong_usage{};
}

// A failed member that is in its bay: it is new and settles, or it has been given up.
std::optional<unsigned> unused_member(session& session, const unit_status& status) {
  for (unsigned disk = 0; disk < session.disk_count(); disk++) {
    if (status.failed >> disk & 1 && session.server().drive(disk).plugged() &&
        !identify_disk(session.controller(), disk).present) {
      return disk;
    }
  }
  return {};
}

// One line that is drawn anew, and wiped at the end. Only on a terminal.
class progress_bar {
 public:
  ~progress_bar() { draw(""); }
  void show(session& session, const unit_layout& layout, const unit_status& status) {
    if (!isatty(STDOUT_FILENO)) return;
    constexpr unsigned width = 40;
    std::string text = name_of(status.state);
    if (const std::optional<unsigned> percent = rebuilt_percent(layout, status)) {
      const unsigned done = *percent * width / 100;
      text += " [" + std::string(done, '#') + std::string(width - done, '.') + "] " +
              std::to_string(*percent) + "%" + speed_text(status.blocks_left);
    } else if (const std::optional<unsigned> disk = unused_member(session, status)) {
      text += ", disk " + std::to_string(*disk) + " is not in use";
    }
    draw(text);
  }

 private:
  // The average since the bar first saw the rebuild.
  std::string speed_text(uint64_t left) {
    if (!first_time_ || left > first_left_) first_time_ = now(), first_left_ = left;
    const double seconds = std::chrono::duration<double>(now() - *first_time_).count();
    const double speed = static_cast<double>(first_left_ - left) / std::max(seconds, 0.001);
    if (speed == 0) return "";
    char text[64];
    std::snprintf(text, sizeof text, ", %.0f MiB/s, %.0f s left",
                  speed / static_cast<double>(blocks_a_mib), static_cast<double>(left) / speed);
    return text;
  }
  static void draw(const std::string& text) {
    if (!isatty(STDOUT_FILENO)) return;
    std::printf("\r\033[K%s", text.c_str());
    std::fflush(stdout);
  }

  std::optional<nanoseconds> first_time_;
  uint64_t first_left_ = 0;
};

// UNIT LBA COUNT
struct block_range {
  Unit unit;
  uint64_t first;
  uint64_t count;

  // Calls `each(block, data)` for pieces that fit in memory.
  template <class Each>
  void in_pieces(Each each) const {
    constexpr uint64_t piece_blocks = 32 * blocks_a_mib;
    std::vector<uint8_t> data;
    for (uint64_t done = 0; done < count; done += piece_blocks) {
      fail_if_interrupted();
      data.resize(std::min(piece_blocks, count - done) * unit_block_size);
      each(first + done, data);
    }
  }
};

block_range read_block_range(session& session, words& line) {
  const uint8_t number = read_unit_number(line);
  const uint64_t first = line.next_number();
  const uint64_t count = line.next_number();
  Unit unit = existing_unit(session, number);
  const uint64_t size = unit.layout().value_or(unit_layout{}).blocks;
  if (first > size || count > size - first) {
    throw failure{"the unit has " + std::to_string(size) + " blocks"};
  }
  return {unit, first, count};
}

std::optional<uint64_t> pattern_number(const std::string& word) {
  const std::string prefix = "pattern:";
  if (!word.starts_with(prefix)) return {};
  return number(word.substr(prefix.size()), UINT16_MAX);
}

}  // namespace

void create_command(session& session, words& line) {
  const uint8_t number = read_unit_number(line);
  unit_layout layout = {.level = read_level(line), .members = read_disks(session, line)};
  bool overwrites = false;
  while (!line.empty()) {
    if (line.take("strip")) {
      layout.strip = static_cast<uint16_t>(line.next_number(UINT16_MAX));
      if (!std::has_single_bit(layout.strip) || layout.strip > largest_strip) {
        throw failure{"a strip has 1, 2, 4, 8, ... or " + std::to_string(largest_strip) +
                      " blocks"};
      }
    } else if (line.take("size")) {
      layout.blocks = line.next_number(UINT64_MAX / MiB) * blocks_a_mib;
      if (layout.blocks == 0) throw failure{"a unit has at least 1 MiB"};
    } else if (line.take("spare")) {
      layout.spares = read_disks(session, line);
    } else if (line.take("nocache")) {
      layout.cached = false;
    } else if (line.take("anyway")) {
      overwrites = true;
    } else {
      throw wrong_usage{};
    }
  }
  if (Unit(session.controller(), number).layout()) {
    throw failure{"unit " + std::to_string(number) + " exists"};
  }
  if (layout.level == raid_level::raid5 && layout.members.size() < 3) {
    throw failure{"raid5 needs at least three disks: name more, or take raid1"};
  }
  require_one_role(session.controller(), layout);
  place_unit(session.controller(), layout);
  if (!overwrites) require_no_other_parts(session.controller(), layout);
  configure(session, number, layout);
  if (layout.cached) switch_cache_on(session.controller());
  print_unit_line(session, number);
}

void spare_command(session& session, words& line) {
  const uint8_t number = read_unit_number(line);
  unit_layout layout = existing_unit(session, number).layout().value_or(unit_layout{});
  layout.spares = line.take("none") ? drive_set{} : read_disks(session, line);
  const bool overwrites = line.take("anyway");
  line.finish();
  require_one_role(session.controller(), layout);
  if (!overwrites) require_no_other_parts(session.controller(), layout);
  layout.accepts_absent_drives = true;  // the unit may need the spare because a member is gone
  configure(session, number, layout);
  print_unit_line(session, number);
}

void delete_command(session& session, words& line) {
  const uint8_t number = read_unit_number(line);
  line.finish();
  existing_unit(session, number);
  configure(session, number, {});
}

void sync_command(session& session, words& line) {
  require_good(only_unit(session, line).synchronize());
}

void accept_command(session& session, words& line) {
  const uint8_t number = read_unit_number(line);
  const bool takes_any_data = line.take("anyway");
  line.finish();
  Unit unit = existing_unit(session, number);
  const unit_status status = unit.status();
  const std::string advice = advice_on(session.controller(), number, status.state);
  if (!status.media_exchanged) {
    throw failure{advice.empty() ? "the unit has no exchanged disks to accept" : advice};
  }
  if (!takes_any_data && !advice.ends_with("Accept the unit now.")) {
    throw failure{advice + " `accept " + std::to_string(number) +
                  " anyway` goes on with data that may be old or damaged."};
  }
  require_good(unit.accept_media());
}

void wait_command(session& session, words& line) {
  constexpr uint64_t longest_wait = 1'000'000;
  const uint8_t number = read_unit_number(line);
  const unit_state wanted = read_state(line);
  const std::chrono::seconds limit(line.empty() ? longest_wait : line.next_number(longest_wait));
  line.finish();
  Unit unit = existing_unit(session, number);
  const unit_layout layout = unit.layout().value_or(unit_layout{});
  progress_bar bar;
  for (const nanoseconds end = now() + limit;; sleep_for(50ms)) {
    const unit_status status = unit.status();
    if (status.state == wanted) return;
    fail_if_interrupted();
    if (status.state == unit_state::no_answer) throw failure{"the controller doesn't answer"};
    if (waits_for_operator(status)) throw failure{"the unit waits for you: see `status`"};
    if (status.state == unit_state::failed) throw failure{"the unit has failed"};
    if (now() >= end) throw failure{"the unit is still " + name_of(status.state)};
    bar.show(session, layout, status);
  }
}

void read_command(session& session, words& line) {
  block_range range = read_block_range(session, line);
  const std::string name = line.empty() ? "" : line.next();
  line.finish();
  std::ofstream file;
  if (!name.empty()) file.open(name, std::ios::binary);
  range.in_pieces([&](uint64_t block, std::vector<uint8_t>& data) {
    require_good(range.unit.read(block, data));
    if (name.empty()) {
      print_bytes(data, block * unit_block_size);
    } else if (!file.write(reinterpret_cast<const char*>(data.data()), std::ssize(data)).flush()) {
      throw failure{"can't write " + name};
    }
  });
}

void write_command(session& session, words& line) {
  block_range range = read_block_range(session, line);
  const std::string& source = line.next();
  line.finish();
  const std::optional<uint64_t> number = pattern_number(source);
  std::ifstream file;
  if (!number) {
    file.open(source, std::ios::binary);
    if (!file || std::filesystem::is_directory(source)) throw failure{"can't read " + source};
  }
  range.in_pieces([&](uint64_t block, std::vector<uint8_t>& data) {
    if (number) {
      data = pattern(block, data.size() / unit_block_size, *number);
    } else {
      std::ranges::fill(data, 0);  // behind the end of the file
      file.read(reinterpret_cast<char*>(data.data()), std::ssize(data));
      if (file.bad()) throw failure{"can't read " + source};
    }
    require_good(range.unit.write(block, data));
  });
}

void check_command(session& session, words& line) {
  block_range range = read_block_range(session, line);
  const std::optional<uint64_t> number = pattern_number(line.next());
  line.finish();
  if (!number) throw wrong_usage{};
  range.in_pieces([&](uint64_t block, std::vector<uint8_t>& data) {
    require_good(range.unit.read(block, data));
    const std::vector<uint8_t> expected = pattern(block, data.size() / unit_block_size, *number);
    if (data == expected) return;
    const auto at = std::ranges::mismatch(data, expected).in1 - data.begin();
    throw failure{"differs at LBA " + std::to_string(block + at / unit_block_size)};
  });
  std::printf("ok\n");
}

}  // namespace console
