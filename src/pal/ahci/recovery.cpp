#include "src/pal/ahci/recovery.h"

#include <bit>

#include "src/base/set_bits.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/ahci/devices.h"
#include "src/pal/ahci/issue.h"
#include "src/pal/ahci/looks.h"
#include "src/pal/ahci/port.h"
#include "src/pal/ahci/sat/responses.h"
#include "src/pal/ahci/sat/status.h"
#include "src/pal/ahci/sat/translate.h"
#include "src/pal/device_control.h"

using namespace hba;

namespace {

// A device that isn't a plain disk refuses IDENTIFY DEVICE, and leaves its signature. After any
// other command the same registers hold the address of a block.
void note_signature(AhciPort& port, const AhciSlot& slot) {
  if (slot.table->fis.opcode != ata::identify_device) return;
  const uint16_t signature = port.answer().lba.high_and_mid();
  if (signature == ata::packet_signature) {
    debug_printf(0, "ATAPI device detected on Port %s\n", port.name);
    port.device.packet = true;
  } else if (signature == ata::host_managed_signature) {
    note_host_managed_zones(port);
  }
}

void AhciNonQueuedError(AhciPort& port, uint32_t interrupts) {
  AhciSlot& slot = port.slots[std::countr_zero(port.active_mask)];
  // After an error of the interface the task file is that of an earlier command, and a device that
  // has gone leaves one with all of these bits.
  constexpr uint8_t no_device = 0x7F;
  const ata::task_file now = port.task_file();
  const bool by_device = interrupts & TFES && (now.status & no_device) != no_device;
  const ata::task_file result = by_device ? now : ata::task_file{};
  stop_engine(port);
  port.interrupted_mask = 0;  // a drive that still works on it is busy, and will be reset
  note_signature(port, slot);

  const bool sense_owed =
      by_device && slot.table->fis.opcode == ata::packet && slot.step != slot_step::request_sense;
  if (sense_owed && (port.engine == port_state::stopping || try_to_start(port))) {
    build_request_sense(slot);
    port.next_to_issue = slot.number;  // any other command would clear the sense data
    return;
  }
  AhciSetTaskFileError(port, result, port.answer().lba.value(), *slot.request);
  finish_slot(port, slot);
}

void stop_for_queued_error(AhciPort& port) {
  if (port.active_mask) port.recovery = port_recovery::read_log;
  stop_engine(port);
}

// The drive has none of the interrupted commands any more.
void end_queue_recovery(AhciPort& port) {
  port.interrupted_mask = 0;
  port.recovery = port.device.in_doubt ? port_recovery::identify : port_recovery::none;
}

// One by one and not queued, the oldest first, each tells for itself whether it fails.
void send_interrupted_alone(AhciPort& port) {
  for (const uint32_t number : set_bits(port.interrupted_mask))
    take_out_of_queue(port.slot(number));
  port.next_to_issue = (port.last_slot + 1u) % slot_count;
}

// Fails the command that the log names; the others are pending. Of those, a drive that tries for
// long to read a bad block may choose the next such read each time, while good ones wait.
void AhciNcqErrorLogDone(AhciPort& port) {
  const auto& log = port.recovery_slot.own_data<ata::queue_error_log>();
  AhciSlot& slot = port.slots[log.tag & log.tag_mask];
  const bool is_named = !(log.tag & log.not_queued) && port.interrupted_mask & bit(slot.number);
  if (is_named) {
    AhciSetTaskFileError(port, log.result, log.lba.value(), *slot.request);
    finish_slot(port, slot);
    port.interrupted_mask &= ~bit(slot.number);
  }
  const bool tries_for_long = port.latest_try > timestamps_per_second;
  if (!is_named || tries_for_long) send_interrupted_alone(port);
  end_queue_recovery(port);
}

// Only a reset frees the drive from its error without the log.
void do_without_error_log(AhciPort& port) {
  stop_engine(port);
  if (std::exchange(port.device.reads_logs_by_dma, false)) return AhciStartPort(port);
  send_interrupted_alone(port);
  AhciComReset(port);
  end_queue_recovery(port);
}

// A drive comes up with its cache on, and the stack doesn't flush one that it has turned off.
port_recovery step_after_identify(const AhciPort& port) {
  const auto& identify = port.recovery_slot.own_data<ata::identify_data>();
  if (identify.serial() != port.device.serial || port.device.lost_writes)
    return port_recovery::replace_device;
  return port.device.cache_off && identify.write_cache_enabled() ? port_recovery::turn_cache_off
                                                                 : port_recovery::none;
}

void fail_recovery(AhciPort& port) {
  if (port.recovery == port_recovery::read_log) return do_without_error_log(port);
  // Disks and packet devices refuse each other's IDENTIFY.
  const bool packet = port.read(PxSIG) >> 16 == ata::packet_signature;
  if (port.recovery == port_recovery::identify && packet != port.device.packet) {
    port.recovery = port_recovery::replace_device;
    return;
  }
  // The device is asked again for the next request, or this would never end.
  stop_engine(port);
  AhciFailAllCommands(port, SMGR_ERR_SEL_TMO, "AhciHandleError");
}

// One bad block would make it hang again with each retry, until the stack gives it up.
void stop_queueing(port_device& device) {
  device.hangs_after_queue_errors = true;
  device.queues_commands = false;
}

void reset_port(AhciPort& port) {
  if (port.recovery_issued && port.recovery == port_recovery::read_log) stop_queueing(port.device);
  const bool had_link = port.link().up() || port.coming_up;
  abort_commands(port);
  if (had_link)
    AhciFailAllCommands(port, SMGR_ERR_BDR_SENT, "AhciResetPort1");
  else
    AhciFailAllCommands(port, SMGR_ERR_SEL_TMO, "AhciResetPort2");
  AhciStartPort(port);
}

}  // namespace

