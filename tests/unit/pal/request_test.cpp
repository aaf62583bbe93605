// The way of a request through the virtual root and back, and what the log says of its errors.
#include <cstring>

#include "hal_ostrel/hw/shared_info.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/read_write_cdb.h"
#include "src/pal/request_completion.h"
#include "src/pal/virtual/vm_task.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/state/drive_failure.h"
#include "src/task_management/task_management.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/timeout_list.h"
#include "tests/unit/pal/pal_fixture.h"

using testing::HasSubstr;

namespace {

class RequestErrorTest : public PalTest {
 protected:
  RequestErrorTest() { verbose_failure = 0; }

  std::string logged(std::vector<uint8_t> cdb, uint8_t key, uint8_t asc, uint8_t ascq = 0) {
    request.cdb_length = cdb.size();
    std::ranges::copy(cdb, request.scsi_cdb);
    request.iop_sense_key = key;
    request.iop_sense_code = asc;
    request.iop_sense_qual = ascq;
    PAL_API_LogRequestError(request);
    std::string all;
    for (const std::string& line : lines()) {
      all += line.substr(line.starts_with('[') ? strlen("[00:00:00] ") : 0) + "\n";
    }
    return all;
  }

  lreq_struct owner = {.unit = 0xFF};
  preq_struct request = {.driver_status = FATAL_ERROR,
                         .iop_scsi_status = scsi_check_condition,
                         .logical = &owner,
                         .iop_error = SMGR_ERR_COMPLETION,
                         .iop_sense_byte_0 = 0x70};
};

TEST_F(RequestErrorTest, TheFailingRangeIsReadByTheLengthOfTheCdb) {
  drive_params[0].blocks = 0x900;
  drive_params[0].metadata_start = 0x800;
  EXPECT_THAT(logged({0x08, 0, 0x12, 0x34, 1, 0}, 3, 0x11),
              HasSubstr(" KCQ=3:11:00\n LBA=0x1234\n"));
  EXPECT_THAT(logged({0x88, 0, 0, 0, 0, 1, 0, 0, 0, 2, 0, 1, 0, 0, 0, 0}, 3, 0x11),
              HasSubstr(" LBA=0x100000002 Cnt=0x10000\n"));
  EXPECT_THAT(logged({0x28, 0, 0, 0, 0x10, 0, 0, 0, 8, 0}, 5, 0x21),
              HasSubstr(" LBA=0x1000 Cnt=0x8 DrvCap=0x900 MetaLBA=0x800\n Bad CDB:\n"));
}

TEST_F(RequestErrorTest, ExpectedErrorsAreLeftOutAndRepeatedOnesThinnedOut) {
  EXPECT_EQ(logged({0x12, 1, 0xB1, 0, 64, 0}, 5, 0x24), "");
  EXPECT_EQ(logged({0x00, 0, 0, 0, 0, 0}, 2, 0x04), "");
  EXPECT_NE(logged({0x00, 0, 0, 0, 0, 0}, 4, 0x44), "");

  drive_params[0].non_disk_device_present = 1;
  drive_params[0].inquiry.peripheral = peripheral_optical;
  const std::vector<uint8_t> get_performance = {0xAC, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  EXPECT_THAT(logged(get_performance, 5, 0x24), HasSubstr(" KCQ=5:24:00\n"));
  EXPECT_EQ(logged(get_performance, 5, 0x24), "Filtering out GET PERFORMANCE for optical device\n");
  EXPECT_EQ(logged(get_performance, 5, 0x24), "");

  request.iop_scsi_status = scsi_task_set_full;
  owner.request_type = req_physical_device;
  std::vector<int> printed;
  for (int time = 1; time <= 20; time++) {
    if (!logged({0x28, 0, 0, 0, 0, 0, 0, 0, 1, 0}, 0, 0).empty()) printed.push_back(time);
  }
  EXPECT_THAT(printed, testing::ElementsAre(1, 3, 7, 15));
}

TEST_F(RequestErrorTest, TheDumpKeepsToTheCdbAndTheSerialNumber) {
  verbose_failure = 1;
  memset(drive_params[0].serial_number, 'S', sizeof drive_params[0].serial_number);
  drive_params[0].bad_drive_model_flags = 'X';
  request.cdb_length = 255;
  PAL_API_DumpSense(request);
  EXPECT_THAT(text(), HasSubstr("Drive SN: " + std::string(40, 'S') + "\nCDB=0x" +
                                std::string(32, '0') + "\nCC Sense Data--\n00: 70 00"));
}

// An adapter that finishes every request within its submission.
class VirtualRootTest : public PalTest {
 protected:
  VirtualRootTest() {
    host_shared_info = &shared_info_;
    OS_spin_lock_init(&outstanding_physicals_lock);
    root.AllocMemory = PAL_CO_AllocMemory;
    PALMGR.HostSWType = host_software_shared_adapters;
    PALInit_VM(&root, 0);
    adapter = VmDriver_AddDevice(&root);
    adapter->SubmitRequest = [](PAL_ROOT* self, PALPhyReq* request) -> uint32_t {
      EXPECT_EQ(request->Handle, local_handle);
      deepest = std::max(deepest, ++depth);
      self->vcallout.complete_request(self, request);
      depth--;
      return 0;
    };
    PAL_DEVICE_DESCRIPTOR drive = drive_on(0);
    drive.PALRootPtr = adapter;
    adapter->vcallout.make_handle(drive, local_handle);
    adapter->vcallout.add_device(drive);
    deepest = 0;
  }
  ~VirtualRootTest() override { host_shared_info = nullptr; }

  static preq_struct& request_for(uint32_t drive, lreq_struct& owner) {
    preq_struct& request = *preq_alloc();
    request.logical = &owner;
    request.drive = request.actual_drive = drive;
    request.code.originator_code = ORIG_INTERNAL_COMMAND;
    request.retry_count = 0;
    build_cdb(SCSI_READ_10, request, 0, 1);
    return request;
  }

  static constexpr uint64_t local_handle = 7;
  static inline int depth, deepest;
  PAL_ROOT* adapter;
  host_shared_info_block shared_info_ = {};
};

TEST_F(VirtualRootTest, CompletionsWithinTheSubmissionDoNotNest) {
  lreq_struct& owner = *lreq_alloc();
  owner.physical_count = 1001;
  PAL_API_SetDeviceState(0, DevState::IO_FREEZE);
  for (int i = 0; i < 1000; i++) queue_drive_request(request_for(0, owner));
  PAL_API_ClearDeviceState(0, DevState::IO_FREEZE);
  restart_drive_queue(0);
  EXPECT_EQ(IoPathVars.physicals_completed, 1000u);
  EXPECT_EQ(drive_queues[0].outstanding, 0u);
  EXPECT_THAT(deepest, testing::AllOf(testing::Ge(1), testing::Le(2)));
}

TEST_F(VirtualRootTest, ARequestToTheControllersOwnEntryIsAnsweredWithAnError) {
  lreq_struct& owner = *lreq_alloc();
  owner.physical_count = 2;
  preq_struct& request = request_for(controller_device, owner);
  queue_drive_request(request);
  EXPECT_EQ(deepest, 0);
  EXPECT_EQ(request.iop_error, SMGR_ERR_SEL_TMO);
  EXPECT_TRUE(request.driver_status & FATAL_ERROR);
  EXPECT_EQ(drive_queues[controller_device].outstanding, 0u);
}

TEST_F(VirtualRootTest, LunZeroIsResetWithItsDeviceAndOtherLunsAreRefused) {
  adapter->vCallIn.reset_target = [](PAL_ROOT*, uint64_t handle) -> uint32_t {
    resets.push_back(handle);
    report(0, DevState::RESET_COMPLETED);
    return 0;
  };
  drive_params[0].non_disk_device_present = 1;
  drive_params[0].lun_cnt = 2;
  EXPECT_EQ(host_passthru_lun_reset(nullptr, 0, the_active_path, 1), tmf_result::failed);
  EXPECT_EQ(pal_device(0).DevState, 0u);

  const uint32_t free_requests = lreq_free_count();
  EXPECT_EQ(host_passthru_lun_reset(lreq_alloc(), 0, the_active_path, 0), tmf_result::sent);
  EXPECT_THAT(resets, testing::ElementsAre(local_handle));
  EXPECT_EQ(lreq_free_count(), free_requests) << "the request was not completed";
  EXPECT_FALSE(device_is(0, DevState::UNDER_RESET));
}

TEST_F(VirtualRootTest, TheEleventhAdapterGetsNoWorker) {
  os_service_table.OS_thread_create = [](auto...) -> uint32_t { return 0; };
  for (int workers = 0; workers < 10; workers++) EXPECT_NE(VM_CreateTask(adapter), nullptr);
  text();
  EXPECT_EQ(VM_CreateTask(adapter), nullptr);
  EXPECT_THAT(text(), HasSubstr("Create Vm Thread Failed. Index=10/10, rtn=0x0\n"));
}

}  // namespace
