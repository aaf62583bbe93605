// The command channel of the server's management processor: it runs one host command at a time
// through a mailbox of its own.
#pragma once

#include <cstdint>

#include "hal_ostrel/hw/memory_regions.h"

extern hal_mem_region kivo_shared_memory;  // all zeros when the host has none for the channel

struct ciss_cmd;
struct host_object;
enum class callback_result : uint32_t;
struct lreq_struct;

void kivo_channel_setup();
// One step of the channel, once a second.
void kivo_channel_poll();

// The channel's own command record; null while there is no channel.
extern ciss_cmd* kivo_cmd_parent;
// A fetched command waits for the PARSE task.
extern uint8_t periodic_sampling_command_ready_for_parse;

// Callback of a command that came through the channel.
callback_result kivo_command_complete(lreq_struct* request, void* ignored, uint8_t status);
// Hands the result and the mailbox back to the management processor.
void kivo_return_ownership(host_object& object);
extern uint32_t bkgnd_sampling_control;  // what the management processor wants polled
enum sampling_bit : uint32_t {
  sample_internal_drives = 1u << 20,
  sample_external_drives = 1u << 21
};
extern uint32_t kivo_command_fetch_interval;  // in ticks; 0: no polling
// The host has set the polling: 0 off, 1 every tick, else in 1/256 s.
void kivo_polling_setting(uint16_t setting);

void kivo_polling_pause();
void kivo_polling_enable();
