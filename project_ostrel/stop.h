// The steps by which the host stops the stack. It names them by `system_power_action` in its
// FLUSH_CACHE command.
#pragma once

#include <cstdint>

enum class stop_for {
  sleep,
  shutdown,  // the machine goes down
  unload,    // the host lives on, without the stack
};

// What the background has done so far, the next start needn't do again. Call it when the host's I/O
// and the background rest for good.
void keep_background_progress();
// Has the background park, flushes the cache and stops the I/O of root 0. Waits. A sleep names
// host_resumes as it was when the host asked for it: a resume since then calls it off. Out of a
// sleep, no disk is touched.
void stop_background_ios(stop_for purpose, uint32_t resumes = 0);
// The PARSE task's part of a resume. False: there is none to finish.
bool finish_resume();
// Every task leaves; the last one shuts the adapters down.
void stop_all_threads();
void stop_hal_adapter();
