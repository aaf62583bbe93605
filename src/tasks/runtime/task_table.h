// The stack's tasks, their events, and how a task waits for something and is woken.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/base/interlocked.h"

enum task_id : uint32_t {
  task_PAL_EVENT = 0,
  task_ERROR = 1,
  task_PARSE = 2,
  task_FLUSH = 3,
  task_BKGND = 4,
  task_SERVICES = 5,
  task_HEARTBEAT = 6,
  task_MANAGEMENT = 7,
  task_LEDS = 8,
  task_ERROR_2 = 9,  // see src/parse/error_task.h
  task_CMPLT = 12,
  task_OOB_MSG = 15,
  task_IDLE = 16,
  task_count = 21,
  task_external = 23,  // a thread that is none of the tasks
};

// An event is named by its number within a group, never by a mask.
enum event_number : uint32_t {
  event_parse = 0,
  event_flush = 1,
  event_parse_cache_wait = 2,
  event_parse_throttle = 3,
  event_cmplt = 4,
  event_flush_parked = 8,
  event_pal = 12,
  event_error = 14,
  event_error_2 = 15,
  event_i2c = 16,
  event_idle = 17,
  event_heartbeat = 18,
  event_bh = 19,
  event_services = 20,
  event_management = 21,
  event_leds = 22,
};

constexpr uint32_t error_task_count = 2;
constexpr bool is_error_task(uint32_t task) { return task == task_ERROR || task == task_ERROR_2; }
// An ERROR task's index in tables of what each has of its own. Other tasks use the first place.
constexpr uint32_t place_of_error_task(uint32_t task) { return task == task_ERROR_2 ? 1 : 0; }

extern thread_block task_thread_blocks[task_count];
extern interlocked<uint32_t> live_thread_count;
extern uint8_t elevate_background;  // a debug setting
void set_elevate_background(bool on);
void cli_set_elevate_background(uint32_t argc, char** argv);

void Task_Init_Ostrel();
// Starts a task that was created suspended.
void task_resume(uint32_t task);

// Blocks the calling task until wake_suspended_task names it. Record that you wait where the waker
// looks, then call this, then test your own condition again: one queue serves every kind of wait.
void suspend_until_complete();
void wake_suspended_task(uint32_t task);
// The same for callers that can go on after a failure: the host's status.
uint32_t task_queue_receive(uint32_t own_task);
uint32_t task_queue_send(uint32_t task);
// The calling task, or task_external.
uint32_t current_task();
// False for the tasks that must keep going for I/O to complete or time out, and in other threads.
bool task_may_wait_for_drives();

// Every task loop calls this once per pass and returns from its entry when it gets 1: the host has
// been told that the thread ends, and may free everything. The last one shuts the adapters down.
uint8_t task_should_exit();
