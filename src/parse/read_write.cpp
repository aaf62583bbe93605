// Reads and writes of units: checked, counted, offered to the cache, and handed to the unit's RAID
// level.
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/host_requests.h"
#include "src/cli/print/severity.h"
#include "src/parse/dispatch.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/lreq.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/volume_state.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/scsi_targets/controller/unit_flush.h"
#include "src/scsi_targets/controller/unit_state.h"
#include "src/tasks/completion/host_io_count.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint64_t last_cached_block = 0x1FFFFFFFFFFFFFFF;
constexpr sense_code sense_write_protected = {sense_data_protect, 0x27};
constexpr sense_code sense_read_protected = {sense_data_protect, 0x30};

bool is_host(const lreq_struct& request) { return request.request_type & req_host; }
bool counts_as_host(const lreq_struct& request) {
  return is_host(request) || request.lreq_flags & lreq_counts_as_host;
}

// Internal requests get only the status: their owners look at nothing else.
handler_result refuse_request(lreq_struct& request, sense_code sense) {
  if (is_host(request)) return refuse(request, sense);
  request.status = SMGR_ERR_AUTO;
  return handler_result::done;
}

logical_cfg* locate_unit(lreq_struct& request) {
  const bool moves_data = IoPathVars.expand_needed && request.request_type & req_transformation;
  if (!moves_data) IoPathVars.stop_background_bs = 1;
  request.volume_data =
      IoPathVars.expand_needed ? logical_request_to_logical_data(request) : &ris_unit(request.unit);
  return request.volume_data;
}

handler_result answer_busy(lreq_struct& request) {
  host_set_command_status(request.host_object, command_target_status, 0);
  host_get_sense_buffer(request.host_object, scsi_busy, 0);
  request.status = SMGR_ERR_AUTO;
  return handler_result::done;
}

bool in_range(const lreq_struct& request, const logical_cfg& unit) {
  const uint64_t end = request.block + request.block_count;
  return end > request.block && end <= unit.blocks_on_volume;
}

// False: the request is answered.
bool unit_is_ready(lreq_struct& request, const logical_cfg& unit) {
  const uint8_t state =
      counts_as_host(request) ? ris_effective_volume_state(unit) : unit.volume_state;
  if (state_serves_data(state)) return true;
  const bool ejected = unit.unit_flags & unit_ejected;
  set_unit_state_sense(request, ejected ? uint8_t{volume_EJECTED} : state);
  return false;
}

// Asked before the cache, which would take a write or serve a read that the unit doesn't allow.
// False: the request is refused.
bool unit_allows(lreq_struct& request, const logical_cfg& unit) {
  if (request.request_type & req_transformation) return true;
  const bool reads = request.command == BMIC_READ;
  if (!(unit.unit_flags & (reads ? unit_read_protected : unit_write_protected))) return true;
  refuse_request(request, reads ? sense_read_protected : sense_write_protected);
  return false;
}

void count_statistics(const lreq_struct& request, const logical_cfg& unit) {
  if (!IoPathVars.pms_running || !request.host_object.pms_running) return;
  if (request.request_type & (req_repeated | req_cache_retry)) return;
  pms_unit_request(request, unit);
}

void end_cached_request(lreq_struct& request, uint8_t result) {
  if (!(result & cache_failed)) return free_logical_after_dma(&request);
  const uint16_t transfer = request.Cache_XOR_Status.flags;
  request.status = SMGR_ERR_COMPLETION;
  log_alert("Cache Request Failed, cache_op_status=0x%X CacheDMAStatus=0x%X\n", result, transfer);
  if (transfer & CACHE_DMA_NO_WAIT) {
    free_logical_after_dma(&request);
  } else {
    logical_request_complete(&request);
  }
}

// Returns the request that goes on to the drives, if any: this one, or the cache's own.
lreq_struct* offer_to_cache(lreq_struct& request, logical_cfg& unit) {
  const uint64_t end = request.block + request.block_count;
  if (!cache_watches(request.unit) || end > last_cached_block) return &request;
  const uint8_t result = cache_io_request(request, unit);
  if (!result) return &request;

  lreq_struct* fill = result & cache_issues_fill ? request.cache_fill_req : nullptr;
  if (fill) {
    fill->volume_data = &unit;
    fill->lreq_log_enabled = IoPathVars.lrequest_log_enabled;
    if (fill->lreq_log_enabled) fill->start_time = OS_timestamp();
  }
  if (result & cache_finished) end_cached_request(request, result);
  return fill;
}

