// Physical requests: one command to one drive, or a data move that stands in for one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "hal_ostrel/misc/dma/dma.h"
#include "src/base/interlocked.h"
#include "src/resource/request_status.h"
#include "src/resource/sg_element.h"

struct CommandList_struct;  // src/tasks/intake/command_list.h
struct PAL_ROOT;            // src/pal/pal_root.h
struct logical_cfg;         // a unit's record in the configuration image
struct lreq_struct;         // src/resource/lreq.h
struct preq_struct;
struct xrram_node;  // src/resource/xrram.h

constexpr uint32_t physical_request_count = 2180;
constexpr uint32_t physical_request_count_crash = 196;
constexpr uint32_t bypass_request_count = 1024;

enum preq_originator : uint8_t {
  ORIG_HOST_IO = 0,
  ORIG_PASS_THROUGH = 1,
  ORIG_TRANSFER = 2,
  ORIG_INTERNAL_COMMAND = 3,
  ORIG_ICL_COMPLETION = 4,
  ORIG_INTERNAL_OTHER = 5,
  ORIG_BYPASS = 6,  // has no logical request but a marker
  ORIG_RIS_REQUEST = 7,
};

enum preq_operation : uint8_t {
  DISK_OPERATION = 0,
  HOST_BUFFER_OPERATION = 1,  // copies between the buffer and the host's list
  ZERO_CHECK_OPERATION = 2,
  ZERO_CHECK_OPERATION_FIND_MM = 3,
  RECOVER_OPERATION = 4,  // for the ERROR task
  RECOVER_OPERATION_POTENTIAL = 5,
  // These first fold the further segments into the first one.
  DATUM_TO_WRITE_OPERATION = 6,
  DATUM_TO_ZERO_CHECK_OPERATION = 7,
  DATUM_TO_ZERO_CHECK_OPERATION_FIND_MM = 8,
  LOCK_OPERATION = 9,  // only gets its stripe lock, for which a task waits
};

enum preq_priority : uint8_t {
  SMGR_PRIORITY_NONE = 0,
  SMGR_PRIORITY_HIGHEST = 1,
  SMGR_PRIORITY_LOWEST = 15,
};

// `p_request_type`
enum platform_request : uint8_t {
  platform_SSP = 0,
  platform_SMP = 1,
  platform_ATA_passthru = 2,
  platform_adapter = 3,
};

// `driver_status`. 0: nothing went wrong. Up to last_good_status something did, and was settled.
// Above that the request has failed; command_failed() tells.
enum driver_status_bits : uint8_t {
  LIST_COMPLETE = 0x01,
  NON_FATAL_ERROR = 0x02,
  FATAL_ERROR = 0x04,
  UNRECOVERABLE_MEDIUM_ERROR = 0x08,
  BAD_REQUEST = 0x10,
  BAD_LIST = 0x20,
  RETRY = 0x80,
};

// `reject_code`: why a drive did not take the request.
enum preq_reject : uint8_t {
  reject_none = 0,
  reject_port_reset = 2,
  reject_after_reset = 3,  // the drive has yet to answer after a reset
  reject_halted = 4,
  reject_queue_full = 5,
  reject_device_state = 6,
};

enum abort_on_timeout_bits : uint8_t {
  preq_timed_out = 0x1,
  preq_abort_wanted = 0x2,      // an ABORT COMMAND is still to be sent
  preq_waited_for_block = 0x4,  // its drive has found a bad block since it was sent
  preq_beside_read = 0x8,       // its drive was reset for a time-out, and had another read
};

// `flags` of physical_transfer.
enum preq_transfer_flags : uint32_t {
  transfer_to_drive = 0x1,
  transfer_from_drive = 0x2,
  transfer_own_buffer = 0x4,  // moves through its own XRRAM buffer
};

// `xor_read`
constexpr uint8_t xor_read_when_done = 1;  // the completion XORs the data into the parity buffer
constexpr uint8_t xor_read_in_flight = 2;  // XORed as it arrives: it must not be read twice

// `retry_count`: how often the request may still be sent again after an error.
constexpr uint8_t usual_retry_count = 2;
// Never: the ERROR task has sent the request, and the next failure goes there at once.
constexpr uint8_t sent_by_error_task = 0xFF;

constexpr uint32_t preq_sg_elements = 64;

// Where the building of a physical list stands in the logical one.
struct sg_cursor {
  scatter_gather_element* entry;
  uint32_t offset;      // inside the entry
  uint32_t strip_left;  // bytes, as the following
  uint32_t left;
  uint32_t piece_left;
  uint64_t piece_address;
};
static_assert(sizeof(sg_cursor) == 32);

// A scatter-gather list in a block of its own. `shares` counts the holders besides the first.
struct shared_sg_list {
  interlocked<uint32_t> shares;
  scatter_gather_element elements[];
};

