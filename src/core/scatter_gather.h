// Data between a flat buffer of the stack and the scatter-gather list of a logical request.
#pragma once

#include <cstdint>

struct dma_xfer_status;  // hal_ostrel/misc/dma/dma.h
struct lreq_struct;      // src/resource/lreq.h

enum sg_copy_option : uint32_t {
  copy_from_list = 0,       // from the host
  copy_to_list = 1,         // to the host
  copy_by_processor = 2,    // else by the DMA engine
  copy_asynchronously = 4,  // counted on the caller's completion record
  copy_by_xor = 0x20,       // XOR into the destination
};

// Copies up to `length` bytes, from `offset` bytes into the list on; it stops at the list's end.
// Returns 0, or the DMA status bits of a copy that failed. Command handlers use fetch and reply of
// src/parse/command_handler.h instead.
uint32_t copy_sg_data(lreq_struct& request, void* buffer, uint32_t length, uint32_t offset,
                      uint32_t options, dma_xfer_status* record = nullptr);

extern uint8_t host_bit_bucket_write_seen;  // a host write had pieces without memory

// The bytes that the request's list holds.
uint64_t sg_data_length(const lreq_struct& request);
