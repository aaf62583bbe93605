#include "src/core/queues/port_reset.h"

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/work_list.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/timeout_ladder.h"

lreq_struct* reset_logical_request;

namespace {

constexpr uint8_t bus_reset_seconds = 8;

bool is_on_root(uint32_t device, uint32_t root_index) {
  return device_path(device).RootIndex == root_index;
}

bool root_is_busy_with_reset(uint32_t root_index) {
  if (bus_reset[root_index].countdown != 0) return true;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drive_queues[drive].tur_after_reset && is_on_root(drive, root_index)) return true;
  }
  return false;
}

// The completion lets the drive's other requests go.
void ask_whether_ready(uint32_t drive) {
  OS_atomic_increment(&reset_logical_request->physical_count);
  internal_command_desc command = {.opcode = SCSI_TEST_UNIT_READY,
                                   .drive = drive,
                                   .logical = reset_logical_request,
                                   .physical = drive_queues[drive].reserved_preq};
  internal_command(command);
}

}  // namespace

void freeze_port(uint32_t root_index) {
  bool any_drive = false;
  {
    stack_lock_guard lock;
    bus_reset[root_index].countdown = bus_reset_seconds;
    pal_roots[root_index].AdapterState = adapter_in_bus_reset;
    IoPathVars.bus_reset_occurred = 1;
    for (uint32_t drive = 0; drive < device_count; drive++) {
      if (!is_on_root(drive, root_index)) continue;
      // The reset takes the place of whatever was planned for the device. One that has failed or
      // was pulled stays so.
      interlocked<uint32_t>& state = pal_device(drive).DevState;
      if (!(state & (DevState::FAILED | DevState::HOT_REMOVED))) state = 0;
      if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present) continue;
      drive_queues[drive].recheck_write_cache = 1;
      any_drive = true;
    }
  }
  if (any_drive) bkgnd_queue_work(drive_recheck_write_cache);
}

void unfreeze_port(uint32_t root_index) {
  {
    stack_lock_guard lock;
    bus_reset[root_index].countdown = 0;
    pal_roots[root_index].AdapterState = adapter_reset_finished;
    update_port_freeze_state();
  }
  restart_port_queues(root_index);
}

void port_reset_complete(uint32_t root_index) {
  PAL_ROOT& root = pal_roots[root_index];
  if (root.Flags & root_reset_needs_no_check) {
    root.Flags &= ~root_reset_needs_no_check;
    IoPathVars.bus_reset_occurred = 0;
    return restart_port_queues(root_index);
  }

  reset_logical_request->request_type = req_reset_check;
  // All are marked before the first is asked: its answer must not end the reset for the others.
  uint32_t to_ask = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (!is_on_root(drive, root_index)) continue;
    drive_queue_struct& queue = drive_queues[drive];
    const bool in_use = drive_params[drive].drive_present || queue.queued != 0;
    if (in_use && pal_device(drive).Flags & device_takes_scsi) {
      queue.tur_after_reset = 1;
      to_ask |= 1u << drive;
    } else {
      queue.reserved_preq->reset_count = 0;
      restart_drive_queue(drive);
    }
  }
  for (const uint32_t drive : set_bits(to_ask)) ask_whether_ready(drive);
  if (to_ask == 0) update_port_freeze_state();
}

void restart_port_queues(uint32_t root_index) {
  {
    stack_lock_guard lock;
    if (bus_reset[root_index].countdown != 0) return;
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (is_on_root(drive, root_index)) restart_drive_queue(drive);
  }
}

void update_port_freeze_state() {
  stack_lock_guard lock;
  for (uint32_t root_index = 0; root_index < PALMGR.PALRootCount; root_index++) {
    if (root_is_busy_with_reset(root_index)) return;
  }
  IoPathVars.bus_reset_occurred = 0;
}

bool device_port_frozen(uint32_t device) {
  return bus_reset[device_path(device).RootIndex].countdown != 0;
}

void io_freeze_timer_tick(uint32_t index) {
  stack_lock_guard lock;
  PAL_DEVICE_INFO& device = pal_device(index);
  if (device.DevPresStatus != 1 ||
      (device.DevState & (DevState::HOT_REMOVED | DevState::IO_FREEZE)) != DevState::IO_FREEZE) {
    return;
  }
  if (device.ioFreezeCountdown != 0 && --device.ioFreezeCountdown != 0) return;
  if (device.DevState & DevState::IO_FREEZE_EXP_RF_MODE) return;

  if (device.DevState & (DevState::IO_FREEZE_BY_PALMGR | DevState::IO_FREEZE_BY_PL_REQ)) {
    debug_printf(
        0, "IO_FREEZE timeout on D%03u DevType=%u DevState=0x%08X flags=0x%02X addFlags=0x%08X\n",
        index, device.DeviceType, device.DevState, PALMGR.Flags, PALMGR.AddnlFlags);
    fail_device(index, nullptr, failure_io_freeze_timeout);
  }
  PAL_API_ClearDeviceState(index, DevState::IO_FREEZE_RETRY_REQ);
  const PAL_DEVICE_PATH& path = device_path(index);
  PAL_API_DeviceIoUnfreeze(path.RootIndex, path.Handle);
}
