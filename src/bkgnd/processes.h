// Long jobs that the background does in steps.
#pragma once

#include <cstdint>

struct bkgnd_process {
  int32_t (*step)(void* private_);  // above 0: there is more to do
  void* private_;
  uint32_t start;  // in ticks
  uint32_t run_count;
  uint8_t cancelled;
  bkgnd_process* next;
};

// Guarded by the stack lock. The records are LPRAM blocks, which the background frees.
extern bkgnd_process* bkgnd_process_list;

void bkgnd_run_processes();
void bkgnd_process_show(uint32_t argc, char** argv);
