// The virtual root's list of adapters, and the handles by which the stack names their devices.
#pragma once

#include <cstdint>

#include "project_ostrel/locks.h"
#include "src/pal/pal_root.h"

constexpr const char* virtual_driver_name = "Orvolet";

struct PAL_VM_HANDLE {
  PAL_ROOT* adapter;
  uint64_t local_handle;
  uint64_t reserved;
  VM_TASK* task;  // null: none
};
// Null for a handle that names no device.
PAL_VM_HANDLE* vm_handle_of(uint64_t handle);

// The list changes under the stack lock; interrupts and the root's operations walk it without.
inline PAL_ROOT* first_adapter(const PAL_ROOT& root) {
  return read_interlocked(root.ProtocolRootPtr);
}
inline PAL_ROOT* next_adapter(const PAL_ROOT& adapter) { return read_interlocked(adapter.pNext); }

// Frees the record. The adapter that followed it, or null.
PAL_ROOT* RemoveVirtualPal(PAL_ROOT* adapter);
// Returns when no interrupt or timer can be using what was taken out of its reach before the call.
void await_adapter_walks();

// Completes a request whose root and handle are the stack's again, no longer the adapter's.
// Completions of one device never nest.
void complete_in_turn(PALPhyReq& request);
