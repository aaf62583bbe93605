#include "src/core/queues/queue_depth.h"

#include <algorithm>
#include <utility>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/work_list.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t host_mode_own_queue_depths = 0x80;  // in HostSWType
constexpr uint16_t reserved_commands = 4;             // of a drive that takes more than a few
constexpr uint16_t rotating_depth_limit = 32;
constexpr uint16_t rotating_nvme_depth_limit = 256;

uint32_t drives_to_update;  // a bit for each; guarded by the stack lock

struct queue_depths {
  uint16_t firmware;
  uint16_t host;
};

bool serves_direct_path_unit(uint32_t drive) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (aio_unit_configured(unit) && ris_drive_is_new_or_old_member(drive, unit)) {
      return true;
    }
  }
  return false;
}

queue_depths depths_without_override(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  uint16_t usable = drive_own_queue_depth(drive);
  if (usable == 0) usable = UINT16_MAX;
  if (usable > least_firmware_depth) usable -= reserved_commands;

  queue_depths depths = {.firmware = usable, .host = usable};
  if (params.drive_present && !drive_is_ssd(drive)) {
    const bool nvme = pal_device(drive).DeviceType == device_NVMe;
    depths.firmware = std::min(usable, nvme ? rotating_nvme_depth_limit : rotating_depth_limit);
  }
  if (monitor_aio_qdepth && depths.firmware > least_firmware_depth &&
      serves_direct_path_unit(drive)) {
    depths.firmware = least_firmware_depth;
    depths.host = usable - least_firmware_depth;
  }
  return depths;
}

queue_depths depths_of(uint32_t drive) {
  if (PALMGR.HostSWType & host_mode_own_queue_depths && IoPathVars.connectors_all_hba) {
    return {drive_own_queue_depth(drive), drive_own_queue_depth(drive)};
  }
  queue_depths depths = depths_without_override(drive);
  uint16_t wanted = local_nvram_image.max_drive_queue_depth;
  if (wanted == no_queue_depth_override) wanted = 0;
  if (wanted != 0 && IoPathVars.diags_options & diags_override_queue_depth) {
    depths = {wanted, wanted};
  } else if (wanted != 0 && wanted < depths.host) {
    depths.firmware = wanted;
  }
  if (monitor_aio_qdepth == 1) {
    debug_printf(0, "D%03u QD: reported_to_host=%u, used_by_FW=%u\n", drive, depths.host,
                 depths.firmware);
  }
  return depths;
}

}  // namespace

uint16_t depth_that_adapters_take(uint16_t wanted) {
  const uint16_t limit = pal_roots[0].CommandsPerDevice;
  return limit != 0 && (wanted == 0 || wanted > limit) ? limit : wanted;
}

uint16_t drive_own_queue_depth(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  const uint16_t depth = params.write_cache_status & write_cache_is_enabled ? params.wce_que_depth
                                                                            : params.wcd_que_depth;
  return depth_that_adapters_take(depth);
}

void update_drive_queue_depth(uint32_t drive) {
  if (drive >= device_not_found) return;
  stack_lock_guard lock;
  drive_params_entry& params = drive_params[drive];
  if (!params.drive_present && !params.non_disk_device_present) return;
  const queue_depths depths = depths_of(drive);
  params.qdepth_limit = depth_that_adapters_take(depths.firmware);  // also of an override
  if (params.bmic_qdepth_limit.exchange(depths.host) != depths.host) {
    aio_notify_host(aio_change::other);
  }
}

void update_all_drive_queue_depths() {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) update_drive_queue_depth(drive);
}

void request_queue_depth_update(uint32_t drive) {
  {
    stack_lock_guard lock;
    drives_to_update |= 1u << drive;
  }
  bkgnd_queue_work(update_flagged_drive_queue_depths);
}

void update_flagged_drive_queue_depths() {
  stack_lock_guard lock;
  for (const uint32_t drive : set_bits(std::exchange(drives_to_update, 0))) {
    update_drive_queue_depth(drive);
  }
}
