// The DMA engine beside a plain memcpy that reads and writes as many bytes altogether: on data that
// comes from memory, as that of drives and hosts does, and on data that still lies in the
// processor's caches. There memcpy can be ahead of any loop of loads and stores, a plain copying
// one included: it uses the processor's own copy instruction.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "hal_ostrel/misc/dma/bulk_memory.h"
#include "hal_ostrel/misc/dma/dma.h"
#include "host/kernel/machine.h"

namespace {

constexpr size_t kib = 1024;
constexpr size_t arena_size = 1 << 30;  // far more than any cache holds
constexpr size_t piece = 8 << 20;       // timed at once

struct server {
  server() {
    machine.fill(os_service_table);
    OS_spin_lock_init(&xor_spin_lock);
    use_vectors(best_vectors());
    memory = static_cast<uint8_t*>(std::aligned_alloc(4096, arena_size));
    std::memset(memory, 0, arena_size);
  }
  // Memory that nobody has touched for long.
  uint8_t* take(size_t size) {
    if (used + size + 64 > arena_size) used = 0;
    return memory + std::exchange(used, used + size);
  }
  host::machine machine{{.clock = host::clock_kind::wall}};
  uint8_t* memory;
  size_t used = 0;
};

server& the_server() {
  static server once;
  return once;
}

uint64_t at(const void* memory) { return reinterpret_cast<uint64_t>(memory); }

double median(std::vector<double>& values) {
  const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// Both run in turns, since the speed of the machine changes with what else it does. The results are
// medians; `of_memcpy` is above 1 where the operation is faster.
template <class Operation>
void beside_memcpy(benchmark::State& state, size_t traffic, bool cached, Operation operation) {
  using clock = std::chrono::steady_clock;
  server& server = the_server();
  const size_t count = std::max<size_t>(1, piece / traffic);
  const auto time = [&](auto code) {
    uint8_t* memory = cached ? server.memory : server.take(count * traffic);
    const auto start = clock::now();
    for (size_t i = 0; i < count; i++, memory += cached ? 0 : traffic) code(memory);
    return std::chrono::duration<double>(clock::now() - start).count();
  };
  std::vector<double> copying, operating, ratio;
  for (auto _ : state) {
    copying.push_back(
        time([&](uint8_t* memory) { std::memcpy(memory, memory + traffic / 2, traffic / 2); }));
    operating.push_back(time(operation));
    ratio.push_back(copying.back() / operating.back());
  }
  const double gigabytes = static_cast<double>(count * traffic) / 1e9;
  state.counters["GB/s"] = gigabytes / median(operating);
  state.counters["memcpy_GB/s"] = gigabytes / median(copying);
  state.counters["of_memcpy"] = median(ratio);
}

void xor_of_sources(benchmark::State& state) {
  const auto size = static_cast<size_t>(state.range(0)) * kib;
  const auto count = static_cast<size_t>(state.range(1));
  const auto shift = static_cast<size_t>(state.range(2));
  beside_memcpy(state, (count + 1) * size, state.range(3), [&](uint8_t* memory) {
    const void* sources[32];
    for (size_t i = 0; i < count; i++) sources[i] = memory + (i + 1) * size + shift;
    HalDmaSoftParity(memory, {sources, count}, size);
  });
}

void xor_into(benchmark::State& state) {
  const auto size = static_cast<size_t>(state.range(0)) * kib;
  const auto shift = static_cast<size_t>(state.range(1));
  beside_memcpy(state, 3 * size, state.range(2),
                [&](uint8_t* memory) { HalDmaSoftXor(memory, memory + size + shift, size); });
}

dma_xfer_status* counting_one() {
  static dma_xfer_status record;
  record.sequence_count = 1;
  return &record;
}

void move(benchmark::State& state) {
  const auto size = static_cast<uint32_t>(state.range(0) * kib);
  beside_memcpy(state, 2 * size, state.range(1), [&](uint8_t* memory) {
    HAL_API_DMA_SimpleMove(0, at(memory + size), at(memory), size, counting_one());
  });
}

void fill(benchmark::State& state) {
  const auto size = static_cast<uint32_t>(state.range(0) * kib);
  beside_memcpy(state, size, state.range(1), [&](uint8_t* memory) {
    HAL_API_DMA_PatternFill(0, 0, 0, at(memory), size, counting_one());
  });
}

void check(benchmark::State& state) {
  const auto size = static_cast<uint32_t>(state.range(0) * kib);
  beside_memcpy(state, size, state.range(1), [&](uint8_t* memory) {
    HAL_API_DMA_PatternCheck(0, 0, 0, at(memory), size, counting_one());
  });
}

BENCHMARK(xor_of_sources)
    ->ArgNames({"KiB", "sources", "shift", "cached"})
    ->ArgsProduct({{4, 64, 1024}, {2, 3, 5, 8, 16, 32}, {0, 8}, {0, 1}});
BENCHMARK(xor_into)
    ->ArgNames({"KiB", "shift", "cached"})
    ->ArgsProduct({{4, 64, 1024}, {0, 8}, {0, 1}});
BENCHMARK(move)->ArgNames({"KiB", "cached"})->ArgsProduct({{4, 64, 1024}, {0, 1}});
BENCHMARK(fill)->ArgNames({"KiB", "cached"})->ArgsProduct({{4, 64, 1024}, {0, 1}});
BENCHMARK(check)->ArgNames({"KiB", "cached"})->ArgsProduct({{4, 64, 1024}, {0, 1}});

}  // namespace
