#include "src/cli/test_commands.h"

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bmic/clear_config.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/diagnostics/cache_tests.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/resource_commands.h"
#include "src/drive/common/display/test_commands.h"
#include "src/encl/common/ctlr_led.h"
#include "src/halapi/dma_sequence_test.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/raid/common/reverse_lookup.h"
#include "src/resource/leak_test.h"
#include "src/ris/image/save.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup_command.h"

namespace {

void cli_test_start_rpi(uint32_t argc, char** argv) {
  if (argc != 1) {
    debug_printf(0, "  Usage:  test start_rpi <unit>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const uint64_t unit = cli_try_parse_number(argv[0]).value_or(UINT32_MAX);
  if (unit >= unit_count) {
    debug_printf(0, "Invalid U%02u\n", unit);
    return;
  }
  stack_lock_guard lock;
  if (!global_ris) {
    debug_printf(0, "No RIS\n");
    return;
  }
  logical_cfg& cfg = ris_unit(static_cast<uint32_t>(unit));
  cfg.progress_data = cfg.offset_to_data;
  debug_printf(0, "Starting RPI for U%02u\n", unit);
  save_ris();
}

// Nothing reads these settings.
uint8_t r5_inline_xor_disabled;
uint8_t r6_inline_xor_disabled;
uint8_t r1_adaptive_buffering_bypass;

const char* on_unless(uint8_t disabled) { return disabled ? "Off" : "On"; }

void cli_test_inline_xor(uint32_t argc, char** argv) {
  if (argc != 1 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "  Usage:  test inline_xor <setting>\n");
    debug_printf(0, "   Settings: 0 = Off\n   Setting 1= R5 only\n   Setting 2= R5+R6\n");
    return;
  }
  const uint64_t setting = cli_parse_number(argv[0]);
  r5_inline_xor_disabled = setting == 0;
  r6_inline_xor_disabled = setting <= 1;
  debug_printf(0, "R5 Inline XOR=%s, R6 Inline XOR (P/Q)=%s\n", on_unless(r5_inline_xor_disabled),
               on_unless(r6_inline_xor_disabled));
}

void cli_test_r1_ab(uint32_t argc, char** argv) {
  if (argc != 1 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "  Usage:  test r1_ab <setting>\n");
    debug_printf(0, "   Settings: 0 = Normal\n   Setting 1= Bypass only if forced\n");
    return;
  }
  r1_adaptive_buffering_bypass = cli_parse_number(argv[0]) != 0;
  debug_printf(0, "R1 Adaptive Buffering=%s\n", on_unless(r1_adaptive_buffering_bypass));
}

constexpr cli_cmd_entry test_commands[] = {
    {"test", nullptr, "lockup", cli_test_lockup, "Test lockup"},
    {"test", nullptr, "clear_config", cli_test_clear_config, "Clear the configuration"},
    {"test", nullptr, "leak_memory", cli_test_leak_memory,
     "Allocate as much memory as possible from a pool then free it"},
    {"test", nullptr, "mark_ure", cli_test_mark_ure, "Generate ure"},
    {"test", nullptr, "mapper", cli_test_mapper, "Test Mapper"},
    {"test", nullptr, "cascaded_rebuild", cli_test_cascaded_rebuild,
     "Enables Cascaded Rebuild prototype"},
    {"test", nullptr, "hang", cli_test_hang, "Hang heartbeat"},
    {"test", nullptr, "sleep", cli_test_sleep, " Sleep for X seconds"},
    {"test", nullptr, "set_predict_fail_drive", cli_test_set_predict_fail_drive,
     " Predictive fail a drive"},
    {"test", nullptr, "clear_predict_fail_drive", cli_test_clear_predict_fail_drive,
     "Clear predictive fail a drive"},
    {"test", nullptr, "ssd_wearout", cli_test_ssd_wearout,
     "Set or clear SSD wearout for a drive (non-persistent)"},
    {"test", nullptr, "set_event_flag", cli_test_set_event_flag,
     "sets the same event bit in all event groups -- EXCEPT SIO_Events"},
    {"test", nullptr, "set_thread_priority", stub_return_zero, "Set a priority thread"},
    {"test", nullptr, "thread_suspend", stub_return_zero, "Suspend thread"},
    {"test", nullptr, "thread_resume", stub_return_zero, "Resume thread"},
    {"test", nullptr, "thread_wake", stub_return_zero, "Wake thread"},
    {"test", nullptr, "mem_defrag", cli_test_mem_defrag, "Run memory defrag"},
    {"test", nullptr, "lreq_sgl", cli_test_lreq_sgl, "Test logical request sgl"},
    {"test", nullptr, "start_rpi", cli_test_start_rpi, "Start RPI"},
    {"test", nullptr, "alloc", cli_test_alloc, "Test alloc"},
    {"test", nullptr, "free", cli_test_free, "Test free"},
    {"test", nullptr, "report_zones", cli_test_report_zones, "Sends report zones command"},
    {"test", nullptr, "inline_xor", cli_test_inline_xor,
     "Settings for Inline XOR soft-enable/disable"},
    {"test", nullptr, "r1_ab", cli_test_r1_ab, "Settings to switch R1 Adaptive Buffering On/Off"},
    {"test", nullptr, "cache_lfsr", cli_test_cache_lfsr, "Cache LFSR Fill Test"},
    {"test", nullptr, "led", cli_test_led, "Turn on or off an LED"},
    {"test", nullptr, "dma_xor", cli_test_dma_xor, "Performs a sequence DMA Test"},
};

}  // namespace

void cli_test_register() { cli_register_commands(test_commands); }
