// RAID 5.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

// For the ERROR task: writes the parity of a RECOVER_OPERATION block by block, because a read that
// it needed has failed. Sets the request's driver_status.
void raid5_regenerate_parity_range(preq_struct& parity_write);

// For the debug command line.
extern uint32_t parity_mapper_requests;     // reads and writes mapped
extern uint32_t parity_degraded_row_reads;  // whole rows read while a drive is missing
