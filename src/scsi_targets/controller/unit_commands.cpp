#include "src/scsi_targets/controller/unit_commands.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/base/set_bits.h"
#include "src/bmic/flush_cache.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/unit_flush.h"
#include "src/scsi_targets/controller/unit_state.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

namespace {

constexpr uint8_t read_capacity_16 = 0x10;
constexpr uint8_t report_identifier = 0x05;
constexpr uint8_t set_identifier = 0x06;
constexpr uint8_t partial_medium_indicator = 0x01;

struct capacity_10 {
  be32 last_block;
  be32 block_length;
};

struct capacity_16 {
  be64 last_block;
  be32 block_length;
  uint8_t protection;
  uint8_t physical_block_exponent;
  uint8_t reserved[18];
};
static_assert(sizeof(capacity_16) == 32);

// Hosts know that the identifier comes back with its bytes reversed.
struct identifier_report {
  be32 length;
  be32 identifier;
  char label[64];
};
struct identifier_parameters {
  le32 identifier;
  char label[64];
};
static_assert(sizeof(identifier_report) == 72 && sizeof(identifier_parameters) == 68);

uint8_t service_action(const lreq_struct& request) { return request.CmdCdb[1] & 0x1F; }

handler_result good_if_unit_exists(lreq_struct& request) {
  return resolve_request_unit(request) ? good(request) : handler_result::done;
}

uint8_t largest_physical_block_exponent(const logical_cfg& unit) {
  uint8_t largest = 0;
  for (const uint16_t member : unit.members()) {
    const uint32_t drive = ris_drive_for(member);
    if (drive >= MAX_BMIC_DRIVES || !drive_params[drive].drive_present) continue;
    largest = std::max<uint8_t>(largest, drive_params[drive].physical_block_size_shift_factor);
  }
  return largest & 0x0F;
}

// A unit in this state has lost data or a part of its redundancy, or is about to.
bool needs_attention(uint8_t state) {
  switch (state) {
    case volume_FAILED:
    case volume_DEGRADED:
    case volume_NEEDS_REBUILD:
    case volume_REBUILDING:
    case volume_WRONG_REPLACE:
    case volume_LOOSE_CABLE:
    case volume_NEEDS_PS_REBUILD:
      return true;
    default:
      return false;
  }
}

// Posted writes are safe where they are, but not once the cache has passed them on to a drive that
// keeps them in its own.
bool posted_writes_may_be_lost(uint32_t unit) {
  stack_lock_guard lock;
  if (ris_drive_cfg_flags() & drive_cfg_write_caches_on) return true;  // soon, if not yet
  for (const uint32_t drive : set_bits(ris_unit_drive_bitmap(unit))) {
    if (drive_cache_is_on(drive)) return true;
  }
  return false;
}

}  // namespace

handler_result scsi_test_unit_ready(lreq_struct& request) {
  if (request.request_type & req_controller_lun) return good(request);
  const logical_cfg* unit = resolve_request_unit(request);
  if (!unit) return handler_result::done;
  switch (unit->volume_state) {
    case volume_FAILED:
    case volume_WRONG_REPLACE:
    case volume_LOOSE_CABLE:
      return refuse(request, {sense_not_ready, 0x3E, 0x01});
    case volume_NOT_AVAILABLE:
    case volume_ERASING:
    case volume_RPI_ONGOING:
    case volume_RPI_PENDING:
      return refuse(request, {sense_not_ready, 0x04, 0x04});
    default:
      return good(request);
  }
}

// Sense data travels with the command that failed, so there is never any left. But a host that
// watches over its disks asks here whether they will last.
handler_result scsi_request_sense(lreq_struct& request) {
  constexpr uint8_t no_sense[20] = {0x70, 0, 0, 0, 0, 0, 0, 10};
  constexpr uint8_t unit_may_fail[20] = {0x70, 0, 0, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x5D, 0x02};
  const bool of_controller = request.request_type & req_controller_lun;
  const logical_cfg* const unit = of_controller ? nullptr : find_request_unit(request);
  return reply(request, unit && needs_attention(unit->volume_state) ? unit_may_fail : no_sense);
}

