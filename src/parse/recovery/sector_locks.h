// A damaged physical block is repaired as a whole, while the command that failed there has locked
// its own blocks alone. Writes to the rest may have reached the damaged copy, and be open on the
// one that the repair reads: then it would bring back what they have replaced.
#pragma once

#include <array>
#include <cstdint>

#include "src/base/block.h"
#include "src/parse/recovery/bad_blocks.h"

struct logical_cfg;  // src/ris/logical_cfg.h
struct preq_struct;  // src/resource/preq.h

enum class rest_of_sector : uint8_t {
  at_rest,  // and stays so until the locks are released
  being_written,
  damaged_elsewhere,  // a write to the rest met damage on another copy: neither can repair the
                      // other
};

// Under the stack lock.
class sector_locks {
 public:
  sector_locks() = default;
  sector_locks(const sector_locks&) = delete;
  ~sector_locks() { release(); }

  // Of these blocks, what the failed request doesn't hold.
  rest_of_sector take(const preq_struct& failed, const logical_cfg& unit, block_run blocks);

 private:
  rest_of_sector take_block(const preq_struct& failed, const logical_cfg& unit, uint64_t block);
  void release();

  std::array<uint16_t, largest_physical_block> handles_;
  uint32_t count_ = 0;
  uint32_t unit_ = 0;
};
