// The queues in which physical requests wait for their drive.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/pal/device_info.h"

struct preq_struct;

struct preq_queue {
  preq_struct* head;  // linked through elevator_down
  preq_struct* tail;
};

struct drive_queue_struct {
  volatile uint32_t outstanding;  // with the device layer
  uint32_t queued;                // in the queues below
  preq_queue int_q;               // urgent
  preq_queue elev_q;              // the current pass, then the next one, each in block order
  preq_queue lowP_q;
  preq_queue spil_q;      // what the next pass could not take
  preq_struct* requeued;  // refused by the drive
  uint32_t pass_count;
  uint32_t next_pass_count;
  preq_struct* pass_end;  // the last request of the current pass
  preq_queue timers;      // submitted, oldest first, linked through timer_next
  preq_struct* reserved_preq;
  uint32_t long_timeout_outstanding;
  uint8_t tur_after_reset;  // waits for its TEST UNIT READY after a port reset
  uint8_t recheck_write_cache;
};

extern drive_queue_struct drive_queues[MAX_BMIC_DRIVES];
extern spin_lock drive_queue_lock;  // guards the queues and timer lists of all drives

// Requests moved out of the low-priority queues, for the debug command line: they held a lock that
// others wait for, or the cache asked for their blocks.
extern uint32_t priority_lpr_lock_wait;
extern uint32_t priority_lpr_ca_retry;
