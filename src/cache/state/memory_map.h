// Where the cache's memory lies and what the hardware says about it. cache_preinit writes the map.
#pragma once

#include <cstdint>

#include "project_ostrel/locks.h"
#include "src/cache/lines/line.h"

constexpr uint32_t preserved_header_size = 2048;
constexpr uint32_t expand_buffer_bytes = 128 << 20;

extern interlocked<bool> write_region_present;  // the host path reads it without the lock
extern uint32_t cache_size;                     // MiB of both regions
extern uint32_t non_battery_backed_bytes;
extern uint8_t* cache_preserved_header;
extern cache_status_line* cache_status_lines;  // one for each write line
extern uint64_t cache_memory_base;     // the write region's bus address; without one rc_start
extern uint32_t expand_buffer_offset;  // unused: see expand_reserve_buffer

// The front of the write region holds the status records of so many write lines.
void cache_place_status_lines(uint32_t write_lines);

inline uint32_t read_region_mib() { return non_battery_backed_bytes >> 20; }
inline uint32_t write_region_mib() { return cache_size - read_region_mib(); }

// Set by the memory hardware.
constexpr uint16_t uncorrectable_ecc_error = 0x0001;
extern interlocked<uint16_t> dma_ecc_error_flag;  // a move out of the cache's memory met one
// `uncorrectable_ecc_error` stays until the memory test, and nobody uses the memory meanwhile. Any
// other bit only says that the latest access has failed.
extern interlocked<uint16_t> cache_error_status;
inline bool cache_memory_failed() { return dma_ecc_error_flag & uncorrectable_ecc_error; }

extern bool preserved_data_found;  // the write region kept its contents; set by the hardware layer

// Backup power, guarded by the stack lock.
extern uint32_t required_backup_count;  // good sources that posting needs; the hardware layer's
extern uint16_t battery_count;
extern uint16_t good_battery_count;
extern bool backend_keeps_power;
extern bool backup_power_status_five;  // the backend says that its power has failed
