// Logical requests: the stack's record of one operation on a unit or on the controller.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "hal_ostrel/misc/dma/dma.h"
#include "src/base/interlocked.h"
#include "src/resource/request_status.h"
#include "src/resource/sg_element.h"

enum class handler_result : uint8_t;  // src/parse/command_handler.h
struct ciss_cmd;                      // src/tasks/intake/command_list.h
struct logical_cfg;                   // a unit's record in the configuration image
struct preq_struct;                   // src/resource/preq.h
struct xrram_node;                    // src/resource/xrram.h

constexpr uint32_t logical_request_count = 1056;
constexpr uint32_t logical_request_count_crash = 64;

// `request_type`: where a request comes from and how it is handled.
enum request_type_bits : uint32_t {
  req_host = 0x00000001,            // a host command
  req_host_addresses = 0x00000002,  // its list holds the host's addresses, not the stack's
  req_flush = 0x00000004,           // writes dirty cache lines to the drives; low priority
  req_repeated = 0x00000008,        // dispatched again after a failure
  req_reset_check = 0x00000010,     // the drives' readiness after a port reset; never retried
  req_cache_retry = 0x00000020,     // has already waited in a queue of the cache
  req_partial_write = 0x00000040,   // parity and drives take the data from its list, not a copy
  req_foreground = 0x00000080,      // with req_flush: flushes the caches of a unit's drives instead
  req_counted_read = 0x00000100,    // counted among the unit's active reads
  req_counted_write = 0x00000200,   // counted among the unit's active writes
  req_cache = 0x00000400,           // reads or writes cache lines; completes through the cache
  req_recovery = 0x00000800,        // issued by the recovery of a failed request
  req_surface_analysis = 0x00001000,
  req_transformation = 0x00002000,  // moves a unit's data to its new layout
  req_rebuild = 0x00004000,
  req_own_stripe_locks = 0x00008000,  // its issuer locks the stripes itself
  req_task_waits = 0x00010000,        // the completion wakes `wake_id`, which frees the request
  req_listed = 0x00020000,            // on the outstanding list (next_outst, prev_outst)
  req_boosted = 0x00040000,           // a more urgent request waits for this one
  req_write_region = 0x00080000,      // has cache lines in the write region
  req_marked_block = 0x00100000,      // its errors aren't retried, recovered or listed
  req_media_test = 0x00200000,        // recovered errors count as media errors; never retried
  req_coalesced = 0x00400000,         // its inline list is in use beside a longer one
  req_verify_read = 0x00800000,  // its VERIFY reads on from where it ends, and tries again itself
  req_controller_lun = 0x01000000,  // addresses the controller's own LUN
  req_unit = 0x02000000,            // addresses a unit
  req_own_timeout = 0x04000000,     // its physical request sets `timeout_seconds` itself
  req_spin_up = 0x08000000,
  req_physical_device = 0x10000000,  // to a drive, by a form of address that the host doesn't use
  req_message = 0x20000000,          // a CISS message
  req_peripheral = 0x40000000,       // the host's own command to a drive: no drain waits for it
  req_no_waiter = 0x80000000,        // nobody waits: the completion frees the request
};
constexpr uint32_t req_keeps_timeout = req_own_timeout | req_spin_up | req_physical_device;

enum lreq_flags_bits : uint8_t {
  lreq_reserved = 0x01,        // belongs to a task for good
  lreq_physical_used = 0x02,   // its own physical request is in use
  lreq_multicast = 0x04,       // parity takes its data from a multicast move
  lreq_sg_attached = 0x08,     // a scatter-gather buffer is attached
  lreq_counts_as_host = 0x10,  // no host command, yet counted among the unit's host requests
  lreq_held_in_intake = 0x20,
  lreq_write_through = 0x40,      // counted among the writes that go past the cache
  lreq_force_unit_access = 0x80,  // a write to the media that went to the drives as a plain write
};

constexpr uint32_t inline_sg_elements = 64;
constexpr uint32_t cache_sg_elements = 66;

// `wake_id` of a request that nobody waits for.
constexpr uint16_t wake_nobody = 21;

// What the completion of a logical request does once its callback has run.
enum class callback_result : uint32_t {
  taken_over = 0,  // nothing: the callback owns the request now
  free_request = 1,
  answer_host = 2,  // completes the host command, then frees the request
};

struct host_transport_data {
  ciss_cmd* data;
  void* addnl_data;
  void* private_;
  uint8_t specific[4];
  uint8_t command_status_set;  // a handler reported a command status
};
static_assert(sizeof(host_transport_data) == 32);

// Every logical request carries one; handlers answer the host through it.
struct host_object {
  uint32_t type;           // host_transport_id; none: no host command
  uint8_t io_not_counted;  // 0: the completion counts the command in logical_io_completed
  uint8_t pms_running;     // stamped for the performance statistics
  uint32_t pms_time_stamp;
  host_transport_data transport;
};
static_assert(offsetof(host_object, transport) == 16);
static_assert(sizeof(host_object) == 48);

struct logical_transfer {
  dma_sg_move_request move;  // between the host's list and the cache's
  uint32_t sg_count;
  scatter_gather_element* sg;  // simple_array, the host's own list, or a block of its own
  scatter_gather_element simple_array[inline_sg_elements];
  // The cache's side of `move`.
  scatter_gather_element cache_array[cache_sg_elements];
  uint8_t reserved[120];
  uint32_t work_buffer_size;
  void* work_buffer;
};
static_assert(offsetof(logical_transfer, cache_array) ==
              offsetof(logical_transfer, simple_array) + sizeof(logical_transfer::simple_array));
