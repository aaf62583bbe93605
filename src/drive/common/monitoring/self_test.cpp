#include "src/drive/common/self_test.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/core/spin_down.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/resource/xrram.h"
#include "src/ris/state/drive_failure.h"

interlocked<uint8_t> dst_running[MAX_BMIC_DRIVES] = {};
uint8_t dst_debug_verbose;

namespace {

constexpr uint32_t longest_test = 180 * ticks_per_second;

// Guarded by the stack lock.
uint32_t started_at[MAX_BMIC_DRIVES];
uint32_t being_examined;  // a bit for each drive

bool start_self_test(uint32_t drive) {
  constexpr uint8_t short_test_in_background = 0x20;
  const bool started = !command_failed(run_internal_command(
      {.opcode = SCSI_SEND_DIAG, .drive = drive, .options = short_test_in_background}));
  started_at[drive] = OS_time_get();
  if (dst_debug_verbose) {
    debug_printf(0, "Drive Self Test is %sstarted for D%03u\n", started ? "" : "not ", drive);
  }
  return started;
}

struct self_test_results {
  uint8_t page_header[4];
  uint8_t parameter_header[4];
  uint8_t latest_result;  // in its low half
  uint8_t rest[15];
};

enum class test_progress : uint8_t { running, over, unknown };

test_progress ask_progress(uint32_t drive, void* buffer) {
  constexpr uint8_t self_test_results_page = 0x50;  // cumulative values of page 10h
  constexpr uint8_t in_progress = 0x0F;
  const auto& results =
      *static_cast<self_test_results*>(std::memset(buffer, 0, sizeof(self_test_results)));
  const uint32_t status = run_internal_command({.opcode = SCSI_LOG_SENSE,
                                                .drive = drive,
                                                .options = self_test_results_page,
                                                .buffer = buffer,
                                                .length = sizeof results});
  if (command_failed(status)) return test_progress::unknown;
  return (results.latest_result & 0x0F) == in_progress ? test_progress::running
                                                       : test_progress::over;
}

bool is_back_in_service(uint32_t drive) {
  return drive_params[drive].drive_present && !in_hd_cert_mode();
}

}  // namespace

void save_failed_drive_acl_data_and_run_dst(uint32_t drive, uint8_t reason) {
  stack_lock_guard lock;
  if (dst_debug_verbose) {
    debug_printf(0, "%s: D%03u dst_running=%u\n", "save_failed_drive_acl_data_and_run_dst", drive,
                 dst_running[drive]);
  }
  // A command below that fails may fail the drive once more, from the ERROR task.
  if (dst_running[drive] || has_bit(being_examined, drive)) return;

  being_examined |= 1u << drive;
  // Meanwhile a new one may come in its place.
  const uint32_t arrival = pal_device(drive).UpdateCntr;
  const auto is_there = [=] { return pal_device(drive).UpdateCntr == arrival; };
  dst_running[drive] = !command_failed(save_failed_drive_acl(drive, reason)) && is_there() &&
                       drive_params[drive].supported_log_page_flags & log_page_self_test_results &&
                       reason != failure_debug_command && start_self_test(drive) && is_there();
  if (!dst_running[drive] && is_there()) drive_set_failed_state(drive, *get_thread_logical());
  being_examined &= ~(1u << drive);
}

void drive_forget_self_test(uint32_t drive) {
  stack_lock_guard lock;
  dst_running[drive] = 0;
}

void drive_set_failed_state(uint32_t drive, lreq_struct& request) {
  if (drive >= MAX_BMIC_DRIVES) return;
  stack_lock_guard lock;
  drive_forget_self_test(drive);
  if (is_back_in_service(drive)) return;
  const uint32_t arrival = pal_device(drive).UpdateCntr;
  spin_down_drive(drive, &request);
  // Meanwhile a new one may have come in its place.
  if (pal_device(drive).UpdateCntr == arrival && !is_back_in_service(drive)) {
    PAL_API_SetDeviceState(drive, DevState::FAILED);
  }
}

void drive_self_test_control(uint32_t drive) {
  if (!dst_running[drive]) return;
  stack_lock_guard lock;
  xrram_node* node;
  void* buffer = XRRAM_Alloc_No_Wait(1, &node);
  if (!buffer) return;
  const test_progress progress = ask_progress(drive, buffer);
  XRRAM_Free(node);

  const uint32_t duration =
      progress == test_progress::unknown ? 0 : OS_time_get() - started_at[drive];
  const bool over = progress != test_progress::running || duration > longest_test;
  if (over && dst_running[drive]) drive_set_failed_state(drive, *get_thread_logical());
  if (dst_debug_verbose) {
    debug_printf(0,
                 "Drive Self Test is %sstopped for D%03u, state=0x%x, duration=%u (system ticks)\n",
                 over ? "" : "not ", drive, pal_device(drive).DevState, duration);
  }
  if (over) drive_led_request_update(drive);
}
