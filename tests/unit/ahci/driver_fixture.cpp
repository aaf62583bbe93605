#include "tests/unit/ahci/driver_fixture.h"

#include <bit>
#include <cstring>

#include "hal_ostrel/hw/hal_api.h"
#include "host/driver/ahci_adapter.h"
#include "src/base/byte_order.h"
#include "src/core/sense_data.h"
#include "src/pal/ahci/adapter.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/event_task.h"

using namespace std::chrono_literals;

namespace {

// The stack's handle tells the drive, and is never 0.
constexpr uint64_t first_stack_handle = 0x100;

template <class... Values>
std::string printed(const char* format, Values... values) {
  char text[64];
  std::snprintf(text, sizeof text, format, values...);
  return text;
}

}  // namespace

// The order of the checks matters: a request that hasn't ended, or ended twice, shows its count
// whatever its status says, and sense data comes before the driver's own status.
std::string test_request::result() const {
  if (completions != 1) return printed("completed %u times", completions.load());
  if (has_sense_data(physical)) {
    const decoded_sense found = preq_decode_sense(physical);
    return printed("%X:%02X:%02X", found.key, found.asc, found.ascq);
  }
  if (physical.driver_status == 0 && physical.iop_error == SMGR_OK) return "good";
  if (physical.driver_status == NON_FATAL_ERROR && physical.iop_error == SMGR_ERR_UNDERFLOW)
    return printed("under-run %u", physical.iop_residual);
  // Other errors must come as fatal ones. A different driver_status fails the test here, though
  // the text is still returned.
  EXPECT_EQ(physical.driver_status, FATAL_ERROR);
  return printed("error %02X", physical.iop_error);
}

// The CDB always has 16 bytes, with zeros where nothing is set. For opcode 0x28, block 300 and a
// count of 1, bytes 2 to 5 are 00 00 01 2C and bytes 7 and 8 are 00 01. Below opcode 0x80 the
// block is cut to 32 bits and the count to 16.
bytes block_cdb(uint8_t opcode, uint64_t lba, uint32_t blocks) {
  bytes cdb(16);
  cdb[0] = opcode;
  if (opcode >= 0x80) {
    to_bytes<be64>(&cdb[2], lba);
    to_bytes<be32>(&cdb[10], blocks);
  } else {
    to_bytes<be32>(&cdb[2], static_cast<uint32_t>(lba));
    to_bytes<be16>(&cdb[7], static_cast<uint16_t>(blocks));
  }
  return cdb;
}

// Each 8-byte word is the complement of its own byte address on the disk, so data from a wrong
// place differs. Block 0 begins with all ones rather than zeros, block 1 with ~512.
bytes numbered_blocks(uint64_t first, uint64_t count) {
  bytes data(count * 512);
  for (uint64_t at = 0; at < data.size(); at += 8) {
    const uint64_t word = ~(first * 512 + at);
    std::memcpy(&data[at], &word, sizeof word);
  }
  return data;
}

// The up-calls capture nothing and find their fixture here, so only one fixture can be in use at a
// time.
DriverTest* DriverTest::current_;

DriverTest::DriverTest(const host::machine_options& options)
    : PoolTest(options), devices_(device_count) {
  current_ = this;
  PALMGR.PALDeviceInfo = devices_.data();
  pal_roots[0].Protocol = protocol_virtual;
  board_architecture = architecture_amd;
  adapter.AllocMemory = PAL_CO_AllocMemory;
  adapter.FreeMemory = hal_mem_free;
  adapter.pParentRoot = &root_;
  fill_up_calls();
}

// Cleaning up comes first, as it may still end requests and touch the controller; the checks then
// cover that too. The call is empty if set_up() never ran. A request that was made but never
// submitted also fails the count.
DriverTest::~DriverTest() {
  if (adapter.vCallIn.clean_up) adapter.vCallIn.clean_up(&adapter);
  EXPECT_EQ(controller().complaints(), "");
  controller().reset();
  PALMGR.PALDeviceInfo = nullptr;
  for (const test_request& request : requests_) EXPECT_EQ(request.completions, 1u);
  if (HasFailure()) std::cout << text();
}

void DriverTest::fill_up_calls() {
  adapter_up_calls& calls = adapter.vcallout;
  // The lowest set bit of the phy map is the drive: bit 13 gives drive 13 and stack handle 0x10D.
  // A refusal returns 0 and leaves no note.
  calls.make_handle = [](PAL_DEVICE_DESCRIPTOR& device, uint64_t local_handle) {
    if (current_->refused_handles > 0) {
      current_->refused_handles--;
      return uint64_t{0};
    }
    const auto drive = static_cast<uint16_t>(std::countr_zero(device.ParentPhyMap[0]));
    current_->local_handles[drive] = local_handle;
    PAL_DEVICE_INFO& entry = current_->devices_[drive];
    entry.DevPresStatus = entry.PathsPresent = entry.PathPresentMap = 1;
    entry.Path[0].Handle = first_stack_handle + drive;
    current_->note("handle", first_stack_handle + drive);
    return device.Handle = first_stack_handle + drive;
  };
  calls.add_device = [](PAL_DEVICE_DESCRIPTOR& device) {
    current_->note("added", device.Handle);
    return 0u;
  };
  calls.post_event = [](PALMGR_EVT& event) {
    if (event.type == pal_event_arrival)
      current_->note("arrived", event.device->Handle);
    else
      current_->note("removed", event.handle);
  };
  calls.complete_task_management = [](uint32_t, uint64_t handle, uint32_t, uint32_t status) {
    if (status == DevState::RESET_COMPLETED) current_->note("reset", handle);
  };
  // The real ones take the stack lock, which is a complaint under the adapter's.
  calls.controller_phy_changed = [](uint32_t, const controller_phy_status&) {
    // A copy is called, because the function may clear on_link_report while it runs. It runs
    // before the stack lock is taken, so it may sleep without holding up others.
    if (current_->on_link_report) std::function(current_->on_link_report)();
    stack_lock_guard lock;
  };
  // Runs on_completion under the stack lock, after the count has gone up and before any waiter is
  // woken. TsHandle is the test_request that make() put there.
  calls.complete_request = [](PAL_ROOT*, PALPhyReq* platform_request) {
    stack_lock_guard lock;
    auto& request = *static_cast<test_request*>(platform_request->TsHandle);
    request.completions++;
    if (current_->on_completion) current_->on_completion(request);
    current_->completed_.notify_all();
  };
  root_.RemoveHandle = [](PAL_ROOT*, uint64_t handle) {
    current_->note("released", handle);
    const auto drive = static_cast<uint16_t>(handle - first_stack_handle);
    return current_->adapter.RemoveHandle(&current_->adapter, current_->local_handles[drive]);
  };
}

