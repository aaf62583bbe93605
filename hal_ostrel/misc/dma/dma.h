// The DMA and XOR engine: it moves, fills, checks and XORs memory. Every operation counts on a
// completion record that its owner embeds in its own request.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "project_ostrel/services.h"
#include "src/cli/print/field_desc.h"

struct preq_struct;             // src/resource/preq.h
struct scatter_gather_element;  // src/resource/sg_element.h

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
  CACHE_DMA_ISR_COMPLETE = 0x0004,  // the completion has ended: the dispatcher frees the request
  CACHE_DMA_LAST_XFER = 0x0008,     // one contiguous piece
  CACHE_DMA_ISR_WAIT = 0x0010,      // the dispatcher has ended: the completion frees the request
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
  dma_xor = 0x0008,            // a move XORs into the destination instead of copying
  dma_wait = 0x4000,           // a fill waits until the record counts nothing any more: for ever
                               // when the caller has yet to submit what else it counts
  dma_no_completion = 0x8000,  // a move leaves the record alone
};

// What a drive command with an XOR passes on to an engine in hardware: nothing here.
constexpr uint32_t dma_flag_template = 0;
constexpr uint32_t dma_field_shift = 0;
constexpr uint32_t dma_field_mask = 0xFF;

// The processor does every operation inside the call. Still, count the operation on the record
// under the stack lock before you submit it, and set `callback` before that: it may have run when
// the call returns. It runs outside the stack lock. All return 0.
uint32_t HAL_API_DMA_SimpleMove(uint32_t flags, uint64_t source, uint64_t destination,
                                uint32_t count, dma_xfer_status* status);
// Fills and checks with a pattern of 16 bytes, `pattern_low` first. The count must be a multiple of
// 16, unless the pattern of a fill is 0. No other thread may have an operation on the record
// meanwhile: both count down without the stack lock. Fills never call the record's callback; a
// check calls it and leaves it set, and reports a difference as dma_data_mismatch.
uint32_t HAL_API_DMA_PatternFill(uint32_t flags, uint64_t pattern_high, uint64_t pattern_low,
                                 uint64_t destination, uint32_t count, dma_xfer_status* status);
uint32_t HAL_API_DMA_PatternCheck(uint32_t flags, uint64_t pattern_high, uint64_t pattern_low,
                                  uint64_t buffer, uint32_t count, dma_xfer_status* status);
// Adds dma_wait when the caller holds the stack lock.
uint32_t HAL_API_DMA_ZeroFill(uint64_t destination, uint32_t count, dma_xfer_status* status,
                              uint32_t flags);

constexpr uint32_t dma_sg_into_destination = 0x2;  // `flags` of a move: else out of the source

struct dma_sg_move_request {
  uint32_t kind;  // 1
  uint32_t flags;
  uint32_t byte_count;
  uint32_t source_count;  // 0: an element of length 0 ends the list
  scatter_gather_element* source;
  uint32_t destination_count;
  scatter_gather_element* destination;
  dma_xfer_status* status;  // its `context` names the linear buffer
};
static_assert(sizeof(dma_sg_move_request) == 48);

// Between a list and a linear buffer. A short list or an unmapped buffer is a dma_fatal_error.
uint32_t HAL_API_DMA_SgMove(const dma_sg_move_request* request);

// This engine can't do this: it says so in the log, touches nothing and returns 1.
uint32_t HAL_API_DMA_MulticastMove();

// The same operations for callers that see to the stack lock themselves.
void HalDmaSoftMove(uint32_t flags, uint64_t source, uint64_t destination, uint32_t count,
                    dma_xfer_status* status);
uint32_t HalSwPatternFill(uint32_t flags, uint64_t pattern_high, uint64_t pattern_low,
                          uint64_t destination, uint32_t count, dma_xfer_status* status);

extern spin_lock xor_spin_lock;  // held around every move with dma_xor

// XORs the source into the destination, in whole words of 8 bytes: up to 7 bytes at the end stay as
// they are. Unlike a move with dma_xor it takes no lock: nobody else may write to the destination.
void HalDmaSoftXor(void* destination, const void* source, uint64_t count);
// The same for any number of sources in one pass over memory: the destination becomes the XOR of
// all of them. It may be among them; else nothing may overlap it. Reorders the sources.
void HalDmaSoftParity(void* destination, std::span<const void*> sources, uint64_t count);

// Counts one operation down; the last one runs `callback`.
void hal_dma_complete(dma_xfer_status* status);

// Suspends the calling task until the record counts nothing. The request's logical request names
// the task in `wake_id`.
void hal_dma_wait_physical(preq_struct* request, dma_xfer_status* status);
// For `callback`: runs `callback_sub` with the context that the flags name; drops it if they name
// none.
void hal_dma_completion_dispatch(dma_xfer_status* status);
// For `callback_sub` of a physical request: wakes the task that waits for it.
void hal_dma_wake_physical(void* request);

// `callback` and `callback_sub` of a cache transfer whose logical request returns to the host when
// the data has moved; the record is the request's Cache_XOR_Status.
void cache_no_dma_wait_complete(dma_xfer_status* status);
void hal_lreq_dma_callback(void* request);

// Starts the engine and the transfer heap, or starts the engine again. Both times it also looks for
// the write cache's memory and resets data_preservation_ops. 0 on success, even if the engine fails
// its test.
uint32_t XOR_Init(uint8_t again);
// Tests the engine: 0 when it passed.
uint32_t HAL_XOR_ReInit();
