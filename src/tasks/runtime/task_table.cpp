/*
 * Creates the stack's tasks from one table and gives them a way to wait, to be woken and to end. A
 * task's identifier is the index of its thread block, its queue and its row, so any of them can be
 * found from it. Event groups come first, then a queue and a thread for each row, and task_resume
 * holds its callers back until that is finished. At the end each thread takes itself off
 * live_thread_count, and the last one shuts the adapters down.
 */
#include "src/tasks/runtime/task_table.h"

#include <array>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bkgnd/bkgnd_task.h"
#include "src/bkgnd/idle_task.h"
#include "src/cache/flush_task.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_leds.h"
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/parse/error_task.h"
#include "src/parse/management_task.h"
#include "src/resource/memory.h"
#include "src/tasks/completion/cmplt_task.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/services_task.h"

thread_block task_thread_blocks[task_count];
interlocked<uint32_t> live_thread_count;
uint8_t elevate_background;

namespace {

constexpr uint32_t queue_storage_size = 24;
using task_message = uint8_t[24];

struct task_row {
  const char* name;
  uint32_t id;
  thread_entry entry;
  // With 0 the thread is created suspended and does nothing until task_resume names it.
  uint8_t auto_start;
  event_group* events;  // created with the tasks, unless null
};

// The tasks of this build, in the order in which their event groups are created. The other
// identifiers up to 20 belong to tasks that this build doesn't have.
constexpr task_row task_table[] = {
    {"PAL_EVENT", task_PAL_EVENT, PAL_MGR_EventTask, 0, &pal_events},
    {"ERROR", task_ERROR, error_task, 0, &error_events},
    {"ERROR_2", task_ERROR_2, error_task, 0, nullptr},  // shares the group
    {"PARSE", task_PARSE, parse_task, 1, &IoPathVars.parse_events},
    {"BKGND", task_BKGND, bkgnd_task, 0, nullptr},
    {"SERVICES", task_SERVICES, services_task, 0, &services_events},
    {"HEARTBEAT", task_HEARTBEAT, heartbeat_task, 1, nullptr},  // its group exists before the tasks
    {"FLUSH", task_FLUSH, Flush_Task, 1, &Flush_Events},
    {"CMPLT", task_CMPLT, cmplt_task, 1, &IoPathVars.cmplt_events},
    {"IDLE", task_IDLE, idle_task, 0, &idle_events},
    {"MANAGEMENT", task_MANAGEMENT, management_task, 1, &management_events},
    {"LEDS", task_LEDS, drive_leds_task, 0, &led_events},
};

queue_object task_queues[task_count];
interlocked<uint32_t> tasks_created;

// Built at compile time, where a row with an identifier of task_count or more would not compile.
// Identifiers without a row stay null: find_task gives null for 15, which has no row, and for 23,
// which is past the end.
constexpr auto rows_by_id = [] {
  std::array<const task_row*, task_count> rows = {};
  for (const task_row& row : task_table) rows[row.id] = &row;
  return rows;
}();

const task_row* find_task(uint32_t id) { return id < task_count ? rows_by_id[id] : nullptr; }

constexpr lockup_place event_group_refused = {"Task_Init_Ostrel", "task", 666};
constexpr lockup_place queue_storage_refused = {"Task_Init_Ostrel", "task", 687};
constexpr lockup_place queue_refused = {"Task_Init_Ostrel", "task", 694};
constexpr lockup_place thread_refused = {"Task_Init_Ostrel", "task", 702};
constexpr lockup_place suspended_outside_a_task = {"suspend_until_complete", "task", 1017};
constexpr lockup_place wake_up_not_received = {"suspend_until_complete", "task", 1050};
constexpr lockup_place wake_up_not_sent = {"wake_suspended_task", "task", 1098};

// The queue comes before the thread, because a thread that starts at once may soon wait on it.
void create_task(const task_row& row) {
  void* storage = __mem_alloc(LPRAM, false, queue_storage_size);
  if (!storage) {
    debug_printf(0, "Task Init Failed 4\n");
    lock_up(LOCKUP_THREAD_UNAVAILABLE, queue_storage_refused);
  }
  if (OS_queue_create(&task_queues[row.id], row.name, 4, storage, queue_storage_size)) {
    debug_printf(0, "Task Init Failed 5\n");
    lock_up(LOCKUP_THREAD_UNAVAILABLE, queue_refused);
  }
  // The thread may run, and leave, before OS_thread_create returns.
  OS_atomic_increment(&live_thread_count);
  const uint32_t result =
      OS_thread_create(&task_thread_blocks[row.id], row.name, row.entry, 0, 0, 0, row.auto_start);
  if (result) {
    debug_printf(0, "Task 0x%x Init Failed 3 0x%x\n", row.id, result);
    lock_up(LOCKUP_THREAD_UNAVAILABLE, thread_refused);
  }
}

void shut_adapters_down() {
  debug_printf(0, "Shutting down adapter...\n");
  for (uint32_t i = 0; i < PALMGR.PALRootCount; i++) {
    if (pal_roots[i].ShutdownAdapter) pal_roots[i].ShutdownAdapter(i);
  }
}

}  // namespace

