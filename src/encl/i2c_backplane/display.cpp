// What the debug line shows of backplanes. Declared in backplanes.h.
#include <algorithm>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/hw/board/board.h"

namespace {

// What the record tells of SAS links; of a record without it 6 Gbit/s is taken.
uint8_t sas_rate_of(const bp_data& backplane) {
  const bool told =
      backplane.format == backplane_format_1 || backplane.format == backplane_format_2;
  return told ? backplane.record.supported_SAS_rate : uint8_t{0};
}

const char* rate_name(uint8_t rate) {
  constexpr const char* names[] = {"6G", "12G", "24G"};
  if (rate == sas_rate_none) return "Invalid";
  return rate < std::size(names) ? names[rate] : "Unknown";
}

void i2c_print_backplane_line(uint32_t index, const bp_data& backplane) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const backplane_record& record = backplane.record;
  if (box.dovrik_bp_inventory_head) debug_printf(0, "D%03u ", box.exp_dev_index[0]);
  debug_printf(0, "%.*s[%02u]:%.20s,0x%04X,RF=%u,v%u", 8, box.connector_name, index, record.name,
               backplane.id(), record.record_format, record.nvram_version);
  const uint8_t rate = sas_rate_of(backplane);
  if (rate != sas_rate_none) debug_printf(0, ",%s", rate_name(rate));
  debug_printf(0, ",%1u bays", described_bay_count(backplane));
  debug_printf(0, ",0x%02X", backplane.eeprom_addr);
  debug_printf(0, ",type: %s", backplane_type_name(record.type));
  debug_printf(0, ",%s\n", backplane.eeprom_valid ? "VALID" : "INVALID");
}

// An expander's copy, as if it had been read from the backplane itself.
bp_data as_backplane(uint32_t box, const backplane_inventory& copy) {
  bp_data backplane = {.box_index = static_cast<uint8_t>(box),
                       .eeprom_addr = copy.eeprom_address,
                       .eeprom_valid = 1,
                       .format = backplane_not_read,
                       .record = {}};
  static_assert(sizeof copy.record == sizeof backplane.record);
  memcpy(&backplane.record, copy.record, sizeof backplane.record);
  backplane.format = i2c_get_backplane_format(backplane);
  return backplane;
}

void print_port(uint8_t address, const bay_descriptor& port) {
  constexpr bay_descriptor nothing = {};
  if (memcmp(&port, &nothing, sizeof port) == 0) return;
  debug_printf(0, "  0x%02X port descriptor:\n", address);
  debug_printf(0, "    bays=%u, features=%02u\n", port.bay_count, port.host_feature_support);
  const auto& numbers = port.phy_to_bay_number;
  debug_printf(0, "    logical phy-to-bay numbering [0-3]: %u, %u, %u, %u\n", numbers[0],
               numbers[1], numbers[2], numbers[3]);
}

void i2c_print_box_backplane_info(uint32_t box, const bp_data& backplane) {
  const backplane_record& record = backplane.record;
  debug_printf(0, "Box %u Backplane Info: addr: %02X, format: %u, valid: %s\n", box,
               backplane.eeprom_addr, backplane.format, backplane.eeprom_valid ? "true" : "false");
  debug_printf(0, " record_type: %02X, nvram_version: %02X, bp_type: %02X\n", record.record_format,
               record.nvram_version, record.type);
  debug_printf(0, " BP_ID: %04X, %.20s\n", record.id(), record.name);
  const uint8_t rate = sas_rate_of(backplane);
  debug_printf(0, " server generation: %02X, SAS speed: %02X %s\n", record.server_generation, rate,
               rate_name(rate));
  debug_printf(0, " total bay count: %u\n", record.total_sas_bay_count);
  const bool has_counts =
      backplane.format == backplane_format_1 || backplane.format == backplane_format_2;
  if (has_counts && rate != sas_rate_none) {
    debug_printf(0, " SAS bay info (legacy):\n");
    debug_printf(0, "    0xA0 bay count: %u\n", record.sas_port_bay_1_4_bay_count);
    debug_printf(0, "    0xA2 bay count: %u\n", record.sas_port_bay_5_8_bay_count);
  }
  if (backplane.format == backplane_format_2) {
    print_port(backplane_eeprom_a, record.descriptors[0]);
    print_port(backplane_eeprom_b, record.descriptors[1]);
  }
  debug_printf(0, " \n");
}

}  // namespace

void i2c_print_backplanes() {
  if (hw_board.internal_connector_count == 0) return;
  stack_lock_guard lock;
  const without_time_prefix aligned;
  const uint32_t connected = get_backplane_presence_map();
  bool any = false;
  for (uint32_t box = 0; box < backplane_limit; box++) {
    const bp_data* const backplane = backplane_of_box(box);
    if (!backplane || !(connected >> box & 1) || backplane->eeprom_addr == no_i2c_address) continue;
    if (!std::exchange(any, true)) debug_printf(0, "\n***** Direct-Attach I2C Backplanes *****\n");
    i2c_print_backplane_line(box, *backplane);
  }
  any = false;
  for (uint32_t box = 0; box < box_count; box++) {
    if (!sas_enclosure[box].present) continue;
    for (const backplane_inventory* copy = sas_enclosure[box].dovrik_bp_inventory_head; copy;
         copy = copy->next) {
      if (!std::exchange(any, true))
        debug_printf(0, "\n***** Expander-Attach I2C Backplanes *****\n");
      i2c_print_backplane_line(box, as_backplane(box, *copy));
    }
  }
}

void display_bp_info(uint32_t box) {
  stack_lock_guard lock;
  bool any = false;
  for (uint32_t index = 0; index < box_count; index++) {
    if (box < every_backplane && index != box) continue;
    const uint32_t protocol = sas_enclosure[index].protocol;
    const bp_data* const backplane = backplane_of_box(index);
    if (!sas_enclosure[index].present || !backplane) continue;
    if (protocol != box_I2C && protocol != box_I2C_TARVO) continue;
    i2c_print_box_backplane_info(index, *backplane);
    any = true;
  }
  if (!any) debug_printf(0, "No valid I2C backplane(s) found. Box=0x%x\n", box);
}

void cli_show_bp_data(uint32_t, char**) {
  if (!bp_data_cache) {
    debug_printf(0, "bp_data_cache is NULL\n");
    return;
  }
  for (uint32_t i = 0; i < backplane_limit && !cli_abort_output; i++) {
    debug_printf(0, "%u:\n", i);
    cli_print_record(bp_data_cache[i]);
    if (bp_data_cache[i].eeprom_valid) cli_print_record(bp_data_cache[i].record, 1);
  }
}