struct physical_transfer {
  uint16_t parity_buffer_offset;
  uint32_t buffer_size;  // in blocks of 512 bytes
  xrram_node* buffer_index;
  xrram_node* datum_staging_buffer_index;
  uint32_t sg_offset;      // where this request's data begins in the logical request's list
  shared_sg_list* sg_ptr;  // the elements that find no room in `sg`
  void* PAL_sg_ptr;        // room for the platform layer's own list, from SHRAM
  uint32_t bytes_to_transfer;
  uint64_t host_sg_flags;  // nonzero: the elements hold bus addresses
  uint32_t flags;
  uint32_t sg_count;
  scatter_gather_element sg[preq_sg_elements];
  uint64_t next_address;
  uint32_t next_length;
  sg_cursor p;
  uint64_t tweak_lba;
  uint32_t encryption_flags;
  uint32_t key_index;
};
static_assert(offsetof(physical_transfer, sg) == 72);
static_assert(sizeof(physical_transfer) == 1160);

// `RequestType`: one bit per kind, which isn't 1 << `p_request_type` of the physical request.
enum pal_request_type : uint32_t {
  PAL_REQ_TYPE_SAS = 1,
  PAL_REQ_TYPE_SMP = 2,
  PAL_REQ_TYPE_ADAPTER = 4,
  PAL_REQ_TYPE_ATA_PASSTHRU = 8,
};

// The platform part: what the device layer fills and reads while it has the command.
struct PALPhyReq {
  PAL_ROOT* PALRootPtr;  // the adapter's while it has the request
  uint32_t RequestType;
  preq_struct* UserCmdPtr;  // the request that embeds this record
  uint64_t Handle;          // the device: the adapter's own handle while it has the request
  uint16_t PLErr;
  uint8_t EER_Status;
  uint8_t Retried;
  void* TsHandle;  // keeps the stack's handle meanwhile
  void* pMdl;
  PALPhyReq* NextSubmit;
  PALPhyReq* NextComplete;
};
static_assert(offsetof(PALPhyReq, Handle) == 24);
static_assert(offsetof(PALPhyReq, TsHandle) == 40);
static_assert(sizeof(PALPhyReq) == 72);

// Processors work on neighbours in the pool at the same time: none shares a cache line.
struct alignas(64) preq_struct {
  uint32_t start_time;  // OS_timestamp; valid while start_time_collected is set
  struct {
    uint8_t pre_allocated : 1;  // belongs to an owner: never returns to the pool
    uint8_t start_time_collected : 1;
    uint8_t write_verify_conversion_req : 1;  // its write goes out as write and verify
    uint8_t update_timeout : 1;               // takes its own time-out at the next submit
    uint8_t counted : 1;                      // among the statistics' reads and writes
    uint8_t needs_its_drive : 1;              // no parity may have the blocks of this write
    uint8_t unused_flags : 2;
  } collected;
  uint8_t queue_flags;       // 1: counted among the drive's long requests
  uint8_t abort_on_timeout;  // abort_on_timeout_bits
  uint16_t drive;
  uint16_t parity_drive;
  uint8_t operation_type;
  uint8_t driver_status;
  uint8_t cdb_length;
  uint8_t iop_scsi_status;
  lreq_struct* logical;
  uint32_t sequence_count;
  uint16_t actual_drive;  // where it finally went
  uint8_t p_request_type;
  uint8_t unlock_count;  // of the first in its chain: the unlocks that the stripe lock will take
  uint8_t q_type;        // task attribute
  uint8_t path;
  uint8_t bus_id;  // index of the PAL root
  struct {
    uint8_t stripe_operation : 1;
    uint8_t originator_code : 3;
    uint8_t reject_code : 4;
  } code;
  void* iop;
  ::PALPhyReq PALPhyReq;
  preq_struct* next_request;  // of the same chain
  preq_struct* sequence;      // the first of the next step; itself: it owes an unlock instead
  uint8_t scsi_cdb[16];
  uint64_t stripe;  // first block of the stripe lock
  uint32_t stripe_length;
  uint16_t stripe_index;
  uint8_t priority;
  uint8_t parity_group_number;
  dma_xfer_status wcxc_transfer_status;
  uint64_t block;  // on the drive, of 512 bytes
  void* parity_buffer_address;
  uint8_t xor_read;
  uint8_t xor_rd_count;
  uint16_t xor_align;
  uint32_t xor_xfer_flags;
  preq_struct* next_xor;
  uint16_t scsi_lun;
  uint16_t unrotated_drive_index;  // position in the unit before the parity rotates
  uint8_t xor_multiply_count;
  uint8_t retry_count;
  uint8_t reset_count;
  uint8_t recover_retry_count;
  uint8_t msix_vector;
  uint8_t sg_requires_mapping;
  uint8_t Function;
  interlocked<uint8_t> dma_awaited;  // a task is in hal_dma_wait_physical
  logical_cfg* pVolumeData;
  physical_transfer transfer;
  CommandList_struct* pHostCissObj;  // of a bypass request, as the following six
  uint32_t bypass_unit;
  uint32_t bypass_withdrawals;         // of the unit from the bypass, when the request was made
  interlocked<uint32_t> pair_pending;  // copies of a mirror write still out
  interlocked<uint32_t> pair_errors;
  preq_struct* pair_first;  // the copy that keeps these two counts
  uint8_t SrbStatus;
  uint8_t iop_error;  // request_status
  uint32_t iop_residual;
  uint32_t timeout_value;    // the heartbeat second at which it times out, once submitted
  uint32_t timeout_seconds;  // its own time-out, if arm_timeout is to use it; 0: no limit
  // The drive's sense data, in either format; sense_bytes() has all of it.
  uint8_t iop_sense_byte_0;
  uint8_t iop_sense_byte_1;
  uint8_t iop_sense_key;
  uint8_t iop_info_dword[4];
  uint8_t iop_sense_addl_length;
  uint8_t iop_sense_reserved[4];
  uint8_t iop_sense_code;
  uint8_t iop_sense_qual;
  uint8_t iop_sense_fru_code;
  uint8_t iop_sense_bit_pointer;
  uint8_t iop_sense_field_pointer;
  uint8_t iop_sense_product_unique;
  uint8_t iop_sense_align[38];
  preq_struct* elevator_down;  // links whichever queue of the drive holds it
  preq_struct* next_stripe;
  preq_struct* prev_wait_dma;
  union {
    preq_struct* free;
    preq_struct* wait_dma;
  } next;
  preq_struct* prev_outst;  // the time-out list
  preq_struct* next_outst;
  preq_struct* next_complete;
  preq_struct* next_recover;
  preq_struct* timer_next;  // the drive's latency list
  preq_struct* timer_prev;
  uint32_t queue_pop_time;  // OS_timestamp of the submit; FFFFFFFFh: not on the latency list
  uint32_t sent_at;         // the heartbeat second of the submit
  // How long its drive had finished nothing when it ended this one, in units of OS_timestamp. The
  // driver's own recovery, which may take longer, doesn't count. 0: not known.
  uint32_t tried_for;
  uint32_t watched_ends_before;  // watched requests that its drive had ended at the submit
  void (*timeout_handler)(preq_struct* request);
  uint8_t sgl_DMA[200];
};
static_assert(offsetof(preq_struct, PALPhyReq) == 48);
static_assert(offsetof(preq_struct, transfer) % 8 == 0);

