// What the write region keeps over a power loss: a header, and a status record for each line.
//
// The start decides by them whether what it finds is ours, obsolete or another configuration's.
// While a part of the module's memory is missing, the units that have data in it aren't available.
// Even a disabled cache may hold dirty lines, so on a board with a write region every host request
// is shown to it. SYNCHRONIZE CACHE drains it only when a drive of the unit has its own cache on,
// or soon will.
#pragma once

#include <cstdint>

struct expand_record;  // src/bkgnd/transformation.h

// For cache_preinit, with a write region: looks for data of the previous life.
void scan_cache_ecc();
// For restart_cache, with a write region: retains that data, or tests and clears the memory.
void examine_preserved_data(bool memory_test);
// For restart_cache, once the cache is configured: makes retained data dirty lines again, or
// disarms when there is none.
void restore_preserved_data();

// The header names the image's configuration, or there is no image.
bool cache_data_matches_config();
// Both do nothing without a write region.
void write_cache_preserved_header();
void clear_cache_status_lines();

void cache_arm_data_preservation();
// May leave the stack lock.
void cache_disarm_data_preservation();
// For a transformation: both copies in the header take the record.
void cache_store_expand_checkpoint(const expand_record& record);
// Empties and suspends the cache, and lends so many blocks of the write region until
// reapply_cache_config. Their offset from the region's start, or no_expand_buffer. For BKGND;
// waits.
constexpr uint64_t no_expand_buffer = UINT64_MAX;
uint64_t expand_reserve_buffer(uint32_t blocks);

// Sets battery_count, good_battery_count and backup_power_status_five.
void count_backup_power();
