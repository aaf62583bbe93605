// A drive that may have data which no other drive has isn't rebuilt over. It is failed, and serves
// again as soon as somebody plugs it in once more under power, or names it in CLEAR_CONFIG.
#pragma once

#include <cstdint>

struct logical_cfg;

// For a drive that has arrived. A second answer may differ, so act on the first: unless it is true
// the drive is rebuilt next, and failed units that wait for its data in another bay give that up.
// Blocks while its copy of the configuration is read.
bool ris_may_have_data_of_its_own(uint32_t drive);
// The same for one that a failed unit looks for in another bay. Somebody has mixed the drives up,
// or taken the wrong one for a replacement.
bool ris_drive_belongs_elsewhere(uint32_t drive);
enum class kept_for : uint8_t { its_data, its_own_bay };  // what the log says
void ris_keep_drive(uint32_t drive, kept_for reason);
// Those among `drives` that no unit has any more can be used again. Returns the ones that have
// something else than a part of the deleted unit, and so aren't to be wiped like its members.
uint32_t ris_free_kept_drives(const logical_cfg& deleted, uint32_t drives);
bool ris_drive_is_kept(uint32_t drive);
