/*
 * Simulates a register device on the I2C bus and its firmware update. The first byte of a write
 * transfer sets the position; later bytes go to registers, to the control register's key check or,
 * at the record port, into a buffer that stop() hands to take_record(). A complete key starts the
 * boot loader, and a record of the final type ends it and brings in the new version. The guard
 * isn't recursive, so overrides called under it must not use look_at().
 */
#include "host/hardware/microcontroller.h"

#include <cstdio>
#include <numeric>
#include <span>

namespace host {

namespace {

constexpr uint8_t record_port = 58;
constexpr uint8_t record_taken = 0xAA;
constexpr uint8_t record_refused = 0x55;
constexpr uint8_t erase_command = 0xFC;  // stands in place of a record
constexpr uint8_t boot_loader_runs = 0x01;
constexpr uint16_t application_start = 0x1800;  // its first byte is the version

}  // namespace

microcontroller::microcontroller(const traits& traits) : traits_(traits) {}

uint8_t microcontroller::look_at(uint16_t number) const {
  const std::lock_guard hold(guard_);
  return read_register(number);
}

bool microcontroller::in_boot_loader() const {
  const std::lock_guard hold(guard_);
  return boot_loader_;
}

void microcontroller::refuse_records(unsigned count) {
  const std::lock_guard hold(guard_);
  refusals_ = count;
}

bool microcontroller::start(bool reading) {
  if (busy_) return false;
  const std::lock_guard hold(guard_);
  // A read sets no offset; it goes on at the position the last write transfer left.
  if (!reading) offset_due_ = true;
  return true;
}

bool microcontroller::write(uint8_t byte) {
  const std::lock_guard hold(guard_);
  if (offset_due_) {
    offset_due_ = false;
    position_ = byte;
    record_.clear();
  } else if (position_ == record_port) {
    record_.push_back(byte);
  } else if (position_ == traits_.control) {
    take_control(byte);
    position_++;
  } else {
    write_register(position_++, byte);
  }
  return true;
}

uint8_t microcontroller::read() {
  const std::lock_guard hold(guard_);
  // The position stays put here, so the reply can be read repeatedly.
  if (position_ == record_port) return record_reply_;
  return read_register(position_++);
}

void microcontroller::stop() {
  const std::lock_guard hold(guard_);
  offset_due_ = false;
  // A transfer that only sets the offset to the record port, to read the reply, leaves the buffer
  // empty. Judging it would overwrite that reply with a refusal.
  if (!record_.empty()) take_record();
  record_.clear();
}

// A half-written firmware stays one, so the boot loader comes up again.
void microcontroller::power_cycle() {
  const std::lock_guard hold(guard_);
  key_.clear();
  record_.clear();
  restart();
}

void microcontroller::take_control(uint8_t value) {
  registers_[traits_.control] = value;
  key_ += static_cast<char>(value);
  // A sliding window: the oldest byte drops out, so the key is recognised even after stray bytes.
  if (key_.size() > traits_.flash_key.size()) key_.erase(0, 1);
  take_key(key_);
  if (key_ != traits_.flash_key) return;
  registers_[traits_.control] = static_cast<uint8_t>(traits_.acknowledgement);
  registers_[traits_.status] |= boot_loader_runs;
  boot_loader_ = true;
  // An image without a record for the application's start thus keeps the old version.
  next_version_ = registers_[traits_.version];
}

void microcontroller::take_record() {
  record_reply_ = record_refused;
  if (!boot_loader_) return;
  if (refusals_ > 0) {
    refusals_--;
    return;
  }
  // A single byte would fail the length check below, so it is answered first. It still uses up a
  // refusal.
  if (record_.size() == 1 && record_[0] == erase_command) {
    record_reply_ = record_taken;
    return;
  }
  // Four bytes of header and a checksum surround the data, hence the 5. The record 00 00 00 FF 01
  // has length 0 and 5 bytes, and its sum of 256 leaves 0.
  const bool whole = record_.size() >= 5 && record_.size() == record_[0] + 5u;
  if (!whole || std::accumulate(record_.begin(), record_.end(), 0) % 256 != 0) return;
  record_reply_ = record_taken;

  const uint8_t type = record_[3];
  const int address = record_[1] << 8 | record_[2];
  if (type == 0 && address == application_start) next_version_ = record_[4];
  if (type != traits_.last_record) return;
  boot_loader_ = false;
  registers_[traits_.version] = next_version_;
  registers_[traits_.status] &= static_cast<uint8_t>(~boot_loader_runs);
  restart();
}

std::string microcontroller_firmware(std::string_view tag, uint8_t version, unsigned blocks) {
  constexpr size_t first_record = 48;
  const auto digits = [](uint8_t byte) {
    char text[3];
    std::snprintf(text, sizeof text, "%02X", byte);
    return std::string(text);
  };
  const auto record = [&](uint16_t address, uint8_t type, std::span<const uint8_t> data) {
    std::vector<uint8_t> bytes = {static_cast<uint8_t>(data.size()),
                                  static_cast<uint8_t>(address >> 8), static_cast<uint8_t>(address),
                                  type};
    bytes.insert(bytes.end(), data.begin(), data.end());
    // The checksum brings the sum to a multiple of 256: 02 00 00 04 00 00 adds up to 6, so FA
    // follows.
    bytes.push_back(static_cast<uint8_t>(-std::accumulate(bytes.begin(), bytes.end(), 0)));
    std::string line = ":";
    for (const uint8_t byte : bytes) line += digits(byte);
    return line + "\r\n";
  };

  std::string image = std::string(tag) + "0x" + digits(version);
  // Padding to 46 and the line end make 48. The version takes four characters, so a tag longer
  // than 42 would cut into it.
  image.resize(first_record - 2, ' ');
  image += "\r\n";
  image += record(0, 4, std::array<uint8_t, 2>{});  // the upper half of the addresses
  for (unsigned i = 0; i < blocks; i++) {
    std::array<uint8_t, 16> data;
    data.fill(static_cast<uint8_t>(i));
    if (i == 0) data[0] = version;
    image += record(static_cast<uint16_t>(application_start + 16 * i), 0, data);
  }
  // The image carries both end types. A device whose last record is 0xFF leaves the boot loader
  // here and refuses the next one; for a device that ends on 1, this one changes nothing.
  image += record(0, 0xFF, {});
  return image + record(0, 1, {});
}

}  // namespace host
