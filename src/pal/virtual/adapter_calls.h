// How a virtual adapter's driver and the stack call each other, besides the operations of PAL_ROOT.
//
// The stack lock comes before any lock of a driver, and the up-calls that reach the device table or
// finish a request take it: make them without a lock of your own. Each may come back into the
// driver with new requests before it returns.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct PAL_DEVICE_DESCRIPTOR;  // src/pal/devices/descriptor.h
struct PAL_ROOT;               // src/pal/pal_root.h
struct PALMGR_EVT;             // src/pal/event_task.h
struct PALPhyReq;              // src/resource/preq.h
struct controller_phy_status;  // src/pal/devices/phys.h
struct format_argument;        // src/cli/print/format.h
struct preq_struct;            // src/resource/preq.h

// From the adapter into the stack. Handles are the stack's, as make_handle gave them.
struct adapter_up_calls {
  // During a scan. The device's index, or device_not_found when it was dropped.
  uint32_t (*add_device)(PAL_DEVICE_DESCRIPTOR& device);
  // From any thread, also from within SubmitRequest.
  void (*complete_request)(PAL_ROOT* adapter, PALPhyReq* request);
  // An arrival takes its handle from its descriptor.
  void (*post_event)(PALMGR_EVT& event);
  // Also stores it in the descriptor, whose PALRootPtr it changes from the adapter to the root. 0:
  // no memory. The root's RemoveHandle releases it.
  uint64_t (*make_handle)(PAL_DEVICE_DESCRIPTOR& device, uint64_t local_handle);
  void (*start_device_task)(PAL_ROOT* adapter, uint64_t handle);
  uint32_t (*device_index)(uint64_t local_handle);
  void (*expander_phy_status)();
  void (*complete_device_task_management)();
  void (*set_register_window)();
  void (*complete_task_management)(uint32_t root_index, uint64_t handle, uint32_t tag,
                                   uint32_t status);
  uint32_t (*debug_print)(uint32_t level, const char* format, const format_argument* arguments,
                          uint32_t count);
  void (*enter_stack_lock)();
  void (*leave_stack_lock)();
  uint32_t (*stack_lock_held)();
  void (*host_print)(uint32_t level, const char* format, ...);
  void (*stall)(uint32_t microseconds);
  void (*controller_phy_changed)(uint32_t root_index, const controller_phy_status& status);
  uint32_t (*create_timer)(timer_object** timer, const char* name, timer_routine routine,
                           uintptr_t argument, uint32_t initial_microseconds,
                           uint32_t period_milliseconds, uint32_t activate);
  uint32_t (*activate_timer)(timer_object* timer, uint32_t microseconds);
  void* (*map_request_buffer)(const preq_struct& request);
  void (*spare)();
  uint64_t (*host_service_15)(uint64_t a, uint64_t b, uint64_t c, uint64_t d);
  uint32_t (*current_task)();
  uint32_t (*signal_task)(uint32_t task);
  uint32_t (*wait_for_signal)(uint32_t task);
  uint32_t (*delete_timer)(timer_object* timer);
  uint32_t (*host_adapter_info)(uint8_t (&information)[16]);
};
static_assert(sizeof(adapter_up_calls) == 27 * 8);

// From the stack into the adapter; its driver fills them.
struct adapter_call_ins {
  void (*clean_up)(PAL_ROOT* adapter);
  void (*disable)(PAL_ROOT* adapter);
  void (*enable)(PAL_ROOT* adapter);
  // 0: complete_task_management was told that the reset is done.
  uint32_t (*reset_target)(PAL_ROOT* adapter, uint64_t local_handle);
  // Nonzero when the interrupt was this adapter's.
  uint32_t (*interrupt)(PAL_ROOT* adapter, uint64_t message);
  // Some device isn't ready yet, and has time left for it.
  bool (*devices_are_starting)(PAL_ROOT* adapter);
};
static_assert(sizeof(adapter_call_ins) == 6 * 8);
