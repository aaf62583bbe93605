// Aborts, resets and I/O freezes of devices. Each records its step in the device's DevState and
// asks the root, which may report the outcome before the call returns. All work with and without
// the stack lock; `path` may be the_active_path; results are pal_status.
#pragma once

#include <cstdint>

#include "src/pal/device_info.h"

struct PALMGR_EVT;  // src/pal/event_task.h
struct PALPhyReq;   // src/resource/preq.h

// A `tag` comes back with the outcome. It names a LUN, or from this value on the whole device.
constexpr uint32_t whole_device_tag = 0x201;

uint32_t PAL_API_AbortTask(uint32_t device, uint32_t path, uint16_t lun, PALPhyReq* request);
uint32_t PAL_API_AbortTaskSet(uint32_t device, uint32_t path, uint32_t tag);
uint32_t PAL_API_ClearTaskSet(uint32_t device, uint32_t path, uint32_t tag);
uint32_t PAL_API_QueryTask(uint32_t device, uint32_t path, PALPhyReq* request, void* context);
uint32_t PAL_API_QueryTaskSet(uint32_t device, uint32_t path, uint32_t tag);

// pal_reset_busy: one is under way already. A root's refusal fails the device, and counts as
// success while it has no requests.
uint32_t PAL_API_ResetDevice(uint32_t device, uint32_t path);
uint32_t PAL_API_DeviceITNexusReset(uint32_t device, uint32_t path);
// Freezes the root's ports for the reset, and thaws them when the root refuses.
uint32_t PAL_API_ResetAllPorts(uint32_t root_index);
// Asks for a new handle in place of one that the root has lost. Leaves the caller's stack lock
// meanwhile. The drive is failed if there is none, and the third time.
uint32_t PAL_API_DeviceHandleSwap(uint32_t device, uint32_t path);
// The PAL_EVENT task fails the device.
void PAL_API_PostDeviceFailEvent(uint32_t device);
// While the system slept, nobody saw a disk that was pulled and plugged in again. So the PAL_EVENT
// task tries those that have failed once more, as a start does; but none that was refused as a
// replacement.
void retry_failed_drives();

// After a sleep: some disk is still starting. The adapters give up those that take too long, so
// whoever waits for this to end doesn't wait for ever.
bool PAL_API_DevicesAreStarting();

// For the heartbeat.
void PAL_API_OneSecTimer();

// How an adapter reports an outcome, or a change that it noticed itself. `status` is one of the
// bits or completions of DevState, or 0 for a device that is well again.
void PAL_API_CompleteDeviceTaskMgmt(uint32_t root_index, uint64_t handle, uint32_t tag,
                                    uint32_t status);

// `reason` is one of the IO_FREEZE_ bits. Unfreezing takes all reasons back.
void PAL_API_DeviceIoFreeze(uint32_t root_index, uint64_t handle, uint32_t reason);
void PAL_API_DeviceIoUnfreeze(uint32_t root_index, uint64_t handle);
// The same for a device that is known by its index.
void unfreeze_device(uint32_t device);

// For the device layer's own use, under the stack lock: a reset of the device begins on this path.
void note_reset_start(uint32_t device, uint32_t path);
// A reset may return the drive to its own setting.
void have_write_cache_checked(uint32_t device);

// An expander goes away for a while, or is back: I/O behind it waits or takes other paths.
void PAL_API_ExpanderRfMode(const PALMGR_EVT& event, uint32_t expander);
// The part of its return that waits for commands.
void set_up_after_rf_mode(uint32_t expander);
