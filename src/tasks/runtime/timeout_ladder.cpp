#include "src/tasks/runtime/timeout_ladder.h"

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/base/set_bits.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/cli/request_report.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/port_reset.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/timeout_list.h"

bus_reset_state bus_reset[pal_root_limit] = {};

namespace {

bool abort_request_pending;

PAL_DEVICE_INFO& device_of(const preq_struct& request) {
  return PALMGR.PALDeviceInfo[request.actual_drive];
}

// Inside a SAS switch the stages follow each other faster.
uint32_t stage_seconds(uint32_t normal, uint32_t in_switch) {
  const bool switch_mode = local_nvram_image.hal.more_nvram_flags & more_nvram_flag_switch_mode;
  return switch_mode && IoPathVars.connectors_all_hba ? in_switch : normal;
}

bool abort_may_help(const preq_struct& request) {
  const PAL_DEVICE_INFO& device = device_of(request);
  if (device.DevState & DevState::blocked || request.reset_count != 0 ||
      bus_reset[request.bus_id].countdown != 0) {
    return false;
  }
  const bool few_outstanding = drive_queues[request.actual_drive].outstanding < 2;
  if (device.DeviceType == device_SES) return request.retry_count != 0 && few_outstanding;
  if (device.DeviceType != device_SAS && device.DeviceType != device_CNTRL) return false;
  return (request.code.originator_code == ORIG_PASS_THROUGH ||
          request.retry_count == usual_retry_count) &&
         (drive_params[request.actual_drive].non_disk_device_present || few_outstanding);
}

// While any of these is set, a reset doesn't help. A failed drive may have got a request just as it
// was failed, and gives it back only when it is reset.
constexpr uint32_t resets_wait = DevState::blocked & ~DevState::FAILED;

// Only drives are reset because of a single request.
bool can_be_reset(const PAL_DEVICE_INFO& device) {
  return device.DeviceType != device_SES && device.DeviceType != device_CNTRL &&
         device.Flags & device_takes_scsi;
}

void timeout_log_request(const preq_struct& request, const char* action) {
  uint32_t context = 0;
  uint16_t iost_tag = 0;
  uint8_t ncq_tag = 0;
  if (const auto ask = pal_roots[request.bus_id].GetRequestInfo) {
    stack_lock_pause outside;
    ask(&request.PALPhyReq, request.PALPhyReq.Handle, &context, &iost_tag, &ncq_tag);
  }
  const uint64_t lba = request.cdb_length == 16 ? uint64_t{from_bytes<be64>(&request.scsi_cdb[2])}
                                                : uint64_t{from_bytes<be32>(&request.scsi_cdb[2])};
  char age[12];
  request_age_text(request, age);
  const PAL_DEVICE_INFO& device = device_of(request);
  // The request may complete at any moment, and then has no owner.
  const lreq_struct* owner = read_interlocked(request.logical);
  log_alert(
      "Timeout PR=%08p D%03u DevType=%u DevState=0x%X h=0x%08X req_type=0x%X parent_req_type=0x%X "
      "Op=0x%02X Context=0x%X IOST_tag=0x%04X NCQ_tag=0x%02X LBA=0x%llX cmds=%u retry=%u reset=%u "
      "%s %s\n",
      &request, request.actual_drive, device.DeviceType, device.DevState, request.PALPhyReq.Handle,
      request.p_request_type, owner ? owner->request_type : 0, request.scsi_cdb[0], context,
      iost_tag, ncq_tag, lba, drive_queues[request.actual_drive].outstanding, request.retry_count,
      request.reset_count, age, action);
}

// Where a request is. Read it before the request is armed again: from then on the record may
// already serve somebody else, and another device would be reset.
struct request_place {
  explicit request_place(const preq_struct& request)
      : drive(request.actual_drive),
        path(request.path),
        of_tool(request.code.originator_code == ORIG_PASS_THROUGH),
        waited_for_block(request.abort_on_timeout & preq_waited_for_block),
        device(device_of(request)) {}

  void escalate(const preq_struct& request, device_action action, const char* text) const {
    timeout_log_request(request, text);
    request_device_action(drive, path, action);
  }

