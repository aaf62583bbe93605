// The server's management processor. It sends host commands to the controller through a mailbox in
// a memory segment that both can reach, one at a time.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "host/driver/command.h"
#include "host/kernel/clock.h"

namespace host {

class management_processor {
 public:
  // Offsets in the segment.
  static constexpr uint32_t command_at = 32, error_at = 100, ownership_at = 108, data_at = 132;
  // The owner in the low half, the one before in the high half.
  static constexpr uint32_t for_controller = 0xFFFF001F, for_processor = 0x001FFFFF;

  management_processor(void* segment, uint32_t size);

  // As before every start of the controller: the mailbox is the processor's, and empty.
  void lay_out();
  std::string signature = "TS-2-Kvo";  // 8 characters, for tests that spoil them

  // None when the mailbox doesn't come back in time, or the power goes.
  std::optional<reply> run(const command& command, nanoseconds limit = std::chrono::minutes(2));

  // What run() is made of, for tests that break the rules.
  std::vector<uint8_t> mailbox_with(const command& command) const;
  void write(uint32_t offset, std::span<const uint8_t> bytes);
  std::vector<uint8_t> read(uint32_t offset, uint32_t length) const;
  void hand_over(uint32_t ownership = for_controller);
  bool wait_for_mailbox(nanoseconds limit = std::chrono::minutes(2));
  uint64_t bus_address(uint32_t offset) const;
  uint32_t segment_size() const { return size_; }
  uint32_t data_room() const { return size_ - data_at; }

 private:
  uint32_t ownership() const;

  volatile uint8_t* const segment_;
  const uint32_t size_;
};

}  // namespace host
