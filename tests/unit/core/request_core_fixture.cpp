/*
 * Sets up the request core on a simulated PAL root and gives tests control over when and how each
 * command ends. Submitted commands are appended to `sent`, finish() hands the oldest back through
 * the normal completion entry with a status of the test's choice, and the callback of the logical
 * request records the outcome in `completed`. The core keeps its state in globals, so the
 * constructor rebuilds queues, locks and counters before it starts the completion task.
 */
#include "tests/unit/core/request_core_fixture.h"

#include <cstring>

#include "src/core/queues/drive_queue.h"
#include "src/core/read_write_cdb.h"
#include "src/core/stripe_locks/stripe_lock_table.h"
#include "src/pal/request_completion.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/cmplt_task.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/timeout_list.h"

// Static because the submit hook and the callback capture nothing and have no fixture to refer to.
// They outlast a test, so the constructor empties them.
std::deque<preq_struct*> RequestCoreTest::sent;
std::vector<uint8_t> RequestCoreTest::completed;

RequestCoreTest::RequestCoreTest()
    : unit(ris_unit(0)), devices_(device_count), drives_(MAX_BMIC_DRIVES) {
  sent.clear();
  completed.clear();
  pal_roots[0] = {};
  pal_roots[0].SubmitRequest = [](PAL_ROOT*, PALPhyReq* request) {
    sent.push_back(request->UserCmdPtr);
    return 0u;
  };
  PALMGR = {.PALDeviceInfo = devices_.data(),
            .PALRootCount = interlocked<uint32_t>(1),
            .MaxDrivesOnCtlr = interlocked<uint32_t>(MAX_BMIC_DRIVES)};
  drive_params = drives_.data();
  for (uint32_t drive = 0; drive < 4; drive++) {
    devices_[drive].DevPresStatus = 1;
    devices_[drive].DeviceType = device_SAS;
    devices_[drive].Path[0].PALRootPtr = &pal_roots[0];
    drives_[drive].drive_present = 1;
    drives_[drive].logical_block_size_shift_factor = 9;
  }
  IoPathVars.connectors_all_raid = 1;
  // Three data strips of 16 blocks make the rows of 48 on which the stripe lock tests count.
  image.add_unit(0, raid_5, {0, 1, 2, 3}, {.strip = 16});
  OS_spin_lock_init(&outstanding_physicals_lock);
  for (drive_queue_struct& queue : drive_queues) std::construct_at(&queue);
  drive_queues_init();
  update_elevator_settings(0);
  std::ranges::fill(stripe_locks_of_unit, unit_stripe_locks{});
  for (stripe_lock_entry& lock : stripe_lock_pool) std::construct_at(&lock);
  locked_stripes = locked_stripe_waiting = 0;
  stripe_lock_init();
  start(task_CMPLT, [] { cmplt_task(0); });
  // Throws away what the setup has printed, so a test reads only its own output.
  text();
}

// The body runs before devices_ and drives_ are destroyed, while the globals that point into them
// are still good.
RequestCoreTest::~RequestCoreTest() { machine.cut_power(); }

preq_struct& RequestCoreTest::request(uint16_t drive, uint64_t block, uint32_t type,
                                      uint8_t opcode) {
  lreq_struct& logical = *lreq_alloc();
  logical.unit = 0;
  logical.volume_data = &unit;
  logical.request_type = type;
  logical.block = block;
  logical.block_count = 1;
  logical.status = 0;
  logical.retry_count = 0;
  // Starts at zero because piece_of() counts each piece in, including the first.
  logical.physical_count = 0;
  logical.callback = [](lreq_struct*, void*, uint8_t status) {
    completed.push_back(status);
    return callback_result::free_request;
  };
  return piece_of(logical, drive, block, opcode);
}

preq_struct& RequestCoreTest::piece_of(lreq_struct& logical, uint16_t drive, uint64_t block,
                                       uint8_t opcode) {
  preq_struct& request = *preq_alloc();
  ++logical.physical_count;
  request.logical = &logical;
  request.code = {.originator_code = ORIG_HOST_IO};
  request.operation_type = DISK_OPERATION;
  request.drive = drive;
  request.block = block;
  build_cdb(opcode, request, block, 1);
  return request;
}

void RequestCoreTest::finish(uint8_t scsi_status, uint8_t key, uint8_t asc, uint8_t ascq) {
  ASSERT_FALSE(sent.empty());
  preq_struct& request = *sent.front();
  // Taken out before it completes, since the completion may submit another command and append it
  // to the same queue.
  sent.pop_front();
  const bool good = scsi_status == scsi_good;
  request.driver_status = good ? 0 : FATAL_ERROR;
  request.iop_error = good ? SMGR_OK : SMGR_ERR_COMPLETION;
  request.iop_scsi_status = scsi_status;
  memset(sense_bytes(request), 0, sense_length);
  request.iop_sense_byte_0 = 0x70;
  request.iop_sense_key = key;
  request.iop_sense_code = asc;
  request.iop_sense_qual = ascq;
  PAL_API_CompletePhysicalRequest(nullptr, &request.PALPhyReq);
}

std::vector<uint64_t> RequestCoreTest::finish_all() {
  std::vector<uint64_t> blocks;
  // Commands that are submitted by these completions are ended as well, and their blocks follow in
  // the list.
  while (!sent.empty()) {
    blocks.push_back(sent.front()->block);
    finish();
  }
  OS_thread_sleep(1);  // for the CMPLT task
  return blocks;
}

void RequestCoreTest::run_task(const std::function<void()>& code,
                               const std::function<void(preq_struct&)>& drive) {
  bool done = false;
  // This task's failures come back to it, without the ERROR task.
  start(task_PAL_EVENT, [&] {
    code();
    done = true;
  });
  for (const uint32_t began = OS_time_get(); !done; OS_thread_sleep(1)) {
    ASSERT_LT(OS_time_get() - began, 60000u) << "the task waits for ever";
    // `drive` has to end the command; otherwise it is handed the same one again after the next
    // sleep, until the time limit is reached.
    if (!sent.empty()) drive(*sent.front());
  }
}
