// The stack's formatter against the C library's, on the ten conversions that its texts use most.
#include "src/cli/print/format.h"

#include <benchmark/benchmark.h>

#include <cstdio>

namespace {

// Each format is timed twice, through bounded_snprintf and through snprintf, and both write into
// this one buffer. The template registers such a pair for a single conversion, and a static
// initialiser calls it for all ten, so they are registered without any macro. The last two
// benchmarks do the same for a whole line of text.
char text[256];

template <class Argument>
void compare(const char* name, const char* format, Argument argument) {
  benchmark::RegisterBenchmark(
      (std::string(name) + "/stack").c_str(), [=](benchmark::State& state) {
        // The captured argument is const in this lambda. With a copy that can change,
        // DoNotOptimize makes the compiler take the value as new in every round, so it can't
        // format it ahead of time.
        Argument value = argument;
        for (auto _ : state) {
          benchmark::DoNotOptimize(value);
          benchmark::DoNotOptimize(bounded_snprintf(text, sizeof text, format, value));
          benchmark::ClobberMemory();
        }
      });
  benchmark::RegisterBenchmark((std::string(name) + "/libc").c_str(), [=](benchmark::State& state) {
    Argument value = argument;
    for (auto _ : state) {
      benchmark::DoNotOptimize(value);
      benchmark::DoNotOptimize(snprintf(text, sizeof text, format, value));
      benchmark::ClobberMemory();
    }
  });
}

const bool registered = [] {
  compare("u", "%u", 1234567u);
  compare("s", "%s", "Completion With Error");
  compare("03u", "%03u", 31u);
  compare("X", "%X", 0x1E30u);
  compare("d", "%d", -17);
  compare("02X", "%02X", 0xA5u);
  compare("x", "%x", 0xbeefu);
  compare("02u", "%02u", 7u);
  compare("08X", "%08X", 0xC0FFEEu);
  compare("c", "%c", 'x');
  return true;
}();

// A line as the request path prints it.
constexpr char line[] = "%s [%s] PR=0x%08x D%03u %sOp=%02x PLErr=%02x IopErr=%02x S=%02x %s\n";

void line_stack(benchmark::State& state) {
  for (auto _ : state) {
    // Gives "Fatal [host] PR=0x12345678 D003 U001 Op=28 PLErr=00 IopErr=04 S=02 Age:0001.5s" and a
    // line break.
    benchmark::DoNotOptimize(bounded_snprintf(text, sizeof text, line, "Fatal", "host", 0x12345678u,
                                              3u, "U001 ", 0x28u, 0u, 4u, 2u, "Age:0001.5s"));
    benchmark::ClobberMemory();
  }
}
void line_libc(benchmark::State& state) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(snprintf(text, sizeof text, line, "Fatal", "host", 0x12345678u, 3u,
                                      "U001 ", 0x28u, 0u, 4u, 2u, "Age:0001.5s"));
    benchmark::ClobberMemory();
  }
}
BENCHMARK(line_stack)->Name("line/stack");
BENCHMARK(line_libc)->Name("line/libc");

}  // namespace