// The first write since the stack started, to any unit, or to new ground, or one that the unit's
// surface analysis waits for. Lets that begin on all units that wait so.
void note_new_write(uint32_t unit_number, logical_cfg& written, uint16_t zones) {
  stack_lock_guard lock;
  const stack_lock_kept at_once;
  // A rebuild skips the zones that the saved image calls unwritten.
  if (written.no_write_yet_zones & zones) ris_hold_writes_until_saved(unit_number);
  written.no_access_yet_zones &= static_cast<uint16_t>(~zones);
  written.no_write_yet_zones &= static_cast<uint16_t>(~zones);
  if (!IoPathVars.first_write_occurred) written.surface.resets++;
  IoPathVars.first_write_occurred = 1;
  for (uint32_t number = 0; number < unit_count; number++) {
    logical_cfg& unit = ris_unit(number);
    if (!unit.surface.waiting_for_first_write || unit.volume_state == volume_FAILED) continue;
    if (unit.surface.control & surface_write_protect) continue;
    unit.surface.waiting_for_first_write = 0;
    surface_reset_unit(number);
  }
  ris_save_pending = 1;
}

void note_new_read(logical_cfg& unit, uint16_t zones) {
  stack_lock_guard lock;
  unit.no_access_yet_zones &= static_cast<uint16_t>(~zones);
  if (IoPathVars.first_write_occurred) ris_save_pending = 1;
}

void track_write(lreq_struct& request, logical_cfg& unit) {
  const uint16_t zones = raid_region_mask(unit, request.block, request.block_count);
  if (unit.no_write_yet_zones & zones || !IoPathVars.first_write_occurred ||
      unit.surface.waiting_for_first_write) {
    note_new_write(request.unit, unit, zones);
  }
  if (counts_as_host(request)) count_host_write(request);
}

void track_read(lreq_struct& request, logical_cfg& unit) {
  if (unit.no_access_yet_zones != 0 && !(request.request_type & req_transformation)) {
    const uint16_t zones = raid_region_mask(unit, request.block, request.block_count);
    if (unit.no_access_yet_zones & zones) note_new_read(unit, zones);
  }
  if (counts_as_host(request)) count_host_read(request);
}

void rw_track_host_io(lreq_struct& request, logical_cfg& unit) {
  if (request.request_type & (req_counted_read | req_counted_write)) return;
  request.command == BMIC_WRITE ? track_write(request, unit) : track_read(request, unit);
}

// The request may be complete, and gone, when this returns `kept`.
handler_result submit_to_raid(lreq_struct& request, logical_cfg& unit) {
  const uint8_t distribution = unit.data_distribution_mode;
  if (distribution == distribution_direct) {
    raid_linear_submit(request, unit);
    return handler_result::kept;
  }
  const bool striped =
      distribution == distribution_striped || distribution == distribution_parity_groups;
  if (striped && unit.fault_tolerance_mode < raid_method_table.size()) {
    if (const auto submit = raid_method_table[unit.fault_tolerance_mode].submit) {
      submit(request, unit);
      return handler_result::kept;
    }
  }
  return refuse(request, sense_no_configuration);
}

// Everything but the unit's state is as it was for the first part.
[[gnu::cold, gnu::noinline]] handler_result submit_next_part(lreq_struct& request) {
  logical_cfg& unit = *request.volume_data;
  if (!unit_is_ready(request, unit)) return handler_result::done;
  request.lreq_flags &= ~lreq_physical_used;
  return submit_to_raid(request, unit);
}

}  // namespace

handler_result dispatch_read_write(lreq_struct& host_request) {
  if (host_request.next_part != 0) return submit_next_part(host_request);
  if (host_request.request_type & req_controller_lun) {
    return scsi_invalid_for_req_type(host_request);
  }
  if (!global_ris || IoPathVars.abnormal_volume_state) {
    return refuse_request(host_request, sense_no_configuration);
  }
  if (host_request.unit >= unit_count) return refuse_request(host_request, sense_out_of_range);

  if (!locate_unit(host_request)) return answer_busy(host_request);
  logical_cfg& unit = *host_request.volume_data;
  if (unit.miscellaneous_unit_flags & unit_not_served) {
    set_unit_state_sense(host_request, volume_UNSUPPORTED);
    return handler_result::done;
  }
  if (!in_range(host_request, unit)) return refuse_request(host_request, sense_out_of_range);
  if (!unit_is_ready(host_request, unit) || !unit_allows(host_request, unit)) {
    return handler_result::done;
  }

  lreq_struct* request = &host_request;
  if (is_host(host_request)) {
    have_flushes_wait_for(host_request);
    count_statistics(host_request, unit);
    if (cache_shutdown_occurred() && current_task() == task_PARSE) {
      process_cache_state_change(false);
    }
    request = offer_to_cache(host_request, unit);
    if (!request) return handler_result::kept;
  }
  if (request->command == BMIC_WRITE_TO_MEDIA) {
    request->command = BMIC_WRITE;
    request->lreq_flags |= lreq_force_unit_access;
  }
  rw_track_host_io(*request, unit);
  const handler_result result = submit_to_raid(*request, unit);
  if (request == &host_request || result == handler_result::kept) return result;
  logical_request_complete(request);
  return handler_result::kept;
}
