#include "hal_ostrel/i2c/i2c_dump.h"

#include <span>

#include "hal_ostrel/i2c/i2c_registers.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"

namespace {

// Names from bit 7 down; a null name is never shown.
using bit_names = const char* const[8];

constexpr bit_names status_bits = {"LOCAL_MASTER_ACT", "LOST_ARB", "STOP_EVENT",
                                   "ADDRESSED_SLAVE",  "ACK",      "READ",
                                   "START_CMD",        "BUS_BUSY"};
constexpr bit_names event_bits = {"BUS_TO",         "MAX_CYC_TO",     "PROT_ERR",
                                  "MASTER_EVT",     "SNOOP_DATA_EVT", "SNOOP_CMD_EVT",
                                  "SLAVE_DATA_EVT", "SLAVE_CMD_EVT"};
constexpr bit_names master_command_bits = {"EVNT_CLR", nullptr, nullptr, "EVNT_MASK",
                                           "ACK_EN",   "READ",  "STOP",  "START"};
constexpr bit_names slave_command_bits = {"SNP_EVT",       "SNP_EVT",      "SNP_EVT_MASK",
                                          "SLV_EVT_MASK",  "SLV_ACK_EN",   "STOP_EVT",
                                          "SNP_EVT_STALL", "SLV_EVT_STALL"};
constexpr bit_names manual_bits = {nullptr, nullptr, nullptr,    nullptr,
                                   nullptr, nullptr, "SDA_HIGH", "SCL_HIGH"};
constexpr bit_names bte_master_bits = {"READ",     nullptr, nullptr,    "CHN_EVT",
                                       "NACK_EVT", "ERROR", "CPLT_EVT", "BUSY"};
constexpr bit_names bte_slave_bits = {"READ",           nullptr, nullptr,    "CHN_EVT",
                                      "RD_PRELOAD_EVT", "ERROR", "CPLT_EVT", "BUSY"};

constexpr uint8_t slave_command_event = 0x01;
constexpr uint8_t slave_data_event = 0x02;

void print_bits(const char* format, uint8_t value, const bit_names& names) {
  debug_printf(0, format, value);
  for (uint32_t i = 0; i < 8; i++)
    if (names[i] && value & 0x80 >> i) debug_printf(0, "%s | ", names[i]);
  debug_printf(0, "\n");
}

}  // namespace

void i2c_dump_registers() {
  const uint8_t events = engine_read(engine_events);
  debug_printf(0, "I2C Registers Now:\n");
  print_bits("0x00: Status =0x%02X: ", engine_read(engine_status), status_bits);
  print_bits("0x01: Evt/Err=0x%02X: ", events, event_bits);
  if (events & slave_command_event)
    debug_printf(0, "0x06: SlaveCmd=0x%02X\n", engine_read(engine_slave_command));
  if (events & slave_data_event)
    debug_printf(0, "0x07: SlvData=0x%02X\n", engine_read(engine_slave_data));
  print_bits("0x04: MstCmd =0x%02X: ", engine_read(engine_command), master_command_bits);
  print_bits("0x06: SlvCmd =0x%02X: ", engine_read(engine_slave_command), slave_command_bits);
  print_bits("0x08: ManCtrl=0x%x: ", engine_read(engine_manual), manual_bits);
  if (hal_adapter.bte_read_enabled || hal_adapter.bte_write_enabled) {
    print_bits("0x20: BTEMstStat=0x%x: ", bte_read(bte_master_status), bte_master_bits);
    print_bits("0x28: BTESlvStat=0x%x: ", bte_read(bte_slave_status), bte_slave_bits);
  }
}

void i2c_dump_bte() {
  debug_printf(0, "BTE Mst=0x%02X Slv=%02X\n", bte_read(bte_master_status),
               bte_read(bte_slave_status));
  uint8_t registers[engine_register_count];
  for (uint32_t i = 0; i < engine_register_count; i++)
    registers[i] = register_read8(hal_adapter.engine_regs + i);
  cli_hex_dump(registers, sizeof registers, dump_offset);
}
