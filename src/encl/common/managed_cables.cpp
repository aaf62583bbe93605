#include "src/encl/common/managed_cables.h"

#include <algorithm>
#include <iterator>

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/event/event_log.h"

managed_cable mancab_cable_record[board_port_limit];

namespace {

constexpr uint32_t page_size = 128;
constexpr uint32_t page_select = 127;

bool is_connector(uint32_t connector) { return connector < hw_board.external_connector_count; }

const char* name_of(uint32_t connector) {
  return is_connector(connector) ? hw_board.external_connector[connector].name : "?";
}

void log_failed_read(uint32_t connector) {
  log_error("data read from managed cable on %.*s failed\n", 8, name_of(connector));
}

// Without an address the hardware layer takes the cable of the connector that is selected.
constexpr nvram_device_descriptor selected_cable = {.kind = nvram_device_managed_cable};

bool report_unreadable(uint32_t connector) {
  mancab_cable_record[connector].cable_state |= cable_unreadable;
  _log_event(event_cable_failed, {connector});
  return false;
}

bool mancab_report_page_error(uint32_t connector, uint32_t page) {
  log_error("could not read page %02u cable data for %.*s\n", page, 8, name_of(connector));
  return report_unreadable(connector);
}

cable_kind kind_of(uint8_t technology) {
  constexpr uint8_t first_copper = 0xA0, first_active_copper = 0xC0;
  if (technology < first_copper) return cable_optical;
  return technology < first_active_copper ? cable_passive_copper : cable_active_copper;
}

// Page n of those behind the first upper one.
bool has_page(const managed_cable& cable, uint32_t page) {
  constexpr uint32_t options = 195 - page_size - offsetof(decltype(cable.upper_page_0), rest);
  constexpr uint8_t has_page_1 = 0x40, has_page_2 = 0x80, memory_is_flat = 0x04;
  if (page == 1) return cable.upper_page_0.rest[options] & has_page_1;
  if (page == 2) return cable.upper_page_0.rest[options] & has_page_2;
  return !(cable.lower_page[2] & memory_is_flat);
}

// For each register of a group, one bit of its number goes out on a pin; twice, to write a 1 to the
// register.
struct cpld_interface {
  uint8_t type;
  uint8_t group;     // registers at a time
  uint8_t limit;     // of register numbers
  uint8_t bit;       // of the number, which goes out
  uint8_t pin;       // on which it goes out
  bool ends_with_0;  // on the same pin
};
constexpr cpld_interface cpld_interfaces[] = {{2, 4, 16, 3, 22, false}, {4, 8, 32, 4, 66, true}};

const cpld_interface* find_interface() {
  const auto found = std::ranges::find(
      cpld_interfaces, hw_board.global_connector_info.mancab_interface, &cpld_interface::type);
  return found != std::end(cpld_interfaces) ? found : nullptr;
}

bool check_group(const cpld_interface& interface, uint32_t first) {
  if (first <= uint32_t{interface.limit} - interface.group) return true;
  log_error("Invalid CPLD register address access (0x%X + 4)\n", first);
  return false;
}

uint8_t sample_pins() {
  uint8_t value = 0;
  for (const uint32_t pin : {22, 21, 20, 19})
    value = static_cast<uint8_t>(value << 1 | (hal_gpio_read(pin) > 0));
  return value;
}

// `written` has a bit for each register of the group.
uint8_t clock_group(const cpld_interface& interface, uint32_t first, uint8_t written) {
  uint8_t value = 0;
  for (uint32_t i = 0; i < interface.group; i++) {
    const uint32_t level = (first + i) >> interface.bit & 1;
    hal_gpio_write(interface.pin, level);
    if (written >> i & 1) hal_gpio_write(interface.pin, level);
    if (interface.ends_with_0) hal_gpio_write(interface.pin, 0);
    value = sample_pins();
  }
  return value;
}

// The kinds count in steps of 4.
constexpr uint8_t cpld_register_addresses[] = {0, 4, 8, 12};

const uint8_t* address_of_kind(uint32_t kind) {
  return kind % 4 == 0 && kind / 4 < std::size(cpld_register_addresses)
             ? &cpld_register_addresses[kind / 4]
             : nullptr;
}

}  // namespace