// Takes the stack lock before guard_. news() takes guard_ alone, so on_completion can call it
// while the stack lock is held.
void DriverTest::note(const std::string& what, uint64_t stack_handle) {
  stack_lock_guard as_the_real_ones;
  const std::lock_guard hold(guard_);
  news_.push_back(what + " " + std::to_string(stack_handle - first_stack_handle));
}

// Empties the list, so a test can also call it just to drop the news of its preparations.
std::vector<std::string> DriverTest::news() {
  const std::lock_guard hold(guard_);
  return std::exchange(news_, {});
}

// The options count only in the call that makes the controller. A test that needs others must call
// this before add_disk() or set_up().
host::ahci_controller& DriverTest::controller(const host::ahci_options& options) {
  if (!controller_) controller_ = std::make_unique<host::ahci_controller>(options);
  return *controller_;
}

host::disk& DriverTest::add_disk(unsigned port, const host::disk_options& options) {
  return *disks_.emplace_back(std::make_unique<host::disk>(controller().port(port), port, options));
}

void DriverTest::set_up() {
  controller().reset();
  context_ = host::adapter_context(controller());
  adapter.vBoardID = controller().options().board_id;
  // Looks the handler up at each interrupt, so it can be installed before the adapter is
  // initialised.
  controller().on_interrupt = [this] { return adapter.vCallIn.interrupt(&adapter, 0); };
  AhciInitAdapter(&adapter, &context_);
}

void DriverTest::start() {
  set_up();
  ASSERT_EQ(adapter.ScanDevices(&adapter), scan_done);
  for (const auto& [drive, handle] : local_handles) identify(drive);
  // Reading a trace empties it, so a test's first trace begins after discovery.
  for (const auto& disk : disks_) disk->trace();
}

void DriverTest::rescan() {
  // Cleared in place, since PALMGR keeps a pointer to these entries.
  std::ranges::fill(devices_, PAL_DEVICE_INFO{});
  EXPECT_EQ(adapter.ScanDevices(&adapter), scan_done);
}

// The deque keeps earlier requests where they are, as the driver and the tests hold pointers to
// them. A drive without a local handle gets handle 0, so tests can address a drive that isn't
// there.
test_request& DriverTest::make(uint16_t drive, bytes cdb, const bytes& data) {
  test_request& request = requests_.emplace_back();
  preq_struct& physical = request.physical;
  std::copy(cdb.begin(), cdb.end(), physical.scsi_cdb);
  physical.actual_drive = drive;
  physical.code.originator_code = ORIG_INTERNAL_COMMAND;
  physical.PALPhyReq = {.PALRootPtr = &adapter,
                        .UserCmdPtr = &physical,
                        .Handle = local_handles.contains(drive) ? local_handles[drive] : 0,
                        .TsHandle = &request};
  physical.driver_status = physical.iop_error = physical.iop_scsi_status = 0xEE;  // all must be set
  if (data.empty()) return request;
  request.data.emplace(data);
  set_list(request, {{reinterpret_cast<uintptr_t>(request.data->data()),
                      static_cast<uint32_t>(data.size()), 0}});
  return request;
}

// The first preq_sg_elements elements go into the request itself and the rest into the chained
// list, counted from 0 again. The chained list gets its size before its address is taken, as
// resizing may move it.
void DriverTest::set_list(test_request& request, const std::vector<scatter_gather_element>& list) {
  physical_transfer& transfer = request.physical.transfer;
  request.chained_list.resize(sizeof(shared_sg_list) + list.size() * sizeof list[0]);
  transfer.sg_ptr = reinterpret_cast<shared_sg_list*>(request.chained_list.data());
  transfer.sg_count = transfer.bytes_to_transfer = 0;
  for (const scatter_gather_element& element : list) {
    const uint32_t i = transfer.sg_count++;
    (i < preq_sg_elements ? transfer.sg[i] : transfer.sg_ptr->elements[i - preq_sg_elements]) =
        element;
    transfer.bytes_to_transfer += element.length;
  }
}

test_request& DriverTest::submit(test_request& request) {
  adapter.SubmitRequest(&adapter, &request.physical.PALPhyReq);
  return request;
}

// All requests share one signal, so the count decides, not the wake-up. The limit is 10 s; a test
// that expects a longer wait sleeps first.
test_request& DriverTest::await(test_request& request) {
  host::wait_until(
      completed_, [&] { return request.completions > 0; }, 10s);
  return request;
}
