// The debug commands of the group "tarvo_test".
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/i2c_backplane/tarvo.h"
#include "src/encl/i2c_backplane/transfers.h"

namespace {

void cli_tarvo_show_regs(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "   Usage:  tarvo_test show_regs <box_index>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<1>(argv);
  if (!numbers) return;
  const uint32_t box = (*numbers)[0];
  if (box >= backplane_limit) {
    debug_printf(0, "\nInvalid box index. box_index = %d", box);
    return;
  }
  if (sas_enclosure[box].protocol != box_I2C_TARVO) {
    debug_printf(0, "\nInvaid box protocol. box protocol = %d", sas_enclosure[box].protocol);
    return;
  }
  const asked_by_user insistent;
  tarvo_registers registers;
  if (get_tarvo_pic_registers(box, registers)) {
    tarvo_print_registers(registers);
  } else {
    debug_printf(0, "\nError reading PIC.");
  }
}

void cli_tarvo_reg_write(uint32_t argc, char** argv) {
  if (argc < 3) {
    debug_printf(0, "   Usage:  tarvo_test reg_write <box index> <reg_offset> <value>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<3>(argv);
  if (!numbers) return;
  const auto [box, number, value] = *numbers;
  const asked_by_user insistent;
  const bool written = number <= UINT8_MAX && value <= UINT8_MAX &&
                       backplane_write_register(tarvo_address, box, static_cast<uint8_t>(number),
                                                static_cast<uint8_t>(value));
  if (!written) debug_printf(0, "   register write failed\n");
}

void cli_tarvo_show_buses(uint32_t, char**) {
  for (uint32_t group = 0; group < backplane_bus_count; group++) {
    debug_printf(0, "For signal group %d PIC bus number = %d\n", group, bp_i2c_bus_numbers[group]);
  }
}

constexpr cli_cmd_entry commands[] = {
    {"tarvo_test", nullptr, "show_regs", cli_tarvo_show_regs,
     "gets the register values from the specified Tarvo PIC"},
    {"tarvo_test", nullptr, "reg_write", cli_tarvo_reg_write,
     "writes data to specified i2c backplane device"},
    {"tarvo_test", nullptr, "show_tarvo_bus_numbers", cli_tarvo_show_buses,
     "displays the i2c bus numbers for all of the Tarvo PICs"},
    {"tarvo_test", nullptr, "reset_bus",
     [](uint32_t argc, char** argv) { cli_reset_backplane_bus("tarvo_test", argc, argv); },
     "Causes a reset to be asserted on the specified I2C bus"},
    {"tarvo_test", nullptr, "bp_info",
     [](uint32_t argc, char** argv) { cli_display_bp_info("tarvo_test", argc, argv); },
     "display_bp_info"},
};

}  // namespace

void tarvo_cli_register() { cli_register_commands(commands); }
