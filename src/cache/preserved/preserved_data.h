// What the write region keeps over a power loss: a header, and a status record for each line.
#pragma once

// For cache_preinit, with a write region: looks for data of the previous life.
void scan_cache_ecc();
// For restart_cache, with a write region: retains that data, or tests and clears the memory.
void examine_preserved_data(bool memory_test);
// For restart_cache, once the cache is configured: makes retained data dirty lines again, or
// disarms when there is none.
void restore_preserved_data();

// Both do nothing without a write region.
void write_cache_preserved_header();
void clear_cache_status_lines();

void cache_arm_data_preservation();
// May leave the stack lock.
void cache_disarm_data_preservation();
// Sets battery_count and good_battery_count.
void count_backup_power();