// By `driver_status`, which functions that send commands return: neither the drive nor the
// redundancy in its place has done what was asked.
constexpr bool command_failed(uint32_t driver_status) { return driver_status > last_good_status; }
inline bool has_failed(const preq_struct& request) { return command_failed(request.driver_status); }

constexpr uint32_t sense_length = 56;
static_assert(offsetof(preq_struct, iop_sense_code) - offsetof(preq_struct, iop_sense_byte_0) ==
              12);
static_assert(offsetof(preq_struct, iop_sense_align) + sizeof(preq_struct::iop_sense_align) -
                  offsetof(preq_struct, iop_sense_byte_0) ==
              sense_length);
inline uint8_t* sense_bytes(preq_struct& request) {
  return reinterpret_cast<uint8_t*>(&request) + offsetof(preq_struct, iop_sense_byte_0);
}
inline const uint8_t* sense_bytes(const preq_struct& request) {
  return reinterpret_cast<const uint8_t*>(&request) + offsetof(preq_struct, iop_sense_byte_0);
}

int32_t preq_pool_init();
// Never null: the calling task waits while only those are free that it leaves to others
// (alloc_waiters.h).
preq_struct* preq_alloc();
// Null when only those are free that are kept for others.
preq_struct* preq_alloc_no_wait();
// A request that belongs to an owner stays with it.
void preq_free(preq_struct* request);
// Clears the links and what a use leaves behind; the next user sets the rest.
void preq_reset(preq_struct* request);
// For start-up, which must not wait: an empty pool locks up.
preq_struct* alloc_physical_startup();

std::span<preq_struct> preq_pool_records();
std::span<preq_struct> preq_bypass_records();  // empty in crash mode
uint32_t preq_free_count();
// Where each record is on the free list, from 1 at its head; 0: in use.
void preq_free_positions(uint16_t (&position)[physical_request_count]);
// What requests of the software bypass have in place of a logical request.
lreq_struct* bypass_marker();

void preq_print(const char* title, const preq_struct& request);
void cli_show_preq_struct(uint32_t argc, char** argv);
void cli_show_preq_pool(uint32_t argc, char** argv);

extern uint32_t alloc_physical_stall_cnt;         // allocations that had to wait
extern interlocked<uint32_t> preq_sg_free_count;  // scatter-gather lists released
