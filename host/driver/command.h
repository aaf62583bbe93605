// A host command as the driver submits it, and what came back.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "src/tasks/intake/command_list.h"

namespace host {

using lun_address = std::array<uint8_t, 8>;

constexpr lun_address controller_lun{};
constexpr lun_address unit_lun(uint8_t unit) { return {unit, 0, 0, 0x40}; }
constexpr lun_address drive_lun(uint8_t index) { return {0, 0, 0, 0, 0, 0, index, 1}; }

// Memory that the stack and the drives may reach.
class buffer {
 public:
  explicit buffer(size_t size);
  explicit buffer(const std::vector<uint8_t>& contents);

  uint8_t* data() const { return block_.get(); }
  size_t size() const { return size_; }
  // For a scatter-gather list.
  uint64_t bus_address(size_t offset = 0) const;
  std::vector<uint8_t> bytes(size_t count) const { return {data(), data() + count}; }

 private:
  size_t size_;
  std::shared_ptr<uint8_t> block_;
};

struct command {
  lun_address lun = controller_lun;
  std::vector<uint8_t> cdb;
  std::optional<buffer> data = {};
  uint8_t type = 0;  // bits 0-2 type, 3-5 task attribute, 6-7 direction
  uint16_t timeout = 0;
  uint32_t error_length = 64;  // 0: the host gives no error buffer

  // The scatter-gather list; one element for all of `data` when not given. Elements beyond the
  // command list's own 64 follow directly after it.
  std::optional<std::vector<scatter_gather_element>> elements = {};
  std::optional<uint8_t> sg_count = {};  // what the command list claims, when that differs
  std::optional<uint16_t> sg_total = {};
};

struct reply {
  uint16_t command_status = 0;
  uint8_t scsi_status = 0;
  uint32_t residual = 0;
  std::array<uint8_t, 8> info{};  // more error information, of invalid commands
  std::vector<uint8_t> sense;
  bool error_written = false;  // bit 1 of the tag: the fields above come from the error buffer
  bool lost = false;           // the power was cut first, or the stack is locked up

  bool good() const { return !error_written && !lost; }
  uint8_t sense_key() const { return sense.size() > 2 ? sense[2] & 0xF : 0; }
  uint8_t asc() const { return sense.size() > 12 ? sense[12] : 0; }
  std::string text() const;  // as the console prints it
};

}  // namespace host
