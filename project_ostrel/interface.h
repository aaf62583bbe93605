// What the library exports: three functions, and a record of 18 entry points for the host.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct CommandList_struct;  // src/tasks/intake/command_list.h

using fill_routine = uint64_t (*)(void* table, uint64_t a, uint64_t b, uint64_t c);

struct ts_interface {
  void (*ts_start)();
  void (*SubmitCissRequest)(CommandList_struct* command, uint64_t ignored, uint64_t completion1,
                            uint64_t completion2);
  void (*wait_for_ts_start)();
  void (*wait_for_ts_init)();
  uint8_t (*ts_is_started)();
  uint8_t (*ts_is_init_done)();
  void (*init_cache_controller)(uint8_t rac);
  uint64_t (*ts_forward_interface_call)(uint64_t a, uint64_t b, uint64_t c, uint64_t d);
  uint64_t (*free_os_resources)(uint64_t, uint64_t, uint64_t, uint64_t);
  void (*ts_resume_after_flush)();
  void (*ts_get_cfg_table)(void* buffer, uint32_t length);
  uint32_t (*hal_msix_interrupt)(void* host_context, uint64_t a, uint64_t b, uint64_t c);
  uint32_t (*hal_line_interrupt)(void* host_context, uint64_t a, uint64_t b, uint64_t c);
  uint32_t (*PAL_API_Interrupt)(uint32_t root_index, uint64_t message, uint64_t b, uint64_t c);
  os_services* (*fill_os_service_table)(fill_routine fill, uint64_t a, uint64_t b, uint64_t c);
  uint64_t (*fill_host_service_table)(fill_routine fill, uint64_t a, uint64_t b, uint64_t c);
  PAL_ROOT* (*VmDriver_AddDevice)(PAL_ROOT* root);
  void* (*VmDriver_CallInitRoutine)(PAL_ROOT* adapter, void* host_adapter_context,
                                    uint32_t board_id);
};
static_assert(sizeof(ts_interface) == 144);

extern "C" {
__attribute__((visibility("default"))) uint32_t DllInitialize();
__attribute__((visibility("default"))) uint32_t DllUnload();
__attribute__((visibility("default"))) void TS_InitializeTsInterface(ts_interface* record);
}
