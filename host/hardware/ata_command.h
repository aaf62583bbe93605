// What travels between an AHCI port and the drive behind it.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "host/hardware/ahci_registers.h"

namespace host {

enum ata_opcode : uint8_t {
  ata_read_dma = 0x25,
  ata_read_log = 0x2F,
  ata_write_dma = 0x35,
  ata_read_verify = 0x42,
  ata_write_uncorrectable = 0x45,
  ata_read_log_dma = 0x47,
  ata_read_queued = 0x60,
  ata_write_queued = 0x61,
  ata_download_microcode = 0x92,
  ata_packet = 0xA0,
  ata_identify_packet_device = 0xA1,
  ata_smart = 0xB0,
  ata_check_power_mode = 0xE5,
  ata_flush_cache = 0xEA,
  ata_identify_device = 0xEC,
  ata_set_features = 0xEF,
};

enum ata_status : uint8_t {
  status_busy = 0x80,
  status_ready = 0x50,
  status_fault = 0x20,
  status_error = 0x01,
  status_failed = status_ready | status_error,
};

enum ata_error : uint8_t {
  error_transfer = 0x80,
  error_uncorrectable = 0x40,
  error_no_such_block = 0x10,
  error_aborted = 0x04,
};

constexpr uint8_t queue_error_log = 0x10;

using ata_page = std::array<uint8_t, 512>;  // of a log, or of what a drive tells about itself

struct ata_command {
  uint8_t opcode;
  uint8_t device;
  uint16_t features;
  uint16_t count;
  uint64_t lba;  // 48 bits
  std::array<uint8_t, 16> packet;
  bool queued;
  bool among_queued;  // not queued itself, it came while queued commands were running

  uint8_t lba_byte(unsigned index) const { return static_cast<uint8_t>(lba >> 8 * index); }
  // Queued commands have it where others have their features.
  uint16_t length() const { return queued ? features : count; }
  uint32_t blocks() const { return length() ? length() : 0x10000; }

  bool reads_blocks() const { return opcode == ata_read_dma || opcode == ata_read_queued; }
  bool writes_blocks() const { return opcode == ata_write_dma || opcode == ata_write_queued; }
  bool names_blocks() const {
    return reads_blocks() || writes_blocks() || opcode == ata_read_verify ||
           opcode == ata_write_uncorrectable;
  }
  bool brings_data() const { return writes_blocks() || opcode == ata_download_microcode; }
  bool asks_for_queue_error() const {
    return (opcode == ata_read_log || opcode == ata_read_log_dma) && lba_byte(0) == queue_error_log;
  }
};

struct ata_outcome {
  uint8_t status = status_ready;
  uint8_t error = 0;
  uint64_t lba = 0;
  uint16_t count = 0;
  bool programmed_io = false;  // a transfer that ends with its data, without a last FIS

  bool failed() const { return status & (status_error | status_fault); }
};

constexpr ata_outcome aborted{.status = status_failed, .error = error_aborted};

// The memory of one command, piece by piece as its descriptors list it.
class dma_buffer {
 public:
  enum class fault : uint8_t { none, too_short, unreachable, odd };

  explicit dma_buffer(std::span<const ahci::descriptor> descriptors) : left_(descriptors) {}

  // The next piece, of `most` bytes at most; empty when the descriptors give no more.
  std::span<uint8_t> next(size_t most);
  // As much of `data` as there is room for.
  void put(std::span<const uint8_t> data);
  // The next `most` bytes, or as many as there are.
  std::vector<uint8_t> take(size_t most);
  void append_to(std::vector<uint8_t>& data, size_t most);
  // Compares the next bytes, which then count as moved.
  bool begins_with(std::span<const uint8_t> data);
  // Fills the next `most` bytes with what no disk holds.
  void scribble(size_t most);
  void skip(size_t bytes);

  uint64_t size() const;
  uint32_t moved() const { return moved_; }
  fault problem() const { return problem_; }
  // Whoever moves the data stops after so many bytes: the power goes.
  void stop_after(size_t bytes) { limit_ = bytes; }

 private:
  bool open_next();

  std::span<const ahci::descriptor> left_;
  std::span<uint8_t> piece_;
  size_t limit_ = SIZE_MAX;
  uint32_t moved_ = 0;
  fault problem_ = fault::none;
};

}  // namespace host
