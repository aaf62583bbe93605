// What the AHCI driver knows of an adapter, its ports and their command slots.
//
// The adapter lock guards all of it but what set-up fills once. Every function that takes a port
// needs it held, unless it takes the lock itself, calls up into the stack or waits. The stack lock
// comes before it, so nothing calls up into the stack under it: requests that have ended wait in
// `finished` until the lock is released.
//
// A slot is free, pending or active, and only a running port has active slots. Stopping the engine
// makes them pending again, and they are issued anew or failed only after the drive has dropped
// them: its error log was read, or its link was reset. A command that isn't queued runs alone. A
// read or write whose list is too long for a table becomes several commands in its slot.
//
// A port that waits for something says when it wants to be looked at: see looks.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <utility>

#include "project_ostrel/locks.h"
#include "project_ostrel/registers.h"
#include "src/base/intrusive.h"
#include "src/pal/ahci/hba.h"
#include "src/pal/pal_root.h"
#include "src/resource/preq.h"

constexpr uint32_t ahci_adapter_limit = 2;
constexpr uint32_t ahci_port_limit = 8;

struct AhciPalState;

enum class slot_step : uint8_t {
  last,           // the request ends with this command
  piece,          // of a read or write that goes on, with more blocks or with their verification
  request_sense,  // after a packet command that failed
};

// Free while it has no request; else it is in its port's `pending_mask` or `active_mask`.
struct AhciSlot {
  preq_struct* request;
  hba::command_table* table;
  uint64_t table_address;
  uint8_t number;

  // Of the command in the table. Its header is made from these at each issue.
  bool queued;
  uint16_t header_flags;
  uint16_t prd_count;

  slot_step step;
  // Of a read or write; `blocks` is 0 for any other request.
  bool writes;
  uint64_t first_block;
  uint32_t blocks;
  uint32_t blocks_built;  // with those of the command in the table
  uint32_t staged_bytes;  // of that command: its data is own_data(), not the request's list

  template <class Record>
  Record& own_data() const {
    static_assert(sizeof(Record) <= hba::own_data_size && alignof(Record) == 1);
    return *reinterpret_cast<Record*>(reinterpret_cast<uint8_t*>(table) + hba::own_data_offset);
  }
};

enum class zoned_model : uint8_t { none, host_aware, device_managed, host_managed };

// What the driver has learned of the device behind a port; a new device begins without.
struct port_device {
  bool packet = false;
  bool queues_commands = false;
  bool hangs_after_queue_errors = false;  // so nothing is queued any more
  uint32_t usable_slots = hba::all_bits;  // a queued command's slot is its place in the queue
  bool reads_logs_by_dma = false;
  bool descriptor_sense = false;
  zoned_model zones = zoned_model::none;
  uint32_t block_size = ata::sector_size;

  bool identified = false;  // the stack has asked who it is
  ata::serial_text serial = {};
  bool cache_off = false;    // as the stack has last read or set it
  bool unflushed = false;    // it has taken a write since its last flush
  bool in_doubt = false;     // see doubt_device()
  bool lost_writes = false;  // it began anew unasked while its cache may have held some
  bool link_is_due = false;  // after our own reset or spin_up(), so its return is no surprise

  bool cache_may_hold_writes() const { return unflushed && !cache_off; }
};

enum class port_state : uint8_t {
  stopped,        // until the next command
  running,        // PxCMD.ST is set; only now can commands be active
  stopping,       // the engine is still at work, and may move data
  spin_up_owed,   // the drives start one after another
  start_pending,  // the device isn't ready
  comreset_owed,  // what the device has sent can't be trusted
  resetting,      // the link
};

// What the driver must do by a command of its own before any request goes to the device.
enum class port_recovery : uint8_t {
  none,
  read_log,        // after a queued command has failed, the drive takes nothing else
  identify,        // the device is in doubt
  turn_cache_off,  // it is the same, but has lost that setting with its power
  replace_device,  // it is another, or has lost writes; done before the lock is released
};

using finished_requests = intrusive_queue<PALPhyReq, &PALPhyReq::NextComplete>;

enum class found_by : uint8_t { nobody, hot_plug, scan };

// What the stack doesn't know of a port yet, in the order in which it is told.
struct plug_news {
  bool link_changed;
  uint64_t removed;  // the stack's handle of a device that has gone
  found_by arrived;

  bool operator==(const plug_news&) const = default;
};

struct AhciPort {
  AhciPalState* state;
  uint8_t* registers;
  uint8_t number;
  char name[3];  // "A0"
  bool implemented;

  hba::command_list* command_list;
  hba::received_fises* received;
  AhciSlot slots[hba::slot_count];
  AhciSlot recovery_slot;  // borrows slot 0 of the command list while nothing else is active

