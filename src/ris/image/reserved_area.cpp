#include "src/ris/image/reserved_area.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t sector_shift = 9;
constexpr uint32_t tries = 3;
constexpr uint32_t probe_timeout_seconds = 7;

// A transfer goes out in chunks. The first elements of the request's list hold the current chunk,
// those behind them what is still to come.
constexpr uint32_t chunk_elements = 3;
constexpr uint32_t chunk_limit = 1024 * 1024;
constexpr uint32_t nvme_chunk_limit = 128 * 1024;
constexpr uint32_t nvme_page_size = 4096;

uint32_t block_shift(uint32_t drive) {
  return std::max<uint32_t>(drive_params[drive].logical_block_size_shift_factor, sector_shift);
}

enum class direction : uint8_t { read, write };

internal_command_desc describe(direction way, uint32_t drive, uint32_t sector, const void* buffer,
                               uint32_t length, preq_struct& physical, lreq_struct& logical) {
  const uint64_t lba =
      drive_params[drive].metadata_start + (sector >> (block_shift(drive) - sector_shift));
  const bool is_short = lba <= UINT32_MAX;
  const uint8_t read = is_short ? SCSI_READ_10 : SCSI_READ_16;
  const uint8_t write = is_short ? SCSI_WRITE_10 : SCSI_WRITE_16;
  return {.opcode = way == direction::write ? write : read,
          .drive = drive,
          .buffer = const_cast<void*>(buffer),
          .lba = lba,
          .length = length,
          .logical = &logical,
          .physical = &physical};
}

// During a search for drives a present drive may have no size yet. Its metadata_start is 0 then,
// which is user data.
bool area_is_known(uint32_t drive) { return drive_params[drive].blocks != 0; }

bool is_write(const internal_command_desc& command) {
  return command.opcode == SCSI_WRITE_10 || command.opcode == SCSI_WRITE_16;
}

std::span<scatter_gather_element> pending_list(preq_struct& request) {
  return std::span(request.transfer.sg).subspan(chunk_elements);
}

void list_transfer(const internal_command_desc& command, preq_struct& request) {
  std::ranges::fill(request.transfer.sg, scatter_gather_element{});
  auto next = pending_list(request).begin();
  const auto append = [&next](const void* bytes, uint32_t length) {
    if (length) *next++ = {.address = reinterpret_cast<uintptr_t>(bytes), .length = length};
  };
  if (command.options & option_second_buffer) append(command.second_buffer, command.second_length);
  append(command.buffer, command.length);
}

void reset_for_transfer(const internal_command_desc& command, preq_struct& request) {
  request.operation_type = DISK_OPERATION;
  request.code.originator_code = ORIG_RIS_REQUEST;
  request.code.stripe_operation = 0;
  request.drive = request.actual_drive = static_cast<uint16_t>(command.drive);
  request.logical = command.logical;
  request.next_request = request.sequence = nullptr;
  request.p_request_type = platform_SSP;
  request.xor_multiply_count = 0;
  request.retry_count = usual_retry_count;
  request.reset_count = 0;
  request.scsi_cdb[0] = is_write(command) ? SCSI_WRITE_10 : SCSI_READ_10;
  request.sequence_count = 1;
  request.transfer.buffer_index = request.transfer.datum_staging_buffer_index = nullptr;
  request.transfer.sg_offset = 0;
  request.transfer.host_sg_flags = 0;
}

// Gives the bytes of the chunk; 0 when nothing was left.
uint32_t ris_next_chunk(preq_struct& request) {
  const bool nvme = pal_device(request.actual_drive).DeviceType == device_NVMe;
  const uint32_t limit = nvme ? nvme_chunk_limit : chunk_limit;
  physical_transfer& transfer = request.transfer;
  const std::span<scatter_gather_element> pending = pending_list(request);

  std::fill_n(transfer.sg, chunk_elements, scatter_gather_element{});
  uint32_t count = 0;
  uint32_t bytes = 0;
  while (count < chunk_elements && bytes < limit && pending[0].length) {
    scatter_gather_element& first = pending[0];
    if (count && nvme && first.address % nvme_page_size) break;
    const uint32_t length = std::min<uint32_t>(+first.length, limit - bytes);
    transfer.sg[count++] = {.address = first.address, .length = length};
    bytes += length;
    first.address += length;
    first.length -= length;
    if (first.length == 0) *std::shift_left(pending.begin(), pending.end(), 1) = {};
  }
  transfer.bytes_to_transfer = bytes;
  transfer.sg_count = count;
  if (pending[0].length) request.sequence_count++;
  return bytes;
}

