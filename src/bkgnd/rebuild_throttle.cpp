#include "src/bkgnd/rebuild_throttle.h"

#include "project_ostrel/services.h"
#include "src/bkgnd/pause.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

rebuild_throttle_record rebuild_throttle;

namespace {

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

void open_window(const priority_row& row) {
  rebuild_throttle.window_length = row.window_length;
  rebuild_throttle.window_start = OS_timestamp();
  rebuild_throttle.mode = throttle_window;
}

// Every 16 seconds: a rebuild that is fast enough without windows gets none until its priority is
// applied again.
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
    throttle.mode = throttle_idle;
    throttle.seconds = 0;
  } else {
    throttle.opened++;
  }
}

}  // namespace

void rebuild_make_way() {
  constexpr uint8_t last_modest_priority = 64;
  if (IoPathVars.rebuild_running && ris_rebuild_priority() > last_modest_priority) {
    rebuild_suspend_throttle();
  }
}

void rebuild_throttle_tick() {
  rebuild_throttle_record& throttle = rebuild_throttle;
  if (throttle.mode == throttle_applying) {
    throttle.mode = throttle_idle;
    throttle.hold = 0;
  }
  const uint32_t seconds = ++throttle.seconds;
  if (throttle.suspended || background_paused) return;
  const priority_row* row = find_priority(ris_rebuild_priority());
  if (!row || seconds % row->period != 0) return;
  if (seconds % 16 == 0) check_rate(*row);
  if (!throttle.hold) open_window(*row);
}
