// The services that the host gives the stack: two tables of function pointers, filled by the host
// before it starts the stack, and a plain function for each service that the stack calls.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// Storage that the stack provides and the host uses as it likes.
struct event_group {
  uint64_t host[4];
};
struct timer_object {
  uint64_t host[4];
};
struct queue_object {
  uint64_t host[4];
};
struct mutex_object {
  uint64_t host[4];
};
struct dpc_object {
  uint64_t host[3];
};
struct spin_lock {
  uint64_t host[2];
};
struct byte_pool {
  uint64_t host[4];
};
struct thread_block {
  uint64_t host[4];
  char name[16];
};
static_assert(sizeof(thread_block) == 48 && offsetof(thread_block, name) == 32);

struct local_time {
  uint16_t year, month, day, hour, minute, second;
};
struct host_adapter_table;  // hal_ostrel/hw/adapter_table.h
struct processor_info;      // hal_ostrel/hw/processor_info.h
struct PAL_ROOT;            // src/pal/pal_root.h

using thread_entry = void (*)(uintptr_t argument);
using timer_routine = void (*)(uintptr_t argument);
using dpc_routine = void (*)(uintptr_t context, uintptr_t a, uintptr_t b);

constexpr uint32_t ticks_per_second = 100;          // of OS_time_get and of every time limit
constexpr uint32_t timestamps_per_second = 100000;  // of OS_timestamp

constexpr int32_t no_time_limit = -1;
constexpr uint32_t host_timed_out = 26;  // the status of a wait that ended by its time limit

// Options of OS_event_flags_get and OS_event_flags_set.
constexpr uint32_t event_wait = 2;
constexpr uint32_t event_wait_main = 3;
constexpr uint32_t event_set = 1;

// Kinds of buffer that OS_map_command_buffer finds by a host command's tag.
constexpr uint32_t command_data_buffer = 1;
constexpr uint32_t command_error_buffer = 2;

// SERVICE(result, name, parameters, arguments) and UNUSED(slot), in the order of the table.
// clang-format off
#define OS_SERVICES(SERVICE, UNUSED) \
  SERVICE(uint32_t, OS_initialize, (), ()) \
  SERVICE(uint32_t, OS_byte_allocate, \
          (byte_pool* pool, void** block, uint64_t size, uint32_t wait), \
          (pool, block, size, wait)) \
  SERVICE(uint32_t, OS_byte_release, (void* block), (block)) \
  SERVICE(uint32_t, OS_byte_pool_create, \
          (byte_pool* pool, const char* name, void* start, uint64_t size), \
          (pool, name, start, size)) \
  UNUSED(4) UNUSED(5) UNUSED(6) \
  SERVICE(uint32_t, OS_event_flags_create, (event_group* group, const char* name), (group, name)) \
  SERVICE(uint32_t, OS_event_flags_get, \
          (event_group* group, uint32_t event, uint32_t option, uint32_t* seen, int32_t ticks), \
          (group, event, option, seen, ticks)) \
  SERVICE(uint32_t, OS_event_flags_set, (event_group* group, uint32_t event, uint32_t option), \
          (group, event, option)) \
  SERVICE(void, OS_stack_lock_control, (uint32_t operation, void* lock), (operation, lock)) \
  SERVICE(uint32_t, OS_stack_lock_not_held, (), ()) \
  SERVICE(uint64_t, OS_free_resources, (), ()) \
  SERVICE(void, OS_thread_sleep, (uint32_t ticks), (ticks)) \
  SERVICE(uint32_t, OS_time_get, (), ()) \
  SERVICE(uint64_t, OS_adapter_passthrough, (uint64_t a, uint64_t b, uint64_t c, uint64_t d), \
          (a, b, c, d)) \
  SERVICE(uint32_t, OS_get_local_time, (local_time* now), (now)) \
  SERVICE(uint32_t, OS_timer_create, \
          (timer_object* timer, const char* name, timer_routine routine, uintptr_t argument, \
           uint32_t initial_ticks, uint32_t reschedule_ticks, uint32_t activate), \
          (timer, name, routine, argument, initial_ticks, reschedule_ticks, activate)) \
  SERVICE(uint32_t, OS_timer_delete, (timer_object* timer), (timer)) \
  SERVICE(uint32_t, OS_thread_create, \
          (thread_block* thread, const char* name, thread_entry entry, uintptr_t argument, \
           uint32_t zero1, uint32_t zero2, uint32_t auto_start), \
          (thread, name, entry, argument, zero1, zero2, auto_start)) \
  UNUSED(20) UNUSED(21) \
  SERVICE(thread_block*, OS_thread_identify, (), ()) \
  SERVICE(void*, OS_stack_lock_handle, (), ()) \
  SERVICE(void, OS_thread_relinquish, (), ()) \
  SERVICE(uint32_t, OS_thread_resume, (thread_block* thread), (thread)) \
  SERVICE(void, OS_stop_all_threads, (), ()) \
  SERVICE(uint64_t, OS_interface_passthrough, (uint64_t a, uint64_t b, uint64_t c, uint64_t d), \
          (a, b, c, d)) \
  SERVICE(void, OS_thread_exit_notify, (), ()) \
  SERVICE(void, OS_deferred_enter, (), ()) \
  SERVICE(void, OS_deferred_exit, (), ()) \
  SERVICE(uint32_t, OS_queue_create, \
          (queue_object* queue, const char* name, uint32_t message_size, void* storage, \
           uint32_t storage_size), \
          (queue, name, message_size, storage, storage_size)) \
  SERVICE(uint32_t, OS_queue_receive, (queue_object* queue, void* message, int32_t ticks), \
          (queue, message, ticks)) \
  SERVICE(uint32_t, OS_queue_send, (queue_object* queue, const void* message, int32_t ticks), \
          (queue, message, ticks)) \
  SERVICE(uint32_t, OS_mutex_create, (mutex_object* mutex, const char* name, uint32_t zero), \
          (mutex, name, zero)) \
  UNUSED(35) \
  SERVICE(uint32_t, OS_mutex_put, (mutex_object* mutex), (mutex)) \
  SERVICE(uint32_t, OS_mutex_get, (mutex_object* mutex, int32_t ticks), (mutex, ticks)) \
  UNUSED(38) UNUSED(39) UNUSED(40) \
  SERVICE(uint32_t, OS_dpc_create, \
          (dpc_object* dpc, dpc_routine routine, uintptr_t context, uintptr_t context2), \
          (dpc, routine, context, context2)) \
  SERVICE(uint32_t, OS_dpc_queue, (dpc_object* dpc, uintptr_t a, uintptr_t b), (dpc, a, b)) \
  UNUSED(43) \
  SERVICE(uint64_t, OS_virt_to_phys, (const void* address), (address)) \
  SERVICE(void*, OS_phys_to_virt, (uint64_t address), (address)) \
  UNUSED(46) UNUSED(47) \
  SERVICE(void*, OS_map_command_buffer, (uint64_t tag, uint32_t kind, uint32_t zero), \
          (tag, kind, zero)) \
  SERVICE(uint32_t, OS_timer_activate, (timer_object* timer, uint32_t microseconds), \
          (timer, microseconds)) \
  SERVICE(void, OS_stall_us, (uint32_t microseconds), (microseconds)) \
  SERVICE(uint32_t, OS_timestamp, (), ()) \
  SERVICE(uint32_t, OS_spin_lock_init, (spin_lock* lock), (lock)) \
  SERVICE(void, OS_spin_lock_acquire, (spin_lock* lock), (lock)) \
  SERVICE(void, OS_spin_lock_release, (spin_lock* lock), (lock)) \
  UNUSED(55) \
  SERVICE(void, OS_debug_vprint, (uint32_t level, const char* format, va_list arguments), \
          (level, format, arguments)) \
  UNUSED(57) \
  SERVICE(void, OS_debug_print, (const char* format, const char* text), (format, text)) \
  SERVICE(uint32_t, OS_atomic_increment, (volatile uint32_t* word), (word)) \
  SERVICE(uint32_t, OS_atomic_decrement, (volatile uint32_t* word), (word)) \
  SERVICE(uint32_t, OS_atomic_add, (volatile uint32_t* word, uint32_t addend), (word, addend)) \
  SERVICE(uint32_t, OS_atomic_exchange, (volatile uint32_t* word, uint32_t value), (word, value)) \
  UNUSED(63) \
  SERVICE(uint32_t, OS_atomic_compare_exchange, \
          (volatile uint32_t* word, uint32_t exchange, uint32_t comparand), \
          (word, exchange, comparand)) \
  UNUSED(65) UNUSED(66) UNUSED(67) UNUSED(68) UNUSED(69) UNUSED(70) \
  SERVICE(uint32_t, OS_current_processor, (), ()) \
  UNUSED(72) \
  SERVICE(void, OS_get_processor_info, (processor_info* info), (info))

