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

struct date_and_time {
  uint16_t year, month, day, hour, minute, second;
};
struct host_adapter_table;  // hal_ostrel/hw/adapter_table.h
struct processor_info;      // hal_ostrel/hw/processor_info.h
struct PAL_ROOT;            // src/pal/pal_root.h

using thread_entry = void (*)(uintptr_t argument);
using timer_routine = void (*)(uintptr_t argument);
using dpc_routine = void (*)(uintptr_t context, uintptr_t a, uintptr_t b);

constexpr uint32_t ticks_per_second = 100;  // of OS_time_get and of every time limit
constexpr uint32_t ticks_per_minute = 60 * ticks_per_second;
constexpr uint32_t ticks_per_hour = 60 * ticks_per_minute;
constexpr uint32_t timestamps_per_second = 100000;  // of OS_timestamp

constexpr int32_t no_time_limit = -1;
constexpr uint32_t host_timed_out = 26;  // the status of a wait that ended by its time limit

// Options of OS_event_flags_get and OS_event_flags_set. A host may treat both waits alike.
constexpr uint32_t event_wait = 2;
constexpr uint32_t event_wait_main = 3;
constexpr uint32_t event_set = 1;

// Kinds of buffer that OS_map_command_buffer finds by a host command's tag.
constexpr uint32_t command_data_buffer = 1;
constexpr uint32_t command_error_buffer = 2;

