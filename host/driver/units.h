// Units as a configuration tool and a disk driver see them, through host commands alone. The
// offsets are the host's own knowledge: nothing here shares a record with the stack.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/driver/controller.h"

namespace host {

constexpr uint32_t unit_block_size = 512;
constexpr uint8_t most_units = 14;

enum class raid_level : uint8_t { raid0 = 0, raid1 = 2, raid5 = 3 };  // raid1 is 1+0 too

enum class unit_state : uint8_t {
  ok = 0,
  failed = 1,
  unused = 2,
  degraded = 3,
  needs_rebuild = 4,
  rebuilding = 5,
  wrong_replacement = 6,
  loose_cable = 7,
  not_available = 11,
  no_answer = 255,
};
std::string name_of(unit_state state);
std::string name_of(raid_level level);
std::ostream& operator<<(std::ostream& out, unit_state state);

using drive_set = std::vector<unsigned>;

struct unit_layout {
  raid_level level = raid_level::raid0;
  drive_set members;  // in the order of the unit's map when read back
  drive_set spares = {};
  uint16_t strip = 128;           // blocks
  uint64_t blocks = 0;            // 0: as large as possible
  uint64_t first_block = 0;       // of the unit's area on each member
  bool cached = true;             // false: the unit is served by the bypass while it is healthy
  uint64_t blocks_per_drive = 0;  // only read back
  bool accepts_absent_drives = false;  // a missing member or spare is no error
  bool exchanges_spares = false;       // a spare becomes the member that it replaces
  uint32_t signature = 0x0012ABCD;     // of the whole configuration; never read back
};

struct unit_status {
  unit_state state = unit_state::no_answer;
  uint32_t failed = 0;  // a bit for each drive, like the next two
  uint32_t rebuilding = 0;
  uint32_t substitutes = 0;
  uint64_t blocks_left = 0;  // of a rebuild
  bool media_exchanged = false;

  // It says that every member has all of its data.
  bool is_whole() const {
    return state == unit_state::ok && (failed | rebuilding | substitutes) == 0;
  }
};

// What the surface analysis has done for a unit.
struct scan_report {
  uint32_t passes = 0;
  bool initialised = false;  // the first one has made all of the unit's redundancy
};

// A management command for a unit; data goes out with `to_controller`, else comes in.
command management_command(uint8_t code, uint8_t unit, std::optional<buffer> data = {},
                           bool to_controller = false);
// The buffer of SET_CONFIG. Members keep the order of their numbers.
std::vector<uint8_t> configuration_buffer(const unit_layout& layout);

class Unit {
 public:
  Unit(Controller& controller, uint8_t number) : controller_(controller), number_(number) {}

  reply create(const unit_layout& layout);
  reply configure(const std::vector<uint8_t>& configuration);
  reply remove();
  reply accept_media();
  reply synchronize();

  // None when there is no such unit.
  std::optional<unit_layout> layout();
  unit_status status();
  unit_state state() { return status().state; }
  std::optional<scan_report> scans();
  bool wait_for(unit_state state, nanoseconds limit = std::chrono::minutes(10));

  // One READ or WRITE for all of `data`, to be run or submitted.
  command read_command(uint64_t block, const buffer& data) const;
  command write_command(uint64_t block, const buffer& data) const;
  command synchronize_command() const;

  // Any size, with many commands in flight. Returns the first refusal.
  reply read(uint64_t block, std::span<uint8_t> data);
  reply write(uint64_t block, std::span<const uint8_t> data);

 private:
  reply transfer(uint64_t block, std::span<uint8_t> data, bool writes);

  Controller& controller_;
  const uint8_t number_;
};

// Blocks whose every word tells its address and the pattern's number.
std::vector<uint8_t> pattern(uint64_t block, uint64_t count, uint64_t number = 1);

}  // namespace host
