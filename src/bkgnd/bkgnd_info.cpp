// How the debug command line shows the background's state.
#include "src/bkgnd/bkgnd_task.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

void show_pauses() {
  debug_printf(0, "  background_paused                 = %u\n", background_paused);
  debug_printf(0, "  background_pause_requested_by_kx  = %u\n",
               background_pause_requested_by_kx != 0);
  debug_printf(0, "  background_paused_by_kx           = %u\n", background_paused_by_kx);
  debug_printf(0, "  background_pause_requested_by_host= %u\n", background_pause_requested_by_host);
  debug_printf(0, "  background_paused_by_host         = %u\n", background_paused_by_host);
  debug_printf(0, "  disabled_background_paused        = %u\n", disabled_background_paused);
  debug_printf(0, "  cache_power_up_flush()            = %u\n", cache_power_up_flush());
  debug_printf(0, "  disable_hotplug_events     = 0x%X\n", disable_hotplug_events);
  debug_printf(0, "  hard drive seek test       = %u\n", seek_test_active);
}

void show_transformation() {
  debug_printf(0, "\n  expand_needed/running   = %u, %u\n", IoPathVars.expand_needed,
               IoPathVars.expand_running);
  if (!global_ris) return;
  debug_printf(0, "  expand_priority         = %u\n", ris_expand_priority());
  debug_printf(0, "  expand_disable_code     = 0x%X\n", expand_disable_code);
  debug_printf(0, "  expand_suspend_code     = 0x%X\n", expand_suspend_code);
  if (!IoPathVars.expand_running) return;
  const logical_cfg& unit = ris_unit(xp.unit);
  debug_printf(0, "  xp:\n");
  cli_print_record(xp, 1);
  debug_printf(0, "  direction                        = %s\n", xp.direction_up ? "up" : "down");
  debug_printf(0, "  lgcl->blocks_per_drive           = %llu (0x%llX)\n", unit.blocks_per_drive,
               unit.blocks_per_drive);
  debug_printf(0, "  lgcl->no_acc_yet_zones           = 0x%X\n", unit.no_access_yet_zones);
}

void show_rebuild() {
  debug_printf(0, "\n  rebuild_needed/running  = %u, %u\n", rebuild_needed,
               IoPathVars.rebuild_running);
  if (!global_ris) return;
  const bool manual = IoPathVars.more_cfg_flags & manual_rebuild_mode;
  debug_printf(0, "  rebuild mode            = %s\n", manual ? "manual" : "auto");
  if (manual_rebuild_forced) debug_printf(0, "      [a manual rebuild has been forced]\n");
  debug_printf(0, "  rebuild_priority        = %u\n", ris_rebuild_priority());
  if (!IoPathVars.rebuild_running) return;
  cli_print_record(rebuild_state, 1);
  debug_printf(0, "  lgcl->blocks_per_drive           = %u (0x%X)\n", rebuild_cfg->blocks_per_drive,
               rebuild_cfg->blocks_per_drive);
  debug_printf(0, "  lgcl->no_acc_yet_zones           = 0x%X\n\n",
               rebuild_cfg->no_access_yet_zones);
  rebuild_show_progress();
}

}  // namespace

void bkgnd_info_show(uint32_t, char**) {
  debug_printf(0, "Background info:\n");
  show_pauses();
  show_transformation();
  show_rebuild();
  surface_info_show();
}