void Task_Init_Ostrel() {
  // All groups must exist before the first thread does: PARSE starts as soon as it is created and
  // may set an event of a task that comes later.
  for (const task_row& row : task_table) {
    if (row.events && OS_event_flags_create(row.events, row.name)) {
      debug_printf(0, "OS_event_flags_create Failed \n");
      lock_up(LOCKUP_THREAD_UNAVAILABLE, event_group_refused);
    }
  }
  uint32_t created = 0;
  uint32_t started = 0;
  // Goes by identifier, not by the order of the table. With the rows above, 12 threads are created
  // and 5 of them started.
  for (uint32_t id = 0; id < task_count; id++) {
    const task_row* row = find_task(id);
    if (!row) continue;
    create_task(*row);
    created++;
    started += row->auto_start;
  }
  // Lets go of the callers that wait in task_resume, so it must follow the last create_task.
  tasks_created = 1;
  debug_printf(0, "Num threads created=%d started=%d\n", created, started);
}

void task_resume(uint32_t id) {
  if (!find_task(id)) return;
  // PARSE runs, and resumes others, while tasks are still being created.
  while (!tasks_created) {
    sleep_ticks(1);
  }
  OS_thread_resume(&task_thread_blocks[id]);
}

// Finds the task by the address of its thread block. The offset is unsigned, so a block below the
// array wraps to a huge value and one comparison covers both sides. A block that begins five
// blocks into the array gives 5, task_SERVICES.
uint32_t current_task() {
  // Any other thread has its block elsewhere, or none.
  const uintptr_t offset = reinterpret_cast<uintptr_t>(OS_thread_identify()) -
                           reinterpret_cast<uintptr_t>(task_thread_blocks);
  if (offset >= sizeof task_thread_blocks) return task_external;
  return static_cast<uint32_t>(offset / sizeof(thread_block));
}

// The identifier isn't checked here: it has to be below task_count and have a row, which
// task_external is not.
uint32_t task_queue_receive(uint32_t id) {
  // Covers the whole wait, which has no time limit, so that a waker that needs the stack lock can
  // get it.
  stack_lock_pause outside;
  task_message message;
  return OS_queue_receive(&task_queues[id], message, no_time_limit);
}

uint32_t task_queue_send(uint32_t id) {
  // The content means nothing. Only the arrival counts, and the receiver drops the message.
  const task_message message = {};
  return find_task(id) ? OS_queue_send(&task_queues[id], message, 0) : 1;
}

bool task_may_wait_for_drives() {
  const uint32_t task = current_task();
  return task != task_FLUSH && task != task_HEARTBEAT && task != task_CMPLT &&
         task != task_external;
}

void suspend_until_complete() {
  const uint32_t id = current_task();
  // Such a thread has no queue to wait on, and 23 would index past the end of task_queues.
  if (id == task_external) {
    lock_up(LOCKUP_NU_INVALID_TASK_ID, suspended_outside_a_task);
  }
  if (id == task_CMPLT) debug_printf(0, "BUG BUG! Do not suspend from Completion Task!!\n");

  // A wake-up sent before the task gets here stays in the queue and ends the wait at once, so none
  // is lost between recording the wait and calling this.
  if (task_queue_receive(id)) {
    lock_up(LOCKUP_NU_RECV_MAILBOX, wake_up_not_received);
  }
}

void wake_suspended_task(uint32_t id) {
  if (!find_task(id)) return;
  // The send doesn't wait for room. A lost wake-up could leave its task asleep for good, hence the
  // lockup.
  if (task_queue_send(id)) {
    lock_up(LOCKUP_NU_SEND_MAILBOX, wake_up_not_sent);
  }
}

uint8_t task_should_exit() {
  if (!threads_stop_requested) return 0;
  const uint32_t id = current_task();
  // Done once per thread: another call after a 1 would count the same thread twice. External
  // threads are taken off as well, so they must have been added to live_thread_count before.
  const uint32_t left = OS_atomic_decrement(&live_thread_count);
  if (id == task_external) {
    debug_printf(0, "Exiting external thread. Num left=%d\n", left);
  } else {
    debug_printf(0, "Exiting thread %d (%s). Num left=%d\n", id, task_thread_blocks[id].name, left);
  }
  // Before the notice to the host, which may free what the shutdown still uses.
  if (left == 0) shut_adapters_down();
  OS_thread_exit_notify();
  return 1;
}

void set_elevate_background(bool on) {
  elevate_background = on;
  debug_printf(0, " Setting elevate background priority to %s\n", on ? "true" : "false");
}

void cli_set_elevate_background(uint32_t argc, char** argv) {
  // Any number but 0 switches it on, and 2 is stored as 1. Without a number the usage and the
  // current value are printed.
  if (argc > 0 && cli_are_numbers(1, argv))
    return set_elevate_background(cli_parse_number(argv[0]) != 0);
  debug_printf(0, "   Usage: set elevate_background <0/1>\n");
  debug_printf(0, "   Current value is: %u\n", elevate_background);
}
