#include "host/hardware/backplane.h"

#include <algorithm>
#include <numeric>

#include "src/encl/i2c_backplane/microcontroller_protocol.h"

namespace host {

namespace {

constexpr uint8_t memory_address = 0xA0;
constexpr uint8_t tarvo_address = 0xC0;
constexpr uint8_t first_carrier_address = 0xD0;
constexpr eeprom_shape small_memory = {.size = 256, .page = 8, .offset_bytes = 1};
constexpr uint32_t protection_bit = 256;  // a carrier's memory keeps it, too
constexpr eeprom_shape carrier_memory = {.size = 257, .page = 8, .offset_bytes = 1};

// Registers of a carrier.
constexpr uint8_t own_address = 0, carrier_type = 1, carrier_version = 2, carrier_leds = 3,
                  carrier_control = 4, carrier_status = 6, memory_page = 7, box_number = 9,
                  memory_protection = 11, loader_version = 12, challenge = 16, response = 32,
                  memory_window = 128;

// Registers of a Tarvo.
constexpr uint8_t tarvo_status = 3, tarvo_control = 5, tarvo_box_number = 6, drives_installed = 8,
                  product_string = 16, first_bay_leds = 40;

std::vector<uint8_t> description(backplane_kind kind, size_t bays, unsigned first_number) {
  constexpr uint8_t with_carriers = 1, with_tarvo = 2;
  std::vector<uint8_t> record = {2, 1, 1, 0x23, uint8_t(bays), uint8_t(bays), 0, 0};
  const std::string name = "SIM BACKPLANE " + std::to_string(bays) + " BAY ";
  record.insert(record.end(), name.begin(), name.end());
  const uint8_t type = kind == backplane_kind::tarvo ? with_tarvo : with_carriers;
  record.insert(record.end(), {0x0A, 1, 0, 0, 0, type, uint8_t(bays), 0});
  for (size_t i = 0; i < bays; i++) record.push_back(uint8_t(first_number + i));
  record.resize(127);
  record.push_back(uint8_t(-std::accumulate(record.begin(), record.end(), 0)));
  return record;
}

// Nothing but its tray data is ever written; the byte behind them tells a carrier that was set up.
std::vector<uint8_t> new_carrier_memory() {
  std::vector<uint8_t> memory(carrier_memory.size);
  memory[250] = 0x5A;
  return memory;
}

}  // namespace

std::array<uint8_t, 16> carrier_response(uint8_t key, std::span<const uint8_t, 16> challenge) {
  std::array<uint8_t, 16> answer;
  uint32_t state = 0x9E3779B9u * (key + 1u);
  for (size_t i = 0; i < answer.size(); i++) {
    state = (state ^ challenge[i]) * 0x01000193u;
    answer[i] = uint8_t(state >> 24);
  }
  return answer;
}

// Carriers

drive_carrier::drive_carrier(std::filesystem::path file)
    : microcontroller({.version = carrier_version,
                       .status = carrier_status,
                       .control = carrier_control,
                       .flash_key = carrier_flash_key,
                       .acknowledgement = carrier_flash_acknowledgement,
                       .last_record = 0xFF}),
      file_(std::move(file)),
      memory_(std::make_unique<eeprom>(carrier_memory, new_carrier_memory(), file_)) {
  registers_[carrier_type] = 1;
  registers_[carrier_version] = 6;
  registers_[loader_version] = 2;
  registers_[box_number] = 1;
}

void drive_carrier::overwrite(uint32_t offset, std::span<const uint8_t> data) {
  const std::lock_guard hold(guard_);
  memory_->overwrite(offset, data);
}

void drive_carrier::make_counterfeit() {
  const std::lock_guard hold(guard_);
  counterfeit_ = true;
}

void drive_carrier::renew() {
  const std::lock_guard hold(guard_);
  memory_->overwrite(0, new_carrier_memory());
  counterfeit_ = false;
  restart();
}

void drive_carrier::put_in(uint8_t address) {
  const std::lock_guard hold(guard_);
  registers_[own_address] = address;
}

// The window shows the chosen half of the memory first; behind register 255 comes the other one.
uint32_t drive_carrier::memory_offset(uint16_t number) const {
  return (number - memory_window + (registers_[memory_page] & 1) * 128) % small_memory.size;
}

uint8_t drive_carrier::read_register(uint16_t number) const {
  if (number == memory_protection) return memory_->read_back(protection_bit, 1)[0];
  if (number >= memory_window) return memory_->read_back(memory_offset(number), 1)[0];
  return registers_[number];
}

void drive_carrier::write_register(uint16_t number, uint8_t value) {
  if (number == memory_protection) {
    memory_->overwrite(protection_bit, {&value, 1});
  } else if (number < memory_window) {
    registers_[number] = value;
  } else if (!read_register(memory_protection)) {
    memory_->overwrite(memory_offset(number), {&value, 1});
  }
}

void drive_carrier::take_key(const std::string& key) {
  if (!key.starts_with(carrier_key_select_tag) || key.size() == carrier_key_select_tag.size())
    return;
  const auto answer = carrier_response(
      uint8_t(key.back()), std::span<const uint8_t, 16>(registers_.begin() + challenge, 16));
  std::ranges::copy(answer, registers_.begin() + response);
  if (counterfeit_) registers_[response] ^= 1;
}

void drive_carrier::restart() {
  registers_[carrier_leds] = 0;
  registers_[carrier_control] = 0;
  registers_[memory_page] = 0;
  std::fill_n(registers_.begin() + challenge, 32, 0);
}

// The microcontroller of a whole backplane

tarvo_microcontroller::tarvo_microcontroller(std::span<ahci_port* const> bays)
    : microcontroller({.version = 0,
                       .status = tarvo_status,
                       .control = tarvo_control,
                       .flash_key = tarvo_flash_key,
                       .acknowledgement = tarvo_flash_acknowledgement,
                       .last_record = 1}),
      bays_(bays.begin(), bays.end()) {
  constexpr std::string_view name = "Tarvo Backplane";
  registers_[0] = 5;  // the application's version, the boot loader's, and the type
  registers_[1] = 2;
  registers_[2] = 1;
  registers_[tarvo_box_number] = 1;
  std::ranges::copy(name, registers_.begin() + product_string);
}

uint8_t tarvo_microcontroller::read_register(uint16_t number) const {
  if (number != drives_installed) return microcontroller::read_register(number);
  uint8_t installed = 0;
  for (size_t i = 0; i < bays_.size(); i++) {
    if (bays_[i] && bays_[i]->attached()) installed |= uint8_t(1 << i);
  }
  return installed;
}

void tarvo_microcontroller::restart() {
  registers_[tarvo_control] = 0;
  std::fill_n(registers_.begin() + first_bay_leds, 4, 0);
}

// Backplanes

backplane::backplane(backplane_kind kind, i2c_bus& bus, std::span<ahci_port* const> bays,
                     unsigned first_number, std::span<drive_carrier* const> at_home,
                     carrier_finder find)
    : bays_(bays.begin(), bays.end()),
      first_number_(first_number),
      carrier_of_(std::move(find)),
      memory_(small_memory, description(kind, bays.size(), first_number)) {
  bus.attach(memory_address, memory_);
  if (kind == backplane_kind::tarvo) {
    tarvo_ = std::make_unique<tarvo_microcontroller>(bays);
    bus.attach(tarvo_address, *tarvo_);
    return;
  }
  for (size_t i = 0; i < bays.size(); i++) {
    const auto address = uint8_t(first_carrier_address + 2 * i);
    drive_carrier* const carrier = i < at_home.size() ? at_home[i] : nullptr;
    slots_.push_back(std::make_unique<slot>(*this, bays[i], address, carrier));
    bus.attach(address, *slots_.back());
  }
}

std::optional<backplane::place> backplane::find(const sata_drive& drive) const {
  for (unsigned i = 0; i < bays_.size(); i++) {
    if (!bays_[i] || bays_[i]->attached() != &drive) continue;
    const drive_carrier* const carrier = tarvo_ ? nullptr : carrier_of_(&drive);
    const uint8_t leds = tarvo_    ? tarvo_->look_at(uint16_t(first_bay_leds + i))
                         : carrier ? carrier->leds()
                                   : 0;
    return place{first_number_ + i, leds};
  }
  return {};
}

bool backplane::slot::find_carrier() {
  const sata_drive* const drive = port_ ? port_->attached() : nullptr;
  if (drive) carrier_ = owner_.carrier_of_(drive);
  return carrier_ && (drive || carrier_->stays_behind());
}

bool backplane::slot::start(bool reading) {
  if (!find_carrier()) return false;
  carrier_->put_in(address_);
  return carrier_->start(reading);
}

void backplane::slot::stop() {
  if (carrier_) carrier_->stop();
}

void backplane::slot::power_cycle() {
  if (find_carrier()) carrier_->power_cycle();
}

}  // namespace host
