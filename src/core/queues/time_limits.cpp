#include "src/core/queues/time_limits.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/base/scsi_codes.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/read_write_cdb.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/ahci/ata.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/timeout_ladder.h"
#include "src/tasks/runtime/timeout_list.h"

namespace {

// Seconds.
constexpr uint32_t probe_timeout = 5;
constexpr uint32_t no_timeout = 0x7FFFFFFF;

uint32_t own_timeout(const preq_struct& request) {
  return request.timeout_seconds != 0 ? request.timeout_seconds : no_timeout;
}

struct ata_registers {
  uint8_t command;
  uint8_t features;
  uint8_t lba_low;
};

// Zeros if no ATA command is passed through.
ata_registers passed_through(const uint8_t* cdb) {
  switch (cdb[0]) {
    case SCSI_ATA_PASSTHRU_12:
      return {cdb[9], cdb[3], cdb[5]};
    case SCSI_ATA_PASSTHRU_16:
      return {cdb[14], cdb[4], cdb[8]};
    default:
      return {};
  }
}

constexpr uint8_t captive = 0x80;  // in `lba_low`: the self-test's command ends only with it

bool is_captive_self_test(const preq_struct& request) {
  const ata_registers ata = passed_through(request.scsi_cdb);
  return request.code.originator_code == ORIG_PASS_THROUGH && ata.command == ata::smart &&
         ata.features == ata::smart_execute_off_line && ata.lba_low & captive;
}

// A command of the stack's or the host's own has waited behind the request for over a second. The
// commands of other tools don't count.
bool holds_up_others(const spin_guard&, const preq_struct& request) {
  for (const preq_struct& other : IoPathVars.outstanding_physicals) {
    if (other.actual_drive == request.actual_drive &&
        other.code.originator_code != ORIG_PASS_THROUGH &&
        static_cast<int32_t>(other.sent_at - request.sent_at) >= 0 &&
        heartbeat_seconds - other.sent_at > 1) {
      return true;
    }
  }
  return false;
}

// A drive answers a question at once, even if the tool that asks would wait for long. So it does
// when it only begins a self-test. Other ATA commands without data may run for hours.
bool is_question(const preq_struct& request) {
  const ata_registers ata = passed_through(request.scsi_cdb);
  const bool begins_self_test =
      ata.features == ata::smart_execute_off_line && !(ata.lba_low & captive);
  if (request.scsi_cdb[0] == SCSI_TEST_UNIT_READY || ata.command == ata::check_power_mode ||
      (ata.command == ata::smart &&
       (ata.features == ata::smart_return_status || begins_self_test))) {
    return true;
  }
  return request.transfer.flags & transfer_from_drive && request.transfer.bytes_to_transfer != 0;
}

bool takes_last_place(const preq_struct& request) {
  const uint32_t places = drive_params[request.actual_drive].qdepth_limit;
  return places != 0 && drive_queues[request.actual_drive].outstanding >= places;
}

// The reset after a time-out ends everybody's commands, and a drive that only pauses may need
// longer for it than a tool wants to wait. Tools that set no limit could have all places of a drive
// that hangs, or erases itself for hours: then nothing else gets there that could time out.
uint32_t timeout_of_tool(const preq_struct& request) {
  const bool is_endless = request.timeout_seconds == 0;
  if (is_endless && is_question(request) && takes_last_place(request)) return long_timeout;
  return std::max(own_timeout(request), usual_timeout);
}

}  // namespace

[[gnu::noinline]] uint32_t timeout_of_other_command(const preq_struct& request) {
  constexpr uint8_t service_action_mask = 0x1F;
  constexpr uint8_t read_capacity_16 = 0x10;
  const uint32_t drive = request.actual_drive;
  switch (request.scsi_cdb[0]) {
    case SCSI_REASSIGN_BLOCKS:
    case SCSI_SYNC_CACHE_10:
    case SCSI_SYNC_CACHE_16:
      return long_timeout;
    case SCSI_WR_BUFFER:
      return download_timeout;
    case SCSI_SRV_ACTION_IN:
      return (request.scsi_cdb[1] & service_action_mask) == read_capacity_16 &&
                     drive_queues[drive].outstanding == 1  // this one
                 ? probe_timeout
                 : usual_timeout;
    case SCSI_START_UNIT:
      drive_update_access_time(drive);
      return usual_timeout;
    default:
      return usual_timeout;
  }
}

void arm_timeout(preq_struct& request, uint32_t type, uint32_t seconds, drive_queue_struct& queue) {
  if (request.collected.update_timeout) {
    request.collected.update_timeout = 0;
    seconds = own_timeout(request);
  }
  request.queue_flags = 0;
  if (request.code.originator_code == ORIG_PASS_THROUGH) {
    seconds = timeout_of_tool(request);
  } else if (type & req_keeps_timeout) {
    seconds = own_timeout(request);
  } else if (seconds > usual_timeout) {
    request.queue_flags = 1;
    OS_atomic_increment(&queue.long_timeout_outstanding);
  } else if (queue.long_timeout_outstanding != 0) {
    seconds = long_timeout;  // it may have to wait behind the long one
  }
  timeout_list_insert(&request, seconds, timeout_handler_stage1_abort);
}

bool is_firmware_download(const uint8_t* cdb) {
  const uint8_t command = passed_through(cdb).command;
  return cdb[0] == SCSI_WR_BUFFER || command == ata::download_microcode ||
         command == ata::download_microcode_dma;
}

bool is_long_host_command(const preq_struct& request) {
  return request.code.originator_code == ORIG_PASS_THROUGH && !is_question(request) &&
         !is_drive_write(request) && own_timeout(request) > usual_timeout;
}

bool reads_blocks(const preq_struct& request) {
  constexpr uint8_t ata_reads[] = {ata::read_sectors, ata::read_sectors_ext, ata::read_dma,
                                   ata::read_dma_ext};
  return is_drive_read(request) ||
         std::ranges::count(ata_reads, passed_through(request.scsi_cdb).command) != 0;
}

bool drive_runs_long_host_command(uint32_t drive) {
  spin_guard lock(outstanding_physicals_lock);
  for (const preq_struct& request : IoPathVars.outstanding_physicals) {
    if (request.actual_drive == drive && is_long_host_command(request)) return true;
  }
  return false;
}

uint32_t drives_held_up_by_self_tests() {
  uint32_t drives = 0;
  spin_guard lock(outstanding_physicals_lock);
  for (const preq_struct& request : IoPathVars.outstanding_physicals) {
    if (is_captive_self_test(request) && holds_up_others(lock, request)) {
      drives |= 1u << request.actual_drive;
    }
  }
  return drives;
}
