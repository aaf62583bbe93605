/*
 * Puts the I2C layer on a simulated logic device whose bus 1 holds the local and the bootstrap
 * EEPROM. A test may call build() for another platform, then attaches devices and sets faults, and
 * finally calls start(), which describes the host to the hardware layer and runs its
 * initialization. build() and start() share how_: one picks the interrupt handler by it, the other
 * the start option for polling. The adapter state is global, so the destructor stops and clears it
 * for the next test.
 */
#include "tests/unit/i2c/i2c_fixture.h"

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/hal_interrupts.h"
#include "hal_ostrel/i2c/i2c_start.h"
#include "host/hardware/bootstrap_nvram.h"
#include "src/hw/board/board_definitions.h"
#include "src/hw/board/board_id.h"

using host::logic_device_kind;

namespace {

// At namespace scope because the lambda that hands it to the hardware layer captures nothing.
host_adapter_table table_of_host;

std::vector<uint8_t> bootstrap_contents(bool fet_switch) {
  return host::bootstrap_nvram(host::standard_bootstrap_entries(fet_switch));
}

}  // namespace

I2cTest::I2cTest(const host::machine_options& options)
    : MachineTest(options), boot({}, bootstrap_contents(false)) {
  build({});
}

I2cTest::~I2cTest() {
  // Tasks may still wait for a faulty bus, so it is healed before they are joined, and they are
  // joined before the adapter they use is stopped.
  device->heal();
  machine.join_spawned();
  // Null when the test never started the hardware layer or has already stopped it.
  if (hal_adapter.operations.stop) hal_adapter.operations.stop(hal_adapter);
  hal_adapter = {};
  hal_i2c.made = false;
}

void I2cTest::build(const platform& wanted) {
  device = std::make_unique<host::logic_device>(wanted.device);
  device->bus(1).attach(0xA4, local);
  device->bus(1).attach(0xAC, boot);
  // The EEPROMs outlive the logic device, so the bootstrap contents are rewritten to match the new
  // kind.
  boot.overwrite(0, bootstrap_contents(wanted.device == logic_device_kind::qvd4_fet));
  how_ = wanted.how;
  const auto interrupt = how_ == completion::msix ? hal_msix_interrupt : hal_line_interrupt;
  device->on_interrupt = [interrupt] { interrupt(nullptr, 0, 0, 0); };
}

void I2cTest::start() {
  const bool is_qvd5 = device->kind() == logic_device_kind::qvd5;
  table_of_host = {};
  table_of_host.adapter_count = 1;
  table_of_host.board_value = is_qvd5 ? board_qvd5 : board_qvd4;
  // The board value holds the vendor in its low half and the subsystem in its high half:
  // 0x05d04b52 gives 0x4b52 and 0x05d0.
  table_of_host.adapter.pci.subsystem_vendor_id = table_of_host.board_value & 0xFFFF;
  table_of_host.adapter.pci.subsystem_id = table_of_host.board_value >> 16;
  table_of_host.logic_device_registers = reinterpret_cast<uintptr_t>(device->registers());
  if (how_ == completion::polled) table_of_host.host_start_option_flags = start_option_crash;
  table_of_host.secondary_count = 1;
  table_of_host.secondary[0].board_id = is_qvd5 ? board_8_6_split_a : board_8_0_split;
  host_service_table.HOST_get_adapter_table = [](host_adapter_table* table) -> uint32_t {
    *table = table_of_host;
    return 0;
  };
  HAL_API_Init();
  board_define();
  HAL_API_I2C_Init();
}

nvram_device_descriptor eeprom_at(uint8_t bus, uint8_t address) {
  nvram_device_descriptor device = {};
  device.kind = nvram_device_eeprom;
  device.bus = bus;
  device.address = address;
  device.offset_width = 2;
  device.addressable_size = 8192;
  device.page_size = 32;
  return device;
}

std::vector<uint8_t> pattern(size_t length, uint8_t seed) {
  std::vector<uint8_t> bytes(length);
  // i * 7 repeats every 256 bytes; i / 256 shifts each such block by one. With seed 1, byte 0 is 1
  // and byte 256 is 2.
  for (size_t i = 0; i < length; i++) bytes[i] = static_cast<uint8_t>(seed + i * 7 + i / 256);
  return bytes;
}