  const uint32_t drive;
  const uint32_t path;
  const bool of_tool;
  const bool waited_for_block;
  const PAL_DEVICE_INFO& device;
};

// For each reset of a drive that doesn't answer. What waits behind a long command of the host says
// nothing about the drive. What has waited for a bad block is the first of a new row: a drive that
// names such blocks and serves nothing else has to go, too.
void count_timeout(uint32_t drive, bool waited_for_block) {
  PAL_DEVICE_INFO& device = PALMGR.PALDeviceInfo[drive];
  const bool goes_on = has_timed_out_lately(drive) && !waited_for_block;
  const uint32_t before = goes_on ? device.LF_ErrPersistCtr : 0;
  const bool excused = drive_runs_long_host_command(drive);
  device.LF_LastCmdTmOTime = heartbeat_seconds;
  device.LF_ErrPersistCtr = static_cast<uint8_t>(excused ? 0 : before + 1);
  timeout_list_mark_beside_reads(drive);
}

struct action_row {
  uint32_t bit;  // of DevState
  uint32_t (*start)(uint32_t device, uint32_t path);
  bool busy_is_good;     // a reset is under way already
  const char* function;  // null: the action has no texts, and its result doesn't matter
  const char* begins;
  const char* started;
  const char* failed;
  uint32_t lockup_code;
};

// In the order of device_action, which is also the order in which a tick starts them.
constexpr action_row action_table[] = {
    {DevState::TO_ABORT_TASK_SET,
     [](uint32_t device, uint32_t path) { return PAL_API_AbortTaskSet(device, path, 0); }, false,
     "abort_task_set_tick", "D%03u p%u: AbortTaskSet on timeout or link fault...\n",
     "D%03u p%u: AbortTaskSet succeeded\n", "D%03u p%u cmds=%u: AbortTaskSet failed, locking up\n",
     LOCKUP_SMGR_ABORT_ERROR},
    {DevState::TO_IT_NEXUS_RESET, PAL_API_DeviceITNexusReset, true, "IT_nexus_reset_tick",
     "D%03u p%u: ITNexusReset on timeout or link fault...\n", "D%03u p%u: ITNexusReset status=%s\n",
     "D%03u p%u cmds=%u: ITNexusReset status=%s, locking up\n", LOCKUP_SMGR_ABORT_ERROR},
    {DevState::TO_RESET, PAL_API_ResetDevice, true, "reset_drive_tick",
     "D%03u p%u: reset on timeout or link fault...\n", "D%03u p%u: device reset status=%s\n",
     "D%03u p%u cmds=%u:  device reset status=%s, locking up\n", LOCKUP_SMGR_RESET_TARGET_ERROR},
    {DevState::TO_HANDLE_SWAP, PAL_API_DeviceHandleSwap, true, nullptr, nullptr, nullptr, nullptr,
     0},
};
constexpr uint32_t action_count = sizeof(action_table) / sizeof(action_table[0]);

bool action_pending[action_count];  // some device has the bit

void start_action(const action_row& row, uint32_t index) {
  PAL_DEVICE_INFO& device = PALMGR.PALDeviceInfo[index];
  const uint32_t path = device.stored_path_for_action;
  if (bus_reset[device.Path[path].RootIndex].countdown != 0) {
    device.DevState = 0;  // the reset of the whole bus does it
    return;
  }
  if (row.function) log_alert(row.begins, index, path);
  const uint32_t status = row.start(index, path);
  if (!row.function) return;
  if (status == pal_success || (row.busy_is_good && status == pal_reset_busy)) {
    debug_printf(0, row.started, index, path, pal_status_name(status));
    return;
  }
  debug_printf(0, row.failed, index, path, drive_queues[index].outstanding,
               pal_status_name(status));
  lock_up(row.lockup_code, {row.function, "heartbeat", __LINE__});
}

void start_pending_actions() {
  for (uint32_t action = 0; action < action_count; action++) {
    if (!action_pending[action]) continue;
    action_pending[action] = false;
    for (uint32_t i = 0; i < device_count; i++) {
      const action_row& row = action_table[action];
      if (PALMGR.PALDeviceInfo[i].DevState & row.bit) start_action(row, i);
    }
  }
}

// Self-tests take minutes: a save of the configuration would wait for them, and all units for that.
void end_self_tests_in_the_way() {
  for (const uint32_t drive : set_bits(drives_held_up_by_self_tests())) {
    const PAL_DEVICE_INFO& device = PALMGR.PALDeviceInfo[drive];
    if (device.DevState & DevState::blocked) continue;
    log_info("D%03u is needed, and its self-test ends\n", drive);
    request_device_action(drive, device.ActivePath, device_action::reset);
  }
}

bool abort_request(preq_struct& request) {
  const uint32_t owner = PAL_API_DevHandleToIndex(request.PALPhyReq.Handle, request.bus_id);
  if (owner == device_not_found) return false;
  const PAL_DEVICE_INFO& device = PALMGR.PALDeviceInfo[owner];
  const PAL_DEVICE_PATH& path = device.Path[device.ActivePath];
  const auto abort_task = pal_roots[path.RootIndex].AbortTask;
  return abort_task && abort_task(path.RootIndex, path.Handle, request.scsi_lun,
                                  &request.PALPhyReq) == pal_success;
}

void send_wanted_aborts() {
  if (!abort_request_pending) return;
  abort_request_pending = false;
  while (preq_struct* request = timeout_list_take_wanted_abort()) {
    if (device_of(*request).DevState & DevState::TO_RESET) continue;
    timeout_log_request(*request, abort_request(*request) ? "ABORT SUCCEEDED" : "ABORT FAILED");
  }
}

// True while the device is still under reset, or is again.
bool watch_reset(uint32_t index) {
  constexpr uint32_t reset_seconds = 12;
  PAL_DEVICE_INFO& device = PALMGR.PALDeviceInfo[index];
  if (!(device.DevState & DevState::UNDER_RESET)) return false;
  if (device.DevResetTime == 0 || heartbeat_seconds - device.DevResetTime <= reset_seconds) {
    return true;
  }
  device.DevState &= ~DevState::UNDER_RESET;
  device.DevResetTime = 0;
  if (device.ResetRetryCnt >= 2) {
    PAL_API_PostDeviceFailEvent(index);
    // During a discovery the event has to wait, and the discovery for its own commands.
    restart_drive_queue(index);
    return false;
  }
  device.ResetRetryCnt++;
  const uint32_t stored = device.stored_path_for_action;
  const uint32_t path = device.PathPresentMap >> stored & 1 ? stored : device.ActivePath;
  const uint32_t status = PAL_API_ResetDevice(index, path);
  if (status != pal_success && status != pal_reset_busy) {
    debug_printf(0, "D%03u p%u reset-retry failed, cmds=%u\n", index, path,
                 drive_queues[index].outstanding);
    lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR_TIMEOUT,
            {"device_reset_timeout_tick", "heartbeat", __LINE__});
  }
  return true;
}

