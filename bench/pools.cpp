// A logical request with its physical request, against two blocks of the same sizes from malloc.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "host/kernel/machine.h"
#include "host/kernel/memory.h"
#include "project_ostrel/start.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"

namespace {

// Times how long it takes to get and give back a logical and a physical request in three ways:
// with the physical one embedded in the logical, with each from its own pool, and with both from
// malloc. The first two need the stack's memory set up, which this struct does with a segment of 8
// MiB; the program aborts if that fails.
struct server {
  server() {
    machine.fill(os_service_table);
    constexpr uint64_t segment_size = 8 << 20;
    if (!mem_use_segment(host::hand_out_memory(segment_size), segment_size) || MEM_Init()) {
      std::abort();
    }
  }
  host::machine machine{{.clock = host::clock_kind::wall}};
};

// The static is built on the first call and then kept, so both pool benchmarks, with one thread or
// four, share one set of pools.
void start_pools(const benchmark::State&) { static server once; }

// Most requests of the stack use the physical request that their logical one owns.
void own_physical(benchmark::State& state) {
  for (auto _ : state) {
    lreq_struct* const logical = lreq_alloc();
    benchmark::DoNotOptimize(lreq_take_embedded_preq(*logical));
    lreq_free(logical);
  }
}

void pool_physical(benchmark::State& state) {
  for (auto _ : state) {
    lreq_struct* const logical = lreq_alloc();
    preq_struct* const physical = preq_alloc();
    benchmark::DoNotOptimize(physical->logical = logical);
    preq_free(physical);
    lreq_free(logical);
  }
}

void malloc_and_free(benchmark::State& state) {
  for (auto _ : state) {
    void* const logical = std::malloc(sizeof(lreq_struct));
    void* const physical = std::malloc(sizeof(preq_struct));
    benchmark::DoNotOptimize(logical);
    benchmark::DoNotOptimize(physical);
    std::free(physical);
    std::free(logical);
  }
}

BENCHMARK(own_physical)->Setup(start_pools)->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(pool_physical)->Setup(start_pools)->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(malloc_and_free)->Threads(1)->Threads(4)->UseRealTime();

}  // namespace
