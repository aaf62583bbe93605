#include "src/pal/ahci/state.h"

namespace {

// Written only by set-up and clean-up.
constinit std::atomic<AhciPalState*> states[ahci_adapter_limit];
constinit std::atomic<uint32_t> users;  // of any of them

}  // namespace

void complete_requests(finished_requests& requests) {
  while (PALPhyReq* const request = requests.pop_front())
    request->PALRootPtr->vcallout.complete_request(request->PALRootPtr, request);
}

state_in_use::state_in_use(const PAL_ROOT* adapter) {
  users++;
  state_ = static_cast<AhciPalState*>(__atomic_load_n(&adapter->PALDataBuffer, __ATOMIC_SEQ_CST));
}

state_in_use::state_in_use(uintptr_t controller_index) {
  users++;
  state_ = states[controller_index];
}

state_in_use::~state_in_use() { users--; }

bool publish_state(AhciPalState& state) {
  if (states[state.controller_index]) return false;
  states[state.controller_index] = &state;
  write_interlocked<void*>(state.adapter->PALDataBuffer, &state);
  return true;
}

void withdraw_state(AhciPalState& state) {
  states[state.controller_index] = nullptr;
  __atomic_store_n(&state.adapter->PALDataBuffer, nullptr, __ATOMIC_SEQ_CST);
  // In this order: an interrupt routine queues the DPC, and the DPC ends with the release of the
  // lock.
  while (users != 0 || state.dpc_running) sleep_ticks(1);
  spin_guard last_holder_has_left(state.lock);
}
