// The scatter-gather list of a logical request: data between it and a flat buffer of the stack, and
// the lists of physical requests made from it.
#pragma once

#include <cstdint>

struct dma_xfer_status;  // hal_ostrel/misc/dma/dma.h
struct lreq_struct;      // src/resource/lreq.h
struct preq_struct;      // src/resource/preq.h

enum sg_copy_option : uint32_t {
  copy_from_list = 0,     // from the host
  copy_to_list = 1,       // to the host
  copy_by_processor = 2,  // else by the DMA engine
  // For the DMA engine only: ignored with copy_by_processor, and for a list with the host's
  // addresses (req_host_addresses).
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

// Makes the request's list from `bytes_to_transfer` bytes of its logical request's, from
// `sg_offset` on; set these, `logical` and `host_sg_flags` first. With `skip` 0 the data is
// contiguous. Else it is `first_piece` bytes, and then strips of `strip_length` bytes, each after
// `skip` bytes that are passed over. A list of more than preq_sg_elements waits for memory.
void build_sg(preq_struct& request, uint32_t first_piece, uint32_t strip_length, uint32_t skip);

// Bytes of `PAL_sg_ptr` for a request of `sg_count` elements, more than preq_sg_elements.
uint32_t platform_sg_list_size(uint32_t sg_count);

// Stands in for the pieces of a list that have no memory. Set once, at start.
constexpr uint32_t bit_bucket_size = 65536;
extern void* bit_bucket_buffer;
