// What the ERROR task sets aside at its start, so that a recovery never waits for a pool that the
// failed requests have emptied. The RAID levels borrow it inside their recovery slots; the logical
// request that goes with it is `error_task_lreq`.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

constexpr uint32_t recovery_buffer_sectors = 1024;
constexpr uint32_t recovery_area_sectors = 8192;  // the largest full stripe
constexpr uint32_t regeneration_buffer_sectors = 256;
constexpr uint32_t recovery_work_sectors = 8;
constexpr uint32_t recovery_member_requests = 32;

struct recovery_resources {
  preq_struct* own;     // the embedded request of error_task_lreq: reissues and internal commands
  preq_struct* second;  // stands for the failed request while a physical block is regenerated
  preq_struct* member[recovery_member_requests];  // one for each member that a regeneration reads
  uint8_t* buffer;               // the result of a regeneration: the recovery buffer
  uint8_t* area;                 // where the members' data lands before it is XORed into `buffer`
  uint8_t* regeneration_buffer;  // a whole physical block
  uint8_t* work_buffer;
};

// Used by the ERROR task alone, and by the configuration load while no I/O runs.
extern recovery_resources recovery;

// `own`, reset, as the only physical request of error_task_lreq.
preq_struct& recovery_take_own_request();