static_assert(sizeof(logical_transfer) == 2280);

// Processors work on neighbours in the pool at the same time: none shares a cache line.
struct alignas(64) lreq_struct {
  uint8_t unit;
  uint8_t command;  // 20h read, 30h write, ... or the code of a management command
  uint8_t status;   // request_status
  uint8_t retry_count;
  uint8_t lreq_flags;
  uint8_t lreq_log_enabled;
  uint8_t q_type;            // task attribute
  uint8_t fatal_phys_drive;  // FFh: none
  interlocked<uint32_t> request_type;
  ::host_object host_object;
  preq_struct* physical;  // its own, for life
  callback_result (*callback)(lreq_struct* request, void* private_, uint8_t status);
  void (*callback2)(lreq_struct* request, void* private2);  // runs first, once
  uint8_t CmdCdb[16];
  uint64_t block;  // of 512 bytes
  uint32_t block_count;
  interlocked<uint32_t> physical_count;  // physical requests not yet complete
  logical_cfg* volume_data;
  xrram_node* xrram_buffer_index;  // a transfer buffer that the completion releases
  logical_transfer transfer;
  lreq_struct* next_retry;
  lreq_struct* next_outst;  // also links a completion chain
  lreq_struct* prev_outst;
  dma_xfer_status Cache_XOR_Status;
  lreq_struct* cache_fill_req;
  uint64_t cache_tag;
  uint16_t set;
  uint32_t first_line_index;
  uint32_t line_count;
  uint32_t cache_index_list[68];
  uint64_t org_host_block;
  uint32_t org_host_count;
  uint32_t org_line_count;
  uint32_t cache_line_waiting;
  uint8_t org_offset;
  uint8_t sg_save_index;
  uint8_t first_offset;
  interlocked<uint16_t> wake_id;  // the task that the completion wakes
  uint8_t code_path_debug;
  uint8_t med_err_retry_cnt;
  lreq_struct* next_for_parse;
  void* private_;
  void* private2;
  uint32_t start_time;        // OS_timestamp at dispatch, while the request log is on
  uint32_t first_retry_time;  // OS_timestamp of the first wait in a queue of the cache
  uint8_t msix_vector;
  uint8_t single_retries;  // counts the retries that logical_retry_once allows
  uint8_t counted_as_flagged;
  interlocked<uint32_t>* flush_count;  // of those that a flush may wait for; null: not counted
  uint32_t time_in_recovery;           // ticks that the ERROR tasks have spent on it
  uint32_t pool_share;                 // what it holds of its unit's share of the pools
  uint32_t next_part;  // where the rest begins, which follows this part; 0: there is none
  handler_result (*rest_of_handler)(lreq_struct&);  // that the MANAGEMENT task carries out

  // Up to last_good_status the request is good. Above it `status` has logical_status bits, or is a
  // code like SMGR_ERR_AUTO that has none of them.
  bool failed() const { return status > last_good_status; }
  void mark_retry() { status |= logical_retry; }
};
static_assert(offsetof(lreq_struct, host_object) == 16 && sizeof(host_object) == 48);
static_assert(offsetof(lreq_struct, transfer) == 136);
static_assert(sizeof(lreq_struct) == 2944);

int32_t lreq_pool_init();
// Never null: the calling task waits while only those are free that it leaves to others
// (alloc_waiters.h).
lreq_struct* lreq_alloc();
// Null when only those are free that are kept for others.
lreq_struct* lreq_alloc_no_wait();
void lreq_free(lreq_struct* request);
void lreq_free_sg_buffer(lreq_struct& request);
// Whoever tries a failed request again asks here first. True: it is ready to be dispatched once
// more.
[[nodiscard]] bool lreq_begin_second_try(lreq_struct& request);
// The request's own physical request, reset; null when it has none. It is in use until lreq_free,
// or until its user clears lreq_physical_used.
preq_struct* lreq_take_embedded_preq(lreq_struct& request);
// The request reserved for the calling task.
lreq_struct* get_thread_logical();
// For PAL_EVENT and ERROR the request they set aside, for everybody else a new one, to be freed.
lreq_struct* lreq_alloc_for_context();

std::span<lreq_struct> lreq_pool_records();
uint32_t lreq_free_count();
// Where each record is on the free stack, from 1 at the top; 0: in use.
void lreq_free_positions(uint16_t (&position)[logical_request_count]);
// Host commands with req_peripheral that have not been answered yet.
void lreq_count_as_flagged(lreq_struct& request);
void lreq_uncount_flagged(lreq_struct& request);
uint32_t lreq_count_in_use_flagged();

// Answers the host part of a request. Neither command_success nor command_underrun is an error; any
// other command status comes with the sense data.
void lreq_set_sense(lreq_struct* request, uint16_t command_status, uint32_t residual, uint8_t key,
                    uint8_t asc, uint8_t ascq);

// Compares the scatter-gather lists with the block counts: 0 of all requests, 1 of the free ones.
void check_sg_data(uint32_t mode);
void lreq_print(const lreq_struct& request, bool short_form);
void cli_show_lreq_pool(uint32_t argc, char** argv);
void lreq_register_commands();

extern uint32_t alloc_logical_stall_cnt;          // allocations that had to wait
extern interlocked<uint32_t> lreq_sg_free_count;  // scatter-gather buffers released
