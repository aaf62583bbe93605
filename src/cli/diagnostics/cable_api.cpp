// The managed cables and their logic device, for a host's diagnostics program.
#include <algorithm>

#include "hal_ostrel/hw/hal_api.h"
#include "project_ostrel/locks.h"
#include "src/cli/diagnostics/requests.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/encl/common/managed_cables.h"
#include "src/hw/board/board.h"

namespace {

enum cable_function : uint8_t {
  read_registers = 0,
  toggle_registers = 1,
  reset_cables = 2,
  read_status = 0xFE,
  read_revision = 0xFF,
};
enum cable_outcome : uint8_t { cable_no_error = 0, cable_bad_parameter = 1, cable_i2c_error = 2 };
constexpr uint16_t all_of_them = 0xFFFF;

uint8_t diags_mancab_status;  // cable_outcome; only the PARSE task writes it

const char* outcome_name(const void* outcome, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {{"No Error", cable_no_error},
                                       {"Param Out of Bounds", cable_bad_parameter},
                                       {"I2C Error", cable_i2c_error}};
  return cli_value_name(names, outcome, size, "Undefined");
}

struct cable_registers {
  uint8_t type_map;
  uint8_t present_map;
  uint8_t interrupt_map;
  uint8_t vact_en_map;
  uint8_t mancab_interrupt;
  uint8_t reserved[11];
};
static_assert(sizeof(cable_registers) == 16);

}  // namespace

FIELD_TABLE(cable_registers, FIELD(type_map), FIELD(present_map), FIELD(interrupt_map),
            FIELD(vact_en_map), FIELD(mancab_interrupt));
NAMED_FIELD_TABLE(cable_request_table, diags_cdb, FIELD(opcode), FIELD(param1), FIELD(param2),
                  FIELD(DiagCall), FIELD_AS(api, "MC_Api"), FIELD(function), FIELD(param3));

namespace {

// The kinds of the registers, in the order of cable_registers. One that can't be read counts as 0.
constexpr uint32_t register_kinds[] = {0, 4, 8, 12};

void invert_register(uint32_t kind) {
  mancab_write_register(kind, static_cast<uint8_t>(~mancab_read_register(kind)));
}

handler_result diags_mancab_read_registers(lreq_struct& request, const diags_cdb& cdb) {
  constexpr uint32_t interrupt_pin = 18;
  if (!cdb.reads()) return refuse_field(request);
  debug_printf(0, "DIAGS: reading Managed Cable CPLD registers\n");
  cable_registers registers = {};
  uint8_t* const maps[] = {&registers.type_map, &registers.present_map, &registers.interrupt_map,
                           &registers.vact_en_map};
  for (uint32_t i = 0; i < std::size(maps); i++) *maps[i] = mancab_read_register(register_kinds[i]);
  registers.mancab_interrupt = hal_gpio_read(interrupt_pin) > 0;
  diags_mancab_status = cable_no_error;
  return reply(request, registers);
}

handler_result diags_mancab_toggle_registers(lreq_struct& request, const diags_cdb& cdb) {
  constexpr uint32_t last_selector = 16, kinds = 0x0C;
  debug_printf(0, "DIAGS: toggle Managed Cable CPLD register(s): 0x%04X\n", uint32_t{cdb.param1});
  diags_mancab_status = cable_no_error;
  const uint32_t selector = cdb.param1 & 0xFF;
  if (cdb.param1 == all_of_them) {
    for (const uint32_t kind : register_kinds) invert_register(kind);
  } else if (selector <= last_selector) {
    invert_register(cdb.param1 & kinds);
  } else {
    diags_mancab_status = cable_bad_parameter;
    return refuse_field(request);
  }
  return good(request);
}

void read_cable_again(uint32_t connector) {
  if (!mancab_read_cable_data(connector)) diags_mancab_status = cable_i2c_error;
}

handler_result reset_cable(lreq_struct& request, const diags_cdb& cdb) {
  debug_printf(0, "DIAGS: reset Managed Cable : 0x%04X\n", uint32_t{cdb.param1});
  diags_mancab_status = cable_no_error;
  const uint32_t connectors = hw_board.external_connector_count;
  const uint32_t wanted = cdb.param1 & 0xFF;
  if (cdb.param1 != all_of_them && wanted >= connectors) {
    diags_mancab_status = cable_bad_parameter;
    return refuse_field(request);
  }
  sleep_ticks(2);
  if (cdb.param1 != all_of_them) {
    read_cable_again(wanted);
  } else {
    for (uint32_t connector = 0; connector < connectors; connector++) read_cable_again(connector);
  }
  return good(request);
}

}  // namespace

handler_result diags_mancab_api(lreq_struct& request) {
  constexpr uint8_t revision = 1;
  const diags_cdb cdb = diags_cdb_of(request);
  switch (cdb.function) {
    case read_registers:
      return diags_mancab_read_registers(request, cdb);
    case toggle_registers:
      return diags_mancab_toggle_registers(request, cdb);
    case reset_cables:
      return reset_cable(request, cdb);
    case read_status:
      return reply(request, std::exchange(diags_mancab_status, uint8_t{cable_no_error}));
    case read_revision:
      diags_mancab_status = cable_no_error;
      return reply(request, revision);
    default:
      debug_printf(0, "Invalid Managed Cable API function: 0x%02X\n", cdb.function);
      return refuse_field(request);
  }
}

void diags_mancab_print_request(const diags_cdb& cdb, const void* data, uint32_t size) {
  cli_print_record(&cdb, sizeof cdb, cable_request_table::rows, 0, false);
  debug_printf(0, "Error Status = %u - %s\n", diags_mancab_status,
               outcome_name(&diags_mancab_status, sizeof diags_mancab_status, 0));
  if (cdb.function == read_registers) {
    cli_print_record(data, size, field_table<cable_registers>::rows, 0, false);
  } else {
    cli_hex_dump(data, std::min<uint32_t>(size, 16), dump_offset);
  }
}
