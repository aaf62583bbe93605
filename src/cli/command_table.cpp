#include "src/cli/command_table.h"

#include <cstring>
#include <iterator>

#include "src/bmic/cli_bmic.h"
#include "src/cli/command_groups.h"
#include "src/cli/core_commands.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/encl/common/managed_cables.h"

namespace {

enum command_flags : uint32_t {
  whole_line = 1,  // the handler gets the command word too
  unlisted = 2,    // by help
};

struct command_row {
  const char* name;
  cli_handler handler;
  uint32_t flags;
};

void cli_help(uint32_t, char**);

// The handler of a first word whose commands are registered at run time.
#define GROUP(word) [](uint32_t argc, char** argv) { cli_group_dispatch(word, argc, argv); }

constexpr command_row cli_command_table[] = {
    {"help", cli_help, unlisted},
    {"show", GROUP("show"), 0},
    {"set", GROUP("set"), unlisted},
    {"test", GROUP("test"), unlisted},
    {"hal", GROUP("hal"), unlisted},
    {"bmic", cli_bmic, whole_line | unlisted},
    {"bmic_hex", cli_bmic, whole_line | unlisted},
    {"ciss", cli_bmic, whole_line | unlisted},
    {"ciss_hex", cli_bmic, whole_line | unlisted},
    {"mem_dump", cli_mem_dump, whole_line | unlisted},
    {"mem_dump_dw", cli_mem_dump, whole_line | unlisted},
    {"log", GROUP("log"), 0},
    {"ahci", cli_ahci, whole_line},
    {"nvme", cli_nvme, whole_line},
    {"swraid", cli_swraid, whole_line},
    {"host_mem_dump", cli_host_mem_dump, whole_line | unlisted},
    {"host_mem_dump_dw", cli_host_mem_dump, whole_line | unlisted},
    {"calc", cli_calc, 0},
    {"yc_test", GROUP("yc_test"), unlisted},
    {"tarvo_test", GROUP("tarvo_test"), unlisted},
    {"uart", cli_uart, 0},
    {"lreq", GROUP("lreq"), 0},
    {"lu_cache", GROUP("lu_cache"), 0},
    {"power", GROUP("power"), 0},
    {"ris", GROUP("ris"), 0},
    {"drive", GROUP("drive"), 0},
    {"phy", GROUP("phy"), 0},
    {"local_nvram", GROUP("local_nvram"), unlisted},
    {"ctrlr", GROUP("ctrlr"), 0},
    {"sensor", GROUP("sensor"), 0},
    {"hw", GROUP("hw"), unlisted},
    {"services", GROUP("services"), 0},
    {"resource", GROUP("resource"), 0},
    {"bkgnd", GROUP("bkgnd"), 0},
    {"pci", GROUP("pci"), 0},
    {"cache", GROUP("cache"), 0},
    {"pbsi", GROUP("pbsi"), 0},
    {"mctp", GROUP("mctp"), unlisted},
    {"mancab", cli_mancab, whole_line},
    {"postmsg", GROUP("postmsg"), 0},
};
static_assert(std::size(cli_command_table) == 40);

#undef GROUP

void cli_help(uint32_t, char**) {
  debug_printf(0, "Available commands are:\n");
  uint32_t listed = 0;
  for (const command_row& row : cli_command_table) {
    if (row.flags & unlisted) continue;
    ++listed;
    const bool ends_line = listed % 4 == 0 || &row == std::end(cli_command_table) - 1;
    debug_printf(0, "%-18s%s", row.name, ends_line ? "\n" : ", ");
  }
  debug_printf(0, "\n");
  debug_printf(0, "Hints:\n");
  debug_printf(0, "   ! prefix forces execution in Heartbeat context (otherwise bkgnd).\n");
  debug_printf(0, "   Hit any key during lengthy serial output to abort.\n");
}

}  // namespace

void cli_run_command(uint32_t count, char** words) {
  for (const command_row& row : cli_command_table) {
    if (strcmp(row.name, words[0]) != 0) continue;
    if (!row.handler) {
      log_alert("CLI handler table error: NULL callback\n");
      return;
    }
    if (row.flags & whole_line) return row.handler(count, words);
    return row.handler(count - 1, count > 1 ? words + 1 : nullptr);
  }
  debug_printf(0, "   Unknown CLI command, %s\n", words[0]);
}