uint32_t mancab_i2c_read(uint32_t, uint32_t offset, uint32_t length, void* buffer) {
  stack_lock_pause outside;
  return HAL_API_I2C_Read(selected_cable, offset, length, buffer);
}

uint32_t mancab_i2c_write(uint32_t, uint32_t offset, uint32_t length, const void* data) {
  stack_lock_pause outside;
  return HAL_API_I2C_Write(selected_cable, offset, length, data);
}

bool mancab_select_page(uint32_t connector, uint32_t page) {
  constexpr uint32_t page_count = 4;
  if (!is_connector(connector) || page >= page_count) return false;
  const uint8_t kind = mancab_cable_record[connector].kind;
  if (kind == cable_passive_copper) return true;  // it has none
  const auto number = static_cast<uint8_t>(page);
  if (mancab_i2c_write(connector, page_select, 1, &number) == 1 || kind == cable_unclassified)
    return true;
  log_error("data write to managed cable on %.*s failed\n", 8, name_of(connector));
  return false;
}

bool mancab_read_lower_page(uint32_t connector, uint8_t* page) {
  if (!page) return false;
  if (mancab_i2c_read(connector, 0, page_size, page) == page_size) return true;
  log_failed_read(connector);
  return false;
}

bool mancab_read_upper_page(uint32_t connector, uint32_t number, uint8_t* page) {
  if (!page || !mancab_select_page(connector, number)) return false;
  sleep_ticks(1);
  if (mancab_i2c_read(connector, page_size, page_size, page) == page_size) return true;
  log_failed_read(connector);
  return false;
}

bool mancab_read_cable_data(uint32_t connector) {
  if (!is_connector(connector)) return false;
  stack_lock_guard lock;
  managed_cable& cable = mancab_cable_record[connector];
  if (!(cable.cable_state & cable_present)) return true;
  if (!mancab_read_lower_page(connector, cable.lower_page)) {
    log_error("could not read common cable data for %.*s\n", 8, name_of(connector));
    return report_unreadable(connector);
  }
  if (!mancab_read_upper_page(connector, 0, reinterpret_cast<uint8_t*>(&cable.upper_page_0)))
    return mancab_report_page_error(connector, 0);
  cable.kind = kind_of(cable.upper_page_0.technology);
  for (uint32_t page = 1; page <= std::size(cable.further_upper_pages); page++) {
    auto& bytes = cable.further_upper_pages[page - 1];
    if (!has_page(cable, page)) {
      std::ranges::fill(bytes, 0);
    } else if (!mancab_read_upper_page(connector, page, bytes)) {
      return mancab_report_page_error(connector, page);
    }
  }
  return true;
}

bool mancab_cpld_read(uint32_t first, uint8_t& value) {
  value = 0;
  const cpld_interface* const interface = find_interface();
  if (!interface) return false;
  if (check_group(*interface, first)) value = clock_group(*interface, first, 0);
  return true;
}

bool mancab_cpld_write(uint32_t first, uint8_t value) {
  const cpld_interface* const interface = find_interface();
  if (!interface || !check_group(*interface, first)) return false;
  clock_group(*interface, first, value);
  return true;
}

uint8_t mancab_read_register(uint32_t kind) {
  const uint8_t* const address = address_of_kind(kind);
  uint8_t value = 0;
  if (address && !mancab_cpld_read(*address, value))
    log_error("Could not read from mancab register (0x%X)\n", *address);
  return value;
}

void mancab_write_register(uint32_t kind, uint8_t value) {
  const uint8_t* const address = address_of_kind(kind);
  if (address && !mancab_cpld_write(*address, value))
    log_error("Could not write to mancab register (0x%X)\n", *address);
}
