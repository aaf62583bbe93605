// The monitoring pass visits one drive at each step, and has the drives' logs written at its end.
#include <algorithm>
#include <optional>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/media_errors.h"
#include "src/cli/print/debug_print.h"
#include "src/core/queues/issue.h"
#include "src/core/sense_data.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/temperature.h"
#include "src/resource/xrram.h"
#include "src/ris/ris.h"

interlocked<uint8_t> monitor_insert_countdown;
interlocked<uint8_t> monitor_pass_after_hotplug;
interlocked<uint8_t> monitor_pass_due;
interlocked<uint8_t> monitor_pass_in_progress;
uint32_t last_monitor_pass_time;

namespace {

// Only the BKGND task touches these.
uint32_t next_drive;
uint32_t last_full_pass_time;  // 0: never

// A parameter of the page of background scan results.
struct scan_result {
  static constexpr uint16_t last_code = 0x0800;
  log_parameter_header header;
  be32 power_on_minutes;
  uint8_t reassign_status;  // in the high half
  uint8_t reserved[7];
  be64 block;

  bool block_is_still_bad() const {
    enum : uint8_t { reassignment_pending = 1, device_failed = 4, client_failed = 8 };
    const uint8_t status = reassign_status >> 4;
    return status == reassignment_pending || status == device_failed || status == client_failed;
  }
};
static_assert(sizeof(scan_result) == 24);

// Reads up to `room` bytes of the page, and returns how long it is; 0: no more reads will help.
uint32_t read_scan_results(uint32_t drive, uint32_t room) {
  xrram_node* node;
  void* const memory = XRRAM_Alloc_No_Wait((room + block_size - 1) / block_size, &node);
  if (!memory) {
    debug_printf(0, "%s: out of XRRAM memory, requested size=%u\n", "check_bgms_results", room);
    debug_printf(0, "XRRAM: %u sectors free, %u in one piece\n", XRRAM_Free_Sectors(),
                 XRRAM_Largest_Free());
    return 0;
  }
  const std::span buffer(static_cast<uint8_t*>(memory), room);
  lreq_struct& request = *get_thread_logical();
  const uint32_t received = read_log_page(drive, request, background_scan_page, buffer);
  if (received == 0 && preq_decode_sense(*request.physical).key == sense_illegal_request) {
    drive_params[drive].supported_log_page_flags &= ~log_page_background_scan;
  }
  note_background_scan_results(drive, buffer.first(received));
  const auto& header = page_in<log_page_header>(buffer);
  const bool valid = received >= sizeof header && header.is(background_scan_page);
  const uint32_t length = valid ? header.length + uint32_t{sizeof header} : 0;
  XRRAM_Free(node);
  return length;
}

void check_bgms_results(uint32_t drive) {
  if (!(drive_params[drive].supported_log_page_flags & log_page_background_scan)) return;
  const uint32_t length = read_scan_results(drive, sizeof(log_page_header));
  if (length > sizeof(log_page_header))
    read_scan_results(drive, std::min<uint32_t>(length, UINT16_MAX));
}

// A full pass wakes the drives that are spun down.
bool is_visited(uint32_t drive, bool full_pass) {
  const drive_params_entry& entry = drive_params[drive];
  return entry.drive_present && (full_pass || entry.drive_spin_state != drive_spun_down) &&
         !drive_runs_long_host_command(drive);
}

void take_requests() {
  monitor_pass_due = 0;
  monitor_pass_after_hotplug = 0;
}

void visit(uint32_t drive) {
  if (!monitor_pass_in_progress) take_requests();
  monitor_pass_in_progress = 1;
  drive_check_temperature(drive);
  // It may be pulled during any of these.
  if (drive_params[drive].drive_present && ris_drive_is_configured(drive))
    check_bgms_results(drive);
  if (drive_params[drive].drive_present) {
    mp_update_drive_stats({.action = 1, .flags = mp_job_refresh_drive, .drive = drive});
  }
}

void end_pass(bool full_pass) {
  if (next_drive == 0) {
    take_requests();
  } else {
    mp_update_drive_stats({.flags = mp_job_save_logs});
    if (full_pass) last_full_pass_time = last_monitor_pass_time;
  }
  monitor_pass_in_progress = 0;
  next_drive = 0;
}

}  // namespace

void note_background_scan_results(uint32_t drive, std::span<const uint8_t> bytes) {
  const std::optional<uint32_t> minutes = background_scan_power_on_minutes(bytes);
  if (!minutes) return;
  drive_params[drive].bgms_service_time = *minutes;
  for_each_log_parameter(bytes, background_scan_page, [drive](uint16_t code, auto parameter) {
    if (code == 0 || code > scan_result::last_code || parameter.size() < sizeof(scan_result))
      return;
    const auto& result = *reinterpret_cast<const scan_result*>(parameter.data());
    if (result.block_is_still_bad())
      media_error_log_add(drive, result.block, media_error_from_scan);
  });
}

void drive_monitor_pass() {
  constexpr uint32_t ticks_per_day = 24 * 3600 * ticks_per_second;
  stack_lock_guard lock;
  const bool full_pass =
      last_full_pass_time == 0 || OS_time_get() - last_full_pass_time > ticks_per_day;
  for (uint32_t drive = next_drive; drive < MAX_BMIC_DRIVES; drive++) {
    if (!is_visited(drive, full_pass)) continue;
    visit(drive);
    next_drive = drive + 1;
    return;
  }
  end_pass(full_pass);
}