void watch_resets() {
  if (!(PALMGR.AddnlFlags & addnl_flag_device_reset)) return;
  bool running = false;
  for (uint32_t i = 0; i < device_count; i++) running |= watch_reset(i);
  if (!running) PALMGR.AddnlFlags &= ~addnl_flag_device_reset;
}

// Root 0 is the only one whose ports are reset.
void check_bus_reset(bus_reset_state& reset) {
  constexpr uint8_t seconds_to_next_report = 60;
  static bool dumped;
  const uint32_t commands = IoPathVars.physicals_outstanding;
  PAL_ROOT& root = pal_roots[0];
  if (commands == 0 && root.AdapterState == adapter_reset_finished) {
    reset.retries = 0;
    return port_reset_complete(0);
  }
  if (root.AdapterState == adapter_in_bus_reset) {
    debug_printf(0, "WARNING: Adapter %u bus reset not completed yet, cmds=%u\n", 0, commands);
  } else if (reset.retries >= 3) {
    debug_printf(0, "WARNING: Adapter %u bus reset failed, cmds=%u\n", 0, commands);
  } else {
    reset.retries++;
    debug_printf(0, "WARNING: Adapter %u bus reset on retry threshold not exceeded\n", 0);
    if (PAL_API_ResetAllPorts(0))
      lock_up(LOCKUP_SMGR_RESET_BUS_ERROR, {"bus_reset_tick", "heartbeat", __LINE__});
    return;
  }
  reset.countdown = seconds_to_next_report;
  if (!dumped && root.DumpAdapterInfo) root.DumpAdapterInfo(&root);
  dumped = true;
}

// Long commands of the host: the drive may serve nobody else meanwhile, and a reset in the middle
// of new firmware may cost the drive. The host may give any command of its own as long as it likes,
// also on a dead drive: only for its downloads others wait.
bool may_hold_up_others(const preq_struct& request) {
  if (heartbeat_seconds - request.sent_at >= download_timeout) return false;
  const bool of_host = request.code.originator_code == ORIG_PASS_THROUGH;
  return is_firmware_download(request.scsi_cdb) ||
         (!of_host && request.timeout_seconds > long_timeout);
}

// The request's time begins anew when the drive is done with what has held the request up.
void timeout_handler_held_up(preq_struct* request) {
  if (timeout_list_any_before(*request, timeout_handler_stage1_abort, may_hold_up_others)) {
    timeout_list_rearm(request, 1, timeout_handler_held_up);
  } else {
    timeout_list_rearm(request, usual_timeout, timeout_handler_stage1_abort);
  }
}

}  // namespace

bool has_timed_out_lately(uint32_t drive) {
  constexpr uint32_t minute = 60;
  const PAL_DEVICE_INFO& device = PALMGR.PALDeviceInfo[drive];
  return device.LF_ErrPersistCtr != 0 && heartbeat_seconds - device.LF_LastCmdTmOTime <= minute;
}

bool has_just_timed_out(uint32_t drive) {
  constexpr uint32_t reset_seconds = 15;  // until the drive's queue goes on
  return has_timed_out_lately(drive) &&
         heartbeat_seconds - PALMGR.PALDeviceInfo[drive].LF_LastCmdTmOTime <= reset_seconds;
}

