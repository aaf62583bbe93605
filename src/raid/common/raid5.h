// RAID 5.
#pragma once

#include <cstdint>

// For the debug command line.
extern uint32_t parity_mapper_requests;     // reads and writes mapped
extern uint32_t parity_degraded_row_reads;  // whole rows read while a drive is missing