handler_result scsi_start_stop_unit(lreq_struct& request) {
  constexpr uint8_t start = 0x01;
  if (!(request.request_type & req_controller_lun)) return good_if_unit_exists(request);
  if (request.CmdCdb[4] & start) {
    debug_printf(0, "Start-Unit cmd rcvd for controller LUN\n");
    return good(request);
  }
  debug_printf(0, "Shut-Down cmd rcvd for controller LUN\n");
  return bmic_flush_dirty_cache_buffers(request);
}

handler_result scsi_drop_dead(lreq_struct& request) {
  debug_printf(0, "DROP_DEAD received\n");
  lock_up_or_dump(LOCKUP_DROP_DEAD, {"scsi_drop_dead", "src\\scsi_targets\\controller\\scsi", 595});
  return good(request);
}

handler_result scsi_reserve_release(lreq_struct& request) { return good_if_unit_exists(request); }

handler_result scsi_sync_cache(lreq_struct& request) {
  if (!global_ris || global_ris->array.logical_drive_count == 0 || request.unit >= unit_count ||
      ris_unit(request.unit).volume_state == volume_UNUSED) {
    return refuse(request, sense_no_such_unit);
  }
  // The cache may have taken writes that it has yet to pass on.
  const bool posts_writes = cache_has(cache_write_configured);
  if (posts_writes && !quiesce_logical_io(&request, posted_writes_may_be_lost(request.unit))) {
    request.status = logical_fatal;
  }
  flush_unit(request, posts_writes ? open_writes::wait_for : open_writes::pass);
  return handler_result::kept;
}

handler_result scsi_read_capacity_10(lreq_struct& request) {
  const logical_cfg* unit = resolve_request_unit(request);
  if (!unit) return handler_result::done;
  const uint8_t* cdb = request.CmdCdb;
  if (cdb[8] & partial_medium_indicator || from_bytes<be32>(&cdb[2]) != 0) {
    return refuse(request, sense_invalid_field);
  }
  const uint64_t last_block = std::min<uint64_t>(unit->blocks_on_volume - 1, UINT32_MAX);
  return reply(request, capacity_10{static_cast<uint32_t>(last_block), block_size});
}

handler_result scsi_service_action_in(lreq_struct& request) {
  if (service_action(request) != read_capacity_16) return refuse(request, sense_invalid_field);
  const logical_cfg* unit = resolve_request_unit(request);
  if (!unit) return handler_result::done;
  const uint8_t* cdb = request.CmdCdb;
  if (cdb[14] & partial_medium_indicator || from_bytes<be64>(&cdb[2]) != 0) {
    return refuse(request, sense_invalid_field);
  }
  capacity_16 capacity = {};
  capacity.last_block = unit->blocks_on_volume - 1;
  capacity.block_length = block_size;
  capacity.physical_block_exponent = largest_physical_block_exponent(*unit);
  return reply_allocated(request, &capacity, sizeof capacity, from_bytes<be32>(&cdb[10]));
}

handler_result scsi_maintenance_in(lreq_struct& request) {
  if (service_action(request) != report_identifier) return refuse(request, sense_invalid_field);
  if (!resolve_request_unit(request)) return handler_result::done;
  const ris_logical& entry = global_ris->array.logical[request.unit];
  identifier_report report = {uint32_t{sizeof(identifier_parameters)}, entry.volume_identifier, {}};
  memcpy(report.label, entry.volume_label, sizeof report.label);
  const uint32_t allocation_length = from_bytes<be32>(&request.CmdCdb[6]);
  return reply(request, &report, std::min<uint32_t>(allocation_length, sizeof report));
}

handler_result scsi_maintenance_out(lreq_struct& request) {
  identifier_parameters parameters;
  if (service_action(request) != set_identifier ||
      from_bytes<be32>(&request.CmdCdb[6]) != sizeof parameters) {
    return refuse(request, sense_invalid_field);
  }
  if (!resolve_request_unit(request) || !fetch(request, parameters)) return handler_result::done;
  {
    stack_lock_guard lock;
    ris_logical& entry = global_ris->array.logical[request.unit];
    entry.volume_identifier = parameters.identifier;
    memcpy(entry.volume_label, parameters.label, sizeof entry.volume_label);
  }
  return good_when_saved(request);
}
