// A drive that may have data which no other drive has isn't rebuilt over. It is failed, and serves
// again as soon as somebody plugs it in once more under power.
#pragma once

#include <cstdint>

struct logical_cfg;

// For a drive that has arrived. Blocks while the drive's copy of the configuration is read.
bool ris_may_have_data_of_its_own(uint32_t drive);
void ris_keep_drive(uint32_t drive);
// Those among `drives` that were kept for the sake of this unit are unused now, like its others.
void ris_release_drives_kept_for(const logical_cfg& deleted, uint32_t drives);
bool ris_drive_is_kept(uint32_t drive);
