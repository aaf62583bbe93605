// What a simulated disk costs on the wall clock: random reads of 4 KiB through the registers with
// all 32 tags busy, against the same reads from a cached file.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <bit>
#include <random>

#include "host/driver/command.h"
#include "host/hardware/disk.h"
#include "host/kernel/machine.h"
#include "tests/support/ahci_driver.h"

namespace {

// Two benchmarks of random reads. FromFile makes one pread for each iteration, while
// ThroughRegisters gives every simulated disk a reader that first issues all 32 tags and then,
// turn by turn, issues again just those that ended. The benchmark's own thread turns the first
// reader, and spawned threads turn the others until they are told to end.
constexpr uint64_t size = 64 * host::MiB;
constexpr uint32_t read_size = 4096;
constexpr uint32_t blocks_of_a_read = read_size / 512;

void FromFile(benchmark::State& state) {
  char name[] = "/tmp/ostrel-bench-XXXXXX";
  const int file = mkstemp(name);
  // The open descriptor keeps the data within reach without a name.
  unlink(name);
  const std::vector<char> content(1 << 20, 'x');
  for (uint64_t at = 0; at < size; at += content.size())
    if (pwrite(file, content.data(), content.size(), at) < 0) return state.SkipWithError("pwrite");
  std::minstd_rand random;
  std::vector<char> data(read_size * 32);
  for (auto each : state) {
    const uint64_t at = random() % (size / read_size) * read_size;
    if (pread(file, &data[random() % 32 * read_size], read_size, at) != read_size)
      return state.SkipWithError("pread");
  }
  close(file);
}
BENCHMARK(FromFile)->UseRealTime();

// A driver that keeps all tags of its port busy.
class reader {
 public:
  reader(host::ahci_controller& controller, unsigned port)
      : disk_(controller.port(port), port, {.size = size}), driver_(controller, port) {
    const std::vector<uint8_t> content(1 << 20, 'x');
    for (uint64_t at = 0; at < size; at += content.size())
      disk_.overwrite(host::block{at / 512}, content);
  }

  void start() {
    driver_.start();
    issue(~0u);
  }
  // Waits for some reads to end, and begins as many.
  uint32_t turn() {
    // A set bit in PxSACT is a tag still in flight. As all 32 were issued, a zero bit is a read
    // that ended: 0xFFFFFFF5 gives 0xA, tags 1 and 3.
    uint32_t finished;
    while ((finished = ~driver_.read(host::ahci::PxSACT)) == 0) __builtin_ia32_pause();
    issue(finished);
    return std::popcount(finished);
  }

 private:
  void issue(uint32_t slots) {
    // Each round drops the lowest set bit, so 0xA prepares slots 1 and 3 before both are issued
    // together.
    for (uint32_t left = slots; left; left &= left - 1) {
      const unsigned slot = std::countr_zero(left);
      const uint64_t lba = random_() % (size / read_size) * blocks_of_a_read;
      driver_.prepare(slot, queued_fis(host::ata_read_queued, slot, lba, blocks_of_a_read),
                      data_.data() + slot * read_size, read_size);
    }
    driver_.issue_queued(slots);
  }

  host::disk disk_;
  ahci_driver driver_;
  std::minstd_rand random_;
  host::buffer data_{32 * read_size};
};

void ThroughRegisters(benchmark::State& state) {
  host::machine machine({.clock = host::clock_kind::wall});
  host::ahci_controller controller;
  std::vector<std::unique_ptr<reader>> readers;
  for (int i = 0; i < state.range(0); i++)
    readers.push_back(std::make_unique<reader>(controller, i));
  controller.reset();

  std::atomic<bool> ending = false;
  std::atomic<uint64_t> others = 0;
  for (auto& each : readers) {
    each->start();
    if (each == readers.front()) continue;
    machine.spawn("driver", [&] {
      uint64_t count = 0;
      while (!ending) count += each->turn();
      others += count;
    });
  }
  uint64_t left = 0;
  for (auto each : state) {
    // A turn can end several reads, but an iteration stands for one: after a turn that ended 5,
    // the next four iterations only count down.
    if (left == 0) left = readers.front()->turn();
    left--;
  }
  ending = true;
  // The threads add their counts to the sum on their way out, so it is complete only after this.
  machine.join_spawned();
  state.SetItemsProcessed(state.iterations() + others);
}
BENCHMARK(ThroughRegisters)->ArgName("disks")->Arg(1)->Arg(3)->UseRealTime();

}  // namespace
