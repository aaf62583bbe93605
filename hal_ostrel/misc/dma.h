// The records of the DMA and XOR engine: every operation counts on a completion record that its
// owner embeds in its own request.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/cli/field_desc.h"

struct scatter_gather_element;  // src/tasks/command_list.h

// `status` of a dma_xfer_status.
enum dma_status : uint16_t {
  dma_non_fatal_error = 0x0001,
  dma_fatal_error = 0x0010,
  dma_data_mismatch = 0x0020,
  dma_mismatch_offset_valid = 0x0040,
  dma_previous_operation_failed = 0x8000,
};

// `flags` of a dma_xfer_status.
enum dma_xfer_flags : uint16_t {
  CACHE_DMA_WAIT = 0x0001,          // the submitter waits for the end
  CACHE_DMA_NO_WAIT = 0x0002,       // the completion returns the request to the host
  CACHE_DMA_ISR_COMPLETE = 0x0004,  // the host part went back while the transfer was still counted
  CACHE_DMA_LAST_XFER = 0x0008,     // one contiguous piece
  CACHE_DMA_ISR_WAIT = 0x0010,      // the completion frees the request
  CACHE_DMA_PCI_WC = 0x0020,        // the cache side lies in the write region
  DMA_CALLBACK_PTR_IS_PHYSICAL = 0x0040,  // callback_sub gets pal_sequence_request
  DMA_CALLBACK_PTR_IS_NULL = 0x0080,      // callback_sub gets null
  DMA_CALL_TO_COMPLETION_TASK = 0x0100,
  DMA_CALLBACK_PHYS_IS_SEQUENCE = 0x0200,
  LOGICAL_COALESCE_NO_WAIT = 0x0400,
};

struct dma_xfer_status {
  uint16_t status;          // dma_status
  uint16_t flags;           // dma_xfer_flags
  uint32_t sequence_count;  // operations submitted on this record and not yet finished
  void (*callback)(dma_xfer_status* record);  // runs once, when sequence_count falls to 0
  void* dma_sequence_request;
  void* pal_sequence_request;  // a physical request
  uint32_t offset_to_first_mismatch;
  void (*callback_sub)(void* context);
  uint32_t sequence_num;
  uint64_t context;  // by which the host maps the linear buffer of a scatter-gather move
  uint32_t SGOffset;
};
static_assert(offsetof(dma_xfer_status, callback) == 8);
static_assert(offsetof(dma_xfer_status, callback_sub) == 40);
static_assert(offsetof(dma_xfer_status, context) == 56);
static_assert(sizeof(dma_xfer_status) == 72);

inline constexpr bit_name dma_status_names[] = {
    {"Non-Fatal Error", dma_non_fatal_error},
    {"Fatal Error", dma_fatal_error},
    {"Data Mismatch", dma_data_mismatch},
    {"MM offset valid", dma_mismatch_offset_valid},
    {"Previous Operation failed", dma_previous_operation_failed},
};
inline constexpr bit_name dma_flag_names[] = {
    {"CACHE_DMA_WAIT", CACHE_DMA_WAIT},
    {"CACHE_DMA_NO_WAIT", CACHE_DMA_NO_WAIT},
    {"CACHE_DMA_ISR_COMPLETE", CACHE_DMA_ISR_COMPLETE},
    {"CACHE_DMA_LAST_XFER", CACHE_DMA_LAST_XFER},
    {"CACHE_DMA_ISR_WAIT", CACHE_DMA_ISR_WAIT},
    {"CACHE_DMA_PCI_WC", CACHE_DMA_PCI_WC},
    {"DMA_CALLBACK_PTR_IS_PHYSICAL", DMA_CALLBACK_PTR_IS_PHYSICAL},
    {"DMA_CALLBACK_PTR_IS_NULL", DMA_CALLBACK_PTR_IS_NULL},
    {"DMA_CALL_TO_COMPLETION_TASK", DMA_CALL_TO_COMPLETION_TASK},
    {"DMA_CALLBACK_PHYS_IS_SEQUENCE", DMA_CALLBACK_PHYS_IS_SEQUENCE},
    {"LOGICAL_COALESCE_NO_WAIT", LOGICAL_COALESCE_NO_WAIT},
};
FIELD_TABLE(dma_xfer_status, FIELD(status).bits(dma_status_names),
            FIELD(flags).bits(dma_flag_names), FIELD(sequence_count), FIELD(callback),
            FIELD(dma_sequence_request), FIELD(pal_sequence_request),
            FIELD(offset_to_first_mismatch), FIELD(callback_sub), FIELD(sequence_num),
            FIELD(context), FIELD(SGOffset));

// Flags of an operation; the caller may add others of its own.
enum dma_flag : uint32_t {
  dma_xor = 0x0008,            // XOR into the destination instead of copying
  dma_wait = 0x4000,           // return when the record counts nothing any more
  dma_no_completion = 0x8000,  // leave the record alone
};

// Count the operation on the record before you submit it: it may be over when the call returns.
uint32_t HAL_API_DMA_SimpleMove(uint32_t flags, uint64_t source, uint64_t destination,
                                uint32_t count, dma_xfer_status* status);

constexpr uint32_t dma_sg_into_destination = 0x2;  // `flags` of a move: else out of the source

struct dma_sg_move_request {
  uint32_t kind;  // 1
  uint32_t flags;
  uint32_t byte_count;
  uint32_t source_count;
  scatter_gather_element* source;
  uint32_t destination_count;
  scatter_gather_element* destination;
  dma_xfer_status* status;
};
static_assert(sizeof(dma_sg_move_request) == 48);

// Starts the engine and the transfer heap, or starts the engine again. 0 on success.
uint32_t XOR_Init(uint8_t again);
