// The debug commands of the group "ctrlr", and the displays of connector modes. Declared in
// connector_mode.h.
#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "src/base/byte_order.h"
#include "src/cli/command_groups.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/connector_mode.h"
#include "src/hw/board/board.h"

namespace {

// What the platform's makers allow, as the bootstrap NVRAM has it.
struct mode_restrictions {
  uint8_t header[bootstrap_header_size];
  struct row {
    le32 logical_phy_map;
    uint8_t supported_modes;
  } rows[connector_limit];
  uint8_t padding[5];  // an entry is whole words, and may end with a part of a row
};
static_assert(sizeof(mode_restrictions::row) == 5);

// The number of rows; 0 when there is no usable entry.
uint32_t connector_mode_read_restrictions(mode_restrictions& restrictions) {
  uint32_t size;
  if (bootstrap_find_entry(bootstrap_connector_modes, &size) < 0 || size < bootstrap_header_size)
    return 0;
  const uint32_t count = (size - bootstrap_header_size) / sizeof(mode_restrictions::row);
  if (count > connector_count()) return 0;
  return bootstrap_read_entry(&restrictions, size, bootstrap_connector_modes) < 0 ? 0 : count;
}

void connector_mode_print_connector(uint32_t index, connector_display what) {
  const board_connector* const record = board_get_connector_by_index(index);
  if (!record) return;
  debug_printf(0, "   C%02u (%.*s)= %5s", index, sizeof record->name, record->name,
               connector_mode_name(connector_mode_of(index)));
  if (what.detail) {
    debug_printf(0, ", default= %5s, %s, boot=%u, config_flags[0]=0x%02x",
                 connector_mode_name(record->default_mode),
                 index < hw_board.internal_connector_count ? "internal" : "external",
                 is_boot_connector(index), connector_flags[index] & 0xFF);
  }
  debug_printf(0, "\n");
  if (!what.supported) return;
  debug_printf(0, "      Allowed= ");
  for (uint32_t mode = 0; mode < 8; mode++) {
    if (connector_supported_modes[index] >> mode & 1)
      debug_printf(0, " %5s,", connector_mode_name(mode));
  }
  debug_printf(0, "\n");
}

void connector_mode_print_options() {
  debug_printf(0, "  Connector Modes Options:\n");
  for (uint32_t mode = 0; mode < connector_mode_none; mode++) {
    debug_printf(0, "  %d) %s\n", mode, connector_mode_name(mode));
  }
}

bool parse_mode(const char* text, uint8_t& mode) {
  const uint64_t number = cli_parse_number(text);
  mode = static_cast<uint8_t>(number);
  if (number < connector_mode_none) return true;
  debug_printf(0, "%u is not a valid connector mode\n", number);
  connector_mode_print_options();
  return false;
}

void print_set_connector_usage() {
  debug_printf(0,
               "  Usage: ctrlr set_connector <connector> <mode> [connector] [mode] (as many "
               "connector and mode pairs as needed)\n");
  debug_printf(0, "  Usage: ctrlr set_connector all <mode>\n");
  debug_printf(0, "\n");
  connector_mode_print_options();
  debug_printf(0, "\n");
  connector_mode_print({});
}

void cli_ctrlr_set_connector(uint32_t argc, char** argv) {
  if (argc < 2 || argc % 2) return print_set_connector_usage();
  const bool all = strcmp(argv[0], "all") == 0;
  if (!cli_are_numbers(argc - all, argv + all)) return print_set_connector_usage();
  local_nvram_ctrlr_mode modes = local_nvram_image.ctrlr_mode;
  if (all) {
    uint8_t mode;
    if (!parse_mode(argv[1], mode)) return;
    std::ranges::fill(modes.connector_mode, mode);
    return connector_mode_apply(modes, mode_change::by_console);
  }
  for (uint32_t i = 0; i < argc; i += 2) {
    const uint64_t connector = cli_parse_number(argv[i]);
    if (connector >= connector_count()) {
      log_error("C%02u is not physically present\n", connector);
      return;
    }
    if (!parse_mode(argv[i + 1], modes.connector_mode[connector])) return;
  }
  connector_mode_apply(modes, mode_change::by_console);
}

constexpr cli_cmd_entry commands[] = {
    {"ctrlr", nullptr, "show_mode", show_ctrlr_mode,
     "Show Controller and Connector modes (add \"detail\" and/or \"supported\" for mode info)"},
    {"ctrlr", nullptr, "show_options", [](uint32_t, char**) { connector_mode_print_options(); },
     "Show Connector mode options"},
    {"ctrlr", nullptr, "set_connector", cli_ctrlr_set_connector, "Set Connector modes"},
    {"ctrlr", nullptr, "clear_mode_restrictions", [](uint32_t, char**) {},
     "Clear the marketing restrictions on modes"},
};

}  // namespace

void ctrlr_mode_cli_init() { cli_register_commands(commands); }

void show_ctrlr_mode(uint32_t argc, char** argv) {
  connector_display what = {};
  if (cli_parse_params_usage(argc, argv, what, "ctrlr show_mode", false) == 0)
    connector_mode_print(what);
}

void connector_mode_print(connector_display what) {
  debug_printf(0, "  Controller Mode=%s%s%s\n", connector_mode_name(controller_mode()),
               in_switch_mode() ? ", SSP Initiator" : "",
               in_hd_cert_mode() ? ", KRV HD Cert Mode" : "");
  if (what.detail) {
    debug_printf(0, "  Global Default Connector Mode=%s\n",
                 connector_mode_name(hw_board.default_connector_mode));
  }
  debug_printf(0, "  Connector Modes:\n");
  for (uint32_t index = 0; index < connector_count(); index++)
    connector_mode_print_connector(index, what);
  debug_printf(0, "\n");
}

void connector_mode_print_restrictions() {
  mode_restrictions restrictions;
  const uint32_t count = connector_mode_read_restrictions(restrictions);
  if (!count) return;
  debug_printf(0, "  Connector Mode Marketing Restrictions:\n");
  debug_printf(0, "    num_connectors:%u\n", count);
  for (uint32_t i = 0; i < count; i++) {
    debug_printf(0, "    C%02u\n", i);
    debug_printf(0, "      logical phy map:0x%08x\n",
                 uint32_t{restrictions.rows[i].logical_phy_map});
    debug_printf(0, "      supported mode bitmap:0x%02x\n", restrictions.rows[i].supported_modes);
  }
}
