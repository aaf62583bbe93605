// The part of a status reply that takes the next portion of the health log: records one after the
// other, each whole.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "src/base/byte_order.h"

// The second byte of every record.
enum class health_kind : uint8_t { once = 0x30, periodic = 0x09 };
enum health_class : uint32_t { health_at_start = 0x5C, health_while_running = 0x4C };

// Some record types of the first kind; `record_types` in health_schema.cpp has them all.
constexpr uint32_t health_last_lockup = 17, health_drive_errors = 18, health_log_lines = 19;

struct health_record_header {
  uint8_t one;
  uint8_t kind;  // health_kind
  le16 length;   // of what follows the first four bytes
  le32 reserved_4;
  le32 reserved_8;
  le32 number_12;
  le32 payload_length;
  le32 record_class;  // health_class
  le32 record_type;
  uint8_t reserved_28[20];
  le32 controller;  // its PCI slot
  uint8_t reserved_52[16];
};
static_assert(sizeof(health_record_header) == 68);

class health_area {
 public:
  explicit health_area(std::span<uint8_t> memory) : memory_(memory) {}

  uint32_t used() const { return used_; }
  uint32_t room() const { return static_cast<uint32_t>(memory_.size()) - used_; }
  uint8_t* next() const { return memory_.data() + used_; }
  void advance(uint32_t length) { used_ += length; }

 private:
  const std::span<uint8_t> memory_;
  uint32_t used_ = 0;
};

// The controller as the log names it, and the same in a byte.
uint32_t health_controller();
uint8_t health_controller_byte();

// All of them: false when the data doesn't fit. Nothing is appended then.
bool quorm_append(health_area& area, const void* data, uint32_t length);
template <class Record>
bool quorm_append(health_area& area, const Record& record) {
  return quorm_append(area, &record, sizeof record);
}
struct health_record_id {
  health_kind kind;
  uint32_t type;
  health_class record_class;
};
bool quorm_append_record(health_area& area, const health_record_id& id, const void* payload,
                         uint32_t length);
template <class Payload>
bool quorm_append_record(health_area& area, const health_record_id& id, const Payload& payload) {
  return quorm_append_record(area, id, &payload, sizeof payload);
}