bool ris_issue_chunk(preq_struct& request, uint64_t lba) {
  // In front of the reserved area lie the units.
  require(!is_drive_write(request) || lba >= drive_params[request.actual_drive].metadata_start,
          LOCKUP_REQ_INVALID_PHYSICAL_OP);
  const uint32_t bytes = ris_next_chunk(request);
  if (!bytes) return false;
  const uint8_t opcode = is_drive_write(request) ? SCSI_WRITE_10 : SCSI_READ_10;
  build_cdb(opcode, request, lba, bytes >> block_shift(request.actual_drive));
  request.driver_status = 0;
  queue_drive_request(request);
  return true;
}

bool trying_again_is_useless(const preq_struct& request) {
  return request.iop_error == SMGR_ERR_CMD_TMO || !drive_params[request.actual_drive].drive_present;
}

uint8_t transfer_once(internal_command_desc& command) {
  command.wait = 1;
  command.logical->physical_count = 1;
  return ris_issue_io(command);
}

bool is_all_zero(const uint8_t* bytes, uint32_t length) {
  return bytes[0] == 0 && std::memcmp(bytes, bytes + 1, length - 1) == 0;
}

bool can_carry_metadata(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  return params.drive_present && !in_hd_cert_mode() &&
         !(params.support_flags & support_zoned && params.non_disk_device_present == 1);
}

}  // namespace

bool ris_prepare_write(const ris_write& write, internal_command_desc& command,
                       preq_struct& physical, lreq_struct& logical) {
  stack_lock_guard lock;
  if (IoPathVars.connectors_all_hba || drive_is_host_side(write.drive)) {
    debug_printf(0, "RIS write requested to D%03u with HBA-only access (offset %u)\n", write.drive,
                 write.sector);
    return false;
  }
  if (!area_is_known(write.drive)) return false;
  if ((write.header_length + write.length) % drive_block_size(write.drive)) return false;

  command = describe(direction::write, write.drive, write.sector, write.data, write.length,
                     physical, logical);
  if (write.header_length) {
    command.options |= option_second_buffer;
    command.second_buffer = const_cast<void*>(write.header);
    command.second_length = write.header_length;
  }
  return true;
}

uint8_t ris_issue_io(const internal_command_desc& command) {
  preq_struct& request = *command.physical;
  lreq_struct& logical = *command.logical;
  {
    stack_lock_guard lock;
    if (stopped == without_drives) {
      mark_not_sent(request);
      return FATAL_ERROR;
    }
    reset_for_transfer(command, request);
    list_transfer(command, request);
    // The drives of a save share it, and the first ones' completions may be reading it: write only
    // what changes.
    const auto task = static_cast<uint16_t>(current_task());
    if (logical.unit != controller_unit) logical.unit = controller_unit;
    if (logical.volume_data) logical.volume_data = nullptr;
    if (logical.wake_id != task) logical.wake_id = task;
    require(ris_issue_chunk(request, command.lba), LOCKUP_REQ_INVALID_PHYSICAL_OP);
  }
  if (!command.wait) return 0;
  wait_for_internal_commands(logical);
  return request.driver_status;
}

void ris_complete_request(preq_struct& request) {
  if (--request.sequence_count > 0 && !has_failed(request)) {
    if (ris_issue_chunk(request, cdb_lba(request) + cdb_blocks(request))) return;
  }
  request.sequence_count = 0;

  // The waiter may go on, and reuse both requests, as soon as the count is 0.
  lreq_struct& logical = *request.logical;
  const uint32_t waiter = logical.wake_id;
  const bool has_callback = logical.callback != nullptr;
  const uint32_t left = OS_atomic_decrement(logical.physical_count.word());
  require(left != UINT32_MAX, LOCKUP_REQ_INVALID_PHYSICAL_OP,
          {"ris_complete_request", "reserved_area", __LINE__});
  if (left) return;
  if (has_callback)
    log_error("%s: Not expecting callback in this context\n", "ris_complete_request");
  wake_suspended_task(waiter);
}

uint8_t ris_write_drive_region(uint32_t drive, uint32_t sector, uint32_t length, const void* buffer,
                               lreq_struct& logical) {
  preq_struct& physical = *lreq_take_embedded_preq(logical);
  const ris_write write = {.drive = drive, .sector = sector, .data = buffer, .length = length};
  internal_command_desc command;
  uint8_t status = 0;
  if (!discovery_in_progress && ris_prepare_write(write, command, physical, logical)) {
    for (uint32_t attempt = 0; attempt < tries; attempt++) {
      status = transfer_once(command);
      if (!command_failed(status) || trying_again_is_useless(physical)) break;
    }
  }
  logical.lreq_flags &= ~lreq_physical_used;
  return status;
}

