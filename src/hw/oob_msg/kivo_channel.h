// The command channel of the server's management processor, `kivo` in names. That processor puts
// one command at a time into a mailbox in shared memory, and the stack runs it.
//
// Its commands, and those typed on the debug command line, begin only between the host's commands,
// since one of them may change units or wait until all others have ended.
#pragma once

#include <cstdint>

#include "hal_ostrel/hw/memory_regions.h"
#include "src/base/interlocked.h"
#include "src/cli/print/field_desc.h"
#include "src/tasks/intake/command_list.h"

struct lreq_struct;

extern hal_mem_region kivo_shared_memory;  // all zeros when the host has none for the channel

// Finds the mailbox in the shared memory and starts the polling.
void kivo_channel_setup();
// One step of the channel, if it is time for one.
void kivo_channel_poll();

enum class kivo_stage : uint32_t {
  idle = 0,
  ownership_fetch = 1,
  owned = 2,  // the command is to be fetched
  command_fetch = 3,
};

// In the order in which the debug command line shows it. Guarded by the stack lock.
struct kivo_channel_record {
  ciss_cmd* kivo_cmd_parent;
  uint64_t kivo_host_virt_addr;  // of the shared memory
  CommandList_struct* kivo_cmd;  // the command as fetched
  uint32_t* ownership_ptr;       // the ownership word as fetched
  // Virtual addresses of the mailbox's command and of its ownership word.
  uint64_t host_address;
  uint64_t ownership_address;
  uint32_t cached_ownership;                     // the latest word that was fetched
  uint32_t periodic_sampling_control;            // the latest request's options
  interlocked<uint32_t> bkgnd_sampling_control;  // what the management processor wants polled
  kivo_stage kivo_command_fetch_stage;
  interlocked<uint32_t> kivo_command_fetch_interval;  // in ticks; 0: no polling
  uint32_t ownership_start_time;
  uint32_t last_kivo_command_fetch_time;
  uint32_t last_flush_command_time;
  uint32_t last_completion_time;
  uint32_t prev_owner_change_time;
  uint32_t prev_owner;
  uint32_t prev_fetch_interval;
  uint32_t dma_error_count;                        // transfers in a row that could not start
  uint8_t is_owner;                                // the mailbox is ours
  uint8_t is_owner_timeout;                        // another owner was reported for holding it long
  interlocked<uint8_t> kivo_command_outstanding;   // fetched, and not yet handed back
  interlocked<uint8_t> flush_command_outstanding;  // polling is paused
  uint8_t command_check_running;                   // a step is under way
  interlocked<uint8_t> periodic_sampling_command_ready_for_parse;
};
FIELD_TABLE(kivo_channel_record, FIELD(kivo_cmd_parent), FIELD(kivo_host_virt_addr),
            FIELD(kivo_cmd), FIELD(ownership_ptr), FIELD(host_address), FIELD(ownership_address),
            FIELD(cached_ownership), FIELD(periodic_sampling_control),
            FIELD(bkgnd_sampling_control), FIELD(kivo_command_fetch_stage),
            FIELD(kivo_command_fetch_interval), FIELD(ownership_start_time),
            FIELD(last_kivo_command_fetch_time), FIELD(last_flush_command_time),
            FIELD(last_completion_time), FIELD(prev_owner_change_time), FIELD(prev_owner),
            FIELD(prev_fetch_interval), FIELD(dma_error_count), FIELD(is_owner),
            FIELD(is_owner_timeout), FIELD(kivo_command_outstanding),
            FIELD(flush_command_outstanding), FIELD(command_check_running),
            FIELD(periodic_sampling_command_ready_for_parse));
extern kivo_channel_record kivo_channel;

enum sampling_bit : uint32_t {
  sample_internal_drives = 1u << 20,
  sample_external_drives = 1u << 21
};

// The record that every command of the channel uses.
extern ciss_cmd kivo_command;
inline bool came_through_mailbox(const ciss_cmd* command) { return command == &kivo_command; }
// The host knows nothing of the command, and so can't map its data.
bool is_mailbox_command(const CommandList_struct* list);
void* kivo_command_data();

// PARSE takes the command that was fetched. False: it is malformed, and must not run.
bool kivo_take_command();
// Hands the result and the mailbox back to the management processor.
void kivo_return_ownership();

// `options` of a request for status: how often to poll the mailbox, and which drives to sample. A
// mailbox through which the request came is polled from now on.
void kivo_set_polling(uint32_t options, const lreq_struct& request);
// The management processor is alive: the next look at the mailbox can wait.
void kivo_note_request();
// The host has set the polling: 0 off, 1 every tick, else in 1/256 s.
void kivo_polling_setting(uint16_t setting);

void kivo_polling_pause();
void kivo_polling_enable();

// "set kivo" and "show kivo".
void cli_set_kivo(uint32_t argc, char** argv);
void kivo_channel_show(uint32_t argc, char** argv);