void AhciHandleError(AhciPort& port, uint32_t interrupts) {
  if (port.engine != port_state::running) return;  // whoever stopped it deals with its commands
  // The device has begun anew, and its first FIS may look like the end of a command: all of them
  // fail when the change of the link is served.
  if (interrupts & PCS) return;
  if (!(interrupts & fatal_interrupts)) {
    // More data came than there was room for: no result can be trusted.
    stop_engine(port);
    return enter_state(port, port_state::comreset_owed);
  }
  if (port.recovery_issued) return fail_recovery(port);
  // First: stopping the engine clears what tells the finished commands from the others.
  AhciProcessCompletions(port);
  port.latest_try = time_since(port.silent_since);
  if (port.active_mask && port.runs_alone)
    AhciNonQueuedError(port, interrupts);
  else
    stop_for_queued_error(port);
  AhciStartPort(port);
}

void continue_recovery(AhciPort& port) {
  if (port.read(PxCI) & bit(port.recovery_slot.number)) return;
  port.recovery_issued = false;
  if (port.recovery == port_recovery::read_log) {
    AhciNcqErrorLogDone(port);
  } else {
    port.recovery =
        port.recovery == port_recovery::identify ? step_after_identify(port) : port_recovery::none;
    port.device.in_doubt = port.recovery != port_recovery::none;
  }
  if (port.recovery != port_recovery::replace_device) AhciIssuePending(port);
}

void doubt_device(AhciPort& port) {
  const bool unasked = !port.device.link_is_due;
  if (port.link().up()) port.device.link_is_due = false;  // it may have to try more than once
  if (!port.device.identified) return;
  if (unasked && port.device.cache_may_hold_writes()) port.device.lost_writes = true;
  port.device.in_doubt = true;
  if (port.recovery != port_recovery::read_log) port.recovery = port_recovery::identify;
}

void AhciFailAllCommands(AhciPort& port, request_status error, const char* context) {
  end_queue_recovery(port);
  if (!port.pending_mask) return;
  debug_printf(0, "Failing %d cmds on Port %s. Total Cmds=%d. Context=%s\n",
               std::popcount(port.pending_mask), port.name, port.state->outstanding, context);
  while (port.pending_mask) {
    AhciSlot& slot = port.slots[std::bit_width(port.pending_mask) - 1];
    set_failed(*slot.request, error);
    finish_slot(port, slot, port.failed);
  }
  port.state->ports_with_news |= bit(port.number);
}

uint32_t AhciResetTarget(PAL_ROOT* adapter, uint64_t local_handle) {
  uint64_t stack_handle = 0;
  if (const state_in_use state(adapter); state) {
    with_adapter_lock(*state, [&] {
      AhciPort* const port = find_port_under_adapter_lock(*state, local_handle);
      if (!port) return;
      stack_handle = port->stack_handle;
      reset_port(*port);
    });
  }
  if (!stack_handle) {
    debug_printf(0, "AhciResetTarget FAILED to find Handle 0x%llx\n", local_handle);
    return pal_failed;
  }
  adapter->vcallout.complete_task_management(adapter->RootIndex, stack_handle, whole_device_tag,
                                             DevState::RESET_COMPLETED);
  return pal_success;
}

uint32_t AhciAbortTaskSet(uint32_t root_index, uint64_t handle, uint32_t tag) {
  PAL_API_CompleteDeviceTaskMgmt(root_index, handle, static_cast<uint16_t>(tag),
                                 DevState::ABORT_TS_COMPLETED);
  return pal_success;
}
