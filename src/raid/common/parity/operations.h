// The RAID 5 row of the method table. For the sources of this folder and the table alone.
#pragma once

#include <cstdint>

#include "src/raid/common/raid_methods.h"

extern const raid_methods raid5_methods;

void raid5_submit(lreq_struct& request, logical_cfg& unit);
uint8_t raid5_volume_status(logical_cfg& unit, bool& data_lost, bool apply);
bool raid5_drive_loss_tolerated(uint32_t drive, const logical_cfg& unit);
void raid5_recover_read(preq_struct& failed, uint32_t unit_number, logical_cfg& unit,
                        bool& redundant_write);
uint8_t regen_sector_parity(uint32_t drive, uint64_t block, uint8_t parity_group, logical_cfg& unit,
                            preq_struct* pending_writes);
void raid5_choose_rebuild_drives(logical_cfg& unit);
uint32_t raid5_rebuild_step();
uint32_t raid5_check_range(uint32_t unit_number, uint64_t member_block, uint32_t count,
                           check_timing timing);
