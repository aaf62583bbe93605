#include <optional>

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/write_cache.h"
#include "src/ris/debug/debug_commands.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

// A number in the image's controller section.
struct setting {
  const char* command;
  const char* usage;
  const char* report;
  uint32_t (*store)(ris_ctlr& ctlr, uint32_t value);  // gives what was stored
  void (*apply)() = [] {};                            // after the save
  void (*prepare)(uint32_t value) = [](uint32_t) {};  // right before it is stored
};

constexpr setting rebuild_priority = {
    "rebuild_priority", "Usage: set rebuild_priority <#>", "   rebuild_priority=%u\n",
    [](ris_ctlr& ctlr, uint32_t value) -> uint32_t { return ctlr.rebuild_priority = value & 0xFF; },
    [] { rebuild_apply_priority(); }};
constexpr setting expand_priority = {
    "expand_priority", "Usage: set expand_priority <#>", "   expand_priority=%u\n",
    [](ris_ctlr& ctlr, uint32_t value) -> uint32_t { return ctlr.expand_priority = value & 0xFF; }};
constexpr setting drive_cfg_flags = {
    "drive_cfg_flags",
    "Usage: set drive_cfg_flags <#>",
    "   drive_cfg_flags=0x%02X\n",
    [](ris_ctlr& ctlr, uint32_t value) -> uint32_t { return ctlr.drive_cfg_flags = value & 0xFF; },
    drive_set_write_cache_all,
    drive_prepare_for_cfg_flags};
constexpr setting cache_cfg_flags = {"cache_cfg_flags", "Usage: set cache_cfg_flags <#>",
                                     "   cache_cfg_flags = 0x%02X\n",
                                     [](ris_ctlr& ctlr, uint32_t value) -> uint32_t {
                                       return ctlr.cache.cache_cfg_flags = value & 0xFF;
                                     }};
constexpr setting more_cache_cfg_flags = {
    "more_cache_cfg_flags", "Usage: set more_cache_cfg_flags <#>",
    "   more_cache_cfg_flags = 0x%08X\n",
    [](ris_ctlr& ctlr, uint32_t value) { return ctlr.cache.more_cache_cfg_flags = value; }};
constexpr setting misc_cfg_flags = {
    "misc_cfg_flags", "Usage: set misc_cfg_flags <#>", "   misc_cfg_flags=0x%02X\n",
    [](ris_ctlr& ctlr, uint32_t value) -> uint32_t {
      return IoPathVars.misc_cfg_flags = ctlr.misc_cfg_flags = value & 0xFF;
    }};
constexpr setting more_cfg_flags = {
    "more_cfg_flags", "Usage: set more_cfg_flags <#>", "   more_cfg_flags=0x%02X\n",
    [](ris_ctlr& ctlr, uint32_t value) {
      return IoPathVars.more_cfg_flags = ctlr.more_cfg_flags = value;
    }};
constexpr setting fls_setting = {"fls_setting", "Usage: set fls_setting <FLS_setting level>",
                                 "   elevator_settings = %u\n",
                                 [](ris_ctlr& ctlr, uint32_t value) -> uint32_t {
                                   update_elevator_settings(value & 0xFF);
                                   return ctlr.elevator_settings = value & 0xFF;
                                 }};

void change(const setting& which, uint32_t argc, char** argv) {
  if (argc != 1) {
    debug_printf(0, "   %s\n", which.usage);
    return;
  }
  const std::optional<uint64_t> value = cli_try_parse_number(argv[0]);
  if (!value || cli_refused_in_forced_context()) return;
  stack_lock_guard lock;
  which.prepare(static_cast<uint32_t>(*value));
  if (!global_ris) return;
  const uint32_t stored = which.store(global_ris->ctlr, static_cast<uint32_t>(*value));
  ris_update_honor_fua();
  save_ris();
  which.apply();
  debug_printf(0, which.report, stored);
}

constexpr const char* bios_flags_usage = "Usage: set bios_flags <volume_number> <value>";

void cli_set_bios_flags(uint32_t argc, char** argv) {
  if (argc != 2) {
    debug_printf(0, "   %s\n", bios_flags_usage);
    return;
  }
  const std::optional<uint64_t> number = cli_try_parse_number(argv[0]);
  const std::optional<uint64_t> flags = cli_try_parse_number(argv[1]);
  if (!number || !flags || cli_refused_in_forced_context()) return;
  stack_lock_guard lock;
  if (!global_ris) return;
  const auto unit = static_cast<uint32_t>(*number);
  if (*number >= unit_count || ris_unit(unit).volume_state == volume_UNUSED) {
    log_error("  Invalid volume number, %u\n", unit);
    return;
  }
  ris_unit(unit).bios_disable = static_cast<uint8_t>(*flags);
  save_ris();
  debug_printf(0, "  Volume %u bios_flags = 0x%X\n", unit, ris_unit(unit).bios_disable);
}

template <const setting& which>
constexpr cli_cmd_entry entry = {"set", nullptr, which.command,
                                 [](uint32_t argc, char** argv) { change(which, argc, argv); },
                                 which.usage};

constexpr cli_cmd_entry commands[] = {
    entry<rebuild_priority>,
    entry<expand_priority>,
    entry<drive_cfg_flags>,
    entry<cache_cfg_flags>,
    entry<more_cache_cfg_flags>,
    entry<misc_cfg_flags>,
    entry<more_cfg_flags>,
    entry<fls_setting>,
    {"set", nullptr, "bios_flags", cli_set_bios_flags, bios_flags_usage},
};

}  // namespace

void ris_register_setting_commands() { cli_register_commands(commands); }
