#include "src/pal/ahci/issue.h"

#include <utility>

#include "src/base/set_bits.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/ahci/devices.h"
#include "src/pal/ahci/port.h"
#include "src/pal/ahci/recovery.h"
#include "src/pal/ahci/sat/responses.h"
#include "src/pal/ahci/sat/status.h"
#include "src/pal/ahci/sat/translate.h"
#include "src/tasks/runtime/lockup.h"

using namespace hba;

namespace {

// Submission

AhciPort* port_of_drive(AhciPalState& state, uint32_t drive) {
  if (drive >= state.drive_port_map.size()) return nullptr;
  AhciPort& port = state.port(state.drive_port_map[drive]);
  return port.implemented ? &port : nullptr;
}

// A request for a device that has gone must never reach the one that took its place.
bool device_is_there(const AhciPort& port, const preq_struct& request) {
  return port.reported && port.local_handle == request.PALPhyReq.Handle;
}

AhciSlot* allocate_slot(AhciPort& port) {
  const uint32_t free =
      port.state->slots & port.device.usable_slots & ~(port.pending_mask | port.active_mask);
  if (!free) return nullptr;
  port.last_slot = static_cast<uint8_t>(first_bit_from(port.last_slot + 1u, free));
  return &port.slot(port.last_slot);
}

// False when the request has its status already.
bool AhciIssueCommand(AhciPalState& state, preq_struct& request) {
  AhciPort* const port = port_of_drive(state, request.actual_drive);
  if (!port || !device_is_there(*port, request)) {
    if (port) debug_printf(0, "Device %s just disappeared.\n", port->name);
    set_failed(request, SMGR_ERR_SEL_TMO);
    return false;
  }
  AhciSlot* const slot = allocate_slot(*port);
  if (!slot) {
    debug_printf(0, "Ran out of AHCI command slots.\n");
    set_failed(request, SMGR_ERR_COMPLETION, scsi_task_set_full);
    return false;
  }
  if (!build_first_command(*port, request, *slot)) return false;

  REQUIRE_IN_TESTS(!slot->request, LOCKUP_REQ_ALREADY_OUTSTANDING);
  slot->request = &request;
  state.outstanding++;
  port->pending_mask |= bit(slot->number);
  AhciStartPort(*port);
  return true;
}

// The hand-over

inline void write_header(AhciPort& port, const AhciSlot& slot) {
  constexpr uint16_t fis_length = sizeof(ata::command_fis) / 4;
  port.command_list->header[slot.number] = {
      .flags = static_cast<uint16_t>(fis_length | slot.header_flags),
      .prd_count = slot.prd_count,
      .bytes_moved = 0,
      .table = slot.table_address};
}

[[gnu::noinline]] void issue_alone(AhciPort& port, const AhciSlot& slot) {
  write_header(port, slot);
  // Whatever is found there afterwards is the answer to this command.
  port.received->answer = port.received->pio_setup = {};
  port.write(PxCI, bit(slot.number));
}

void activate(AhciPort& port, const AhciSlot& slot) {
  REQUIRE_IN_TESTS(port.engine == port_state::running && port.pending_mask & bit(slot.number),
                   LOCKUP_REQ_INVALID_INTERNAL);
  port.pending_mask &= ~bit(slot.number);
  port.active_mask |= bit(slot.number);
  port.runs_alone = !slot.queued;
  port.next_to_issue = (slot.number + 1) % slot_count;
}

[[gnu::noinline]] void issue_recovery_command(AhciPort& port) {
  if (std::exchange(port.recovery_issued, true)) return;
  build_recovery_command(port, port.recovery_slot);
  issue_alone(port, port.recovery_slot);
}

// The interrupt

void serve_completions(AhciPort& port) {
  if (port.engine != port_state::running) return;
  if (port.recovery_issued) return continue_recovery(port);
  AhciProcessCompletions(port);
  if (port.pending_mask) AhciIssuePending(port);
}

// Returns what the port has reported.
uint32_t AhciProcessPortInterrupt(AhciPort& port) {
  // Cleared first: what happens from here on interrupts again.
  const uint32_t status = port.read(PxIS);
  port.write(PxIS, status);
  if (status & (fatal_interrupts | OFS | PCS))
    AhciHandleError(port, status);
  else if (status & completion_interrupts)
    serve_completions(port);
  return port.hides_link_changes() ? status & ~plug_interrupts : status;
}

void serve_ports(AhciPalState& state, uint32_t ports) {
  with_adapter_lock(state, [&] {
    if (!state.enabled) return;
    for (const uint32_t number : set_bits(ports & (bit(ahci_port_limit) - 1))) {
      AhciPort& port = state.port(number);
      const uint32_t status = port.implemented ? AhciProcessPortInterrupt(port) : 0;
      if (status & plug_interrupts || port.recovery == port_recovery::replace_device)
        AhciHotRemoveDevice(port, status);
    }
    state.write(IS, ports);
  });
}

}  // namespace

