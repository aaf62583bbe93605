// The mirror row of the method table. For the sources of this folder and the table alone.
#pragma once

#include <cstdint>

#include "src/raid/common/raid_methods.h"
#include "src/ris/logical_cfg.h"

extern const raid_methods raid1_methods;

// The members that hold one column, in the order of the copies.
class column_copies {
 public:
  // `position` is that of any of them.
  column_copies(const logical_cfg& unit, uint32_t position) {
    for (uint32_t at = position % unit.primary_drive_count; at < unit.physical_drive_count;
         at += unit.primary_drive_count) {
      members_[count_++] = unit.drive_map[at];
    }
  }
  const uint16_t* begin() const { return members_; }
  const uint16_t* end() const { return members_ + count_; }
  uint32_t size() const { return count_; }
  uint16_t operator[](uint32_t copy) const { return members_[copy]; }

 private:
  uint16_t members_[MAX_BMIC_DRIVES];
  uint32_t count_ = 0;
};

inline uint32_t copy_count(const logical_cfg& unit) {
  return unit.physical_drive_count / unit.primary_drive_count;
}

void raid1_submit(lreq_struct& request, logical_cfg& unit);
uint8_t raid1_volume_status(logical_cfg& unit, bool& data_lost, bool apply);
bool raid1_drive_loss_tolerated(uint32_t drive, const logical_cfg& unit);
void raid1_recover_read(preq_struct& failed, uint32_t unit_number, logical_cfg& unit,
                        bool& redundant_write);
uint8_t raid1_regenerate_sector(uint32_t drive, uint64_t block, uint8_t parity_group,
                                logical_cfg& unit, preq_struct* pending_writes);
void raid1_choose_rebuild_drives(logical_cfg& unit);
uint32_t raid1_rebuild_step();
uint32_t raid1_check_range(uint32_t unit_number, uint64_t member_block, uint32_t count,
                           check_timing timing);
