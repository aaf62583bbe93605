// The road of a request through a port: into a slot, to the adapter, and back by an interrupt.
#pragma once

#include "src/pal/ahci/state.h"
#include "src/tasks/runtime/lockup.h"

// Always 0: the request's completion tells of every failure, and may come before this returns.
uint32_t AhciSubmitRequest(PAL_ROOT* adapter, PALPhyReq* request);
// 1 when the adapter has interrupted. It then stays masked until the DPC has served it.
uint32_t AhciIsr(PAL_ROOT* adapter, uint64_t message);
void AhciDpc(uintptr_t record, uintptr_t status, uintptr_t pass);

// Hands the adapter as many of the pending commands as may run together, if the port runs.
void AhciIssuePending(AhciPort& port);
// For a port that runs: takes what the adapter has finished out of the port's slots.
void AhciProcessCompletions(AhciPort& port);
// The slot's request has its status: the slot is free, and the request among the finished.
[[gnu::always_inline]] inline void finish_slot(AhciPort& port, AhciSlot& slot,
                                               finished_requests& finished) {
  const uint32_t others = ~hba::bit(slot.number);
  REQUIRE_IN_TESTS((port.active_mask ^ port.pending_mask) & ~others && slot.request &&
                       port.state->outstanding != 0,
                   LOCKUP_REQ_NOT_OUTSTANDING);
  port.active_mask &= others;
  port.pending_mask &= others;
  port.state->outstanding--;
  finished.push_back(std::exchange(slot.request, nullptr)->PALPhyReq);
}
[[gnu::always_inline]] inline void finish_slot(AhciPort& port, AhciSlot& slot) {
  finish_slot(port, slot, port.state->finished);
}
