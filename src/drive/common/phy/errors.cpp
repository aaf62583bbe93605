// The round over all phys, and the controller's own. Declared in phy_errors.h.
#include "src/cli/print/debug_print.h"
#include "src/core/queues/issue.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expanders.h"
#include "src/drive/common/phy/checks.h"
#include "src/drive/common/phy/settings.h"
#include "src/drive/common/phy_errors.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/state/spare_activation.h"

interlocked<uint32_t> last_phy_error_check_time;
interlocked<uint8_t> link_error_seen;

namespace {

void take_baselines(PAL_ROOT& root, const phy_error_counters& now) {
  root.InvalidDwordCount[now.phy] = now.InvalidDwordCount;
  root.RunningDisparityErrorCount[now.phy] = now.RunningDisparityErrorCount;
  root.LastErrorCheckTime[now.phy] = OS_time_get();
}

void start_afresh(PAL_ROOT& root, const phy_error_counters& now) {
  take_baselines(root, now);
  root.ErrorLimit[now.phy] = usual_error_limit;
  root.PhyStsChgdMap &= ~(1u << now.phy);
}

void judge_controller_phy(PAL_ROOT& root, const phy_error_counters& now) {
  if (root.PhyStsChgdMap >> now.phy & 1 || root.Flags & root_phy_baselines_stale) {
    return start_afresh(root, now);
  }
  uint32_t& dwords = root.InvalidDwordCount[now.phy];
  uint32_t& disparities = root.RunningDisparityErrorCount[now.phy];
  if (rise(now.InvalidDwordCount, dwords) < 0 ||
      rise(now.RunningDisparityErrorCount, disparities) < 0) {
    return take_baselines(root, now);
  }
  uint32_t& limit = root.ErrorLimit[now.phy];
  const bool too_many_dwords = now.InvalidDwordCount - dwords > limit;
  const bool too_many_disparities = now.RunningDisparityErrorCount - disparities > limit;
  if (too_many_dwords || too_many_disparities) {
    debug_printf(0,
                 "Error(s) detected on controller phy %u\n\tInvalid DWORD Count - Initial: "
                 "%u\tCurrent: %u\n\tDisparity Error Count - Initial: %u\tCurrent: %u\n",
                 now.phy, dwords, now.InvalidDwordCount, disparities,
                 now.RunningDisparityErrorCount);
    _log_event(event_phy_errors, {root.DevIndex, 0, now.phy});
    root.ErrorEventGeneratedMap |= 1u << now.phy;
    if (too_many_dwords) dwords = now.InvalidDwordCount;
    if (too_many_disparities) disparities = now.RunningDisparityErrorCount;
    limit = doubled_limit(limit, usual_error_limit);
  }
  if (is_older_than_a_day(root.LastErrorCheckTime[now.phy])) start_afresh(root, now);
}

void check_controller_phy_errors() {
  PAL_ROOT* const root = PALMGR.PALRootPtr[0];
  if (!root || !root->GetPhyErrorCounters) return;
  for (const uint8_t phy : board_phys()) {
    if (phy >= controller_phy_limit || !(PALMGR.CtlrPhyActiveMap >> phy & 1)) continue;
    phy_error_counters counters = {.phy = phy, .flags = 1};
    if (root->GetPhyErrorCounters(root, &counters) == pal_success) {
      judge_controller_phy(*root, counters);
    }
  }
}

bool is_linked_expander(uint32_t device) {
  return is_expander(device) && drive_params[device].non_disk_device_present &&
         device_path(device).CtlrPhyMap & PALMGR.CtlrPhyActiveMap;
}

void check_expanders(lreq_struct& request) {
  for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
    if (!is_linked_expander(device)) continue;
    const transfer_buffer frames(smp_buffer_size);
    // It may be pulled during any of the exchanges.
    for (uint32_t phy = 0; is_linked_expander(device) && phy < pal_device(device).NumPhys; phy++) {
      check_expander_phy_errors(request, device, phy, frames.bytes());
    }
  }
}

void check_drives(lreq_struct& request) {
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (ris_drive_is_idle_spare(drive)) continue;  // a command would wake it
    if (drive_runs_long_host_command(drive)) continue;
    const uint8_t type = pal_device(drive).DeviceType;
    if (type == device_SAS) check_SAS_drive_phy_DWORD_errors(drive, request);
    if (type == device_SATA) check_SATA_drive_phy_DWORD_errors(drive, request);
  }
}

}  // namespace

void check_phy_errors() {
  stack_lock_guard lock;
  if (discovery_in_progress) return;
  last_phy_error_check_time = OS_time_get();
  link_error_seen = 0;
  lreq_struct& request = *get_thread_logical();
  check_controller_phy_errors();
  check_expanders(request);
  for (PAL_ROOT* const root : std::span(PALMGR.PALRootPtr, PALMGR.PALRootCount)) {
    if (root) root->Flags &= ~root_phy_baselines_stale;
  }
  if (!in_switch_mode()) check_drives(request);
}
