// The request core over a root that only collects what it is given: the test ends each command.
#pragma once

#include <deque>
#include <functional>
#include <vector>

#include "src/core/queues/schedule.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "tests/support/pool_fixture.h"
#include "tests/support/test_image.h"

class RequestCoreTest : public PoolTest {
 protected:
  // Four rotating SAS drives without a limit on their queues; unit 0 is a RAID 5 over them.
  RequestCoreTest();
  ~RequestCoreTest() override;

  // A READ or WRITE of the unit, the only piece of a logical request of its own.
  preq_struct& request(uint16_t drive, uint64_t block, uint32_t type = req_host | req_unit,
                       uint8_t opcode = 0x28);
  // A further piece of that logical request.
  preq_struct& piece_of(lreq_struct& logical, uint16_t drive, uint64_t block, uint8_t opcode);

  // Ends the oldest command that the root has.
  void finish(uint8_t scsi_status = scsi_good, uint8_t key = 0, uint8_t asc = 0, uint8_t ascq = 0);
  // Ends commands until none is left; returns their blocks in the order in which they were sent.
  std::vector<uint64_t> finish_all();
  // Runs `code` as a task; `drive` sees each of its commands, and ends it with finish().
  void run_task(const std::function<void()>& code, const std::function<void(preq_struct&)>& drive);

  static std::deque<preq_struct*> sent;
  // The status of each logical request that has completed.
  static std::vector<uint8_t> completed;

  TestImage image;
  logical_cfg& unit;

 private:
  std::vector<PAL_DEVICE_INFO> devices_;
  std::vector<drive_params_entry> drives_;
};
