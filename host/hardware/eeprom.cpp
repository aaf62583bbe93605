/*
 * Acts as an I2C memory behind start, write, read and stop. After a start for writing, the first
 * bytes set position_ and the rest gather in pending_; only the stop moves them to contents_ and
 * the file. The public methods lock mutex_, and save() relies on its caller's lock.
 */
#include "host/hardware/eeprom.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>

namespace host {

namespace {
constexpr unsigned polls_of_a_write_cycle = 3;
}

eeprom::eeprom(const eeprom_shape& shape, std::span<const uint8_t> contents,
               std::filesystem::path file)
    : shape_(shape), file_(std::move(file)), contents_(shape.size) {
  std::copy_n(contents.begin(), std::min(contents.size(), contents_.size()), contents_.begin());
  if (file_.empty()) return;
  // A stored file wins over the given contents.
  if (std::ifstream stored(file_, std::ios::binary); stored) {
    stored.read(reinterpret_cast<char*>(contents_.data()), shape_.size);
    if (stored.gcount() != shape_.size)
      throw std::runtime_error(file_.string() + " is shorter than its EEPROM");
  } else {
    std::ofstream fresh(file_, std::ios::binary);
    fresh.write(reinterpret_cast<const char*>(contents_.data()), shape_.size);
    if (!fresh) throw std::runtime_error("can't write " + file_.string());
  }
}

std::vector<uint8_t> eeprom::read_back(uint32_t offset, uint32_t length) const {
  const std::lock_guard lock(mutex_);
  const auto first = contents_.begin() + offset;
  return {first, first + length};
}

void eeprom::overwrite(uint32_t offset, std::span<const uint8_t> data) {
  const std::lock_guard lock(mutex_);
  if (offset + data.size() > contents_.size())
    throw std::out_of_range("behind the end of the EEPROM");
  std::copy(data.begin(), data.end(), contents_.begin() + offset);
  save(offset, data.size());
}

uint32_t eeprom::pages_written() const {
  const std::lock_guard lock(mutex_);
  return pages_written_;
}

void eeprom::refuse_from(uint32_t offset) {
  const std::lock_guard lock(mutex_);
  refused_from_ = offset;
}

void eeprom::heal() {
  const std::lock_guard lock(mutex_);
  refused_from_ = std::numeric_limits<uint32_t>::max();
  reads_refused_ = false;
}

void eeprom::misread_byte(uint32_t n) {
  const std::lock_guard lock(mutex_);
  // Counted from the bytes read so far: after 40, n = 3 spoils the 43rd, and n = 1 the very next.
  misread_at_ = bytes_read_ + n;
}

void eeprom::refuse_reads() {
  const std::lock_guard lock(mutex_);
  reads_refused_ = true;
}

uint32_t eeprom::bytes_read() const {
  const std::lock_guard lock(mutex_);
  return bytes_read_;
}

bool eeprom::start(bool reading) {
  const std::lock_guard lock(mutex_);
  // Each refused start uses up one poll, so after a page write three fail and the fourth is
  // answered.
  if (busy_polls_ > 0) {
    busy_polls_--;
    return false;
  }
  if (reading && reads_refused_) return false;
  // A new start without a stop drops the data not yet stored. The position stays, so a read can
  // follow the offset just written.
  pending_.clear();
  if (!reading) offset_bytes_due_ = shape_.offset_bytes;
  return true;
}

bool eeprom::write(uint8_t byte) {
  const std::lock_guard lock(mutex_);
  if (offset_bytes_due_ > 0) {
    if (offset_bytes_due_ == shape_.offset_bytes) position_ = 0;
    // High byte first, wrapped at the size: 0x21 and 0x04 give 8452, which is 260 in 8192 bytes.
    position_ = (position_ << 8 | byte) % shape_.size;
    offset_bytes_due_--;
    return true;
  }
  if (position_ >= refused_from_) return false;
  pending_.push_back({position_, byte});
  const uint32_t page = position_ - position_ % shape_.page;
  // In pages of 32 bytes, position 63 is followed by 32, not 64.
  position_ = page + (position_ + 1) % shape_.page;
  return true;
}

uint8_t eeprom::read() {
  const std::lock_guard lock(mutex_);
  const uint8_t byte = contents_[position_];
  position_ = (position_ + 1) % shape_.size;
  // Bit n % 8 is flipped for the nth byte overall: bit 3 for the 43rd.
  return ++bytes_read_ == misread_at_ ? byte ^ 1 << misread_at_ % 8 : byte;
}

void eeprom::stop() {
  const std::lock_guard lock(mutex_);
  if (pending_.empty()) return;
  for (const pending_byte& byte : pending_) contents_[byte.offset] = byte.value;
  // Wrapping has kept the position inside the page written, so it still tells which one to save.
  save(position_ - position_ % shape_.page, shape_.page);
  pending_.clear();
  pages_written_++;
  busy_polls_ = polls_of_a_write_cycle;
}

void eeprom::power_cycle() {
  const std::lock_guard lock(mutex_);
  pending_.clear();
  offset_bytes_due_ = 0;
  busy_polls_ = 0;
}

void eeprom::save(uint32_t offset, uint32_t length) const {
  if (file_.empty()) return;
  // Opened for reading, too, since output alone would empty the file.
  std::fstream stored(file_, std::ios::binary | std::ios::in | std::ios::out);
  stored.seekp(offset);
  stored.write(reinterpret_cast<const char*>(contents_.data() + offset), length);
  if (!stored) throw std::runtime_error("can't write " + file_.string());
}

}  // namespace host
