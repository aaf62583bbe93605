#include "host/windows/interface.h"

#include "host/windows/calls.h"
#include "src/pal/virtual_pal.h"

namespace host::windows {
namespace {

ts_interface library;

// The host fills a table of its own; the library's gets the bridges to it.
template <class Table>
struct service_table {
  Table of_host;
  Table* of_library;
};
service_table<os_services> os;
service_table<host_services> driver;

template <class Table, class FillEntry>
void find_table(service_table<Table>& found, FillEntry fill_entry) {
  fill_routine tell_address = [](void* table, uint64_t, uint64_t, uint64_t) -> uint64_t {
    return reinterpret_cast<uintptr_t>(table);
  };
  make_callable_by_library(tell_address);
  found = {.of_host = {},
           .of_library = reinterpret_cast<Table*>(fill_entry(tell_address, 0, 0, 0))};
}

// These services take functions of the library.
void translate_callbacks(os_services& table) {
  table.OS_thread_create = [](thread_block* thread, const char* name, thread_entry entry,
                              uintptr_t argument, uint32_t zero1, uint32_t zero2,
                              uint32_t auto_start) {
    make_callable_by_host(entry);
    return os.of_host.OS_thread_create(thread, name, entry, argument, zero1, zero2, auto_start);
  };
  table.OS_timer_create = [](timer_object* timer, const char* name, timer_routine routine,
                             uintptr_t argument, uint32_t initial_ticks, uint32_t reschedule_ticks,
                             uint32_t activate) {
    make_callable_by_host(routine);
    return os.of_host.OS_timer_create(timer, name, routine, argument, initial_ticks,
                                      reschedule_ticks, activate);
  };
  table.OS_dpc_create = [](dpc_object* dpc, dpc_routine routine, uintptr_t context,
                           uintptr_t context2) {
    make_callable_by_host(routine);
    return os.of_host.OS_dpc_create(dpc, routine, context, context2);
  };
  // A va_list is another thing there. Only adapters with drivers of their own would print by this.
  table.OS_debug_vprint = nullptr;
}

os_services* fill_os_services(fill_routine fill, uint64_t a, uint64_t b, uint64_t c) {
  fill(&os.of_host, a, b, c);
  os_services table = os.of_host;
  translate_callbacks(table);
  make_callable_by_library(table);
  return &(*os.of_library = table);
}

uint64_t fill_host_services(fill_routine fill, uint64_t a, uint64_t b, uint64_t c) {
  const uint64_t result = fill(&driver.of_host, a, b, c);
  host_services table = driver.of_host;
  make_callable_by_library(table);
  *driver.of_library = table;
  return result;
}

void* start_adapter(PAL_ROOT* adapter, void* host_context, uint32_t board_id) {
  auto& context = *static_cast<host_adapter_context*>(host_context);
  make_callable_by_library(context.service);
  make_callable_by_library(context.map_registers);
  make_callable_by_library(context.release);
  make_callable_by_library(context.bus_location);
  make_callable_by_library(context.connect);
  make_callable_by_library(context.control);
  return library.VmDriver_CallInitRoutine(adapter, &context, board_id);
}

}  // namespace

void make_usable_by_host(ts_interface& entries) {
  make_callable_by_host(entries);
  library = entries;
  find_table(os, library.fill_os_service_table);
  find_table(driver, library.fill_host_service_table);
  entries.fill_os_service_table = fill_os_services;
  entries.fill_host_service_table = fill_host_services;
  entries.VmDriver_CallInitRoutine = start_adapter;
}

}  // namespace host::windows
