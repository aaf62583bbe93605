#include "tests/support/pool_fixture.h"

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/start.h"
#include "src/cli/command_groups.h"
#include "src/resource/memory.h"
#include "src/resource/xrram.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "tests/support/stack_state.h"

namespace {

constexpr uint64_t shared_size = 4 << 20;

decltype(os_services::OS_thread_create) create_thread;

}  // namespace

std::array<std::function<void()>, task_count> PoolTest::bodies_;
std::atomic<uint32_t> PoolTest::running_;

PoolTest::PoolTest(const host::machine_options& options, bool crash_mode, uint32_t transfer_sectors)
    : MachineTest(options) {
  reset_stack_state();
  hal_host_adapter_table.host_start_option_flags = crash_mode ? uint32_t{start_option_crash} : 0;

  const uint64_t size = shared_size + transfer_sectors * 512;
  segment_ = host::hand_out_memory(size);
  EXPECT_TRUE(mem_use_segment(segment_, size));
  EXPECT_EQ(MEM_Init(), 0u);
  EXPECT_EQ(XRRAM_Init(), 0u);

  running_ = 0;
  bodies_ = {};
  create_thread = os_service_table.OS_thread_create;
  os_service_table.OS_thread_create = [](thread_block* thread, const char* name, thread_entry,
                                         uintptr_t, uint32_t, uint32_t, uint32_t) {
    const auto task = static_cast<uintptr_t>(thread - task_thread_blocks);
    return create_thread(thread, name, run_task, task, 0, 0, 0);
  };
  Task_Init_Ostrel();
  text();
}

PoolTest::~PoolTest() {
  machine.cut_power();
  host::take_back_memory(segment_);
}

void PoolTest::run_task(uintptr_t task) {
  bodies_[task]();
  running_--;
}

void PoolTest::start(task_id task, std::function<void()> body) {
  bodies_[task] = std::move(body);
  running_++;
  OS_thread_resume(&task_thread_blocks[task]);
}

void PoolTest::join() {
  constexpr uint32_t half_an_hour = 180000;
  const uint32_t start = OS_time_get();
  while (running_ && OS_time_get() - start < half_an_hour) OS_thread_sleep(1);
  ASSERT_EQ(running_, 0u) << "tasks that sleep for ever:\n" << machine.threads();
}

std::string PoolTest::locked_up_by(std::function<void()> code) {
  text();
  machine.spawn("failing", [this, code] {
    machine.call_stack([&] {
      code();
      ADD_FAILURE() << "no lock-up";
    });
  });
  OS_thread_sleep(10);
  return text();
}