// SERVICE(result, name, parameters, arguments) and UNUSED(slot), in the order of the table.
//
// "Waits" marks the services that may put their caller to sleep: only threads call those, outside
// the stack lock and every spin lock. docs/embedding.md tells from where the others are called. A
// limit of no_time_limit ticks is none, and with 0 ticks nobody waits. What the stack never calls
// may stay null.
// clang-format off
#define OS_SERVICES(SERVICE, UNUSED) \
  /* The first call of all, once. The result is ignored. */ \
  SERVICE(uint32_t, OS_initialize, (), ()) \
  /* 0, and the block through the second argument, aligned to 8 bytes and with any contents; else \
     the pool has no room. Never waits. The debug command "log malloc" works only if a block's \
     size lies in the 8 bytes before it. */ \
  SERVICE(uint32_t, OS_byte_allocate, \
          (byte_pool* pool, void** block, uint64_t size, uint32_t wait), \
          (pool, block, size, wait)) \
  /* The same pool takes the block back. Not 0: it is none. */ \
  SERVICE(uint32_t, OS_byte_release, (void* block), (block)) \
  /* With `start` null the host finds the memory. Devices need not reach it. */ \
  SERVICE(uint32_t, OS_byte_pool_create, \
          (byte_pool* pool, const char* name, void* start, uint64_t size), \
          (pool, name, start, size)) \
  UNUSED(4) UNUSED(5) UNUSED(6) \
  /* A group of 32 events, named by number. The stack gives the storage. 0 on success, as with \
     all that is created. */ \
  SERVICE(uint32_t, OS_event_flags_create, (event_group* group, const char* name), (group, name)) \
  /* Waits until the event is set, takes it and returns 0; host_timed_out after the time limit. \
     `seen` may stay as it is. Once OS_stop_all_threads was called, it returns within a few ticks, \
     whatever the limit is, with either result. */ \
  SERVICE(uint32_t, OS_event_flags_get, \
          (event_group* group, uint32_t event, uint32_t option, uint32_t* seen, int32_t ticks), \
          (group, event, option, seen, ticks)) \
  /* Wakes one who waits for the event, or the next who comes for it. Set twice, it may count as \
     once. */ \
  SERVICE(uint32_t, OS_event_flags_set, (event_group* group, uint32_t event, uint32_t option), \
          (group, event, option)) \
  /* Operation 0 enters the one lock of the stack, 1 leaves it. It spins, and it nests. */ \
  SERVICE(void, OS_stack_lock_control, (uint32_t operation, void* lock), (operation, lock)) \
  /* 1 unless the calling thread is in the stack lock. */ \
  SERVICE(uint32_t, OS_stack_lock_not_held, (), ()) \
  /* The host may drop all that it made for the stack. */ \
  SERVICE(uint64_t, OS_free_resources, (), ()) \
  /* Waits. */ \
  SERVICE(void, OS_thread_sleep, (uint32_t ticks), (ticks)) \
  /* Ticks since some moment; wraps. */ \
  SERVICE(uint32_t, OS_time_get, (), ()) \
  /* Whatever the host makes of it; the device layer hands it on. */ \
  SERVICE(uint64_t, OS_adapter_passthrough, (uint64_t a, uint64_t b, uint64_t c, uint64_t d), \
          (a, b, c, d)) \
  /* The time of day, for the log. 0 on success. */ \
  SERVICE(uint32_t, OS_get_local_time, (date_and_time* now), (now)) \
  /* Runs the routine in the deferred context, first after `initial_ticks` and then every \
     `reschedule_ticks`, which are the same. It starts by itself, though `activate` is 0; only with \
     0 and 0 ticks it waits for OS_timer_activate. */ \
  SERVICE(uint32_t, OS_timer_create, \
          (timer_object* timer, const char* name, timer_routine routine, uintptr_t argument, \
           uint32_t initial_ticks, uint32_t reschedule_ticks, uint32_t activate), \
          (timer, name, routine, argument, initial_ticks, reschedule_ticks, activate)) \
  /* The routine doesn't begin any more; one that has begun may still run. */ \
  SERVICE(uint32_t, OS_timer_delete, (timer_object* timer), (timer)) \
  /* Keeps the name in the block. Without `auto_start` the thread waits for OS_thread_resume. It \
     ends when `entry` returns. 24 KiB of stack are enough. */ \
  SERVICE(uint32_t, OS_thread_create, \
          (thread_block* thread, const char* name, thread_entry entry, uintptr_t argument, \
           uint32_t zero1, uint32_t zero2, uint32_t auto_start), \
          (thread, name, entry, argument, zero1, zero2, auto_start)) \
  UNUSED(20) UNUSED(21) \
  /* The caller's block; null in the deferred context and for threads that the stack didn't \
     create. */ \
  SERVICE(thread_block*, OS_thread_identify, (), ()) \
  /* The lock, for OS_stack_lock_control. */ \
  SERVICE(void*, OS_stack_lock_handle, (), ()) \
  /* Lets other threads run. */ \
  SERVICE(void, OS_thread_relinquish, (), ()) \
  /* Starts a thread that was created to wait. */ \
  SERVICE(uint32_t, OS_thread_resume, (thread_block* thread), (thread)) \
  /* The threads of the stack shall end: starts those that were created to wait, and ends every \
     wait for an event, those that begin later included. Else the stop never ends. */ \
  SERVICE(void, OS_stop_all_threads, (), ()) \
  /* What ts_forward_interface_call is for. */ \
  SERVICE(uint64_t, OS_interface_passthrough, (uint64_t a, uint64_t b, uint64_t c, uint64_t d), \
          (a, b, c, d)) \
  /* The last call of a thread of the stack before its entry returns. May do nothing. */ \
  SERVICE(void, OS_thread_exit_notify, (), ()) \
  /* These two bracket completions that the stack handles in the deferred context, or as if in \
     it. They nest. */ \
  SERVICE(void, OS_deferred_enter, (), ()) \
  SERVICE(void, OS_deferred_exit, (), ()) \
  /* A queue of small messages; one task receives from it. Both sizes are in bytes. */ \
  SERVICE(uint32_t, OS_queue_create, \
          (queue_object* queue, const char* name, uint32_t message_size, void* storage, \
           uint32_t storage_size), \
          (queue, name, message_size, storage, storage_size)) \
  /* Waits for a message, also after OS_stop_all_threads: a failure here is a lock-up. */ \
  SERVICE(uint32_t, OS_queue_receive, (queue_object* queue, void* message, int32_t ticks), \
          (queue, message, ticks)) \
  /* Never waits. */ \
  SERVICE(uint32_t, OS_queue_send, (queue_object* queue, const void* message, int32_t ticks), \
          (queue, message, ticks)) \
  /* Recursive mutexes, taken only by threads that may wait. */ \
  SERVICE(uint32_t, OS_mutex_create, (mutex_object* mutex, const char* name, uint32_t zero), \
          (mutex, name, zero)) \
  UNUSED(35) \
  SERVICE(uint32_t, OS_mutex_put, (mutex_object* mutex), (mutex)) \
  /* Waits. */ \
  SERVICE(uint32_t, OS_mutex_get, (mutex_object* mutex, int32_t ticks), (mutex, ticks)) \
  UNUSED(38) UNUSED(39) UNUSED(40) \
  /* A routine for the deferred context. */ \
  SERVICE(uint32_t, OS_dpc_create, \
          (dpc_object* dpc, dpc_routine routine, uintptr_t context, uintptr_t context2), \
          (dpc, routine, context, context2)) \
  /* Often from interrupt context: has the routine run soon, with these two values. The routine \
     may queue itself again. Queued twice before it runs, it may run once. One thread of the host \
     can run them all. */ \
  SERVICE(uint32_t, OS_dpc_queue, (dpc_object* dpc, uintptr_t a, uintptr_t b), (dpc, a, b)) \
  UNUSED(43) \
  /* The address by which a device reaches the memory, and back. The first is asked about the \
     host's memory segments, the second also about the data and the lists of host commands; it \
     gives null for what it doesn't know. */ \
  SERVICE(uint64_t, OS_virt_to_phys, (const void* address), (address)) \
  SERVICE(void*, OS_phys_to_virt, (uint64_t address), (address)) \
  UNUSED(46) UNUSED(47) \
  /* The memory of a host command that is in flight, by its tag and the kind of buffer; null if \
     it has none. The data is mapped in one piece, in the order of the command's list: the cache \
     and RAID 5 move what they find here. */ \
  SERVICE(void*, OS_map_command_buffer, (uint64_t tag, uint32_t kind, uint32_t zero), \
          (tag, kind, zero)) \
  /* Starts the timer anew, once. It was created with 0 and 0 ticks. */ \
  SERVICE(uint32_t, OS_timer_activate, (timer_object* timer, uint32_t microseconds), \
          (timer, microseconds)) \
  /* Keeps the processor. */ \
  SERVICE(void, OS_stall_us, (uint32_t microseconds), (microseconds)) \
  /* Counts of 10 microseconds; wraps. */ \
  SERVICE(uint32_t, OS_timestamp, (), ()) \
  /* Like the stack lock, they keep threads and deferred calls off their processor, but not \
     interrupts, whose routines take neither. Nobody waits while he holds one. */ \
  SERVICE(uint32_t, OS_spin_lock_init, (spin_lock* lock), (lock)) \
  SERVICE(void, OS_spin_lock_acquire, (spin_lock* lock), (lock)) \
  SERVICE(void, OS_spin_lock_release, (spin_lock* lock), (lock)) \
  UNUSED(55) \
  /* Text for the host's debug output. The second routine has a format of "%s". */ \
  SERVICE(void, OS_debug_vprint, (uint32_t level, const char* format, va_list arguments), \
          (level, format, arguments)) \
  UNUSED(57) \
  SERVICE(void, OS_debug_print, (const char* format, const char* text), (format, text)) \
  /* Atomic in all contexts, with full order. These three return the new value, the two exchanges \
     the old one. */ \
  SERVICE(uint32_t, OS_atomic_increment, (volatile uint32_t* word), (word)) \
  SERVICE(uint32_t, OS_atomic_decrement, (volatile uint32_t* word), (word)) \
  SERVICE(uint32_t, OS_atomic_add, (volatile uint32_t* word, uint32_t addend), (word, addend)) \
  SERVICE(uint32_t, OS_atomic_exchange, (volatile uint32_t* word, uint32_t value), (word, value)) \
  UNUSED(63) \
  SERVICE(uint32_t, OS_atomic_compare_exchange, \
          (volatile uint32_t* word, uint32_t exchange, uint32_t comparand), \
          (word, exchange, comparand)) \
  UNUSED(65) UNUSED(66) UNUSED(67) UNUSED(68) UNUSED(69) UNUSED(70) \
  /* From 0. */ \
  SERVICE(uint32_t, OS_current_processor, (), ()) \
  UNUSED(72) \
  /* Fills the record. */ \
  SERVICE(void, OS_get_processor_info, (processor_info* info), (info))

