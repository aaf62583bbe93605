// The end of a logical request: retried, handed to whoever waits for it, or returned to the host.
#pragma once

struct lreq_struct;

// The request may be gone afterwards.
void logical_request_complete(lreq_struct* request);
// Waits until the request is complete. It has req_task_waits set, and the calling task in its
// wake_id. Not for the PARSE task, which dispatches the request again if it fails.
void wait_for_logical_request(lreq_struct& request);
// Answers the host at once, even while data of the request still moves.
void return_request_to_host(lreq_struct* request);
// Frees the request, or leaves that to the end of a data move that still runs.
void free_logical_after_dma(lreq_struct* request);
