#include "src/cli/show_commands.h"

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "src/bkgnd/bkgnd_task.h"
#include "src/bkgnd/media_errors.h"
#include "src/bmic/performance_statistics.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/core_commands.h"
#include "src/cli/globals.h"
#include "src/cli/logs/malloc_log.h"
#include "src/cli/logs/request_log.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/text_ring.h"
#include "src/cli/queue_display.h"
#include "src/cli/state_displays.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/rom_layout.h"
#include "src/resource/xrram.h"
#include "src/scsi_targets/controller/logical_luns.h"
#include "src/scsi_targets/controller/physical_luns.h"

namespace {

void cli_show_mem_info(uint32_t, char**) { mem_show_pool_info(); }

constexpr cli_cmd_entry show_commands[] = {
    {"show", nullptr, "preq_struct", cli_show_preq_struct, "Display address of physical request"},
    {"show", nullptr, "sob_replay", cli_show_sob_replay,
     "Replay the contents of the serial output buffer"},
    {"show", nullptr, "version", cli_show_version, "Show the version"},
    {"show", nullptr, "globals", cli_show_globals, "Show global variables"},
    {"show", nullptr, "queues", cli_show_queues, "Show queues"},
    {"show", nullptr, "bkgnd", bkgnd_info_show, "Show info on bkgnd task"},
    {"show", nullptr, "lreq", cli_show_lreq, "Show logical request log"},
    {"show", nullptr, "preq", cli_show_preq, "Show physical request log"},
    {"show", nullptr, "dma", cli_show_dma, "Show dma log"},
    {"show", nullptr, "stacks", cli_show_stacks, "Show stacks"},
    {"show", nullptr, "dq_events", cli_show_dq_events, "Show dq_events"},
    {"show", nullptr, "dq_trees", cli_show_dq_events, "Show dq_trees"},
    {"show", nullptr, "adapter_info", cli_show_adapter_info, "Show adapter info"},
    {"show", nullptr, "vol_ids", cli_show_vol_ids, "Show volume ids"},
    {"show", nullptr, "platform_nvram", cli_show_platform_nvram, "Show platform nvram"},
    {"show", nullptr, "ciss_cfg_space", cli_show_ciss_cfg_space, "Show ciss cfg space"},
    {"show", nullptr, "ciss_cfg_table", cli_show_ciss_cfg_table, "Show ciss cfg table"},
    {"show", nullptr, "pointers", cli_show_pointers, "Show pointers"},
    {"show", nullptr, "mem_info", cli_show_mem_info, "Show memory info"},
    {"show", nullptr, "pms", pms_show,
     "Show pms - (same as bmic pms_read except it works when interrupts are disabled)"},
    {"show", nullptr, "kivo", kivo_channel_show, "Show kivo"},
    {"show", nullptr, "lreq_pool", cli_show_lreq_pool, "Show logical request pool"},
    {"show", nullptr, "preq_pool", cli_show_preq_pool, "Show physical request pool"},
    {"show", nullptr, "xrram_pool", cli_show_xrram_pool, "Show xrram pool"},
    {"show", nullptr, "malloc", show_malloc_unfreed_memory, "Show malloc"},
    {"show", nullptr, "rpi_info", stub_return_zero, "Show rpi info for drive"},
    {"show", nullptr, "batt_info", cli_show_batt_info, "Show battary info"},
    {"show", nullptr, "rom_table", cli_show_rom_table, "Show rom table"},
    {"show", nullptr, "diags_options", cli_show_diags_options, "Show diags options"},
    {"show", nullptr, "cfg_flags", cli_show_cfg_flags, "Show cfg flags"},
    {"show", nullptr, "ris_priority", cli_show_ris_priority, "Show ris priority"},
    {"show", nullptr, "bios_flags", cli_show_bios_flags, "Show bios flags"},
    {"show", nullptr, "tweak_settings", cli_show_tweak_settings, "Show the Tweak Settings"},
    {"show", nullptr, "chkblk", media_error_list_show, "Show media error log"},
    {"show", nullptr, "report_physical_luns", cli_show_report_physical_luns,
     "Show the results of report physical luns"},
    {"show", nullptr, "report_logical_luns", cli_show_report_logical_luns,
     "Show the results of report logical luns"},
    {"show", nullptr, "rlot", cli_show_rlot, "Show rlot"},
    {"show", nullptr, "bp_data", cli_show_bp_data, "Show I2C backplane data"},
    {"show", nullptr, "most", cli_show_most, "Show most of the show commands"},
    {"show", nullptr, "all", cli_show_all, "Show all of the show commands"},
};

}  // namespace

void cli_show_register() { cli_register_commands(show_commands); }

void cli_show_sob_replay(uint32_t, char**) {
  debug_printf(0, "Done\n\n");
  // The replay is written to the ring that it reads.
  char piece[512];
  text_range log = text_ring_held(sob_ring);
  while (const uint32_t length = text_ring_copy(sob_ring, log, piece, sizeof piece)) {
    if (cli_abort_output) return;
    cli_print_long_text(piece, length);
  }
}