uint8_t ris_read_drive_region(uint32_t drive, uint32_t sector, uint32_t length, void* buffer,
                              preq_struct& physical, lreq_struct& logical, ris_read kind) {
  internal_command_desc command =
      describe(direction::read, drive, sector, buffer, length, physical, logical);
  uint8_t status = 0;
  for (uint32_t attempt = 0; attempt < tries; attempt++) {
    if (attempt && physical.abort_on_timeout & preq_timed_out) drive_params[drive].ris_resets++;
    if (kind == ris_read::probe) {
      physical.collected.update_timeout = 1;
      physical.timeout_seconds = probe_timeout_seconds;
    }
    status = transfer_once(command);
    if (!command_failed(status) || trying_again_is_useless(physical)) break;
    if (preq_decode_sense(physical).key == sense_medium_error) break;
  }
  physical.collected.update_timeout = 0;
  physical.timeout_seconds = 0;
  return status;
}

bool ris_probe_region(uint32_t drive, uint32_t sector, void* buffer, uint32_t length,
                      lreq_struct& logical) {
  preq_struct& physical = *lreq_take_embedded_preq(logical);
  const uint8_t status =
      ris_read_drive_region(drive, sector, length, buffer, physical, logical, ris_read::probe);
  logical.lreq_flags &= ~lreq_physical_used;
  return !command_failed(status);
}

bool ris_starts_blank(const void* buffer) {
  return is_all_zero(static_cast<const uint8_t*>(buffer), ris_blank_test_bytes);
}

bool ris_area_is_blank(uint32_t drive, lreq_struct& logical, uint32_t sector) {
  xrram_node* node;
  void* buffer = XRRAM_Alloc(ris_blank_test_bytes >> sector_shift, &node, 1);
  const bool blank = ris_probe_region(drive, sector, buffer, ris_blank_test_bytes, logical) &&
                     ris_starts_blank(buffer);
  XRRAM_Free(node);
  return blank;
}

bool drive_has_tessaro_metadata(uint32_t drive, lreq_struct& logical, void* buffer, uint32_t size) {
  if (drive >= MAX_BMIC_DRIVES) return false;
  drive_params_entry& params = drive_params[drive];
  params.disk_RIS_read_success = 1;
  if (!can_carry_metadata(drive)) return false;

  params.ris_resets = 0;
  const uint32_t length = std::min(size, drive_block_size(drive));
  const char* signature = static_cast<const ris_drive_header*>(buffer)->header.signature;
  bool unreadable = true;
  bool first_is_blank = false;
  for (const uint32_t sector : ris_copy_sectors) {
    if (!ris_probe_region(drive, sector, buffer, length, logical)) continue;
    if (std::memcmp(signature, ris_signature, sizeof ris_signature) == 0) return true;
    if (sector == reserved_image_first) first_is_blank = ris_area_is_blank(drive, logical, sector);
    if (sector != reserved_image_old_second) {
      unreadable = false;
    } else if (first_is_blank && ris_area_is_blank(drive, logical, sector)) {
      return false;
    }
  }
  if (!unreadable) return false;

  debug_printf(0, "%s D%03u RIS could not be read\n", "drive_has_tessaro_metadata", drive);
  params.disk_RIS_read_success = 0;
  if (params.ris_resets > 3) fail_device(drive, nullptr, failure_metadata_unreadable);
  return true;
}

bool ris_erase_drive_metadata(uint32_t drive) {
  if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present) return false;
  constexpr uint32_t length = 64 * 1024;
  lreq_struct& logical = *lreq_alloc();
  void* zeros = SHRAM_Alloc(length);
  std::memset(zeros, 0, length);
  bool erased = true;
  for (const uint32_t sector : ris_copy_sectors) {
    stack_lock_guard lock;
    if (!area_is_known(drive)) {
      erased = false;
      break;
    }
    preq_struct& physical = *lreq_take_embedded_preq(logical);
    internal_command_desc command =
        describe(direction::write, drive, sector, zeros, length, physical, logical);
    if (!command_failed(transfer_once(command))) continue;
    erased = false;
    if (trying_again_is_useless(physical)) break;
  }
  // A power cut could bring the configuration back while the zeros are only in the cache.
  if (drive_cache_is_on(drive) && command_failed(drive_synchronize_cache(drive))) erased = false;
  drive_params[drive].disk_has_RIS_present = 0;
  SHRAM_Free(zeros);
  lreq_free(&logical);
  return erased;
}

void ris_clear_unconfigured_drives(uint32_t drives) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drives >> drive & 1 && !ris_drive_is_configured(drive)) ris_erase_drive_metadata(drive);
  }
}
