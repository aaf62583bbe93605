// The mailbox through which the server's management processor sends host commands, as it lies in
// the memory segment that both can reach. Nothing in it can be trusted, and it may change under a
// reader: take a copy, then test the copy.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/tasks/intake/command_list.h"

constexpr char mailbox_signature[] = "TS-2-Kvo";

// Who may write to the mailbox. The controller goes by its PCI slot.
struct mailbox_ownership {
  static constexpr uint16_t management_processor = 0xFFFF;
  uint16_t owner;
  uint16_t previous_owner;

  // As it stands in the mailbox, the owner in the low half.
  static constexpr mailbox_ownership in(uint32_t word) {
    return {static_cast<uint16_t>(word), static_cast<uint16_t>(word >> 16)};
  }
  constexpr uint32_t word() const { return uint32_t{previous_owner} << 16 | owner; }
};

// Addresses are bus addresses.
struct mailbox_command {
  uint8_t reply_queue;
  uint8_t sg_count;
  le16 sg_total;
  le64 tag;
  uint8_t lun[8];
  uint8_t request[20];
  le64 error_address;
  le32 error_length;
  le64 data_address;
  le32 data_length;
  le32 data_extension;
};
static_assert(sizeof(mailbox_command) ==
              offsetof(CommandList_struct, sg) + sizeof(scatter_gather_element));

struct mailbox_segment {
  char signature[8];
  le64 slot_map;
  le32 transfer_size;
  uint8_t reserved[12];
  mailbox_command command;
  uint8_t error[32];  // the ownership word stands at 8
  uint8_t data[4];    // and more, to the end of the segment
};
static_assert(offsetof(mailbox_segment, command) == 32);
static_assert(offsetof(mailbox_segment, error) == 100);
static_assert(offsetof(mailbox_segment, data) == 132);
constexpr uint32_t ownership_in_error = 8;
// From the start of the command.
constexpr uint32_t mailbox_ownership_offset = sizeof(mailbox_command) + ownership_in_error;
constexpr uint32_t mailbox_size =
    offsetof(mailbox_segment, data) - offsetof(mailbox_segment, command);
