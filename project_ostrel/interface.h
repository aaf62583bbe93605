// What the library exports: three functions, and a record of 18 entry points for the host.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct CommandList_struct;  // src/tasks/intake/command_list.h

// Fills a service table; the other arguments are those that the host passed with the routine.
using fill_routine = uint64_t (*)(void* table, uint64_t a, uint64_t b, uint64_t c);

// What the host calls. "Waits" marks the entries that only a thread of the host may call, outside
// the stack lock; the others return soon. `host/driver/controller.cpp` uses all that matter.
struct ts_interface {
  // Waits. Call it when both tables are filled. It builds the stack and starts its tasks, which
  // then find the drives by themselves.
  void (*ts_start)();
  // From any thread, also several at once. The command list, its data and its error buffer belong
  // to the stack until HOST_complete_command has named the tag, which may be before this returns.
  void (*SubmitCissRequest)(CommandList_struct* command, uint64_t ignored, uint64_t completion1,
                            uint64_t completion2);
  // These two wait for a minute at most; the next two tell at once. "Init" is the first stage, and
  // after "start" the controller is ready for commands. Neither is taken back at a stop.
  void (*wait_for_ts_start)();
  void (*wait_for_ts_init)();
  uint8_t (*ts_is_started)();
  uint8_t (*ts_is_init_done)();
  // Waits. Starts the cache while the stack runs, if it is off: with 0 the logic device too, else
  // only the cache, whose memory came late.
  void (*init_cache_controller)(uint8_t rac);
  // Hands the four values to OS_interface_passthrough: a way from one part of the host to another.
  uint64_t (*ts_forward_interface_call)(uint64_t a, uint64_t b, uint64_t c, uint64_t d);
  // After FLUSH_CACHE has ended the tasks: the last call but DllUnload. The arguments are ignored;
  // returns what OS_free_resources does.
  uint64_t (*free_os_resources)(uint64_t, uint64_t, uint64_t, uint64_t);
  // Waits. After a FLUSH_CACHE that put the stack to sleep.
  void (*ts_resume_after_flush)();
  // Copies the CISS configuration table, at most 196 bytes.
  void (*ts_get_cfg_table)(void* buffer, uint32_t length);
  // In interrupt context, for the logic device (the server's I2C and interrupt chip): not 0 if it
  // was the source. The first serves nothing unless `a` is 0; all other arguments are ignored.
  uint32_t (*hal_msix_interrupt)(void* host_context, uint64_t a, uint64_t b, uint64_t c);
  uint32_t (*hal_line_interrupt)(void* host_context, uint64_t a, uint64_t b, uint64_t c);
  // In interrupt context, for the disks' controllers: 1 if one of them was the source. `root_index`
  // is 0, the message any, and the rest is ignored.
  uint32_t (*PAL_API_Interrupt)(uint32_t root_index, uint64_t message, uint64_t b, uint64_t c);
  // Before ts_start, once each: the stack calls `fill` with the address of its table and a, b, c.
  os_services* (*fill_os_service_table)(fill_routine fill, uint64_t a, uint64_t b, uint64_t c);
  uint64_t (*fill_host_service_table)(fill_routine fill, uint64_t a, uint64_t b, uint64_t c);
  // Within HOST_register_pal_root, for each AHCI controller: makes an adapter under that root, null
  // without memory; then starts it. The context tells how to reach the controller
  // (src/pal/virtual_pal.h), the board ID what it is (src/hw/board/board_id.h).
  PAL_ROOT* (*VmDriver_AddDevice)(PAL_ROOT* root);
  void* (*VmDriver_CallInitRoutine)(PAL_ROOT* adapter, void* host_adapter_context,
                                    uint32_t board_id);
};
static_assert(sizeof(ts_interface) == 144);

// DllInitialize comes first and DllUnload last; both return 0. TS_InitializeTsInterface fills the
// host's record, whatever was in it.
extern "C" {
__attribute__((visibility("default"))) uint32_t DllInitialize();
__attribute__((visibility("default"))) uint32_t DllUnload();
__attribute__((visibility("default"))) void TS_InitializeTsInterface(ts_interface* record);
}
