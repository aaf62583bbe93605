// What each ERROR task sets aside at its start, so that a recovery never waits for a pool that the
// failed requests have emptied. The RAID levels borrow it inside their recovery slots.
#pragma once

#include <cstdint>

struct internal_command_desc;  // src/core/internal/internal_command.h
struct lreq_struct;            // src/resource/lreq.h
struct preq_struct;            // src/resource/preq.h

constexpr uint32_t recovery_buffer_sectors = 1024;
constexpr uint32_t recovery_area_sectors = 8192;  // the largest full stripe
constexpr uint32_t regeneration_buffer_sectors = 256;
constexpr uint32_t recovery_work_sectors = 8;
constexpr uint32_t recovery_member_requests = 32;

struct recovery_resources {
  lreq_struct* logical;  // the parent of all the others
  preq_struct* own;      // embedded in `logical`: reissues and internal commands
  preq_struct* second;   // stands for the failed request while a physical block is regenerated
  preq_struct* member[recovery_member_requests];  // one for each member that a regeneration reads
  uint8_t* buffer;               // the result of a regeneration: the recovery buffer
  uint8_t* area;                 // where the members' data lands before it is XORed into `buffer`
  uint8_t* regeneration_buffer;  // a whole physical block
  uint8_t* work_buffer;
  uint32_t began;  // with the request in hand, in ticks
  // Set by a regeneration that failed because another member is unreadable there, too.
  bool member_medium_error;
  // The request in hand had one, which is repaired or known to be lost, or its drive was given up.
  bool dealt_with_bad_block;
};

// The calling task's. The first ERROR task shares its own with the configuration load, which comes
// while no I/O runs.
recovery_resources& recovery();
bool is_request_of_recovery(const preq_struct& request);

// Before the tasks start: the configuration load may need them first.
void recovery_take_resources();

// `own`, reset, as the only physical request of `logical`.
preq_struct& recovery_take_own_request();

// Makes `logical` the parent of `physical_count` requests on behalf of the failed one; the last of
// them wakes the calling task.
void recovery_stand_in_for_parent(const preq_struct& failed, uint32_t physical_count);
// Makes `copy` an internal command of `logical` with the drive, command and data of `failed`,
// but without its sequence, stripe lock and XOR. The buffers and lists stay those of `failed`:
// when the copy has ended, recovery_release_copy makes it forget them, and its status.
void recovery_copy_request(preq_struct& copy, const preq_struct& failed);
void recovery_release_copy(preq_struct& copy);

// Runs the command with the own requests, and again while that may help, `attempts` times at most.
// With keep_retry_count the drive is asked only once for a block that it can't read.
// Returns the last `driver_status`; `own` has the rest of the outcome.
uint8_t internal_command_retry(internal_command_desc command, uint32_t attempts);
