#include "hal_ostrel/i2c/i2c_scan.h"

#include <algorithm>

#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/i2c/i2c_discovery.h"
#include "hal_ostrel/i2c/i2c_engine.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/qvd.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"

namespace {

constexpr uint8_t first_address = 0x08;
constexpr uint8_t last_address = 0xEE;
constexpr int8_t every_selection = -2;

// Addresses that were found already, and so aren't devices behind a multiplexer.
struct address_list {
  static constexpr uint32_t room = 20;
  uint8_t address[room];
  uint32_t count = 0;

  void add(uint8_t each) {
    if (count < room) address[count++] = each;
  }
  bool has(uint8_t each) const {
    return std::find(address, address + count, each) != address + count;
  }
};

bool probe(i2c_device_entry& entry, const char* indentation) {
  if (!hal_i2c_answers(entry.address)) return false;
  entry.present = 1;
  debug_printf(0, "%s", indentation);
  hal_i2c_probe_print(entry);
  return true;
}

uint32_t scan_channel(uint8_t bus, const address_list& skipped) {
  uint32_t found = 0;
  for (uint32_t address = first_address; address <= last_address && i2c_engine_responds();
       address += 2) {
    if (skipped.has(address)) continue;
    i2c_device_entry entry = hal_i2c_scan_entry(bus, address);
    if (probe(entry, "    ")) found++;
  }
  return found;
}

uint32_t hal_i2c_scan_mux(uint8_t mux_address, uint8_t bus, const address_list& skipped) {
  const i2c_device_entry mux = i2c_mux_entry(mux_address, bus, i2c_bus_numbered);
  uint32_t total = 0;
  for (uint32_t channel = 1; channel <= 0x80 && hal_i2c_mux_select(mux, channel); channel <<= 1) {
    const uint32_t found = scan_channel(bus, skipped);
    if (found == 0) continue;
    total += found;
    debug_printf(0, "    --> %u more i2c devices discovered on mux=%x channel=0x%02x\n", found,
                 mux_address, channel);
    if (channel == 2 || channel == 8) debug_printf(0, "\n");
  }
  hal_i2c_mux_select(mux, 0);
  return total;
}

void scan_every_selection() {
  debug_printf(0, "\nScanning Bus with default GPO\n");
  uint32_t found = hal_i2c_scan_bus(i2c_no_bus, 0, 0);
  for (uint32_t selection = 0; selection <= 7; selection++) {
    qvd_select(hal_adapter, selection);
    debug_printf(0, "Scanning Bus with GPO %u:\n", selection);
    found += hal_i2c_scan_bus(selection, 0, 0);
  }
  qvd_select(hal_adapter, 0);
  debug_printf(0, "**%u total i2c devices were discovered on all GPO busses**\n\n", found);
}

}  // namespace

bool hal_i2c_answers(uint8_t address) {
  constexpr uint8_t needs_two_answers = 0x3C;
  return i2c_detect_device(address) && (address != needs_two_answers || i2c_detect_device(address));
}

uint32_t hal_i2c_scan_bus(uint8_t bus, uint8_t skip1, uint8_t skip2) {
  address_list skipped;
  if (skip1) skipped.add(skip1);
  if (skip2) skipped.add(skip2);
  const uint32_t skipped_at_first = skipped.count;
  uint8_t mux_address = 0;
  uint32_t found = 0;
  for (uint32_t address = first_address; address <= last_address && i2c_engine_responds();
       address += 2) {
    if (address == skip1 || address == skip2) continue;
    i2c_device_entry entry = hal_i2c_scan_entry(bus, address);
    if (!probe(entry, "  ")) continue;
    found++;
    if (entry.dev_kind == i2c_multiplexer) mux_address = address;
    skipped.add(address);
  }
  debug_printf(0, "  --> %u (+%u skipped) i2c devices discovered on bus %u\n\n", found,
               skipped_at_first, bus);
  if (mux_address) found += hal_i2c_scan_mux(mux_address, bus, skipped);
  return found;
}

uint32_t hal_i2c_scan_mux_for(uint8_t mux_address, i2c_device_entry& entry) {
  const i2c_device_entry mux = i2c_mux_entry(mux_address, entry.bus, i2c_bus_numbered);
  uint32_t found = 0;
  for (uint32_t channel = 1; channel <= 0x80 && hal_i2c_mux_select(mux, channel); channel <<= 1) {
    if (!probe(entry, "    ")) continue;
    found++;
    debug_printf(0, "    --> device discovered on mux=%x channel=0x%02x\n\n", mux_address, channel);
  }
  hal_i2c_mux_select(mux, 0);
  return found;
}

uint32_t hal_i2c_scan(int8_t bus) {
  const mutex_guard hold(hal_i2c.doz_i2c_mutex);
  if (!hold) return bus != every_selection;
  if (!hal_adapter.engine_regs) {
    debug_printf(0, "HAL I2C bus not detected. \n");
    return 1;
  }
  if (bus == every_selection) {
    scan_every_selection();
    return 0;
  }
  const uint8_t number = bus;
  const i2c_device_entry entry = {.bus_type = i2c_bus_type_of(number), .bus = number};
  i2c_select_path(entry);
  hal_i2c_scan_bus(number, 0, 0);
  i2c_deselect_path(entry);
  return 0;
}
