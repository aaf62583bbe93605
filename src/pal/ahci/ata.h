// The ATA command set and the FISes of Serial ATA, as far as the driver speaks them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"

namespace ata {

enum opcode : uint8_t {
  read_sectors = 0x20,
  read_sectors_ext = 0x24,
  read_dma_ext = 0x25,
  read_log_ext = 0x2F,
  write_dma_ext = 0x35,
  read_verify_ext = 0x42,
  write_uncorrectable_ext = 0x45,
  read_log_dma_ext = 0x47,
  read_fpdma_queued = 0x60,
  write_fpdma_queued = 0x61,
  download_microcode = 0x92,
  download_microcode_dma = 0x93,
  packet = 0xA0,
  identify_packet_device = 0xA1,
  smart = 0xB0,
  read_dma = 0xC8,
  check_power_mode = 0xE5,
  flush_cache_ext = 0xEA,
  identify_device = 0xEC,
  set_features = 0xEF,
};

enum feature : uint8_t { enable_write_cache = 0x02, disable_write_cache = 0x82 };
enum smart_feature : uint8_t { smart_execute_off_line = 0xD4, smart_return_status = 0xDA };

enum status_bit : uint8_t { ERR = 0x01, DRQ = 0x08, DF = 0x20, BSY = 0x80 };
enum error_bit : uint8_t {
  NM = 0x02,
  ABRT = 0x04,
  MCR = 0x08,
  IDNF = 0x10,
  MC = 0x20,
  UNC = 0x40,
  ICRC = 0x80,
};

constexpr uint32_t sector_size = 512;
constexpr uint8_t device_lba = 0x40;

// LBA high and mid as one number: who a device is, and what SMART has to say.
constexpr uint16_t packet_signature = 0xEB14;
constexpr uint16_t host_managed_signature = 0xABCD;
constexpr uint16_t smart_key = 0xC24F;
constexpr uint16_t smart_threshold_exceeded = 0x2CF4;

// 48 bits, with the device register in their middle.
struct lba_registers {
  uint8_t low[3];
  uint8_t device;
  uint8_t high[3];

  constexpr uint64_t value() const {
    uint64_t lba = 0;
    for (unsigned i = 0; i < 3; i++)
      lba |= uint64_t{low[i]} << 8 * i | uint64_t{high[i]} << 8 * (i + 3);
    return lba;
  }
  constexpr uint16_t high_and_mid() const { return static_cast<uint16_t>(value() >> 8); }
};

struct command {
  uint8_t opcode;
  uint16_t features = 0;
  uint16_t count = 0;
  uint64_t lba = 0;
  uint8_t device = 0;
};

// Register, host to device.
struct command_fis {
  uint8_t type;
  uint8_t flags;
  uint8_t opcode;
  uint8_t features;
  lba_registers lba;
  uint8_t features_high;
  le16 count;
  uint8_t reserved[6];
};
static_assert(offsetof(command_fis, count) == 12 && sizeof(command_fis) == 20);

constexpr void fill_fis(command_fis& fis, const command& command) {
  constexpr uint8_t host_to_device = 0x27, is_command = 0x80;
  const auto byte = [&](unsigned index) { return static_cast<uint8_t>(command.lba >> 8 * index); };
  fis = {.type = host_to_device, .flags = is_command};
  fis.opcode = command.opcode;
  fis.features = static_cast<uint8_t>(command.features);
  fis.lba = {{byte(0), byte(1), byte(2)}, command.device, {byte(3), byte(4), byte(5)}};
  fis.features_high = static_cast<uint8_t>(command.features >> 8);
  fis.count = command.count;
}

// Register, device to host; a PIO set-up FIS begins alike.
struct answer_fis {
  uint8_t type;
  uint8_t flags;
  uint8_t status;
  uint8_t error;
  lba_registers lba;
  uint8_t reserved_11;
  le16 count;
  uint8_t reserved_14[6];
};
static_assert(sizeof(answer_fis) == 20);

// As in PxTFD.
struct task_file {
  uint8_t status;
  uint8_t error;
};

// Names the queued command that failed. Reading it also ends all the others in the drive.
struct queue_error_log {
  static constexpr uint8_t address = 0x10;
  static constexpr uint8_t not_queued = 0x80;
  static constexpr uint8_t tag_mask = 0x1F;

  uint8_t tag;
  uint8_t reserved_1;
  task_file result;
  lba_registers lba;
  uint8_t rest[501];
};
static_assert(sizeof(queue_error_log) == sector_size);

using serial_text = std::array<uint8_t, 20>;

struct identify_data {
  // Where texts begin.
  enum : unsigned { serial_number = 10, firmware_revision = 23, model_number = 27, wwn = 108 };

  le16 word[256];

  bool is_packet_device() const { return word[0] >> 14 == 2; }
  bool is_ata_device() const { return !has(0, 15); }
  // The rest of the firmware believes no queue to be shorter than 4 places, and would overfill it:
  // such a drive gets its commands one by one.
  bool queues_commands() const { return has(76, 8) && queue_places() >= 4; }
  uint32_t queue_places() const { return (word[75] & 0x1F) + 1; }
  bool reads_logs_by_dma() const { return has(119, 3) && has(76, 15); }
  bool has_wwn() const { return has(84, 8) && has(87, 8); }
  bool write_cache_enabled() const { return has(85, 5); }
  uint8_t zoned_field() const { return word[69] & 3; }
  uint8_t form_factor() const { return word[168] & 0xF; }
  uint16_t rotation_rate() const { return word[217]; }
  uint64_t blocks() const { return has(86, 10) ? number(100, 4) : number(60, 2); }
  uint32_t block_size() const {
    const auto bytes = static_cast<uint32_t>(2 * number(117, 2));
    return bytes ? bytes : sector_size;
  }
  uint8_t physical_block_exponent() const { return word[106] & 0xF; }
  uint16_t alignment_offset() const { return word[209] & 0x3FFF; }

  serial_text serial() const {
    serial_text text;
    copy_text(text.data(), serial_number, sizeof text);
    return text;
  }

  // Texts and the world wide name have the upper byte of each word first.
  void copy_text(uint8_t* out, unsigned first_word, unsigned bytes) const {
    for (unsigned i = 0; i < bytes / 2; i++)
      to_bytes<be16>(out + 2 * i, uint16_t{word[first_word + i]});
  }

 private:
  bool has(unsigned index, unsigned bit) const { return word[index] >> bit & 1; }
  uint64_t number(unsigned first, unsigned words) const {
    uint64_t value = 0;
    for (unsigned i = 0; i < words; i++) value |= uint64_t{word[first + i]} << 16 * i;
    return value;
  }
};
static_assert(sizeof(identify_data) == sector_size);

}  // namespace ata
