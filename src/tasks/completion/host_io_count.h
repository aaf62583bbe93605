// The reads and writes of units that the host is waiting for.
#pragma once

#include <cstdint>

enum class callback_result : uint32_t;
struct lreq_struct;

// Counts the request when it goes to the drives, and the blocks of large host writes to mirrors
// (active_large_block_write_thru_raid1_vol). A host command's callback is replaced by the one
// below, which takes it off the count; the issuer of any other request does that itself.
void count_host_read(lreq_struct& request);
void count_host_write(lreq_struct& request);

callback_result host_read_done_accounting(lreq_struct* request, void* ignored, uint8_t status);
// The cache also drops its clean copies of the blocks.
callback_result host_write_done_accounting(lreq_struct* request, void* ignored, uint8_t status);

// Takes a counted host request off the count before it is dispatched again.
void uncount_host_io(lreq_struct& request);
