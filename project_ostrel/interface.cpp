#include "project_ostrel/interface.h"

#include "hal_ostrel/hw/hal_interrupts.h"
#include "project_ostrel/start.h"
#include "src/pal/virtual_pal.h"
#include "src/tasks/intake/submit.h"

os_services os_service_table;
host_services host_service_table;

namespace {

uint64_t ts_forward_interface_call(uint64_t a, uint64_t b, uint64_t c, uint64_t d) {
  return OS_interface_passthrough(a, b, c, d);
}

os_services* fill_os_service_table(fill_routine fill, uint64_t a, uint64_t b, uint64_t c) {
  fill(&os_service_table, a, b, c);
  return &os_service_table;
}

uint64_t fill_host_service_table(fill_routine fill, uint64_t a, uint64_t b, uint64_t c) {
  return fill(&host_service_table, a, b, c);
}

}  // namespace

// Each export clears one table: loading the operating system's, unloading the host driver's.
uint32_t DllInitialize() {
  os_service_table = {};
  return 0;
}

uint32_t DllUnload() {
  host_service_table = {};
  return 0;
}

void TS_InitializeTsInterface(ts_interface* record) {
  *record = {
      .ts_start = ts_start,
      .SubmitCissRequest = SubmitCissRequest,
      .wait_for_ts_start = wait_for_ts_start,
      .wait_for_ts_init = wait_for_ts_init,
      .ts_is_started = ts_is_started,
      .ts_is_init_done = ts_is_init_done,
      .init_cache_controller = init_cache_controller,
      .ts_forward_interface_call = ts_forward_interface_call,
      .free_os_resources = free_os_resources,
      .ts_resume_after_flush = ts_resume_after_flush,
      .ts_get_cfg_table = ts_get_cfg_table,
      .hal_msix_interrupt = hal_msix_interrupt,
      .hal_line_interrupt = hal_line_interrupt,
      .PAL_API_Interrupt = PAL_API_Interrupt,
      .fill_os_service_table = fill_os_service_table,
      .fill_host_service_table = fill_host_service_table,
      .VmDriver_AddDevice = VmDriver_AddDevice,
      .VmDriver_CallInitRoutine = VmDriver_CallInitRoutine,
  };
}
