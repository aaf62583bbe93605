#include "src/core/bypass/bypass.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/management_codes.h"
#include "src/cli/print/debug_print.h"
#include "src/core/bypass/bypass_counts.h"
#include "src/core/direct_path.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/parse/error_task.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/raid1.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/submit.h"
#include "src/tasks/intake/unit_cdb.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

interlocked<uint8_t> sw_bypass_enabled{1};

namespace {

// Of the pool. A task would have to wait for a request; the bypass has the ordinary way instead.
constexpr uint32_t requests_left_to_tasks = 50;
constexpr uint32_t mirror_copies = 2;

// Changed with the interlocked services. Units don't share cache lines.
struct alignas(64) unit_gate {
  interlocked<uint32_t> commands;  // from before a command looks at the unit's record to its end
  interlocked<uint32_t> withdrawals;
  interlocked<uint8_t> held;
};
unit_gate gates[unit_count] = {};
interlocked<uint32_t> pauses;
interlocked<uint32_t> bypass_failures;

struct host_transfer {
  CommandList_struct& command;
  uint32_t unit_number;
  uint32_t withdrawals;  // of the unit, when the command came
  unit_cdb cdb;

  bool writes() const { return cdb.command != BMIC_READ; }
  uint64_t bytes() const { return uint64_t{cdb.block_count} * block_size; }
};

// Whether the bypass can serve a command. In all other cases the ordinary way knows the answer.

bool controller_serves_io() {
  return !(pauses || IoPathVars.driver_disabled || IoPathVars.sas_io_is_halted ||
           IoPathVars.abnormal_volume_state || lockup_in_progress ||
           (IoPathVars.ua_support && IoPathVars.PendingUA_Actions));
}

bool unit_allows(const host_transfer& transfer, const logical_cfg& unit) {
  const uint8_t protection = transfer.writes() ? unit_write_protected : unit_read_protected;
  const uint64_t end = transfer.cdb.block + transfer.cdb.block_count;
  return unit.volume_state == volume_OK && unit.data_distribution_mode == distribution_striped &&
         !(unit.unit_flags & protection) && !(unit.miscellaneous_unit_flags & unit_not_served) &&
         end > transfer.cdb.block && end <= unit.blocks_on_volume;
}

// Some writes are only complete when the configuration on the drives says what they rely on.
bool write_needs_no_save(const host_transfer& transfer, const logical_cfg& unit) {
  return unit.no_write_yet_zones == 0 && !ris_writes_are_held(transfer.unit_number);
}

// The ordinary way notes a unit's first write, which lets the surface analysis make its redundancy.
bool first_write_is_awaited(const logical_cfg& unit) {
  return unit.fault_tolerance_mode != raid_0 && unit.surface.waiting_for_first_write;
}

bool level_allows(const host_transfer& transfer, const logical_cfg& unit,
                  const stripe_location& location) {
  const bool within_strip = transfer.cdb.block_count <= unit.strip_size - location.strip_offset;
  const bool on_one_drive = within_strip || unit.primary_drive_count == 1;
  switch (unit.fault_tolerance_mode) {
    case raid_0:
      return on_one_drive;
    case raid_mirror:
      if (!transfer.writes()) return on_one_drive;
      return within_strip && unit.physical_drive_count == mirror_copies * unit.primary_drive_count;
    case raid_5:
      return !transfer.writes() && within_strip;
    default:
      return false;
  }
}

// The drive can take the host's list as it is: no chain, no gaps, exactly the command's data.
bool list_is_plain(const host_transfer& transfer) {
  const CommandList_struct& command = transfer.command;
  if (command.sg_count != command.sg_total || command.sg_count > preq_sg_elements) return false;
  uint64_t bytes = 0;
  for (uint32_t i = 0; i < command.sg_count; i++) {
    const scatter_gather_element element = command.sg[i];
    if (element.extension & sg_chain || element.address == sg_no_memory || element.length == 0) {
      return false;
    }
    bytes += element.length;
  }
  return bytes == transfer.bytes() && transfer.cdb.block_count <= UINT16_MAX;
}

// The requests.

[[gnu::noinline]] preq_struct* take_from_pool() {
  const uint32_t free = IoPathVars.physicals_for_alloc_remaining;
  preq_struct* const request = free > requests_left_to_tasks ? preq_alloc_no_wait() : nullptr;
  if (!request) return nullptr;
  request->code.originator_code = ORIG_BYPASS;
  request->logical = bypass_marker();
  return request;
}

// The host numbers its commands from 1, in bits 2 to 22 of the tag.
inline preq_struct* take_request_of(const CommandList_struct& command) {
  constexpr uint32_t number_mask = 0x1FFFFF;
  const uint32_t slot = (command.tag >> 2 & number_mask) - 1;
  const std::span<preq_struct> records = preq_bypass_records();
  if (slot >= records.size() || records[slot].pHostCissObj) return take_from_pool();
  preq_reset(&records[slot]);
  return &records[slot];
}

[[gnu::always_inline]] inline void bypass_build_physical(preq_struct& request,
                                                         const host_transfer& transfer,
                                                         logical_cfg& unit,
                                                         const stripe_location& location,
                                                         uint16_t drive) {
  request.code.stripe_operation = 0;
  request.operation_type = DISK_OPERATION;
  request.bypass_unit = transfer.unit_number;
  request.bypass_withdrawals = transfer.withdrawals;
  request.pVolumeData = &unit;
  request.pHostCissObj = &transfer.command;
  request.stripe = transfer.cdb.block;
  request.stripe_length = transfer.cdb.block_count;
  request.drive = drive;
  request.unrotated_drive_index = static_cast<uint16_t>(location.column);
  request.block = unit.offset_to_data + location.member_offset;
  build_cdb(transfer.cdb.command, request, request.block, transfer.cdb.block_count);

  physical_transfer& data = request.transfer;
  data.bytes_to_transfer = static_cast<uint32_t>(transfer.bytes());
  data.host_sg_flags = UINT64_MAX;
  data.sg_count = transfer.command.sg_count;
  for (uint32_t i = 0; i < data.sg_count; i++) {
    data.sg[i] = {transfer.command.sg[i].address, transfer.command.sg[i].length, 0};
  }
}

// Both copies are written under one stripe lock, and each pays one unlock.
[[gnu::noinline]] bool send_mirror_write(const host_transfer& transfer, logical_cfg& unit,
                                         const stripe_location& location) {
  preq_struct* const second = take_from_pool();
  preq_struct* const first = second ? take_request_of(transfer.command) : nullptr;
  if (!first) {
    preq_free(second);
    return false;
  }
  uint32_t position = location.column;
  for (preq_struct* copy : {first, second}) {
    bypass_build_physical(*copy, transfer, unit, location, unit.drive_map[position]);
    copy->sequence = copy;
    copy->pair_first = first;
    position += unit.primary_drive_count;
  }
  first->next_request = second;
  first->pair_pending = mirror_copies;
  first->pair_errors = 0;
  first->code.stripe_operation = 1;
  first->unlock_count = mirror_copies;

  count_bypassed(bypassed_write, transfer.unit_number, first->drive);
  count_bypassed_copy(second->drive);
  lock_stripe_and_schedule(*first);
  return true;
}

uint16_t drive_for(const host_transfer& transfer, logical_cfg& unit,
                   const stripe_location& location) {
  if (unit.fault_tolerance_mode == raid_0) return unit.drive_map[location.column];
  if (unit.fault_tolerance_mode == raid_5)
    return unit.drive_map[raid_data_position(unit, location)];
  return raid1_select_read_drive(location.column, location.member_offset, transfer.cdb.block_count,
                                 unit);
}

bool send_single(const host_transfer& transfer, logical_cfg& unit,
                 const stripe_location& location) {
  preq_struct* const request = take_request_of(transfer.command);
  if (!request) return false;
  const uint16_t drive = drive_for(transfer, unit, location);
  bypass_build_physical(*request, transfer, unit, location, drive);
  count_bypassed(transfer.writes() ? bypassed_write : bypassed_read, transfer.unit_number, drive);
  dispatch_to_drive(*request);
  return true;
}

bool bypass_try_request(const host_transfer& transfer, logical_cfg& unit) {
  const uint8_t operation = transfer.cdb.command;
  if (operation != BMIC_READ && !(operation == BMIC_WRITE && write_needs_no_save(transfer, unit))) {
    return false;
  }
  if (transfer.writes() && first_write_is_awaited(unit)) return false;
  if (!controller_serves_io() || !unit_allows(transfer, unit)) return false;
  const stripe_location location = raid_locate_block(unit, transfer.cdb.block);
  if (!level_allows(transfer, unit, location) || !list_is_plain(transfer)) return false;

  IoPathVars.stop_background_bs = 1;
  if (transfer.writes() && unit.fault_tolerance_mode == raid_mirror) {
    return send_mirror_write(transfer, unit, location);
  }
  return send_single(transfer, unit, location);
}

// The end.

void release(preq_struct& request) {
  request.pHostCissObj = nullptr;
  preq_free(&request);
}

// A write that a substitute and its member both need has reached only one of them.
bool is_done(const preq_struct& request) {
  return request.driver_status == 0 && !member_still_needs_write(request);
}

// The first of the pair once both copies have ended, with the outcome of both; else null.
[[gnu::noinline]] preq_struct* end_mirror_copy(preq_struct& copy) {
  preq_struct& first = *copy.pair_first;
  if (!is_done(copy)) OS_atomic_increment(&first.pair_errors);
  dma_sequence_complete(copy);
  if (&copy != &first) release(copy);
  if (OS_atomic_decrement(&first.pair_pending) != 0) return nullptr;
  if (OS_atomic_exchange(&first.pair_errors, 0) != 0) first.driver_status = FATAL_ERROR;
  return &first;
}

[[gnu::cold, gnu::noinline]] void report_failure(const preq_struct& request) {
  constexpr uint32_t most_reports = 100;
  note_failed_command(request);
  const uint32_t count = OS_atomic_increment(&bypass_failures);
  if (count > most_reports) return;
  debug_printf(0, "%s: Bypass Failed! physical=%p cnt=%d.  Resubmitting via slow-path...\n",
               "complete_bypass_request", &request, count);
}

void answer_good(const CommandList_struct& command) {
  constexpr size_t status_bytes = offsetof(error_information, residual);
  void* const error = OS_map_command_buffer(command.tag, command_error_buffer, 0);
  if (error && command.error_length >= status_bytes) {
    memset(error, 0, status_bytes);
  } else if (error) {
    memset(error, 0, command.error_length);
  }
  ciss_hand_back(command.tag);
}

}  // namespace

