// The copies of the configuration image on a disk, read and patched by their documented offsets.
// Nothing here shares a record or a routine with the stack.
//
//   StoredCopy copy(server.drive(0));
//   EXPECT_TRUE(copy.intact());
//   patch_copies(server.drive(0), [](StoredCopy& copy) { copy.set(unit_at(0) + 9, 1, 200); });
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "host/hardware/disk.h"

// In sectors from the start of the reserved area.
enum class copy_at : uint32_t { first = 2048, old_second = 2724, second = 3408 };
constexpr uint32_t copy_sectors = 1360;
// The block of the disk at which the copy begins.
uint64_t block_of(const host::disk& disk, copy_at place = copy_at::first);

// Offsets within a copy.
constexpr uint32_t signature_at = 90144;     // of the configuration; 4 bytes
constexpr uint32_t update_count_at = 90148;  // 4 bytes
constexpr uint32_t substitute_at(unsigned drive) { return 47136 + 2 * drive; }
constexpr uint32_t failure_reason_at(unsigned drive) { return 93400 + drive; }
constexpr uint32_t entry_at(unsigned unit) { return 208416 + 1904 * unit; }  // its label
constexpr uint32_t unit_at(unsigned unit) { return entry_at(unit) + 128; }
constexpr uint32_t drive_state_at(unsigned unit, unsigned drive) {
  return unit_at(unit) + 400 + drive;
}
constexpr uint32_t unwritten_zones_at(unsigned unit) { return unit_at(unit) + 1558; }

uint32_t crc32_of(const uint8_t* bytes, size_t length);

class StoredCopy {
 public:
  explicit StoredCopy(const host::disk& disk, copy_at place = copy_at::first);

  // It has the signature, and its CRC is right.
  testing::AssertionResult intact() const;
  bool blank() const;
  bool of_idle_spare() const { return bytes[28] != 0; }
  uint32_t update_count() const { return static_cast<uint32_t>(get(update_count_at, 4)); }

  // Numbers of `width` bytes. All are little-endian but four in the header.
  uint64_t get(uint32_t offset, unsigned width = 1) const;
  uint64_t get_big(uint32_t offset, unsigned width) const;
  void set(uint32_t offset, unsigned width, uint64_t value);
  void set_big(uint32_t offset, unsigned width, uint64_t value);
  std::string text(uint32_t offset, uint32_t length) const;

  // Makes the CRC right again.
  void seal();
  void store(host::disk& disk, copy_at place) const;

  std::vector<uint8_t> bytes;

 private:
  uint32_t computed_crc() const;
};

// Changes the first copy, seals it, and stores it as both.
void patch_copies(host::disk& disk, const std::function<void(StoredCopy&)>& change);
