#include "src/bkgnd/rebuild_throttle.h"

#include <algorithm>
#include <string_view>

#include "project_ostrel/locks.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/scheduler.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

rebuild_throttle_record rebuild_throttle;

namespace {

constexpr uint8_t last_modest_priority = 64;  // those above it hold host requests back

struct priority_row {
  uint8_t first;
  uint8_t last;
  uint8_t period;       // seconds between windows
  uint8_t rate_factor;  // how fast a rebuild may be before its windows stop
  uint16_t window_length;
};
constexpr priority_row priority_table[] = {
    {68, 71, 2, 1, 10000}, {72, 75, 2, 2, 15000}, {76, 116, 2, 2, 20000}, {118, 118, 1, 3, 20000}};

const priority_row* find_priority(uint8_t priority) {
  for (const priority_row& row : priority_table) {
    if (priority >= row.first && priority <= row.last) return &row;
  }
  return nullptr;
}

// Every drive request reads the window, without a lock.
void set_mode(rebuild_throttle_mode mode) { rebuild_throttle.mode = mode; }

void open_window(const priority_row& row) {
  rebuild_throttle.window_length = row.window_length;
  rebuild_throttle.window_start = OS_timestamp();
  set_mode(throttle_window);
}

// Every 16 seconds: a rebuild that is fast enough without windows gets none until a later check
// finds it slower, or its priority is applied again.
void check_rate(const priority_row& row) {
  constexpr uint32_t seconds_between_checks = 16;
  constexpr uint32_t blocks_a_second = 24576;
  rebuild_throttle_record& throttle = rebuild_throttle;
  throttle.hold =
      throttle.blocks_in_window <= throttle.blocks_total / 4 &&
      throttle.blocks_total / seconds_between_checks > blocks_a_second * row.rate_factor;
  throttle.blocks_total = throttle.blocks_in_window = 0;
  if (throttle.hold) {
    throttle.holds++;
    set_mode(throttle_idle);
    throttle.seconds = 0;
  } else {
    throttle.opened++;
  }
}

// The host requests that a drive of the rebuild may have at a time.
uint16_t host_queue_depth(uint8_t priority, uint32_t drive) {
  const uint16_t quarter = drive_params[drive].qdepth_limit / 4;
  if (priority == 'u') return 1;
  if (priority == 'v') return drive_is_ssd(drive) ? 1 : 4;
  if (priority >= 'L' && priority <= 't') return quarter;
  return priority >= 'D' && priority <= 'G' ? 3 * quarter : 2 * quarter;
}

bool limit_rebuild_drives_locked(uint8_t priority) {
  REQUIRE_STACK_LOCK();
  const logical_cfg& unit = *rebuild_cfg;
  const uint16_t target = rebuild_state.drive_rebuilding;
  const uint8_t group = raid_parity_group_of_drive(target, unit);
  if (group == no_parity_group) return false;
  const auto limit = [priority](uint32_t drive) {
    drive_params[drive].rebuild_queue_depth = host_queue_depth(priority, drive);
  };
  limit(target);
  if (rebuild_state.source_drive != no_rebuild_drive) {
    limit(rebuild_state.source_drive);
  } else if (is_parity_level(unit.fault_tolerance_mode)) {
    for (const uint16_t member : unit.members()) {
      if (raid_parity_group_of_drive(member, unit) == group) limit(ris_drive_for(member));
    }
  }
  return true;
}

// Leaves the stack lock.
void restart_limited_queues() {
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (drive_params[drive].rebuild_queue_depth == 0) continue;
    stack_lock_pause outside;
    restart_drive_queue(drive);
  }
}

bool transfers_are_cut(uint32_t drive) {
  const bool host_requests_wait =
      rebuild_window_is_open() && !drive_is_ssd(drive) && drive_queues[drive].outstanding == 0;
  if (host_requests_wait && cascaded_rebuild_state != cascaded_rebuild_off) return true;
  const bool idle_time_is_over =
      IoPathVars.stop_background_bs && cascaded_rebuild_state == cascaded_rebuild_when_idle;
  return cascaded_rebuild_active && !idle_time_is_over;
}