#define HOST_SERVICES(SERVICE, UNUSED) \
  /* Early in the start, on a thread of the stack: the host adds its AHCI controllers to the root \
     (VmDriver_AddDevice). */ \
  SERVICE(uint32_t, HOST_register_pal_root, (PAL_ROOT* root, uint32_t zero), (root, zero)) \
  /* Fills the record, also while the stack runs. */ \
  SERVICE(uint32_t, HOST_get_adapter_table, (host_adapter_table* table), (table)) \
  UNUSED(2) \
  /* The command with this tag has ended. In any context, also within SubmitCissRequest. Bit 1 of \
     the tag: the error buffer was written. The context is the adapter's in the host_adapter_table, \
     and 0 before ts_start has asked for that. */ \
  SERVICE(void, HOST_complete_command, (void* adapter_context, uint32_t tag), \
          (adapter_context, tag)) \
  /* Not 0: HOST_get_platform_record will work. */ \
  SERVICE(uint32_t, HOST_platform_info_ready, (), ()) \
  /* Comes before the first HOST_get_platform_record. */ \
  SERVICE(void, HOST_platform_info_prepare, (), ()) \
  /* The host brings the option ROM's data from this address to the start of memory segment 0. Not \
     0 on success, which is only logged. */ \
  SERVICE(uint32_t, HOST_map_orom_region, (uint64_t address), (address)) \
  /* The structure of type 0 or 1 of the system's own description, cut to `length` bytes. Not 0 \
     on success. */ \
  SERVICE(uint32_t, HOST_get_platform_record, (uint32_t type, void* buffer, uint32_t* length), \
          (type, buffer, length)) \
  /* Adapters that came since the last call; the start waits for them. */ \
  SERVICE(uint32_t, HOST_new_adapter_count, (), ()) \
  /* The host should look for its units again: some have appeared by themselves, since their disks \
     came after the start. What the host has changed by a command isn't told. */ \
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