bool bypass_submit(CommandList_struct& command) {
  if (!sw_bypass_enabled || !is_unit_command(command)) return false;
  const uint32_t number = command.lun[0];
  if (number >= unit_count || !aio_unit_enabled[number]) return false;

  // The command is counted first, and then the permission is read again: a withdrawal at the same
  // moment either waits for this command or is seen here.
  unit_gate& gate = gates[number];
  OS_atomic_increment(&gate.commands);
  const host_transfer transfer = {command, number, gate.withdrawals, decode_unit_cdb(command.cdb)};
  if (aio_unit_enabled[number] && !gate.held && bypass_try_request(transfer, ris_unit(number))) {
    return true;
  }
  OS_atomic_decrement(&gate.commands);
  count_refused(transfer.writes() ? refused_write : refused_read, number);
  return false;
}

void complete_bypass_request(preq_struct& ended) {
  preq_struct* const request = ended.sequence ? end_mirror_copy(ended) : &ended;
  if (!request) return;
  CommandList_struct& command = *request->pHostCissObj;
  const uint32_t unit = request->bypass_unit;
  const bool done = is_done(*request);
  if (!done) report_failure(*request);
  // The ordinary way writes once more, and holds the answer back for as long as it must.
  const bool held = is_drive_write(*request) && ris_writes_are_held(unit);
  release(*request);
  // The command is queued while it still counts as the bypass's, so that a drain finds it in one
  // place or the other.
  if (!done || held) submit_second_try(command);
  OS_atomic_decrement(&gates[unit].commands);
  if (done && !held) answer_good(command);
}

void bypass_withdraw_unit(uint32_t unit) { OS_atomic_increment(&gates[unit].withdrawals); }

bool bypass_request_is_current(const preq_struct& request) {
  return request.bypass_withdrawals == gates[request.bypass_unit].withdrawals;
}

bool bypass_is_idle(uint32_t unit) {
  const auto is_idle = [](const unit_gate& gate) { return gate.commands == 0; };
  return unit == any_unit ? std::ranges::all_of(gates, is_idle) : is_idle(gates[unit]);
}

void bypass_stop() { OS_atomic_increment(&pauses); }
bool bypass_hold_unit(uint32_t unit, bool hold) { return gates[unit].held.exchange(hold); }

bypass_pause::bypass_pause() { OS_atomic_increment(&pauses); }
bypass_pause::~bypass_pause() { OS_atomic_decrement(&pauses); }
bool bypass_is_paused() { return pauses != 0; }
