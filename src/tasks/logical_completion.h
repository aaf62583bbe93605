// The end of a logical request: retried, handed to whoever waits for it, or returned to the host.
#pragma once

#include <cstdint>

struct lreq_struct;

// The request may be gone afterwards.
uint32_t logical_request_complete(lreq_struct* request);
// Answers the host at once, even while data of the request still moves.
uint32_t return_request_to_host(lreq_struct* request);
// Frees the request, or leaves that to the end of a data move that still runs.
void free_logical_after_dma(lreq_struct* request);

// Callbacks of host reads and writes of a unit.
uint32_t host_read_done_accounting(lreq_struct* request, void* ignored, uint8_t status);
uint32_t host_write_done_accounting(lreq_struct* request, void* ignored, uint8_t status);
