// Services: periodic work that others switch on when they need it and that switches itself off when
// it has nothing left to do. The host's services are something else (project_ostrel/services.h).
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/base/interlocked.h"

struct service_state;

enum service_flag : uint32_t {
  service_stops_for_flush = 0x1,  // while the cache is flushed for the host
};

struct service_desc {
  const char* name;
  uint32_t flags;   // service_flag
  uint32_t period;  // ticks; a second at least
  void (*periodic)(uint32_t period, service_state& state, uint32_t elapsed_ticks);
  // Hooks, or null.
  void (*start)(service_state& state) = nullptr;  // in place of the line about the first start
  void (*restart)(service_state& state) = nullptr;
  void (*stop)(service_state& state) = nullptr;
  void (*status)(service_state& state) = nullptr;
  bool (*ready)(service_state& state) = nullptr;  // false: not now
};

struct service_state {
  const service_desc* descriptor;
  uint32_t id;
  uint32_t disable_mask;  // its bit of service_flags in the local NVRAM
  interlocked<uint8_t> running{0};
  uint32_t last_run_ticks = 0;
  uint32_t delay = 0;  // of the start, in ticks
  uint32_t delay_start = 0;
  uint8_t delay_pending = 0;
  uint8_t first_start = 0;
  uint8_t params_valid = 0;  // it has been started before
};

enum service_index : uint32_t { service_task_management = 0, service_count = 1 };
extern service_state services[service_count];
extern event_group services_events;

void services_initialize();
void services_task(uintptr_t);

// Does nothing while the service runs.
void service_start(uint32_t index, uint32_t delay_ms);
// Starts a service again that was stopped. -1 when it can't run.
int32_t service_restart(uint32_t index, uint32_t delay_ms);
void service_stop(service_state& state);
