#include "host/hardware/ata_command.h"

#include <algorithm>
#include <cstring>

#include "host/kernel/memory.h"

namespace host {

namespace {
uint32_t length_of(const ahci::descriptor& piece) { return (piece.last_byte & 0x3FFFFF) + 1; }
}  // namespace

uint64_t dma_buffer::size() const {
  uint64_t size = piece_.size();
  for (const ahci::descriptor& piece : left_) size += length_of(piece);
  return size;
}

bool dma_buffer::open_next() {
  if (left_.empty()) {
    problem_ = fault::too_short;
    return false;
  }
  const ahci::descriptor& next = left_.front();
  const uint32_t length = length_of(next);
  void* const memory = device_memory(next.address, length);
  if (length % 2 || next.address % 2)
    problem_ = fault::odd;
  else if (!memory)
    problem_ = fault::unreachable;
  if (problem_ != fault::none) return false;
  piece_ = {static_cast<uint8_t*>(memory), length};
  left_ = left_.subspan(1);
  return true;
}

std::span<uint8_t> dma_buffer::next(size_t most) {
  most = std::min(most, limit_ - moved_);
  if (most == 0 || problem_ != fault::none || (piece_.empty() && !open_next())) return {};
  const std::span<uint8_t> result = piece_.first(std::min(most, piece_.size()));
  piece_ = piece_.subspan(result.size());
  moved_ += static_cast<uint32_t>(result.size());
  return result;
}

void dma_buffer::put(std::span<const uint8_t> data) {
  while (!data.empty()) {
    const std::span<uint8_t> piece = next(data.size());
    if (piece.empty()) return;
    std::memcpy(piece.data(), data.data(), piece.size());
    data = data.subspan(piece.size());
  }
}

std::vector<uint8_t> dma_buffer::take(size_t most) {
  std::vector<uint8_t> data;
  append_to(data, most);
  return data;
}

void dma_buffer::append_to(std::vector<uint8_t>& data, size_t most) {
  data.reserve(data.size() + std::min<uint64_t>(most, size()));
  for (std::span<uint8_t> piece; !(piece = next(most)).empty(); most -= piece.size())
    data.insert(data.end(), piece.data(), piece.data() + piece.size());
}

bool dma_buffer::begins_with(std::span<const uint8_t> data) {
  for (std::span<uint8_t> piece; !data.empty(); data = data.subspan(piece.size())) {
    piece = next(data.size());
    if (piece.empty() || std::memcmp(piece.data(), data.data(), piece.size()) != 0) return false;
  }
  return true;
}

void dma_buffer::scribble(size_t most) {
  for (std::span<uint8_t> piece; !(piece = next(most)).empty(); most -= piece.size())
    std::memset(piece.data(), 0xDB, piece.size());
}

void dma_buffer::skip(size_t bytes) {
  for (std::span<uint8_t> piece; !(piece = next(bytes)).empty();) bytes -= piece.size();
}

}  // namespace host
