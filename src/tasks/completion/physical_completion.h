// The end of a physical request: sent again, given to the ERROR task, or counted off its logical
// request. The request may be gone after each of these, and its logical request too.
#pragma once

#include <cstdint>

struct lreq_struct;  // src/resource/lreq.h
struct preq_struct;  // src/resource/preq.h

// For a request that failed at its drive. True: it is queued for the drive again.
[[nodiscard]] bool retry_physical_request(preq_struct& request);
// Whether a request goes to the ERROR task if it fails for good.
bool error_task_may_help(const preq_struct& request);
// Gives a failed request to the ERROR task if that can help; else as physical_post_process.
void physical_request_complete(preq_struct& request);
// For a request whose outcome is final: XORs what was read, releases the buffer, and moves the
// request's sequence on. But a write that only a substitute has taken goes to the member first.
void physical_post_process(preq_struct& request);
// Counts the request off its logical one, at once or through the CMPLT task.
void queue_physical_completion(preq_struct& request);
// Pays the stripe lock of a request that is its own `sequence`; of any other sequence the last
// member starts the next step. False: the request completes later, when a data move has ended.
bool dma_sequence_complete(preq_struct& request);

// Counts one physical request off, and returns how many are left. Unless that is 0, the logical
// request isn't yours to touch any more.
uint32_t decrement_physicals_outstanding(lreq_struct& logical);
// Frees the physical request; the last one completes the logical request.
void finish_physical_and_logical(preq_struct& physical, lreq_struct& logical);
// Adds `driver_status` to the logical request's `status`.
void fold_physical_status(const preq_struct& request);