bool keeps_timing_out_alone(uint32_t drive) {
  for (uint32_t other = 0; other < MAX_BMIC_DRIVES; other++) {
    if (other != drive && has_timed_out_lately(other)) return false;
  }
  return time_outs_in_a_row(drive) > 1;
}

uint32_t time_outs_in_a_row(uint32_t drive) { return PALMGR.PALDeviceInfo[drive].LF_ErrPersistCtr; }

bool time_out_is_excused(uint32_t drive) { return time_outs_in_a_row(drive) == 0; }

void excuse_time_outs(uint32_t drive) {
  PALMGR.PALDeviceInfo[drive].LF_ErrPersistCtr = 0;
  note_unreadable_block(drive);
}

void note_unreadable_block(uint32_t drive) {
  timeout_list_mark(drive, preq_waited_for_block);
  timeout_list_extend(drive, usual_timeout, timeout_handler_stage1_abort);
}

void timeout_handler_stage1_abort(preq_struct* request) {
  if (timeout_list_any_before(*request, timeout_handler_stage1_abort, may_hold_up_others)) {
    return timeout_handler_held_up(request);
  }
  if (!timeout_list_rearm(request, 3, timeout_handler_stage2_reset, preq_timed_out)) return;
  if (!abort_may_help(*request)) return;
  timeout_log_request(*request, "ABORT COMMAND");
  if (timeout_list_want_abort(request, timeout_handler_stage2_reset)) abort_request_pending = true;
}

void timeout_handler_stage2_reset(preq_struct* request) {
  const request_place at(*request);
  if (!timeout_list_rearm(request, stage_seconds(13, 4), timeout_handler_stage3_nexus_reset)) {
    return;
  }
  if (!can_be_reset(at.device) || at.device.DevState & resets_wait) return;
  // A tool may have less patience than the drive deserves.
  if (!at.of_tool) count_timeout(at.drive, at.waited_for_block);
  if (drive_is_hba_exposed(at.drive) && at.device.DeviceType != device_SATA) {
    at.escalate(*request, device_action::abort_task_set, "ABORT TASK SET");
  } else {
    at.escalate(*request, device_action::reset, "RESET DEVICE");
  }
}

void timeout_handler_stage3_nexus_reset(preq_struct* request) {
  const request_place at(*request);
  if (!timeout_list_rearm(request, stage_seconds(12, 4), timeout_handler_stage4_handle_swap)) {
    return;
  }
  const bool blocked =
      at.device.DevState & resets_wait && at.device.DevState != DevState::ABORT_TS_FAILED;
  if (!can_be_reset(at.device) || blocked) return;
  if (drive_is_hba_exposed(at.drive)) {
    at.escalate(*request, device_action::it_nexus_reset, "IT NEXUS RESET DEVICE");
  } else {
    at.escalate(*request, device_action::reset, "RE-RESET DEVICE");
  }
}

void timeout_handler_stage4_handle_swap(preq_struct* request) {
  const request_place at(*request);
  if (at.device.DeviceType == device_SATA) return timeout_handler_stage5_lockup(request);
  if (!timeout_list_rearm(request, stage_seconds(18, 6), timeout_handler_stage5_lockup)) return;
  if (at.device.DevState & (DevState::TO_HANDLE_SWAP | DevState::UNDER_HANDLE_SWAP)) return;
  at.escalate(*request, device_action::handle_swap, "DEVICE HANDLE SWAP");
}

void timeout_handler_stage5_lockup(preq_struct* request) {
  if (!timeout_list_still_due(request)) return;
  timeout_log_request(*request, "LOCKUP");
  lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR_STAGE5, {__func__, "heartbeat", __LINE__});
}

void request_device_action(uint32_t device, uint32_t path, device_action action) {
  const uint32_t index = static_cast<uint32_t>(action);
  stack_lock_guard lock;
  PAL_DEVICE_INFO& record = PALMGR.PALDeviceInfo[device];
  record.stored_path_for_action = path;
  record.DevState |= action_table[index].bit;
  action_pending[index] = true;
}

void timeout_expire_tick() {
  while (preq_struct* request = timeout_list_due()) {
    const PAL_DEVICE_INFO& device = device_of(*request);
    if (device.DeviceType == device_CNTRL && device.DevState & DevState::UNDER_RESET) {
      timeout_list_rearm(request, 1, request->timeout_handler);
    } else {
      request->timeout_handler(request);
    }
  }
}

void device_action_tick() {
  end_self_tests_in_the_way();
  send_wanted_aborts();
  start_pending_actions();
  watch_resets();
}

void bus_reset_tick() {
  bus_reset_state& reset = bus_reset[0];
  if (PALMGR.PALRootCount == 0 || reset.countdown == 0) return;
  if (--reset.countdown == 0) check_bus_reset(reset);
}
