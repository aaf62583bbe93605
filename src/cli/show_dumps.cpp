// "show most" and "show all": the state of everything, for a problem report.
#include <algorithm>
#include <span>
#include <string_view>

#include "project_ostrel/locks.h"
#include "src/cache/cli_cache.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/queue_display.h"
#include "src/cli/state_displays.h"
#include "src/ris/image/listings.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

struct display {
  const char* name;
  // Null: the command of that name in the group "show".
  const char* group = nullptr;
  const char* command = nullptr;
  char* argument = nullptr;
};

using arguments = std::span<char* const>;

bool is_left_out(arguments excluded, std::string_view name) {
  return std::ranges::any_of(excluded, [&](const char* text) {
    const std::string_view word = text;
    return word.starts_with('-') && word.substr(1) == name;
  });
}

bool begin(arguments excluded, const char* name) {
  if (cli_abort_output || is_left_out(excluded, name)) return false;
  debug_printf(0, "\n### 'show %s' ###\n", name);
  return true;
}

void show(arguments excluded, std::span<const display> displays) {
  for (const display& each : displays) {
    if (!begin(excluded, each.name)) continue;
    cli_run_group_command(each.group ? each.group : "show", each.command ? each.command : each.name,
                          each.argument);
  }
}

void show_image(arguments excluded) {
  if (!begin(excluded, "ris_show_structure")) return;
  stack_lock_guard lock;
  if (!global_ris) {
    debug_printf(0, "RIS is not present\n");
    return;
  }
  debug_printf(0, "global_ris ptr = 0x%p\n", global_ris);
  ris_print_units(print_all_units);
  ris_print_structure(*global_ris);
}

void show_most(arguments excluded, bool whole_queues) {
  static char every_box[] = "all";
  constexpr display before_queues[] = {{"version"}, {"globals"}};
  constexpr display before_cache[] = {{"devices"}, {"dev_paths"}, {"bkgnd"}, {"mem_info"}};
  constexpr display behind_cache[] = {{"pointers"},
                                      {"box_info", "show", "box_info", every_box},
                                      {"batt_info"},
                                      {"diags_options"},
                                      {"ris_priority"},
                                      {"cfg_flags"},
                                      {"bios_flags"},
                                      {"max_drive_queue_depth"},
                                      {"drive_show_temp", "drive", "show_temp"},
                                      {"phy_show_info", "phy", "show_info"},
                                      {"show_ctrlr_mode", "ctrlr", "show_mode"}};
  debug_printf(0, "\n### 'show most' ###\n");
  if (IoPathVars.lrequest_log_enabled || IoPathVars.prequest_log_enabled) {
    IoPathVars.lrequest_log_enabled = 0;
    IoPathVars.prequest_log_enabled = 0;
    debug_printf(0, "Request logging automatically stopped\n");
  }
  show(excluded, before_queues);
  if (begin(excluded, "queues")) show_queues(whole_queues);
  show(excluded, before_cache);
  cli_show_cache(static_cast<uint32_t>(excluded.size()), const_cast<char**>(excluded.data()));
  show(excluded, behind_cache);
  debug_printf(0, "\n### 'local_nvram show_more_nvram_flags' ###\n");
  cli_run_group_command("local_nvram", "show_more_nvram_flags");
  show_image(excluded);
  debug_printf(0, "\n### 'show most' done ###\n");
}

}  // namespace

void cli_show_most(uint32_t argc, char** argv) { show_most({argv, argc}, false); }

void cli_show_all(uint32_t argc, char** argv) {
  constexpr display first[] = {{"sob_replay"}};
  constexpr display others[] = {{"lreq"},
                                {"preq"},
                                {"dma"},
                                {"stacks"},
                                {"events"},
                                {"dq_events"},
                                {"dq_trees"},
                                {"adapter_info"},
                                {"cache_check"},
                                {"cache_table"},
                                {"vol_ids"},
                                {"chkblk"},
                                {"platform_nvram"},
                                {"ciss_cfg_space"},
                                {"ciss_cfg_table"},
                                {"pms"},
                                {"kivo"},
                                {"drive_show_errlog_all", "drive", "show_errlog_all"},
                                {"local_nvram_show_all", "local_nvram", "show_all"},
                                {"lreq_pool"},
                                {"preq_pool"},
                                {"malloc"},
                                {"stripe_locks"},
                                {"rom_table"},
                                {"xrram_pool"}};
  const arguments excluded = {argv, argc};
  debug_printf(0, "\n### 'show all' ###\n");
  show(excluded, first);
  show_most(excluded, true);
  debug_printf(0, "\n### 'show all' continued ###\n");
  show(excluded, others);
  debug_printf(0, "\n### 'show all' done ###\n");
}
