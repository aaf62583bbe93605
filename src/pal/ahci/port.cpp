#include "src/pal/ahci/port.h"

#include "hal_ostrel/hw/adapter_table.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/ahci/issue.h"
#include "src/pal/ahci/recovery.h"
#include "src/resource/request_status.h"

using namespace hba;

namespace {

constexpr uint8_t not_ready = ata::BSY | ata::DRQ;

// An adapter may take 500 ms to stop an engine.
bool wait_until_clear(const AhciPort& port, uint32_t command_bits) {
  constexpr uint32_t reads = 10'000, microseconds_between = 50;
  for (uint32_t i = 0; i < reads; i++) {
    if (!(port.read(PxCMD) & command_bits)) return true;
    OS_stall_us(microseconds_between);
  }
  return false;
}

void stop_receiving(AhciPort& port) {
  port.clear(PxCMD, FRE);
  wait_until_clear(port, FR);
}

// What tells of a device that came or went stays for the interrupt to find.
void clear_errors(AhciPort& port) {
  port.write(PxSERR, ~(DIAG_N | DIAG_X));
  port.write(PxIS, all_bits);
}

void clear_all_status(AhciPort& port) {
  port.write(PxSERR, all_bits);
  port.write(PxIS, all_bits);
  port.state->write(IS, bit(port.number));
}

void write_address(AhciPort& port, port_register low, port_register high, const void* memory) {
  const uint64_t address = OS_virt_to_phys(memory);
  port.write(low, static_cast<uint32_t>(address));
  port.write(high, static_cast<uint32_t>(address >> 32));
}

// Before the first scan, devices are left to it.
bool awaits_arrival(const AhciPort& port) { return port.state->scanned && !port.reported; }

// In the other start modes the platform's firmware has done it.
bool must_spin_up(const AhciPort& port) {
  return hal_host_adapter_table.host_start_option_flags & start_option_vendor &&
         port.state->read(CAP) & SSS;
}

void spin_up(AhciPort& port) {
  constexpr uint32_t most_steps = 100, step_microseconds = 10'000;
  debug_printf(0, "Spinning up drive %s...\n", port.name);
  port.set(PxCMD, SUD);
  uint32_t steps = 0;
  for (; steps < most_steps && !port.link().detected(); steps++) OS_stall_us(step_microseconds);
  for (; steps < most_steps; steps++) {
    clear_all_status(port);
    if (!(port.task_file().status & (not_ready | ata::ERR))) break;
    OS_stall_us(step_microseconds);
  }
  debug_printf(0, "...Spinning up drive time=%u/100\n", steps);
  clear_all_status(port);
}

}  // namespace

void AhciInitPort(AhciPort& port) {
  abort_commands(port);
  AhciFailAllCommands(port, SMGR_ERR_BUS_RESET, "AhciEnableAdapter");
  stop_receiving(port);
  write_address(port, PxCLB, PxCLBU, port.command_list);
  write_address(port, PxFB, PxFBU, port.received);
  port.device.zones = zoned_model::none;
  // The device may have been without power, even if a reset of ours still waits for its link. A
  // sleep is prepared with a flush: a drive that has refused it may have lost writes.
  port.device.link_is_due = false;
  doubt_device(port);

  // After the first scan, a device that came or went while the adapter was disabled is news.
  port.state->scanned ? clear_errors(port) : clear_all_status(port);
  port.set(PxCMD, FRE);
  port.write(PxIE, enabled_interrupts);
  if (must_spin_up(port)) spin_up(port);

  if (port.read(PxSERR) & DIAG_X) return;
  // An adapter that was without power knows of no such news. The timers find that a device has
  // gone, and one that has come interrupts after a reset.
  if (!port.link().detected()) {
    if (port.reported) start_later(port, port_state::start_pending);
    return;
  }
  if (awaits_arrival(port)) return AhciComReset(port);
  if (const uint32_t task_file = port.read(PxTFD); task_file & (not_ready | ata::ERR)) {
    debug_printf(0, "Resetting port %s, TFD=0x%04x\n", port.name, task_file);
    AhciComReset(port);
  }
  AhciStartPort(port);
}

void AhciShutDownPort(AhciPort& port) {
  abort_commands(port);
  stop_receiving(port);
}

void AhciStartPort(AhciPort& port) {
  if (port.engine == port_state::stopped && !try_to_start(port))
    start_later(port, port_state::start_pending);
  AhciIssuePending(port);
}

bool try_to_start(AhciPort& port) {
  port.set(PxCMD, FRE);
  clear_errors(port);
  if (!port.link().up() || port.task_file().status & not_ready || port.read(PxCMD) & CR)
    return false;
  port.set(PxCMD, ST);
  port.engine = port_state::running;
  return true;
}

void start_later(AhciPort& port, port_state how) {
  port.engine = how;
  // Without timers the adapter is disabled, and enabling it starts every port, or the host has
  // refused them, and await_late_ports comes when there are some.
  timer_object* const timer = how == port_state::comreset_pending ? port.state->comreset_timer
                                                                  : port.state->command_list_timer;
  if (timer) OS_timer_activate(timer, ahci_recovery_microseconds);
}

void await_late_ports(AhciPalState& state) {
  for (AhciPort& port : state.ports) {
    const bool is_late = port.engine != port_state::stopped && port.engine != port_state::running;
    if (port.implemented && is_late) start_later(port, port.engine);
  }
}

void stop_engine(AhciPort& port) {
  port.engine = port_state::stopped;
  port.interrupted_mask |= port.active_mask;
  port.pending_mask |= std::exchange(port.active_mask, 0);
  port.recovery_issued = false;

  port.clear(PxCMD, ST);
  // Only the end of its link stops an engine that is stuck in a transfer.
  if (!wait_until_clear(port, CR)) AhciComReset(port);
}

void abort_commands(AhciPort& port) {
  stop_engine(port);
  if (port.interrupted_mask || port.recovery != port_recovery::none) AhciComReset(port);
}

void AhciComReset(AhciPort& port) {
  constexpr uint32_t step_microseconds = 999;
  // The device has gone, and the interrupt must still learn of it.
  if (!port.link().detected() && port.read(PxSERR) & DIAG_N) return;
  if (port.read(PxSERR) & DIAG_X) doubt_device(port);  // that news is about to be wiped out

  const uint32_t control = port.read(PxSCTL) & ~DET;
  port.write(PxSCTL, control | DET_reset);
  OS_stall_us(step_microseconds);
  port.write(PxSCTL, control);
  for (int i = 0; i < 2 && !port.link().detected(); i++) OS_stall_us(step_microseconds);
  port.device.link_is_due = !port.link().up();
  port.write(PxSERR, awaits_arrival(port) ? ~(DIAG_N | DIAG_X) : all_bits);
}
