#include <algorithm>
#include <string_view>

#include "src/base/block.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/halapi/dma_sequence_test.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr const char* usage[] = {
    "  Usage:  test dma_xor <iterations>\n",
    "   [buffers=<buffer count>] - Number of buffers tested (will be rounded up to multiple of "
    "2)\n",
    "   [size=<size in 512B blocks>]  - Maximum size in 512B blocks for the buffers\n",
    "   [nowait]                 - Ends sequence with a blocking WAIT FOR COMPLETE DMA - Currently "
    "BROKEN in Pendle+Corbet\n",
    "   [samereq]                - Does not reallocate a logical request between iterations\n",
    "   [static_buffers]         - Does not reallocate XRRAM between iterations\n",
    "   [dynamic_pat]            - Uses a deterministic different for each drive to eliminate "
    "zero-check\n",
    "   [cpu_verify]             - Checks with the CPU when finished instead of a pattern check\n",
    "   [no_pattern_fill]        - Does not use Pattern Fill DMAs when initializing buffers\n",
    "   [always_zero]            - Initializes the check buffer to expected result, thus final "
    "check will always be zeroes\n",
    "   [dma_sendcdb]            - Uses DMA SendCDB instead of SimpleMove to perform copies\n",
    "   [random_size]            - Does between 1 to maximum size for every operation\n",
    "   [lockup]                 - When a Mismatch is detected, locks up the controller\n",
    "   [shuffle]                - Reorders the DMAs to do Fill-XOR per buffer, instead of filling "
    "all N buffers\n",
};

struct option {
  std::string_view name;
  bool dma_sequence_test_params::*set;
  const char* label;  // in the list of settings
};
using params = dma_sequence_test_params;
// In the order of the list.
constexpr option options[] = {
    {"shuffle", &params::shuffle, " Shuffle DMA       =%s\n"},
    {"nowait", &params::nowait, " No Wait           =%s\n"},
    {"samereq", &params::samereq, " Same Request      =%s\n"},
    {"static_buffers", &params::static_buffers, " Static Buffers    =%s\n"},
    {"dynamic_pat", &params::dynamic_pat, " Dynamic Pattern   =%s\n"},
    {"cpu_verify", &params::cpu_verify, " CPU Verify        =%s\n"},
    {"no_pattern_fill", &params::no_pattern_fill, " No Pattern fill   =%s\n"},
    {"always_zero", &params::always_zero, " Always Zero Check =%s\n"},
    {"dma_sendcdb", &params::dma_sendcdb, " Use DMA Send CDB  =%s\n"},
    {"lockup", &params::lockup, " Lockup            =%s\n"},
    {"random_size", &params::random_size, nullptr},
};

const char* yes_or_no(bool set) { return set ? "yes" : "no"; }

void apply(std::string_view argument, dma_sequence_test_params& test) {
  const auto value_of = [argument](std::string_view name) {
    return cli_parse_number(argument.data() + name.size());
  };
  if (argument.starts_with("size=")) {
    test.size =
        static_cast<uint32_t>(std::clamp<uint64_t>(value_of("size="), 1, most_dma_test_blocks));
  } else if (argument.starts_with("buffers=")) {
    const uint64_t count = std::clamp<uint64_t>(value_of("buffers="), 2, most_dma_test_buffers);
    test.buffers = count + count % 2;
  } else {
    for (const option& each : options) {
      if (argument.starts_with(each.name)) test.*each.set = true;
    }
  }
}

void print_settings(const dma_sequence_test_params& test) {
  debug_printf(0, "Performing DMA XOR Sequence Test\n");
  debug_printf(0, " Settings:\n");
  debug_printf(0, " Iterations        =%u\n", test.iterations);
  debug_printf(0, " Buffers           =%u\n", test.buffers);
  debug_printf(0, " Max Size          =%u (bytes=%u)\n", test.size, test.size * block_size);
  debug_printf(0, " Pattern Check     =%s\n", yes_or_no(!test.cpu_verify));
  for (const option& each : options) {
    if (each.label) debug_printf(0, each.label, yes_or_no(test.*each.set));
  }
}

}  // namespace

void cli_test_dma_xor(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  if (argc == 0) {
    for (const char* line : usage) debug_printf(0, line);
    return;
  }
  dma_sequence_test_params test = {.iterations = cli_parse_number(argv[0]),
                                   .buffers = 10,
                                   .size = 67,
                                   .wake_id = static_cast<uint16_t>(current_task())};
  for (uint32_t i = 1; i < argc; i++) apply(argv[i], test);
  print_settings(test);
  DMA_SequenceTest(test);
}
