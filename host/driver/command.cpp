#include "host/driver/command.h"

#include <cstdio>
#include <cstring>

#include "host/kernel/memory.h"

namespace host {

buffer::buffer(size_t size)
    : size_(size),
      block_(static_cast<uint8_t*>(hand_out_memory(size ? size : 1, 16)), take_back_memory) {}

buffer::buffer(const std::vector<uint8_t>& contents) : buffer(contents.size()) {
  if (!contents.empty()) std::memcpy(data(), contents.data(), contents.size());
}

uint64_t buffer::bus_address(size_t offset) const { return host::bus_address(data() + offset); }

std::string reply::text() const {
  if (lost) return "lost: the power was cut, or the stack is locked up";
  char line[64];
  std::snprintf(line, sizeof line, "command=%u scsi=%02X residual=%u info=", command_status,
                scsi_status, residual);
  std::string text = line;
  for (uint8_t byte : info) {
    std::snprintf(line, sizeof line, "%02X", byte);
    text += line;
  }
  text += " sense=";
  if (sense.empty()) text += '-';
  for (uint8_t byte : sense) {
    std::snprintf(line, sizeof line, "%02X", byte);
    text += line;
  }
  return text;
}

}  // namespace host