uint32_t AhciSubmitRequest(PAL_ROOT* adapter, PALPhyReq* platform_request) {
  preq_struct& request = *platform_request->UserCmdPtr;
  if (const state_in_use state(adapter); state) {
    spin_guard guard(state->lock);
    if (AhciIssueCommand(*state, request)) return 0;
  } else {
    set_failed(request, SMGR_ERR_SEL_TMO);
  }
  adapter->vcallout.complete_request(adapter, platform_request);
  return 0;
}

// A drive aborts its whole queue when it sees a mix, so a command that isn't queued runs alone. The
// search stops at it until the queue has drained: nothing overtakes it for long.
void AhciIssuePending(AhciPort& port) {
  if (port.engine != port_state::running || port.link_lost) return;
  if (port.recovery != port_recovery::none) return issue_recovery_command(port);
  if (port.active_mask && port.runs_alone) return;

  if (!port.active_mask) port.silent_since = OS_timestamp();
  uint32_t queued = 0;
  while (port.pending_mask) {
    const AhciSlot& slot = port.slot(first_bit_from(port.next_to_issue, port.pending_mask));
    if (!slot.queued) {
      port.next_to_issue = slot.number;
      if (port.active_mask) break;
      activate(port, slot);
      return issue_alone(port, slot);
    }
    activate(port, slot);
    write_header(port, slot);
    queued |= bit(slot.number);
  }
  if (!queued) return;
  port.write(PxSACT, queued);
  port.write(PxCI, queued);
}

void AhciProcessCompletions(AhciPort& port) {
  const uint32_t unfinished = port.read(PxCI) | port.read(PxSACT);
  const uint32_t ended = port.active_mask & ~unfinished;
  if (!ended) return;
  const uint32_t now = OS_timestamp();
  const uint32_t tried_for = now - std::exchange(port.silent_since, now);
  for (const uint32_t number : set_bits(ended)) {
    AhciSlot& slot = port.slot(number);
    slot.request->tried_for = tried_for;
    deliver_staged_data(port, slot);
    if (slot.step != slot_step::piece) {
      AhciCompleteSlot(port, slot);
    } else if (build_next_command(port, slot)) {
      port.active_mask &= ~bit(slot.number);
      port.pending_mask |= bit(slot.number);
      continue;
    }
    finish_slot(port, slot);
  }
}

uint32_t AhciIsr(PAL_ROOT* adapter, uint64_t) {
  const state_in_use state(adapter);
  const uint32_t status = state && state->enabled ? state->read(IS) : 0;
  if (status == 0) return 0;
  state->write(GHC, AE);
  // The line is shared: another adapter's interrupt may bring us here while the DPC is at work.
  if (!state->dpc_running.exchange(true)) OS_dpc_queue(state->dpc, status, 0);
  return 1;
}

void AhciDpc(uintptr_t record, uintptr_t status, uintptr_t pass) {
  constexpr uintptr_t most_passes = 100;
  AhciPalState& state = *reinterpret_cast<ahci_dpc_record*>(record)->state;
  serve_ports(state, static_cast<uint32_t>(status));

  const uint32_t more = state.enabled ? state.read(IS) : 0;
  if (more != 0 && pass < most_passes) return void(OS_dpc_queue(state.dpc, more, pass + 1));
  spin_guard guard(state.lock);
  state.dpc_running = false;
  if (state.enabled) state.write(GHC, AE | IE);
}
