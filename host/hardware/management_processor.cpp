/*
 * Carries a host command to the controller and its result back through shared memory. run() writes
 * the payload, blank error fields and the command list, and turns the ownership word over last;
 * wait_for_mailbox() polls that word, and then payload and error fields are read back. The release
 * store in hand_over() and the acquire load in ownership() order the other bytes around the word.
 */
#include "host/hardware/management_processor.h"

#include <algorithm>
#include <cstring>

#include "host/kernel/machine.h"
#include "host/kernel/memory.h"

// It is no thread of the server's, so the thread sanitizer must not take it for one.
#define OUTSIDE_THE_SERVER [[gnu::no_sanitize("thread")]]

namespace host {

namespace {

// The mailbox has the start of the host driver's command list, with a single element.
constexpr size_t command_size = offsetof(CommandList_struct, sg) + sizeof(scatter_gather_element);
constexpr uint32_t error_size = 32;

template <class Number>
std::span<const uint8_t> bytes_of(const Number& number) {
  return {reinterpret_cast<const uint8_t*>(&number), sizeof number};
}

// The sense length stands in the segment, so it is capped at the bytes that were read behind the
// sense offset. The buffer must reach at least to that offset.
reply reply_from(const std::vector<uint8_t>& bytes) {
  error_information error = {};
  std::memcpy(&error, bytes.data(), std::min(bytes.size(), sizeof error));
  reply answer;
  answer.command_status = error.command_status;
  answer.scsi_status = error.scsi_status;
  answer.residual = error.residual;
  const size_t sense_room = bytes.size() - offsetof(error_information, sense);
  answer.sense.assign(error.sense, error.sense + std::min<size_t>(error.sense_length, sense_room));
  answer.error_written = error.command_status != 0;
  return answer;
}

}  // namespace

management_processor::management_processor(void* segment, uint32_t size)
    : segment_(static_cast<uint8_t*>(segment)), size_(size) {}

// The zeros cover bytes 0 to 131, the ownership word included, so ownership is set last, when the
// rest is in place. A segment of 4096 bytes gives a transfer size of 4096 - 132 = 3964.
void management_processor::lay_out() {
  const std::vector<uint8_t> empty(data_at);
  write(0, empty);
  write(0, {reinterpret_cast<const uint8_t*>(signature.data()), 8});
  const uint32_t slots = 1, transfer_size = size_ - data_at;
  write(8, bytes_of(slots));
  write(16, bytes_of(transfer_size));
  write(command_at, mailbox_with({}));
  hand_over(for_processor);
}

uint64_t management_processor::bus_address(uint32_t offset) const {
  return host::bus_address(const_cast<const uint8_t*>(segment_)) + offset;
}

std::vector<uint8_t> management_processor::mailbox_with(const command& command) const {
  CommandList_struct list = {};
  const uint32_t length = command.data ? static_cast<uint32_t>(command.data->size()) : 0;
  list.sg_count = length != 0;
  list.sg_total = list.sg_count;
  list.tag = bus_address(command_at);
  std::ranges::copy(command.lun, list.lun);
  list.cdb_length = static_cast<uint8_t>(command.cdb.size());
  list.type = command.type;
  list.timeout = command.timeout;
  std::ranges::copy(command.cdb, list.cdb);
  list.error_address = bus_address(error_at);
  list.error_length = error_size;
  list.sg[0] = {.address = bus_address(data_at), .length = length, .extension = 0};
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&list);
  return {bytes, bytes + command_size};
}

// The attribute covers only this function's own accesses, so the segment is indexed here and not
// given to a library copy. The caller keeps the range within the segment.
OUTSIDE_THE_SERVER void management_processor::write(uint32_t offset,
                                                    std::span<const uint8_t> bytes) {
  const uint8_t* const from = bytes.data();
  for (size_t i = 0, count = bytes.size(); i < count; i++) segment_[offset + i] = from[i];
}

OUTSIDE_THE_SERVER std::vector<uint8_t> management_processor::read(uint32_t offset,
                                                                   uint32_t length) const {
  std::vector<uint8_t> bytes(length);
  uint8_t* const to = bytes.data();
  for (uint32_t i = 0; i < length; i++) to[i] = segment_[offset + i];
  return bytes;
}

OUTSIDE_THE_SERVER void management_processor::hand_over(uint32_t ownership) {
  auto* const word = reinterpret_cast<volatile uint32_t*>(segment_ + ownership_at);
  __atomic_store_n(word, ownership, __ATOMIC_RELEASE);
}

OUTSIDE_THE_SERVER uint32_t management_processor::ownership() const {
  auto* const word = reinterpret_cast<volatile uint32_t*>(segment_ + ownership_at);
  return __atomic_load_n(word, __ATOMIC_ACQUIRE);
}

// Ownership is looked at before clock and power, so a mailbox that is already back counts even
// with a limit of zero. The whole word must match, the previous owner included.
bool management_processor::wait_for_mailbox(nanoseconds limit) {
  for (const nanoseconds end = now() + limit; ownership() != for_processor;
       sleep_for(std::chrono::milliseconds(10))) {
    if (now() > end || !current_machine().powered()) return false;
  }
  return true;
}

// The payload must fit data_room(). Without a reply the caller's buffer stays as it was, and the
// mailbox may still be the controller's.
std::optional<reply> management_processor::run(const command& command, nanoseconds limit) {
  if (command.data) write(data_at, {command.data->data(), command.data->size()});
  // Clears 108 - 100 = 8 bytes and stops short of the ownership word. An error left by the command
  // before could otherwise pass for this one's.
  write(error_at, std::vector<uint8_t>(ownership_at - error_at));
  write(command_at, mailbox_with(command));
  hand_over();
  if (!wait_for_mailbox(limit)) return {};
  if (command.data) {
    const std::vector<uint8_t> data = read(data_at, static_cast<uint32_t>(command.data->size()));
    std::ranges::copy(data, command.data->data());
  }
  return reply_from(read(error_at, error_size));
}

}  // namespace host
