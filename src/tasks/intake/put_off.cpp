#include "src/tasks/intake/put_off.h"

#include "project_ostrel/locks.h"
#include "src/base/intrusive.h"
#include "src/base/management_codes.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/pal/device_table.h"
#include "src/parse/error_task.h"
#include "src/resource/lreq.h"
#include "src/task_management/message_request.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/runtime/task_table.h"
#include "src/tasks/runtime/timeout_list.h"

namespace {

constexpr uint32_t longest_wait = 60 * ticks_per_second;

intrusive_queue<lreq_struct, &lreq_struct::next_for_parse> commands;
uint32_t wait_began;

bool brings_io_to_rest(const lreq_struct& request) {
  return request.command == BMIC_SET_CONFIG || request.command == BMIC_FLUSH_CACHE ||
         is_message_to_unit(request);
}

bool serves_host(const preq_struct& request) {
  return is_bypass(request) || request_type_of(request) & req_host;
}

// A command that has failed may be with the ERROR task, or wait for the end of a reset.
bool some_drive_recovers() {
  stack_lock_guard lock;
  if (!recover_q.empty() || active_recover_request) return true;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drive_queues[drive].queued != 0 && device_is(drive, DevState::UNDER_RESET)) return true;
  }
  return false;
}

bool wait_is_over() {
  return OS_time_get() - wait_began >= longest_wait ||
         (!timeout_list_has_marked() && !some_drive_recovers());
}

// False: there is nothing to wait for.
bool begin_wait(const lreq_struct& request) {
  if (!brings_io_to_rest(request)) return false;
  timeout_list_mark(serves_host);
  wait_began = OS_time_get();
  return !wait_is_over();
}

}  // namespace

bool put_off(lreq_struct& request) {
  if (commands.empty() && !begin_wait(request)) return false;
  commands.push_back(request);
  request_deferred_work();
  return true;
}

bool has_put_off_commands() { return !commands.empty(); }

lreq_struct* take_put_off_command() {
  if (commands.empty()) return nullptr;
  if (brings_io_to_rest(*commands.head) && !wait_is_over()) return nullptr;
  lreq_struct* const first = commands.pop_front();
  if (!commands.empty()) begin_wait(*commands.head);
  return first;
}
