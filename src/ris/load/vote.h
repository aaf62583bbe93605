// Which of the copies on the drives is the configuration.
#pragma once

#include <cstdint>
#include <span>

#include "src/ris/load/drive_ris_data.h"

// Fills the zeroed records. Drives with equal copies share a buffer until release_copies. False
// when memory was short: then nothing may be adopted.
bool read_ris_from_all_drives(std::span<drive_ris_data> drives);
void release_copies(std::span<drive_ris_data> drives);

// By the rules of history.h. The losers keep their copies: they may have units of their own. Null
// when there is no winner.
const ris_metadata* elect_configuration(std::span<drive_ris_data> drives);
