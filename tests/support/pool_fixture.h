// Tests of the pools: memory as after start-up, and the stack's tasks with bodies of the test's
// own.
#pragma once

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <functional>

#include "host/kernel/memory.h"
#include "src/resource/block_heap.h"
#include "src/tasks/runtime/task_table.h"
#include "tests/support/machine_fixture.h"

class PoolTest : public MachineTest {
 protected:
  explicit PoolTest(const host::machine_options& options = simulated(), bool crash_mode = false,
                    uint32_t transfer_sectors = 1024);
  ~PoolTest() override;

  // Runs `body` as the task; the other tasks don't run.
  void start(task_id task, std::function<void()> body);
  // Until every task that was started has ended.
  void join();

  // Runs code that ends in a lock-up; returns what it printed.
  std::string locked_up_by(std::function<void()> code);

 private:
  static void run_task(uintptr_t task);

  static std::array<std::function<void()>, task_count> bodies_;
  static std::atomic<uint32_t> running_;
  void* segment_;
};
