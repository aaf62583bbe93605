#include "src/pal/ahci/port.h"

#include "src/cli/print/debug_print.h"
#include "src/pal/ahci/issue.h"
#include "src/pal/ahci/recovery.h"
#include "src/resource/request_status.h"

using namespace hba;

namespace {

constexpr uint8_t not_ready = ata::BSY | ata::DRQ;

bool wait_until_clear(const AhciPort& port, uint32_t command_bits) {
  constexpr uint32_t reads = 40, microseconds_between = 10;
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

// After a sleep, and when the platform's firmware has left it to the driver.
bool must_spin_up(const AhciPort& port) {
  return port.state->read(CAP) & SSS && !(port.read(PxCMD) & SUD);
}

void set_timer(timer_object* timer, uint32_t microseconds) {
  // Without timers the adapter is disabled, and enabling it starts every port, or the host has
  // refused them, and await_late_ports comes when there are some.
  if (timer) OS_timer_activate(timer, microseconds);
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
  port.coming_up = port.engine == port_state::resetting;
  watch_link(port);
  if (port.engine == port_state::resetting) return start_later(port, port_state::resetting);
  if (must_spin_up(port)) return start_later(port, port_state::spin_up_owed);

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

bool knows_its_memory(const AhciPort& port) {
  return port.read(PxCLB) == static_cast<uint32_t>(OS_virt_to_phys(port.command_list));
}

void AhciShutDownPort(AhciPort& port) {
  abort_commands(port);
  stop_receiving(port);
  while (port.engine == port_state::resetting && !end_comreset(port)) sleep_ticks(1);
}

void AhciStartPort(AhciPort& port) {
  const bool may_start =
      port.engine == port_state::stopped || port.engine == port_state::start_pending;
  if (may_start && !port.link_lost && !try_to_start(port) && port.engine == port_state::stopped)
    start_later(port, port_state::start_pending);
  AhciIssuePending(port);
}

bool try_to_start(AhciPort& port) {
  port.set(PxCMD, FRE);
  clear_errors(port);
  // A new link is looked at first: it may have brought another device.
  if (port.read(PxSERR) & DIAG_X || !port.link().up() || port.task_file().status & not_ready ||
      port.read(PxCMD) & CR)
    return false;
  port.set(PxCMD, ST);
  port.engine = port_state::running;
  port.coming_up = false;
  if (std::exchange(port.spinning_up, false)) {
    debug_printf(0, "...Spinning up drive time=%u/100\n",
                 (OS_timestamp() - port.coming_up_since) / (timestamps_per_second / 100));
  }
  return true;
}

void start_later(AhciPort& port, port_state how) {
  constexpr uint32_t length_of_reset = 1000, until_next_look = 500'000;
  port.engine = how;
  how == port_state::resetting ? set_timer(port.state->comreset_timer, length_of_reset)
                               : set_timer(port.state->command_list_timer, until_next_look);
}

void await_late_ports(AhciPalState& state) {
  for (AhciPort& port : state.ports) {
    const bool is_late = port.engine != port_state::stopped && port.engine != port_state::running;
    if (port.implemented && (is_late || port.link_lost)) start_later(port, port.engine);
  }
}

void spin_up(AhciPort& port) {
  debug_printf(0, "Spinning up drive %s...\n", port.name);
  port.set(PxCMD, SUD);
  port.device.link_is_due = port.spinning_up = true;
  note_coming_up(port);
  start_later(port, port_state::start_pending);
}

void lose_link(AhciPort& port) {
  if (!std::exchange(port.link_lost, true)) port.link_lost_at = OS_timestamp();
  port.device.link_is_due = false;  // from now on it may also be without power
  port.write(PxIE, enabled_interrupts & ~plug_interrupts);
  start_later(port, port.engine);
}

void watch_link(AhciPort& port) {
  port.link_lost = false;
  port.write(PxIE, enabled_interrupts);
}

void stop_engine(AhciPort& port) {
  if (port.engine == port_state::resetting) return;
  port.engine = port_state::stopped;
  port.interrupted_mask |= port.active_mask;
  port.pending_mask |= std::exchange(port.active_mask, 0);
  port.recovery_issued = false;

  port.clear(PxCMD, ST);
  // Only the end of its link stops an engine that is stuck in a transfer.
  if (wait_until_clear(port, CR)) return;
  AhciComReset(port);
  wait_until_clear(port, CR);
}

void abort_commands(AhciPort& port) {
  stop_engine(port);
  // While a device is coming up, it has none.
  const bool may_have_some = port.interrupted_mask || port.recovery != port_recovery::none;
  if (may_have_some && !port.coming_up) AhciComReset(port);
}

void AhciComReset(AhciPort& port) {
  if (port.engine == port_state::resetting) return;
  if (port.read(PxSERR) & DIAG_X) doubt_device(port);  // that news is about to be wiped out
  port.device.link_is_due = port.link().detected();
  note_coming_up(port);

  port.write(PxIE, enabled_interrupts & ~plug_interrupts);
  port.write(PxSCTL, (port.read(PxSCTL) & ~DET) | DET_reset);
  port.reset_at = OS_timestamp();
  start_later(port, port_state::resetting);
}

bool end_comreset(AhciPort& port) {
  constexpr uint32_t shortest_reset = timestamps_per_second / 1000;
  constexpr uint32_t until_first_look = 2000;  // microseconds: many devices are quick
  if (OS_timestamp() - port.reset_at < shortest_reset) return false;
  port.write(PxSERR, all_bits);  // the reset itself has changed the link
  port.write(PxSCTL, port.read(PxSCTL) & ~DET);
  start_later(port, port_state::start_pending);
  port.link_lost ? lose_link(port) : watch_link(port);
  set_timer(port.state->comreset_timer, until_first_look);
  return true;
}

void note_coming_up(AhciPort& port) {
  if (!std::exchange(port.coming_up, true)) port.coming_up_since = OS_timestamp();
}
