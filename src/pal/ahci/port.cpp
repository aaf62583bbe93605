#include "src/pal/ahci/port.h"

#include <algorithm>

#include "src/cli/print/debug_print.h"
#include "src/pal/ahci/issue.h"
#include "src/pal/ahci/looks.h"
#include "src/pal/ahci/recovery.h"
#include "src/resource/request_status.h"

using namespace hba;

namespace {

constexpr uint8_t not_ready = ata::BSY | ata::DRQ;

// Mostly it takes some microseconds.
bool wait_until_clear(const AhciPort& port, uint32_t command_bits) {
  constexpr uint32_t reads = 10, microseconds_between = 5;
  for (uint32_t i = 0; i < reads; i++) {
    if (!(port.read(PxCMD) & command_bits)) return true;
    OS_stall_us(microseconds_between);
  }
  return false;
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

// The first scan reports the devices it finds; only after it does an empty port wait for a hot
// plug.
bool awaits_arrival(const AhciPort& port) { return port.state->scanned && !port.reported; }

// False while the adapter is still at work with what it had before.
bool give_memory(AhciPort& port) {
  if (port.has_memory) return true;
  if (!engine_has_stopped(port)) return false;
  port.clear(PxCMD, FRE);
  if (!wait_until_clear(port, FR)) return false;
  write_address(port, PxCLB, PxCLBU, port.command_list);
  write_address(port, PxFB, PxFBU, port.received);
  port.set(PxCMD, FRE);
  return port.has_memory = true;
}

void take_commands_back(AhciPort& port) {
  port.interrupted_mask |= port.active_mask;
  port.pending_mask |= std::exchange(port.active_mask, 0);
  port.recovery_issued = false;
  port.clear(PxCMD, ST);
}

}  // namespace

void AhciInitPort(AhciPort& port) {
  port.lost_power = !knows_its_memory(port);
  abort_commands(port);
  AhciFailAllCommands(port, SMGR_ERR_BUS_RESET, "AhciEnableAdapter");
  port.has_memory = false;
  give_memory(port);
  port.device.zones = zoned_model::none;
  // The device may have been without power, even if a reset of ours still waits for its link. A
  // sleep is prepared with a flush: a drive that has refused it may have lost writes.
  port.device.link_is_due = false;
  doubt_device(port);

  // After the first scan, a device that came or went while the adapter was disabled is news.
  port.state->scanned ? clear_errors(port) : clear_all_status(port);
  port.coming_up = port.start_failed = false;
  watch_link(port);
  await_port(port);
  if (port.engine == port_state::resetting) {
    note_coming_up(port);
    return look_later(port);
  }
  if (must_spin_up(port)) return enter_state(port, port_state::spin_up_owed);

  if (port.read(PxSERR) & DIAG_X) return;
  // An adapter that was without power can't tell that a device has gone, but the link can. A device
  // that has come interrupts after a reset.
  if (!port.link().detected()) {
    if (port.reported) lose_link(port);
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
  const uint32_t begin = OS_timestamp();
  do {
    if (port.engine == port_state::resetting) end_comreset(port);
    if (port.engine != port_state::resetting && engine_has_stopped(port)) {
      port.clear(PxCMD, FRE);
      if (!(port.read(PxCMD) & FR)) return;
    }
    sleep_ticks(1);
  } while (time_since(begin) < 2 * port_limits::stop);
}

void AhciStartPort(AhciPort& port) {
  const bool may_start =
      port.engine == port_state::stopped || port.engine == port_state::start_pending;
  if (may_start && !port.link_lost && !try_to_start(port) && port.engine == port_state::stopped)
    enter_state(port, port_state::start_pending);
  AhciIssuePending(port);
}

bool try_to_start(AhciPort& port) {
  clear_errors(port);
  if (!port.link().up() || port.task_file().status & not_ready || !engine_has_stopped(port) ||
      !give_memory(port))
    return false;
  // A new link is served first: it may have brought another device. It may also have come up just
  // now, so this is read last.
  if (port.read(PxSERR) & DIAG_X) return false;
  port.set(PxCMD, ST);
  enter_state(port, port_state::running);
  port.coming_up = port.start_failed = port.lost_power = port.device.link_is_due = false;
  if (std::exchange(port.spinning_up, false)) {
    debug_printf(0, "...Spinning up drive time=%u/100\n",
                 time_since(port.coming_up_since) / (timestamps_per_second / 100));
  }
  return true;
}

bool must_spin_up(const AhciPort& port) {
  return port.state->read(CAP) & SSS && !(port.read(PxCMD) & SUD);
}

void spin_up(AhciPort& port) {
  debug_printf(0, "Spinning up drive %s...\n", port.name);
  port.set(PxCMD, SUD);
  port.device.link_is_due = port.spinning_up = true;
  port.link_away_since = OS_timestamp();
  note_coming_up(port);
  enter_state(port, port_state::start_pending);
}

void lose_link(AhciPort& port) {
  // After a reset of ours the link may have been away for longer.
  const bool was_due = std::exchange(port.device.link_is_due, false);
  if (!std::exchange(port.link_lost, true) && !was_due) port.link_away_since = OS_timestamp();
  port.write(PxIE, enabled_interrupts & ~plug_interrupts);
  look_later(port);
}

uint32_t patience_with_link(const AhciPort& port) {
  const uint32_t longest = port.lost_power ? port_limits::link_after_power : port_limits::lost_link;
  return longest - std::min(longest, time_since(port.link_away_since));
}

void watch_link(AhciPort& port) {
  port.link_lost = false;
  port.write(PxIE, enabled_interrupts);
}

bool link_is_still_due(const AhciPort& port) {
  const bool starts_first = port.spinning_up && !port.state->scanned;
  return port.device.link_is_due &&
         time_since(port.link_away_since) <
             (starts_first ? port_limits::first_link : port_limits::link_after_reset);
}

void stop_engine(AhciPort& port) {
  if (port.engine == port_state::resetting) return;
  take_commands_back(port);
  enter_state(port, wait_until_clear(port, CR) ? port_state::stopped : port_state::stopping);
}

bool engine_has_stopped(const AhciPort& port) { return !(port.read(PxCMD) & CR); }

void abort_commands(AhciPort& port) {
  // While a device is coming up, it has no commands.
  const bool may_have_some =
      port.active_mask || port.interrupted_mask || port.recovery != port_recovery::none;
  may_have_some && !port.coming_up ? AhciComReset(port) : stop_engine(port);
}

void AhciComReset(AhciPort& port) {
  if (port.engine == port_state::resetting) return;
  take_commands_back(port);
  if (port.read(PxSERR) & DIAG_X) doubt_device(port);  // that news is about to be wiped out
  port.device.link_is_due = port.link().detected();
  // A lost link that is back has its whole time again, though no look has found it yet.
  if (!port.link_lost || port.device.link_is_due) port.link_away_since = OS_timestamp();
  note_coming_up(port);

  port.write(PxIE, enabled_interrupts & ~plug_interrupts);
  port.write(PxSCTL, (port.read(PxSCTL) & ~DET) | DET_reset);
  enter_state(port, port_state::resetting);
}

void end_comreset(AhciPort& port) {
  const uint32_t time = time_since(port.engine_since);
  if (time < port_limits::reset) return;
  // The device tells who it is as soon as the link is back.
  if (!(engine_has_stopped(port) && give_memory(port)) && time < port_limits::stop) return;
  port.write(PxSERR, all_bits);  // the reset itself has changed the link
  port.write(PxSCTL, port.read(PxSCTL) & ~DET);
  enter_state(port, port_state::start_pending);
  port.link_lost ? lose_link(port) : watch_link(port);
}

void note_coming_up(AhciPort& port) {
  if (std::exchange(port.coming_up, true)) return;
  port.coming_up_since = OS_timestamp();
  port.delay_ends = port.coming_up_since + port_limits::delay;
  port.awaited |= !port.state->scanned;
}

void allow_whole_start(AhciPort& port) {
  port.start_failed = false;
  port.coming_up_since = OS_timestamp();
  if (!port.pending_mask) port.delay_ends = port.coming_up_since + port_limits::delay;
}
