// The displays of the debug commands of the group "phy". Declared in settings.h.
#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/phy/settings.h"
#include "src/encl/common/locations.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"
#include "src/resource/memory.h"

// The bootstrap NVRAM's table of analog settings is a version byte and sub-tables: each a header,
// and a record for all phys or one for each.
struct phy_sub_table_header {
  uint8_t dword_len;
  uint8_t analog_setting_index;
  uint8_t starting_phy_index;
  uint8_t reserved;
};
FIELD_TABLE(phy_sub_table_header, FIELD(dword_len),
            FIELD(analog_setting_index).suffix(cli_fmt_phy_setting), FIELD(starting_phy_index));

struct phy_analog_settings {
  uint8_t sas_pre_cursor_12G, sas_amplitue_12G, sas_post_cursor_12G, sas_impedance_12G;
  uint8_t sas_pre_cursor_6G, sas_amplitue_6G, sas_post_cursor_6G, sas_impedance_6G;
  uint8_t sas_pre_cursor_3G, sas_amplitue_3G, sas_post_cursor_3G, sas_impedance_3G;
  uint8_t sas_pre_cursor_1_5G, sas_amplitue_1_5G, sas_post_cursor_1_5G, sas_impedance_1_5G;
  // Only in the sub-table of the internal connectors.
  uint8_t sata_pre_cursor_6G, sata_amplitue_6G, sata_post_cursor_6G, sata_impedance_6G;
  uint8_t sata_pre_cursor_3G, sata_amplitue_3G, sata_post_cursor_3G, sata_impedance_3G;
  uint8_t sata_pre_cursor_1_5G, sata_amplitue_1_5G, sata_post_cursor_1_5G, sata_impedance_1_5G;
};
static_assert(sizeof(phy_analog_settings) == 28);
#define ANALOG_FIELDS(protocol, rate) \
  FIELD(protocol##_pre_cursor_##rate), FIELD(protocol##_amplitue_##rate), \
      FIELD(protocol##_post_cursor_##rate), FIELD(protocol##_impedance_##rate)
#define SAS_ANALOG_FIELDS \
  ANALOG_FIELDS(sas, 12G), ANALOG_FIELDS(sas, 6G), ANALOG_FIELDS(sas, 3G), ANALOG_FIELDS(sas, 1_5G)
FIELD_TABLE(phy_analog_settings, SAS_ANALOG_FIELDS, ANALOG_FIELDS(sata, 6G),
            ANALOG_FIELDS(sata, 3G), ANALOG_FIELDS(sata, 1_5G));
NAMED_FIELD_TABLE(sas_analog_settings_table, phy_analog_settings, SAS_ANALOG_FIELDS);

namespace {

enum class phy_order : uint8_t { physical, logical };

bool has_reported_errors(uint32_t phy) {
  return phy < 32 && pal_roots[0].ErrorEventGeneratedMap >> phy & 1;
}

void phy_print_controller_rates(phy_order order) {
  constexpr uint32_t error_columns = 32;
  const bool physical = order == phy_order::physical;
  debug_printf(0, " Link Rates    : ");
  for (uint32_t i = 0; i < (physical ? controller_phy_limit : hw_board.number_of_phys); i++) {
    debug_printf(0, "%1X", phy_negotiated_rate(physical ? i : hw_board.phy_map[i]));
  }
  debug_printf(0, "\n Link Errors   : ");
  for (uint32_t i = 0; i < error_columns; i++) {
    const bool marked = (physical && has_reported_errors(i)) ||
                        (i < hw_board.number_of_phys && has_reported_errors(hw_board.phy_map[i]));
    debug_printf(0, marked ? "*" : " ");
  }
  debug_printf(0, "\n");
}

void print_expander(uint32_t expander) {
  static constexpr bit_name letters[] = {
      {"D", route_direct},  {"S", route_subtractive}, {"T", route_table},
      {"U", route_virtual}, {"V", route_vacant},      {"X", route_disabled},
  };
  const PAL_DEVICE_INFO& device = pal_device(expander);
  const PAL_EXP_INFO& block = expander_info(expander);
  const std::span rates(device.NegLinkRate, device.NumPhys);
  debug_printf(0, "D%03u Routing   : ", expander);
  for (const uint8_t route : std::span(block.PhyRouteAttr, device.NumPhys)) {
    debug_printf(0, "%s", cli_code_name(letters, &route, sizeof route, ""));
  }
  debug_printf(0, "\nLogical Rate   : ");
  for (const uint8_t rate : rates) debug_printf(0, "%1X", rate & link_rate_mask);
  debug_printf(0, "\nPhysical Rate  : ");
  for (const uint8_t rate : rates) debug_printf(0, "%1X", rate >> 4);
  debug_printf(0, "\n Link Errors   : ");
  for (uint32_t phy = 0; phy < device.NumPhys; phy++) {
    if (has_phy(block.ErrorPrintedMap, phy)) debug_printf(0, "*");
  }
  debug_printf(0, "\n");
}

void phy_print_expander_rates() {
  for (uint32_t index = last_management_device + 1; index-- > PALMGR.MgmtDevEndIndex;) {
    if (is_expander(index) && pal_device(index).DevPresStatus == 1) print_expander(index);
  }
  debug_printf(0, "\n");
}

void print_drives_with_errors() {
  debug_printf(0, "SAS device phy errors: ");
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    const PAL_DEVICE_INFO& device = pal_device(drive);
    if (device.DevPresStatus != 1 || !is_drive_type(device.DeviceType) ||
        drive_params[drive].non_disk_device_present) {
      continue;
    }
    for (const uint32_t path : present_paths(device)) {
      for (const uint32_t phys : device.Path[path].ErrorPrintedMap) {
        if (phys) debug_printf(0, "D%03u p%1u, ", drive, path);
      }
    }
  }
  debug_printf(0, "\n\n");
}

bool is_throttled(uint8_t phy) {
  const uint8_t rate = phy_negotiated_rate(phy);
  return rate & link_rate_negotiated && rate != PALMGR.PhyMaxAllowedLinkRate[phy];
}

void print_analog_index(const board_connector& connector, uint8_t setting, const char* name) {
  debug_printf(0, "  %02u,%4.*s,0x%02x %s\n", connector.index, sizeof connector.name,
               connector.name, setting, name);
}

void print_records(const phy_sub_table_header& header, std::span<const uint8_t> records) {
  const bool with_sata = header.analog_setting_index == phy_setting_internal;
  const uint32_t size =
      with_sata ? sizeof(phy_analog_settings) : offsetof(phy_analog_settings, sata_pre_cursor_6G);
  const field_desc* const fields =
      with_sata ? field_table<phy_analog_settings>::rows : sas_analog_settings_table::rows;
  const size_t count = records.size() / size;
  for (uint32_t i = 0; i < count; i++) {
    debug_printf(0, count == 1 ? "  Sub-Table For All Phys:\n" : "  Sub-Table For Phy %u:\n", i);
    cli_print_record(&records[i * size], size, fields, 1, false);
  }
}

void print_setting_table(std::span<const uint8_t> table) {
  constexpr size_t dumped_bytes = 8;
  debug_printf(0, "format_version = 0x%x\n", table[0]);
  for (auto rest = table.subspan(1); rest.size() >= sizeof(phy_sub_table_header);) {
    const auto header = from_bytes<phy_sub_table_header>(rest.data());
    const uint32_t size = header.dword_len * 4;
    if (size == 0) {
      debug_printf(0, "Invalid table size\n");
      cli_print_record(header);
      return cli_hex_dump(table.data(), static_cast<uint32_t>(std::min(table.size(), dumped_bytes)),
                          0);
    }
    debug_printf(0, "Sub-Table:\n");
    if (size > rest.size()) {
      debug_printf(0, "table is not large enough, table_size=%u, sub_table_size=%u\n", rest.size(),
                   size);
      return;
    }
    cli_print_record(header);
    print_records(header, rest.first(size).subspan(sizeof header));
    rest = rest.subspan(size);
  }
}

}  // namespace

void phy_show_info(uint32_t argc, char** argv) {
  const bool logical = argc == 1 && strcmp(argv[0], "logical") == 0;
  stack_lock_guard lock;
  debug_printf(
      0,
      "                 0         1         2         3         4         5         6         7\n");
  debug_printf(
      0, "%s Phy:    01234567890123456789012345678901234567890123456789012345678901234567890\n",
      logical ? "Logical " : "Physical");
  phy_print_controller_rates(logical ? phy_order::logical : phy_order::physical);
  phy_print_expander_rates();
  print_drives_with_errors();
}

void phy_show_throttling() {
  stack_lock_guard lock;
  const bool throttled = std::ranges::any_of(board_phys(), is_throttled);
  debug_printf(0, "Phy rates are %sthrottled\n", throttled ? "" : "not ");
  phy_print_controller_rates(phy_order::physical);
}

void phy_show_analog_indexes() {
  stack_lock_guard lock;
  debug_printf(0, "Conn,Name,Index\n");
  for (uint32_t i = 0; i < hw_board.internal_connector_count; i++) {
    print_analog_index(hw_board.internal_connector[i], phy_setting_internal, "internal");
  }
  for (uint32_t i = 0; i < hw_board.external_connector_count; i++) {
    const uint8_t setting = phy_setting_index_for_connector(connector_side::external, i);
    print_analog_index(hw_board.external_connector[i], setting, phy_setting_name(setting));
  }
  debug_printf(0, "\n");
}

void show_phy_settings_id_lengths_table() {
  const auto table = phy_settings_lengths_table;
  if (table.empty()) {
    debug_printf(0, "%s: invalid inputs\n", __func__);
    return;
  }
  debug_printf(0, "Phy settings ID lengths table (version 0x%02x):\n", table[0].version);
  debug_printf(0, "Start, End, Setting\n");
  for (const phy_setting_lengths& row : table) {
    debug_printf(0, "%5u,%4u,%8u\n", row.start, row.end, row.setting);
  }
}

void phy_show_setting_table() {
  uint32_t size;
  if (bootstrap_find_entry(bootstrap_phy_settings, &size) < 0 || size <= bootstrap_header_size) {
    debug_printf(0, "Table not found\n");
    return;
  }
  size -= bootstrap_header_size;
  auto* const table = static_cast<uint8_t*>(__mem_alloc(LPRAM, false, size));
  if (!table) return;
  if (bootstrap_read_entry_data(table, size, bootstrap_phy_settings) == bootstrap_ok) {
    print_setting_table({table, size});
  } else {
    debug_printf(0, "Failed to read table\n");
  }
  __mem_free(LPRAM, table);
}
