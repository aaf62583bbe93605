#include "src/pal/virtual/vm_task.h"

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/locks.h"
#include "src/base/intrusive.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/pal_root.h"
#include "src/pal/virtual/os_glue.h"
#include "src/resource/preq.h"
#include "src/tasks/runtime/task_table.h"

using submission_queue = intrusive_queue<PALPhyReq, &PALPhyReq::NextSubmit>;

struct alignas(64) VM_TASK {
  spin_lock lock;     // guards the following five
  uint8_t signalled;  // the thread will look at the queue without another signal
  submission_queue requests;
  uint32_t queued;
  uint32_t drained;
  uint32_t depth;

  uint32_t timeouts;  // these two are the thread's own
  uint32_t wakes;

  uint8_t index;  // also its event
  thread_block* thread;
  PAL_ROOT* adapter;
  char name[12];
};

namespace {

constexpr uint32_t vm_task_limit = 10;
constexpr int32_t idle_ticks = 1000;
constexpr uint32_t requests_per_deferred_section = 128;

VM_TASK vm_tasks[vm_task_limit];
interlocked<uint32_t> vm_task_count;
event_group vm_events;

submission_queue take_batch(VM_TASK& task) {
  spin_guard lock(task.lock);
  task.signalled = !task.requests.empty();
  task.drained += std::exchange(task.depth, 0);
  return task.requests.take_all();
}

void drain(VM_TASK& task) {
  OS_deferred_enter();
  uint32_t submitted = 0;
  for (submission_queue batch; !(batch = take_batch(task)).empty();) {
    for (PALPhyReq& request : batch) {
      request.PALRootPtr->SubmitRequest(request.PALRootPtr, &request);
      // A long batch must not starve the host.
      if (++submitted % requests_per_deferred_section == 0) {
        OS_deferred_exit();
        OS_deferred_enter();
      }
    }
  }
  OS_deferred_exit();
}

void VM_TaskThread(uintptr_t argument) {
  VM_TASK& task = *reinterpret_cast<VM_TASK*>(argument);
  while (!task_should_exit()) {
    uint32_t seen;
    const uint32_t result =
        OS_event_flags_get(&vm_events, task.index, event_wait, &seen, idle_ticks);
    task.timeouts += result == host_timed_out;
    task.wakes++;
    drain(task);
  }
}

// Returns the host's status: 0 when the thread was created.
uint32_t start_thread(VM_TASK& task) {
  bounded_snprintf(task.name, sizeof task.name, "%s-%d", "VM_Task", task.index);
  if (task.index == 0) {
    if (const uint32_t status = OS_event_flags_create(&vm_events, task.name)) return status;
  }
  task.thread = allocate_host_object<thread_block>();
  if (!task.thread) return pal_failed;
  // The thread may run, and leave, before OS_thread_create returns.
  OS_spin_lock_init(&task.lock);
  OS_atomic_increment(&live_thread_count);
  const uint32_t status = OS_thread_create(task.thread, task.name, VM_TaskThread,
                                           reinterpret_cast<uintptr_t>(&task), 0, 0, 1);
  if (status) {
    OS_atomic_decrement(&live_thread_count);
    release_host_object(task.thread);
  }
  return status;
}

}  // namespace

VM_TASK* VM_CreateTask(PAL_ROOT* adapter) {
  if (in_crash_or_vendor_mode()) return nullptr;
  const uint32_t index = OS_atomic_increment(&vm_task_count) - 1;
  uint32_t status = 0;
  if (index < vm_task_limit) {
    VM_TASK& task = vm_tasks[index];
    task = {.index = static_cast<uint8_t>(index), .adapter = adapter};
    status = start_thread(task);
    if (status == 0) return &task;
    task = {};
  }
  debug_printf(0, "Create Vm Thread Failed. Index=%d/%d, rtn=0x%x\n", index, vm_task_limit, status);
  OS_atomic_decrement(&vm_task_count);
  return nullptr;
}

void vm_task_submit(VM_TASK& task, PALPhyReq& request) {
  {
    spin_guard lock(task.lock);
    task.requests.push_back(request);
    task.queued++;
    task.depth++;
    if (std::exchange(task.signalled, 1)) return;
  }
  OS_event_flags_set(&vm_events, task.index, event_set);
}