#define HOST_SERVICES(SERVICE, UNUSED) \
  SERVICE(uint32_t, HOST_register_pal_root, (PAL_ROOT* root, uint32_t zero), (root, zero)) \
  SERVICE(uint32_t, HOST_get_adapter_table, (host_adapter_table* table), (table)) \
  UNUSED(2) \
  SERVICE(void, HOST_complete_command, (void* adapter_context, uint32_t tag), \
          (adapter_context, tag)) \
  SERVICE(uint32_t, HOST_platform_info_ready, (), ()) \
  SERVICE(void, HOST_platform_info_prepare, (), ()) \
  SERVICE(uint32_t, HOST_map_orom_region, (uint64_t address), (address)) \
  SERVICE(uint32_t, HOST_get_platform_record, (uint32_t type, void* buffer, uint32_t* length), \
          (type, buffer, length)) \
  SERVICE(uint32_t, HOST_new_adapter_count, (), ()) \
  SERVICE(void, HOST_trigger_rescan, (), ())
// clang-format on

#define SERVICE_SLOT(result, name, parameters, arguments) result(*name) parameters;
#define UNUSED_SLOT(number) void* unused_##number;
struct os_services {
  OS_SERVICES(SERVICE_SLOT, UNUSED_SLOT)
};
struct host_services {
  HOST_SERVICES(SERVICE_SLOT, UNUSED_SLOT)
};
#undef SERVICE_SLOT
#undef UNUSED_SLOT
static_assert(sizeof(os_services) == 74 * 8);
static_assert(sizeof(host_services) == 10 * 8);
static_assert(offsetof(os_services, OS_debug_print) == 58 * 8);
static_assert(offsetof(os_services, OS_get_processor_info) == 73 * 8);

extern os_services os_service_table;
extern host_services host_service_table;

#define CALL_OS(result, name, parameters, arguments) \
  inline result name parameters { return os_service_table.name arguments; }
#define CALL_HOST(result, name, parameters, arguments) \
  inline result name parameters { return host_service_table.name arguments; }
#define NO_CALL(number)
OS_SERVICES(CALL_OS, NO_CALL)
HOST_SERVICES(CALL_HOST, NO_CALL)
#undef CALL_OS
#undef CALL_HOST
#undef NO_CALL
#undef OS_SERVICES
#undef HOST_SERVICES
