#include "src/cli/test_commands.h"

#include "src/bkgnd/rebuild_throttle.h"
#include "src/cli/command_groups.h"
#include "src/encl/common/ctlr_led.h"
#include "src/halapi/dma_sequence_test.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/raid/common/reverse_lookup.h"
#include "src/resource/leak_test.h"
#include "src/tasks/runtime/lockup_command.h"

namespace {

constexpr cli_cmd_entry test_commands[] = {
    {"test", nullptr, "lockup", cli_test_lockup, "Test lockup"},
    {"test", nullptr, "leak_memory", cli_test_leak_memory,
     "Allocate as much memory as possible from a pool then free it"},
    {"test", nullptr, "mark_ure", cli_test_mark_ure, "Generate ure"},
    {"test", nullptr, "mapper", cli_test_mapper, "Test Mapper"},
    {"test", nullptr, "cascaded_rebuild", cli_test_cascaded_rebuild,
     "Enables Cascaded Rebuild prototype"},
    {"test", nullptr, "led", cli_test_led, "Turn on or off an LED"},
    {"test", nullptr, "dma_xor", cli_test_dma_xor, "Performs a sequence DMA Test"},
};

}  // namespace

void cli_test_register() { cli_register_commands(test_commands); }
