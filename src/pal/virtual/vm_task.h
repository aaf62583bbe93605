// An adapter's worker thread. It takes host I/O off the submitting thread, and hands it to the
// adapter's driver in batches.
#pragma once

#include <cstdint>

struct PAL_ROOT;   // src/pal/pal_root.h
struct PALPhyReq;  // src/resource/preq.h
struct VM_TASK;

// Null when there can be none: requests then go to the adapter on their submitter's thread.
VM_TASK* VM_CreateTask(PAL_ROOT* adapter);
// The request already names its adapter and the adapter's own handle.
void vm_task_submit(VM_TASK& task, PALPhyReq& request);
