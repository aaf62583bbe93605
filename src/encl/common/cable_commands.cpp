// The debug command "mancab". Declared in managed_cables.h.
#include <optional>
#include <string_view>

#include "hal_ostrel/hw/hal_api.h"
#include "project_ostrel/locks.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/encl/common/managed_cables.h"
#include "src/event/event_log.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// Maps of the external connectors. Both belong to the task that serves the cables' interrupt,
// which this build doesn't have: nobody finds a cable, and nobody waits for the event.
constexpr uint8_t cable_install_map = 0;
uint8_t cable_debug_mask;  // connectors that are to look empty; guarded by the stack lock

void signal_cable_interrupt() { OS_event_flags_set(&IoPathVars.parse_events, event_bh, event_set); }

void print_usage() {
  debug_printf(0, "invalid managed cable command\n");
  for (const char* line :
       {"intr_status", "dump_data conn=<conn #>", "host_event conn=<conn #> detail=<detail code>",
        "add_cable conn=<conn #>", "remove_cable conn=<conn #>",
        "set_state conn=<conn #> state=<new state bitmap>", "trigger_isr", "show_conn_map"}) {
    debug_printf(0, "   Usage:  mancab %s\n", line);
  }
}

// The number behind `name=`; none when the word doesn't begin so, or it is no number.
std::optional<uint32_t> value_of(std::string_view name, const char* word) {
  if (!std::string_view(word).starts_with(name)) return {};
  const std::optional<uint64_t> number = cli_try_parse_number(word + name.size());
  if (!number || *number > UINT32_MAX) return {};
  return static_cast<uint32_t>(*number);
}

// Says what is wrong with the argument when there is no such connector.
std::optional<uint32_t> connector_in(const char* word, const char* complaint) {
  const std::optional<uint32_t> connector = value_of("conn=", word);
  if (!connector) {
    debug_printf(0, "   invalid argument\n");
  } else if (*connector >= hw_board.external_connector_count) {
    debug_printf(0, complaint, *connector);
  } else {
    return connector;
  }
  return {};
}

void show_interrupt_status(const char* error) {
  const int32_t level = hal_gpio_read(gpio_managed_cable_interrupt);
  if (level < 0) {
    debug_printf(0, "%s", error);
  } else {
    debug_printf(0, "  Cable interrupt status: %u\n", level);
  }
}

void dump_pages(const managed_cable& cable) {
  cli_hex_dump(cable.pages().data(), static_cast<uint32_t>(cable.pages().size()), dump_offset);
}

void dump_all() {
  debug_printf(0, "Cable install map : 0x%X      Cable dbg mask    : 0x%X\n", cable_install_map,
               cable_debug_mask);
  show_interrupt_status("  GPIO read error\n");
  for (uint32_t i = 0; i < hw_board.external_connector_count; i++) {
    const managed_cable& cable = mancab_cable_record[i];
    const char* const name = hw_board.external_connector[i].name;
    if (cable.cable_state == 0) {
      debug_printf(0, "%.*s cable is not present\n", 8, name);
    } else if (cable.cable_state >= cable_unreadable) {
      debug_printf(0, "%.*s cable is failed, state=0x%08X\n", 8, name, cable.cable_state);
    } else {
      debug_printf(0, "%.*s cable data: state=0x%08X\n", 8, name, cable.cable_state);
      dump_pages(cable);
    }
  }
}

void dump_data(uint32_t argc, char** argv) {
  if (argc != 1) return dump_all();
  const auto connector = connector_in(argv[0], "   invalid conn given (%u)\n");
  if (!connector) return;
  const managed_cable& cable = mancab_cable_record[*connector];
  if (cable.cable_state) return dump_pages(cable);
  debug_printf(0, "   cable is not present\n");
}

void mask_connector(uint32_t argc, char** argv, bool removed) {
  if (argc == 0) return print_usage();
  const auto connector = connector_in(argv[0], "   invalid connector given (%u)\n");
  if (!connector) return;
  const auto bit = static_cast<uint8_t>(1 << *connector);
  if (((cable_debug_mask & bit) != 0) == removed) {
    debug_printf(0,
                 removed ? "Ignoring command: connector %u already disabled\n"
                         : "Ignoring command: connector %u is not disabled\n",
                 *connector);
    return;
  }
  cable_debug_mask ^= bit;
  signal_cable_interrupt();
}

void set_state(uint32_t argc, char** argv) {
  if (argc < 2) return print_usage();
  const auto connector = connector_in(argv[0], "   invalid connector given (%u)\n");
  if (!connector) return;
  if (const auto state = value_of("state=", argv[1])) {
    mancab_cable_record[*connector].cable_state = *state;
  } else {
    debug_printf(0, "   no cable state specified.\n");
  }
}

void host_event(uint32_t argc, char** argv) {
  if (argc < 2) return print_usage();
  const auto connector = value_of("conn=", argv[0]);
  const auto detail = value_of("detail=", argv[1]);
  if (!connector || *connector >= hw_board.external_connector_count || !detail ||
      *detail > UINT16_MAX) {
    debug_printf(0, "   invalid arguments\n");
    return;
  }
  _log_event(event_of_cable(static_cast<uint16_t>(*detail)), {*connector});
}

void show_connectors() {
  debug_printf(0, "ConnectorIndex   ConnectorName\n");
  for (uint32_t i = 0; i < hw_board.external_connector_count; i++)
    debug_printf(0, "  %u           %.*s\n", i, 8, hw_board.external_connector[i].name);
}

}  // namespace

void cli_mancab(uint32_t argc, char** argv) {
  const std::string_view command = argc > 1 ? argv[1] : "";
  argc = argc > 2 ? argc - 2 : 0;
  argv += 2;
  stack_lock_guard lock;
  if (command == "dump_data") return dump_data(argc, argv);
  if (command == "add_cable") return mask_connector(argc, argv, false);
  if (command == "remove_cable") return mask_connector(argc, argv, true);
  if (command == "set_state") return set_state(argc, argv);
  if (command == "trigger_isr") return signal_cable_interrupt();
  if (command == "host_event") return host_event(argc, argv);
  if (command == "intr_status") return show_interrupt_status("  GPIO Read error\n");
  if (command == "show_conn_map") return show_connectors();
  print_usage();
}
