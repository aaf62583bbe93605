#include "src/ris/image/carriers.h"

#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/core/internal/internal_command.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/error_resolution.h"
#include "src/resource/xrram.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"
#include "src/tasks/runtime/timeout_ladder.h"

ris_metadata* ris_write_buffer;

namespace {

constexpr uint32_t passes = 3;
constexpr uint32_t passes_with_pauses = 9;
constexpr uint32_t pause_ticks = 50;

// Each drive has the first bytes of the image to itself, so that a save needs no memory while it
// runs: the writes that wait for it may hold all there is.
struct first_page {
  ris_drive_header header;
  uint8_t rest[4096 - sizeof(ris_drive_header)];
};
first_page* first_pages;

preq_struct* requests[MAX_BMIC_DRIVES];
internal_command_desc commands[MAX_BMIC_DRIVES];
preq_struct* recovery_request;  // for process_errors

void* take_xrram(uint32_t bytes) {
  xrram_node* node;
  void* buffer = XRRAM_Alloc(bytes / 512, &node, 1);
  require(buffer != nullptr, LOCKUP_RIS_MALLOC_ERROR, {"ris_restart", "carriers", __LINE__});
  return std::memset(buffer, 0, bytes);
}

// False: nothing may be written to the drive.
bool prepare(const carrier_job& job, uint32_t drive, lreq_struct& logical) {
  preq_struct& request = *requests[drive];
  preq_reset(&request);
  request.logical = &logical;
  if (job.command == carrier_command::write) {
    const ris_write write = {
        .drive = drive,
        .sector = job.sector,
        .data = reinterpret_cast<uint8_t*>(ris_write_buffer) + sizeof(first_page),
        .length = job.sectors * 512 - uint32_t{sizeof(first_page)},
        .header = &first_pages[drive],
        .header_length = sizeof(first_page)};
    return ris_prepare_write(write, commands[drive], request, logical);
  }
  const uint8_t opcode =
      job.command == carrier_command::flush ? SCSI_SYNC_CACHE_10 : SCSI_TEST_UNIT_READY;
  commands[drive] = {.opcode = opcode, .drive = drive, .logical = &logical, .physical = &request};
  return true;
}

// Gives the drives that got the command.
uint32_t send_and_wait(const carrier_job& job, uint32_t drives) {
  stack_lock_guard lock;
  lreq_struct& logical = *get_thread_logical();
  drives = drives_where(drives & present_drives(),
                        [&](uint32_t drive) { return prepare(job, drive, logical); });
  if (!drives || stopped == without_drives) return 0;

  logical.request_type = 0;
  logical.physical_count = static_cast<uint32_t>(std::popcount(drives));
  for (const uint32_t drive : set_bits(drives)) {
    if (job.command == carrier_command::write) {
      ris_issue_io(commands[drive]);
    } else {
      __internal_command(commands[drive]);
    }
  }
  wait_for_internal_commands(logical);
  return drives;
}

// A busy drive, or one whose link is down: a jolt may have made several flicker. It refuses
// commands at once, so asking again without a pause is pointless.
bool may_soon_answer(uint32_t drive) {
  const preq_struct& request = *requests[drive];
  return request.iop_scsi_status == scsi_busy || request.iop_error == SMGR_ERR_SEL_TMO;
}

bool did_its_job(const carrier_job& job, const preq_struct& request) {
  if (!has_failed(request)) return true;
  switch (job.command) {
    case carrier_command::test_unit_ready:  // any answer will do
      return request.iop_error == SMGR_ERR_COMPLETION;
    case carrier_command::flush:  // the drive doesn't know the command
      return preq_decode_sense(request).key == sense_illegal_request;
    default:
      return false;
  }
}

// The ERROR task can't hand a failed request to itself. What it settles is one chunk at most, so
// the drive gets the whole command again all the same.
bool recover_in_place(const carrier_job& job, uint32_t drive) {
  if (!is_error_task(current_task()) || job.command != carrier_command::write) return false;
  stack_lock_guard lock;
  process_errors(*requests[drive], nullptr, *recovery_request);
  return true;
}

struct outcome {
  uint32_t done = 0;
  uint32_t given_up = 0;
};

// The ERROR task has tried more than once. When several drives are silent at once, something else
// may be to blame, and pass.
bool takes_no_writes(const carrier_job& job, uint32_t drive) {
  return job.command == carrier_command::write && requests[drive]->iop_error == SMGR_ERR_CMD_TMO &&
         keeps_timing_out_alone(drive);
}

outcome run(const carrier_job& job, uint32_t drives) {
  outcome result;
  for (uint32_t pass = 1; drives; pass++) {
    const uint32_t sent = send_and_wait(job, drives);
    result.done |=
        drives_where(sent, [&](uint32_t drive) { return did_its_job(job, *requests[drive]); });
    const uint32_t failed = sent & ~result.done & present_drives();
    const uint32_t away = drives_where(failed, may_soon_answer);

    drives = drives_where(failed, [&](uint32_t drive) {
      // All units may wait for the save, and the other drives have it.
      if (result.done && takes_no_writes(job, drive)) return false;
      const bool patient = recover_in_place(job, drive) || has_bit(away, drive);
      return pass < (patient ? passes_with_pauses : passes) && !flush_spoils_copy(*requests[drive]);
    });
    result.given_up |= failed & ~drives;
    if (drives & away) sleep_ticks(pause_ticks);
  }
  return result;
}

}  // namespace

void ris_carriers_init() {
  recovery_request = alloc_physical_startup();
  for (preq_struct*& request : requests) request = alloc_physical_startup();
  ris_write_buffer = static_cast<ris_metadata*>(take_xrram(ris_image_bytes));
  first_pages = static_cast<first_page*>(take_xrram(MAX_BMIC_DRIVES * sizeof(first_page)));
}

void ris_set_carrier_header(uint32_t drive, const ris_drive_header& header) {
  std::memcpy(&first_pages[drive], ris_write_buffer, sizeof(first_page));
  first_pages[drive].header = header;
}

uint32_t ris_try_on_carriers(const carrier_job& job, uint32_t drives) {
  return run(job, drives).done;
}

uint32_t ris_run_on_carriers(const carrier_job& job, uint32_t drives) {
  const outcome result = run(job, drives);
  const failure_reason reason = job.command == carrier_command::test_unit_ready
                                    ? failure_missing_in_save
                                    : failure_writing_configuration;
  // One that doesn't flush may have lost its cache. Otherwise the image can do without a drive that
  // a unit needs: the next load knows by the others' copies that it has its data.
  const bool spares_needed = job.command != carrier_command::flush;
  for (const uint32_t drive : set_bits(result.given_up)) {
    if (!drive_params[drive].drive_present || (spares_needed && removal_loses_data(drive)))
      continue;
    fail_device(drive, requests[drive], reason);
  }
  return result.done;
}

uint32_t present_drives() {
  stack_lock_guard lock;
  return drives_where(UINT32_MAX, [](uint32_t drive) {
    return drive < PALMGR.MaxDrivesOnCtlr && drive_params[drive].drive_present;
  });
}
