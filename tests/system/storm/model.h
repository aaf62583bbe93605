// What each block of a unit may hold, after everything that the storm did to it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/driver/units.h"

// Counts the storm's steps; a step happened before another when its moment is lower.
using moment = uint64_t;

struct block_span {
  uint64_t first;
  uint64_t count;
  uint64_t end() const { return first + count; }
  bool overlaps(const block_span& other) const {
    return first < other.end() && other.first < end();
  }
};

class unit_model {
 public:
  unit_model(uint16_t id, uint8_t number, const host::unit_layout& layout);

  uint16_t id;     // marks the unit's blocks; no other unit of the storm has had it
  uint8_t number;  // by which the host names the unit
  host::unit_layout layout;
  std::vector<uint8_t> identity;  // as the controller tells it
  // It lost more than its redundancy bears, or is about to be deleted. It may refuse commands, but
  // never return other data.
  bool may_fail = false;

  // The unit got this layout, which may only be longer.
  void grow(const host::unit_layout& longer);

  // Where blocks lie. A position is a place in the unit's map; an offset counts from the first
  // block of its area on a member.
  static unsigned data_members(const host::unit_layout& layout);
  unsigned data_members() const { return data_members(layout); }
  uint64_t row_blocks() const { return uint64_t{layout.strip} * data_members(); }
  block_span row_at(uint64_t offset) const;
  uint64_t offset_of(uint64_t block) const {
    return block / row_blocks() * layout.strip + block % layout.strip;
  }
  // None for parity, and behind the unit's end.
  std::optional<uint64_t> block_at(unsigned position, uint64_t offset) const;
  // The same, but the last row goes on behind the unit's end: new parity counts on what is there.
  std::optional<uint64_t> place_at(unsigned position, uint64_t offset) const;

  std::string name() const { return "unit " + std::to_string(number); }

  // Every block that is written carries its unit's id, its address and the write's serial number.
  void fill(std::span<uint8_t> data, uint64_t first, uint64_t serial) const;

  void write_began(block_span blocks, moment serial);
  void write_succeeded(block_span blocks, uint64_t serial, moment now);
  // It failed, or was in flight when the power went.
  void write_broke_off(block_span blocks, moment now) { suspect(blocks, now); }
  // Empty when `data` was allowed at some time since `began`, else the story of the wrong block.
  std::string check_read(uint64_t first, std::span<const uint8_t> data, moment began) const;

  // What was acknowledged before this moment is on the disks for good.
  void flushed(moment sent) { durable_ = std::max(durable_, sent); }
  void disk_caches_lost(moment now);
  bool has_lost_caches_since(moment began) const { return began < caches_lost_at_; }
  // The same, and none of it is left in a cache module.
  void drained(moment sent);
  void module_data_lost(moment now) { lose_writes_since(drained_, now); }
  // The power went while the module may have been writing what it has held since then. The next
  // life writes those rows again, and until it has, nothing can be computed from their parity.
  void flushes_broke_off(moment now);

  // Rows whose parity may be wrong or whose copies may differ, and what follows for a block that
  // has to be computed from parity.
  std::vector<block_span> suspect_rows() const;
  bool is_suspect(uint64_t offset) const { return suspect_since_[offset / layout.strip] != 0; }
  // A scan or a rebuild that began at this moment has gone over the row at `offset`.
  void made_consistent(uint64_t offset, moment began);
  // Returns how many blocks may hold anything now.
  uint64_t must_be_computed(unsigned position, uint64_t first_offset, uint64_t count, moment now);

  // Some block at this offset, on any member, by a write that was acknowledged.
  bool was_written(uint64_t offset) const;

  // No copy of these blocks can be read or computed.
  void lose(uint64_t block, moment now);
  bool may_be_lost(block_span blocks, moment since) const;
  block_span rows_of(block_span blocks) const;
  block_span whole_rows_of(block_span blocks) const;  // up to the end of the last row's places

 private:
  static constexpr uint64_t anything = 0;
  static constexpr uint64_t read_error = UINT64_MAX;
  static constexpr moment never = UINT64_MAX;
  struct value {
    uint64_t serial;  // or `anything`, or `read_error`
    moment added;
    moment retired = never;
  };

  bool allowed(uint64_t block, uint64_t serial, moment since) const;
  void suspect(block_span blocks, moment now);
  void lose_writes_since(moment durable, moment now);
  std::string story(uint64_t block, std::span<const uint8_t> found, moment began) const;

  std::vector<std::vector<value>> values_;  // by block, oldest first
  std::vector<moment> suspect_since_;       // by row: its latest broken write, or 0
  std::vector<moment> flush_cut_at_;        // by row: until the next drain; else 0
  moment durable_ = 0;
  moment caches_lost_at_ = 0;
  moment drained_ = 0;
};