  port_state engine;
  uint32_t engine_since;  // OS_timestamp, as all the times here
  uint32_t look_at;       // means something only while wants_look()
  bool has_memory;        // the adapter knows where the command list is
  // The device has begun anew, or its link has been reset, and it isn't ready yet. Another reset
  // might make it begin anew once more.
  bool coming_up;
  bool spinning_up;   // the driver has told it to
  bool start_failed;  // it wasn't ready in time, and hasn't been since
  uint32_t coming_up_since;
  uint32_t delay_ends;  // for the commands that wait for it
  // The link went down. It has a while to come back, and doesn't interrupt meanwhile: a bad contact
  // changes a thousand times a second.
  bool link_lost;
  bool lost_power;           // with the adapter, and it hasn't been ready since
  uint32_t link_away_since;  // by itself, or by a reset
  bool awaited;              // by the start, a resume or a scan, until it has settled
  uint32_t awaited_since;
  port_recovery recovery;
  bool recovery_issued;       // its command is with the adapter
  uint32_t pending_mask;      // built, and waiting for their turn
  uint32_t active_mask;       // with the adapter: queued ones, or a single other one
  uint32_t interrupted_mask;  // pending again after a stop, though the drive may still have them
  bool runs_alone;            // the active command isn't queued
  uint32_t silent_since;      // the device has ended no command since then, or had none
  uint32_t latest_try;        // how long it was silent before it reported its latest error
  uint8_t last_slot;          // that was allocated
  uint8_t next_to_issue;

  bool reported;   // to the stack, and not gone since
  bool seen_dead;  // its link didn't come up in time, and isn't waited for again
  uint64_t local_handle;
  uint64_t stack_handle;  // 0: the stack has none, and `local_handle` means nothing
  port_device device;

  plug_news news;
  finished_requests failed;  // the stack hears the news before it gets them back
  bool has_teller;           // somebody is at it: see tell_stack()
  uint64_t stale_handle;     // the teller's own

  // By way of a pointer: after `slots[index]` the compiler works the address out anew for each
  // field.
  AhciSlot& slot(uint32_t index) { return std::span(slots)[index]; }

  uint32_t read(hba::port_register which) const { return register_read32(registers + which); }
  void write(hba::port_register which, uint32_t value) {
    register_write32(registers + which, value);
  }
  void set(hba::port_register which, uint32_t bits) { write(which, read(which) | bits); }
  void clear(hba::port_register which, uint32_t bits) { write(which, read(which) & ~bits); }
  hba::link_status link() const { return {read(hba::PxSSTS)}; }
  bool hides_link_changes() const { return link_lost || engine == port_state::resetting; }
  ata::task_file task_file() const {
    const uint32_t value = read(hba::PxTFD);
    return {static_cast<uint8_t>(value), static_cast<uint8_t>(value >> 8)};
  }
  // The registers with which the device ended the last command that wasn't queued.
  const ata::answer_fis& answer() const {
    return received->answer.type ? received->answer : received->pio_setup;
  }
};

struct ahci_dpc_record {
  uint32_t id;
  AhciPalState* state;
};

struct dma_area {
  void* block;
  uint32_t size;
};

struct AhciPalState {
  PAL_ROOT* adapter;
  uint8_t* ABAR;
  uint8_t controller_index;  // 0 is A
  host_bus_location bus_location;
  uint32_t port_count;
  uint32_t slots;  // that the adapter has
  bool queues_commands;
  std::span<const uint16_t> drive_port_map;
  std::span<const uint16_t> port_drive_map;
  dma_area command_tables;
  dma_area command_lists;
  dpc_object* dpc;
  ahci_dpc_record dpc_record;

  // The interrupt routine uses these two without the lock.
  std::atomic<bool> enabled;
  std::atomic<bool> dpc_running;  // or queued

  spin_lock lock;
  timer_object* comreset_timer;  // both null while the adapter is disabled
  timer_object* command_list_timer;
  bool scanned;
  uint32_t outstanding;
  finished_requests finished;
  uint32_t ports_with_news;         // or with failed requests
  AhciPort ports[ahci_port_limit];  // by port number

  AhciPort& port(uint32_t number) { return std::span(ports)[number]; }  // see AhciPort::slot

  uint32_t read(hba::global_register which) const { return register_read32(ABAR + which); }
  void write(hba::global_register which, uint32_t value) { register_write32(ABAR + which, value); }
};

// Gives finished requests back to the stack. Call it without the adapter lock.
void complete_requests(finished_requests& requests);
// The same for what the stack must hear of these ports.
[[gnu::cold, gnu::noinline]] void tell_stack(AhciPalState& state, uint32_t ports);

// Runs `work` under the adapter lock, then tells the stack what has come of it.
template <class Work>
void with_adapter_lock(AhciPalState& state, Work work) {
  finished_requests finished;
  uint32_t ports_with_news;
  {
    spin_guard guard(state.lock);
    work();
    finished = state.finished.take_all();
    ports_with_news = state.ports_with_news;
  }
  if (ports_with_news) tell_stack(state, ports_with_news);
  complete_requests(finished);
}

// How every entry into the driver finds its state, which the clean-up doesn't free meanwhile. There
// is none after a set-up that failed, or after the clean-up.
class state_in_use {
 public:
  explicit state_in_use(const PAL_ROOT* adapter);
  explicit state_in_use(uintptr_t controller_index);
  ~state_in_use();
  state_in_use(const state_in_use&) = delete;
  state_in_use& operator=(const state_in_use&) = delete;

  explicit operator bool() const { return state_; }
  AhciPalState& operator*() const { return *state_; }
  AhciPalState* operator->() const { return state_; }

 private:
  AhciPalState* state_;
};

// False when another adapter has its letter.
bool publish_state(AhciPalState& state);
// Returns when nobody uses it any more.
void withdraw_state(AhciPalState& state);
