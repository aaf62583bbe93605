#include "src/bkgnd/processes.h"

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/memory.h"

bkgnd_process* bkgnd_process_list;

namespace {

bkgnd_process* take_first() {
  stack_lock_guard lock;
  bkgnd_process* first = bkgnd_process_list;
  if (first) bkgnd_process_list = first->next;
  return first;
}

void put_first(bkgnd_process& process) {
  stack_lock_guard lock;
  process.next = bkgnd_process_list;
  bkgnd_process_list = &process;
}

}  // namespace

void bkgnd_run_processes() {
  while (bkgnd_process* process = take_first()) {
    process->run_count++;
    if (process->step(process->private_) > 0 && !process->cancelled) return put_first(*process);
    __mem_free(LPRAM, process);
  }
}

void bkgnd_process_show(uint32_t, char**) {
  stack_lock_guard lock;
  for (const bkgnd_process* process = bkgnd_process_list; process; process = process->next) {
    debug_printf(0, "Fn: %p Private: %p Start: %u Run Count: %u\n",
                 reinterpret_cast<const void*>(process->step), process->private_, process->start,
                 process->run_count);
  }
}