// False: the argument is another one, or has no number.
bool force_cascaded_rebuild(const char* argument, std::string_view name, cascaded_rebuild state) {
  if (!std::string_view(argument).starts_with(name)) return false;
  const std::optional<uint64_t> forced = cli_try_parse_number(argument + name.size());
  if (!forced) return false;
  cascaded_rebuild_state = *forced ? state : cascaded_rebuild_when_idle;
  return true;
}

}  // namespace

bool rebuild_apply_priority() {
  {
    stack_lock_guard lock;
    rebuild_throttle_record& throttle = rebuild_throttle;
    set_mode(throttle_applying);
    throttle.holds = throttle.opened = throttle.seconds = 0;
    throttle.blocks_total = throttle.blocks_in_window = 0;
    throttle.blocks_accumulated = 0;
    for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
      drive_params[drive].rebuild_queue_depth = 0;
    }
    const uint8_t priority = ris_rebuild_priority();
    const bool limits = IoPathVars.rebuild_running && priority > last_modest_priority &&
                        rebuild_state.drive_rebuilding != no_rebuild_drive;
    if (limits && !limit_rebuild_drives_locked(priority)) return false;
    // The heartbeat clears it only if it happens to see the mode above.
    throttle.hold = 0;
    set_mode(throttle_idle);
  }
  stack_lock_pause outside;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) restart_drive_queue(drive);
  return true;
}

void rebuild_suspend_throttle() {
  stack_lock_guard lock;
  rebuild_throttle.suspended = 1;
  set_mode(throttle_suspended);
  restart_limited_queues();
}

bool rebuild_window_is_open() {
  return rebuild_throttle.mode == throttle_window &&
         OS_timestamp() - rebuild_throttle.window_start < rebuild_throttle.window_length;
}

void rebuild_count_blocks(uint32_t blocks, bool in_window) {
  stack_lock_guard lock;
  rebuild_throttle.blocks_total += blocks;
  rebuild_throttle.blocks_accumulated += blocks;
  if (in_window) rebuild_throttle.blocks_in_window += blocks;
}

uint32_t rebuild_throttle_transfer_size(uint32_t bytes, uint32_t drive, uint32_t requests) {
  constexpr uint32_t page = 4096;
  constexpr uint32_t smallest_piece_pages = 16;
  constexpr uint32_t most_requests = 256;
  if (bytes <= smallest_piece_pages * page || !transfers_are_cut(drive)) return bytes;
  const auto divide_up = [](uint32_t whole, uint32_t part) { return (whole + part - 1) / part; };
  const uint32_t pages = divide_up(bytes, page);
  const uint32_t pieces =
      std::clamp(std::min(most_requests / requests, divide_up(pages, smallest_piece_pages)), 1u,
                 most_rebuild_transfer_pieces);
  return std::min(divide_up(pages, pieces) * page, bytes);
}

void cli_test_cascaded_rebuild(uint32_t argc, char** argv) {
  const bool understood =
      argc != 0 && (force_cascaded_rebuild(argv[0], "force_on=", cascaded_rebuild_on) ||
                    force_cascaded_rebuild(argv[0], "force_off=", cascaded_rebuild_off));
  if (!understood) debug_printf(0, "  Usage:  test cascaded_rebuild [force_off=][force_on=]1/0\n");
  static constexpr const char* names[] = {"Forced On", "Forced Off", "When Idle"};
  debug_printf(0, " Cascaded Rebuild state == %s\n",
               names[std::min<uint32_t>(cascaded_rebuild_state, cascaded_rebuild_when_idle)]);
}

void rebuild_make_way() {
  if (IoPathVars.rebuild_running && ris_rebuild_priority() > last_modest_priority) {
    rebuild_suspend_throttle();
  }
}

void rebuild_throttle_tick() {
  stack_lock_guard lock;
  // What a window held back goes on when a command of its drive ends. That may take long while the
  // rebuild waits for another drive.
  if (!rebuild_window_is_open()) restart_limited_queues();
  rebuild_throttle_record& throttle = rebuild_throttle;
  if (throttle.mode == throttle_applying) {
    set_mode(throttle_idle);
    throttle.hold = 0;
  }
  const uint32_t seconds = ++throttle.seconds;
  if (throttle.suspended || background_paused) return;
  const priority_row* row = find_priority(ris_rebuild_priority());
  if (!row || seconds % row->period != 0) return;
  if (seconds % 16 == 0) check_rate(*row);
  if (!throttle.hold) open_window(*row);
}
