// Answers for what isn't built yet.
#include "src/cache/cache.h"
#include "src/cache/config_changes.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/flush_task.h"
#include "src/cache/host_requests.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/tasks/runtime/task_table.h"

void cache_module_init() {}
uint8_t cache_board_latched;
void cache_store_config_signature() {}
void cache_last_unit_deleted() {}
void cache_check_preserved_data_age() {}
void cache_store_update_count(uint32_t) {}
// The constant false makes a caller treat the write region as free of a transformation's blocks.
bool cache_may_hold_expansion_data() { return false; }
bool cache_ready_for_transformation() { return false; }
// With 0 blocks on offer, expand_reserve_buffer refuses every request: 0 is turned down by itself,
// and 1 or more exceeds the size.
uint32_t cache_expansion_buffer_blocks() { return 0; }
void check_power_up_flush_complete() {}
uint32_t cache_nvram_status;
void (*cache_module_start)();
bool cache_waits_for_flush(const lreq_struct&) { return false; }

cache_nvram_image cache_nvram;
cache_module_record cache_module_info;
void cli_show_cache_nvram(uint32_t, char**) {}
void cli_set_mram_test_status(uint32_t, char**) {}

void scan_cache_ecc() {}
void examine_preserved_data(bool) {}
void restore_preserved_data() {}
void write_cache_preserved_header() {}
void clear_cache_status_lines() {}
void cache_arm_data_preservation() {}
void cache_disarm_data_preservation() {}
void count_backup_power() {}

void dirtyq_init(uint32_t, dirtyq_node*) {}
// The constant 0 lets nothing_to_preserve in backup_power.cpp and is_needed in lending.cpp pass
// their test of the queue.
uint32_t dirtyq_length() { return 0; }
// The result is null on each call, so a caller must test it before use.
dirtyq_node* dirtyq_insert(uint32_t) { return nullptr; }
void dirtyq_remove(uint32_t) {}
void dirtyq_append_simple(uint32_t) {}
void dirtyq_drop_unit(uint32_t) {}
void push_priority_flush_line(uint32_t) {}

event_group Flush_Events;

void Flush_Task(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    // The 1000 bounds the wait, so that task_should_exit is asked again even when no event comes.
    // Neither the result nor `seen` is looked at: a timeout and an event lead to the same next
    // round.
    OS_event_flags_get(&Flush_Events, event_flush, event_wait, &seen, 1000);
  }
}
