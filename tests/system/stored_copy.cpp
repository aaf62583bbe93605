/*
 * Reads, checks and patches the copies of the configuration image as plain bytes. The constructor
 * dumps a copy's sectors into `bytes`, the accessors work on that buffer alone, and nothing
 * reaches the disk before store(). After a change seal() has to come before store(), or intact()
 * will reject what is stored.
 */
#include "tests/system/stored_copy.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

constexpr uint32_t longest_copy = 330272;

// The table for the reflected CRC-32, filled at compile time: entry n is what eight shifts make of
// the byte n.
constexpr auto crc_table = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t byte = 0; byte < table.size(); byte++) {
    uint32_t value = byte;
    for (int bit = 0; bit < 8; bit++) value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
    table[byte] = value;
  }
  return table;
}();

}  // namespace

// The reserved area is the last 65536 sectors: on a disk of 100000 blocks the first copy begins at
// 34464 + 2048 = 36512.
uint64_t block_of(const host::disk& disk, copy_at place) {
  return disk.blocks() - 65536 + static_cast<uint32_t>(place);
}

uint32_t crc32_of(const uint8_t* bytes, size_t length) {
  uint32_t crc = ~0u;
  for (size_t i = 0; i < length; i++) crc = crc >> 8 ^ crc_table[(crc ^ bytes[i]) & 0xFF];
  return ~crc;
}

StoredCopy::StoredCopy(const host::disk& disk, copy_at place)
    : bytes(disk.dump(host::block{block_of(disk, place)}, copy_sectors)) {}

uint32_t StoredCopy::computed_crc() const {
  // Both starts lie behind the CRC in bytes 4 to 7, so seal() doesn't change what it covers. A
  // length of 5 gives an empty range.
  const uint64_t start = get_big(16, 2) < 280 ? 8 : 52;
  const uint64_t length = get_big(24, 4);
  const uint64_t end =
      length == 0 || length > longest_copy ? longest_copy : std::max(length, start);
  return crc32_of(&bytes[start], end - start);
}

testing::AssertionResult StoredCopy::intact() const {
  if (text(8, 8) != "KRTS_RIS") return testing::AssertionFailure() << "the copy has no signature";
  if (get_big(4, 4) != computed_crc()) return testing::AssertionFailure() << "its CRC is wrong";
  return testing::AssertionSuccess();
}

bool StoredCopy::blank() const {
  // Each byte is compared with its neighbour, so a zero at the front proves them all.
  return bytes[0] == 0 && std::memcmp(&bytes[0], &bytes[1], bytes.size() - 1) == 0;
}

uint64_t StoredCopy::get(uint32_t offset, unsigned width) const {
  uint64_t value = 0;
  while (width--) value = value << 8 | bytes.at(offset + width);
  return value;
}

uint64_t StoredCopy::get_big(uint32_t offset, unsigned width) const {
  uint64_t value = 0;
  for (unsigned i = 0; i < width; i++) value = value << 8 | bytes.at(offset + i);
  return value;
}

void StoredCopy::set(uint32_t offset, unsigned width, uint64_t value) {
  for (unsigned i = 0; i < width; i++, value >>= 8) bytes.at(offset + i) = uint8_t(value);
}

void StoredCopy::set_big(uint32_t offset, unsigned width, uint64_t value) {
  for (; width--; value >>= 8) bytes.at(offset + width) = uint8_t(value);
}

std::string StoredCopy::text(uint32_t offset, uint32_t length) const {
  return {bytes.begin() + offset, bytes.begin() + offset + length};
}

void StoredCopy::seal() { set_big(4, 4, computed_crc()); }

void StoredCopy::store(host::disk& disk, copy_at place) const {
  disk.overwrite(host::block{block_of(disk, place)}, bytes);
}

void patch_copies(host::disk& disk, const std::function<void(StoredCopy&)>& change) {
  StoredCopy copy(disk);
  change(copy);
  copy.seal();
  copy.store(disk, copy_at::first);
  copy.store(disk, copy_at::second);
}
