// What the files of the surface analysis share. Functions that end in `_locked` need the stack lock
// and an image.
#pragma once

#include <cstdint>

#include "src/bkgnd/surface_analysis.h"

struct logical_cfg;  // src/ris/logical_cfg.h

// How many units are scanned at once.
constexpr uint8_t usual_parallel_scans = 4;
constexpr uint8_t most_parallel_scans = 16;
constexpr uint8_t valid_scan_limit(uint8_t limit) {
  return limit >= 1 && limit <= most_parallel_scans ? limit : usual_parallel_scans;
}

// Units are scanned again without waiting for their period. Only the BKGND task touches it.
extern uint8_t allow_continuous_surface_scan;

bool needs_initialisation(const logical_cfg& unit);
uint64_t blocks_scanned(const logical_cfg& unit);
uint8_t percent_scanned(const logical_cfg& unit);
// True for a healthy unit whose redundancy the stack can check, unless a member and its spare serve
// together.
bool can_be_scanned(const logical_cfg& unit);

// A bit for each unit that is being scanned.
uint64_t running_units_locked();

constexpr uint32_t no_unit_to_scan = unit_count;
// Also begins the pass in the unit's records. Reads from the unit's drives, so it may wait.
uint32_t surface_pick_next_unit(uint32_t now);

// The most blocks of each drive that one check of the unit may take.
uint32_t largest_iteration_size(const logical_cfg& unit);
// After a unit has started or stopped: shares the background's transfer memory among the running.
void surface_balance_iteration_sizes_locked();
void surface_apply_iteration_size_locked(surface_unit_record& scan);
// How many checks, each of a strip at most, a running unit's operation may have. One must run.
uint32_t surface_pieces_at_once_locked();

constexpr int32_t never_scanned = INT32_MAX;  // as a period
int32_t surface_unit_scan_period_hours(uint32_t unit);
// Like surface_set_scan_period, but also for the next start: in the local NVRAM. False when that
// couldn't save it.
bool surface_keep_scan_period(uint64_t seconds);
