// Commands that the stack answers itself, from eight threads at once, beside what it costs to hand
// an item to another thread and get it back.
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "host/driver/controller.h"

namespace {

using namespace host;

constexpr int threads = 8;
constexpr int commands_per_thread = 2000;

// The server, the controller and its start stay outside the timed loop, so an iteration holds only
// the threads and their commands.
void TestUnitReadyFromEightThreads(benchmark::State& state) {
  Server server({.machine = {.clock = clock_kind::wall}});
  Controller controller(server);
  if (!controller.start()) state.SkipWithError("the controller didn't start");
  const command test_unit_ready = {.cdb = std::vector<uint8_t>(6)};
  for (auto _ : state) {
    for (int i = 0; i < threads; i++) {
      server.kernel().spawn("host", [&] {
        for (int n = 0; n < commands_per_thread; n++) controller.run(test_unit_ready);
      });
    }
    // An iteration ends when the slowest of the eight is through.
    server.kernel().join_spawned();
  }
  // One iteration counts 8 * 2000 = 16,000 commands.
  state.SetItemsProcessed(state.iterations() * threads * commands_per_thread);
}
BENCHMARK(TestUnitReadyFromEightThreads)->Unit(benchmark::kMillisecond)->UseRealTime();

void ThereAndBack(benchmark::State& state) {
  constexpr int rounds = 10000;
  for (auto _ : state) {
    std::mutex guard;
    std::condition_variable changed;
    bool there = false;
    // Both threads run this with opposite values of `from`. Each waits until `there` equals its
    // own and then flips it, so they strictly alternate. `there` begins as false, so the calling
    // thread goes first.
    const auto hand_over = [&](bool from) {
      for (int i = 0; i < rounds; i++) {
        std::unique_lock lock(guard);
        changed.wait(lock, [&] { return there == from; });
        there = !from;
        lock.unlock();
        changed.notify_one();
      }
    };
    std::thread other(hand_over, true);
    hand_over(false);
    // The mutex and the condition belong to this iteration, so the other thread must have ended
    // before they go.
    other.join();
  }
  state.SetItemsProcessed(state.iterations() * rounds);
}
BENCHMARK(ThereAndBack)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
