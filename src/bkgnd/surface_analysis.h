// Surface analysis: the background reads every block of the units, and makes their redundancy
// consistent.
//
// It gives a new unit its parity or equal copies after the first write, and later checks it once in
// its period. It keeps an operation of each running unit in flight; its checks cross no strip.
// After an operation that found anything wrong, it checks a single block and waits for the result,
// since only then can the RAID level repair.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/base/unit_number.h"
#include "src/cli/print/field_desc.h"
#include "src/pal/device_info.h"

// `control` of a unit's surface record; surface_write_protect is its bit 7.
enum surface_control_bits : uint8_t {
  surface_no_repair = 0x01,  // no initialisation either
  surface_no_repair_once_initialised = 0x02,
  surface_never_scan = 0x04,
  surface_rebuild_keeps_writing = 0x08,  // once it has found a difference, it compares no more
  surface_rebuild_skips_no_zones = 0x10,
  surface_restart = 0x40,  // initialise the unit from its first block
};

// `status` of a unit's surface record.
enum surface_status_bits : uint8_t {
  surface_initialised = 0x01,  // parity or copies have been made for the whole unit
  surface_inconsistent = 0x02,
  surface_unrecoverable_seen = 0x10,       // a block that no redundancy gives back
  surface_unrecoverable_this_pass = 0x20,  // so it can't end an initialisation
  surface_migrated = 0x40,                 // to be initialised because other firmware made it
  surface_cleared_on_failure = 0x80,       // of the unit; nothing here sets it
};

struct logical_cfg;  // src/ris/logical_cfg.h

struct surface_unit_record {
  uint8_t running;
  uint8_t direction_up;
  uint8_t scanned_since_reset;
  uint8_t new_dirt_just_cleared;
  uint32_t current_blocks_per_row;
  uint64_t current_stripe;
  uint64_t blocks_left_to_save_ris;
  uint64_t block_counter;
  uint32_t iteration_block_count;
  uint32_t time;  // in ticks, as all times here
  uint32_t last_pass_start_time;
  uint32_t last_pass_completion_time;
  uint32_t media_errors_when_started;
  uint8_t starting_surface_status;
  uint8_t consistency_check_failed;
  uint32_t consistency_counter;
  uint32_t inconsistency_event_count;
  interlocked<uint64_t> inconsistent_sector;
  uint8_t error_encountered;
  uint8_t non_blocking_outstanding;
  uint8_t check_operation_size;
  uint32_t next_operation_size;
  uint32_t outstanding_sub_operations;
  // Of the operation in flight, as a block of the members: behind its last one, or where the first
  // check that failed begins.
  uint64_t operation_end;
};
FIELD_TABLE(surface_unit_record, FIELD(running), FIELD(direction_up), FIELD(scanned_since_reset),
            FIELD(new_dirt_just_cleared), FIELD(current_blocks_per_row), FIELD(current_stripe),
            FIELD(blocks_left_to_save_ris), FIELD(block_counter), FIELD(iteration_block_count),
            FIELD(time), FIELD(last_pass_start_time), FIELD(last_pass_completion_time),
            FIELD(media_errors_when_started), FIELD(starting_surface_status),
            FIELD(consistency_check_failed), FIELD(consistency_counter),
            FIELD(inconsistency_event_count), FIELD(inconsistent_sector), FIELD(error_encountered),
            FIELD(non_blocking_outstanding), FIELD(check_operation_size),
            FIELD(next_operation_size), FIELD(outstanding_sub_operations), FIELD(operation_end));

struct surface_state {
  uint8_t last_unit_started;
  uint8_t current_pass;
  uint8_t initialization_pass;  // gives a new unit its first parity
  uint32_t drive_inconsistencies_repaired[MAX_BMIC_DRIVES];
  interlocked<uint64_t> current_block[MAX_BMIC_DRIVES];
  uint32_t last_scan_completion_time;
  uint32_t current_max_mem_usage;
  uint32_t current_mem_deficit;
  surface_unit_record vol[unit_count];
};
FIELD_TABLE(surface_state, FIELD(last_unit_started), FIELD(current_pass),
            FIELD(initialization_pass), FIELD(drive_inconsistencies_repaired), FIELD(current_block),
            FIELD(last_scan_completion_time), FIELD(current_max_mem_usage),
            FIELD(current_mem_deficit), FIELD(vol));
extern surface_state sa;  // guarded by the stack lock

extern interlocked<uint32_t> surface_operations_outstanding;  // written under the stack lock

void surface_init();
// How much of each running unit a step takes. Many pieces follow each other on the disks, and a
// host that reads elsewhere has them seek once for all; a single one hardly delays its next
// command.
enum class surface_step_size : uint8_t { one_piece, many_pieces };
// For the BKGND task. Waits while every running unit has an operation in flight.
void surface_step(uint32_t now, surface_step_size size);
bool surface_is_running();
// A unit's periodic pass has begun, or its hours have run out.
bool surface_pass_is_due();
// Stops the unit's scan and forgets its state.
void surface_reset_unit(uint32_t unit);
// The unit's redundancy can't be trusted: the next pass makes it from the first block on.
void surface_initialise_anew(logical_cfg& unit);
// Stores in the unit's record how often its drives want to be scanned.
void surface_update_unit_scan_period(uint32_t unit);
// The hours of the units' periods can be shortened, for tests.
constexpr uint16_t longest_scan_hour = 3600;  // seconds
void surface_set_scan_period(uint32_t seconds);
uint32_t surface_scan_hour_seconds();
// The periodic job calls this one at the end of each such hour, and surface_daily_report once a
// day.
void surface_timer_tick();
// Hours have been counted since the image was last saved.
bool surface_hours_are_unsaved();
void surface_daily_report();
void surface_info_show();
// One sub-operation of the unit's asynchronous check is over. May run in completion context.
void surface_request_complete(uint32_t unit);

// How often the drive's workload rating allows it to be scanned.
enum class workload_page : uint8_t { quiet, print };
uint32_t surface_drive_scan_period_hours(uint32_t drive, workload_page page);
