// The write cache as the rest of the stack sees it.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

enum cache_flag : uint32_t {
  cache_memory_configured = 0x002,
  cache_read_configured = 0x004,
  cache_write_configured = 0x008,
};

struct cache_control {
  uint8_t enabled;
  uint8_t flush_disable;
  uint8_t disable_flush_task;  // the FLUSH task must not start flushes
  uint8_t non_blocking_flush;  // the host has asked for one, and it is not over
  uint32_t cache_flags;        // cache_flag; changed under cache_lock
  uint32_t total_cache_lines;
  // Tables from mem_alloc_aligned.
  void* line_table;
  void* line_usage;
  void* first_set_entry[4];
  void* dirty_q_alloc_aligned;
  void* clean_line_list;
};
extern cache_control cache;
extern spin_lock cache_lock;

constexpr uint32_t cache_startup_disabled = 0x1E80;  // by a diagnostics string in its memory

// Maps the cache's memory, after XOR_Init. 0, cache_startup_disabled, or another failure.
uint32_t cache_preinit();
void cache_module_init();
extern void (*cache_module_start)();  // null until the module registers it
void restart_cache(uint32_t one);
// After a power loss the cache first writes what it had kept; the background waits for that.
bool cache_power_up_flush();
extern uint8_t cache_board_latched;  // the board said so at start
extern uint8_t cache_state_changed;  // for good: the configuration is to be saved
void evaluate_cache_state();
// Stops new cache activity and flushes; the result says whether everything was written.
uint8_t cease_cache_activity(uint32_t flag);
// Once a second: how many lines of the write cache each unit may hold.
void update_cache_unit_shares();

constexpr uint32_t cache_nvram_bad_checksum = 0x40;
extern uint32_t cache_nvram_status;  // what went wrong with the settings in the cache module
