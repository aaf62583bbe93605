#include "hal_ostrel/hw/pci_link.h"

#include "hal_ostrel/hw/pci_info.h"
#include "src/cli/command_groups.h"
#include "src/cli/print/debug_print.h"

uint32_t pci_bandwidth;

namespace {

struct pci_generation {
  uint32_t link;  // MT/s
  uint32_t raw;   // MB/s of a lane
  uint32_t data_mib;
  const char* row;
};

constexpr pci_generation generations[] = {
    {2500, 250, 190, "1   | %11u | %10u | %12u | %11u\n"},
    {5000, 500, 380, "2   | %11u | %10u | %12u | %11u\n"},
    {8000, 985, 750, "3   | %11u | %10u | %12u | %11u\n"},
    {16000, 1970, 1500, "4   | %11u | %10u | %12u | %11u\n"},
};

constexpr uint32_t shown_generations = 3;  // a link of the fourth is shown as unknown

// What a lane carries besides the protocol's own bytes, in whole steps of 10 MB/s.
constexpr uint32_t lane_data(uint32_t raw) { return 10 * ((raw * 4 / 5 + 5) / 10); }

void cli_pci_show(uint32_t, char**) {
  pci_config_info info;
  hal_get_pci_info(&info);
  pci_show_link(info.revision, info.express.link_status >> 4 & 0x3F, info.express.link_status & 0xF,
                info.link_status2 & 1);
}

void cli_pci_show_speed_table(uint32_t, char**) {
  debug_printf(0, "Gen | Link (MT/s) | Raw (MB/s) | Data (MiB/s) | Data (MB/s)\n");
  debug_printf(0, "-----------------------------------------------------------\n");
  for (const pci_generation& row : generations)
    debug_printf(0, row.row, row.link, row.raw, row.data_mib, lane_data(row.raw));
}

}  // namespace

void pci_show_link(uint32_t revision, uint32_t lanes, uint32_t speed, uint32_t de_emphasis) {
  debug_printf(0, "PCI dev rev=%x ln=%u rate=", revision & 0xFF, lanes);
  uint32_t link = 0;
  uint32_t raw = 0;
  if (speed >= 1 && speed <= shown_generations) {
    link = generations[speed - 1].link;
    raw = generations[speed - 1].raw;
  } else {
    debug_printf(0, "unknown (%u) ", speed);
  }
  debug_printf(0, "%u.%uGT/s(%uMB/s) ", link / 1000, link % 1000, lanes * raw);
  debug_printf(0, de_emphasis ? "de-emp=-3.5dB\n" : "de-emp=-6.0dB\n");
  pci_bandwidth = lanes * lane_data(raw);
  debug_printf(0, "PCI bandwidth (MB/s) = %d\n", pci_bandwidth);
}

void pci_show_link_if_changed() {
  static uint32_t shown;  // only device discovery calls
  pci_config_info info;
  hal_get_pci_info(&info);
  const uint32_t link = (info.express.link_status & 0x3FFu) << 1 | (info.link_status2 & 1u);
  if (link == shown) return;
  shown = link;
  cli_pci_show(0, nullptr);
}

void pci_cli_register() {
  cli_register_command("pci", nullptr, "show", cli_pci_show, "Show the PCI settings");
  cli_register_command("pci", nullptr, "show_speed_table", cli_pci_show_speed_table,
                       "Show a table of the PCIe speeds");
}
