#include "src/event/event_text.h"

#include <iterator>

#include "src/cli/print/severity.h"
#include "src/event/texts/builders.h"
#include "src/event/texts/places.h"

namespace {

enum event_class : uint16_t {
  class_notifier = 0,
  class_hot_plug = 1,
  class_status = 2,
  class_environment = 3,
  class_physical_drive = 4,
  class_logical_drive = 5,
  class_redundant_controller = 6,
  class_log_line = 11,
  class_lockup = 12,
  class_firmware_lock = 13,
  class_encryption = 14,
  class_broadcast = 15,
  class_activation = 16,
  last_class = class_activation,
};

void build_notifier(event_record& record) {
  constexpr const char* texts[] = {"No events to report.", "Event Notifier Disabled.",
                                   "Event timeout reached; no events to report."};
  if (record.subclass == 1 && record.detail == 0) {
    set_event_text(record, "Event queue overflow.");
  } else if (record.subclass == 0 && record.detail < std::size(texts)) {
    set_event_text(record, "%s", texts[record.detail]);
  }
}

void build_redundant_controller(event_record& record, const event_data& data) {
  if (record.subclass != 0 || record.detail != 0) return;
  struct {
    le32 data1;
    le32 data2;
  } const detail = {static_cast<uint32_t>(data.data1), static_cast<uint32_t>(data.data2)};
  set_event_detail(record, detail);
  set_event_text(record, "Redundant controller status change");
}

// data1 is the line's address and data2 its length. A replayed event has lost it.
void build_log_line(event_record& record, const event_data& data, event_mode mode) {
  if (mode == event_mode::replay) return;
  set_event_text(record, "%.*s", data.data2, reinterpret_cast<const char*>(data.data1));
}

void build_lockup(event_record& record, const event_data& data) {
  if (record.subclass != 0 || record.detail != 0) return;
  struct {
    uint8_t code_in_a_byte;
    le32 detail;
    le32 code;
  } const detail = {capped(data.data1), static_cast<uint32_t>(data.data2),
                    static_cast<uint32_t>(data.data1)};
  set_event_detail(record, detail);
  set_event_text(record, "Previous Firmware Lockup Detected, Lockup Code=0x%04X Detail=0x%08X",
                 data.data1, data.data2);
}

void build_firmware_lock(event_record& record, const event_data& data, event_mode mode) {
  if (record.subclass != 0) return;
  if (record.detail == 1) {
    set_event_text(record, "Firmware has been locked and may not be flashed to another version");
  } else if (record.detail == 2) {
    set_event_text(record, "Firmware has been unlocked and may now be flashed");
  } else if (record.detail == 0 && mode == event_mode::live) {
    struct {
      uint8_t data1;
      char version[5];
    } detail = {.data1 = static_cast<uint8_t>(data.data1), .version = {}};
    const auto* const version = reinterpret_cast<const char*>(data.data2);
    memcpy(detail.version, version, strnlen(version, sizeof detail.version - 1));
    set_event_detail(record, detail);
  }
}

void build_broadcast(event_record& record) {
  constexpr const char* texts[] = {
      "Broadcast Change",     "Broadcast Reserved Change 0", "Broadcast Reserved Change 1",
      "Broadcast SES",        "Broadcast Expander",          "Broadcast Asynchronous Event",
      "Broadcast Reserved 3", "Broadcast Reserved 4"};
  if (record.subclass == 0 && record.detail < std::size(texts)) {
    set_event_text(record, "%s", texts[record.detail]);
  }
}

// Tells of new controller firmware that is activated while the server runs.
void build_activation(event_record& record, const event_data& data) {
  constexpr uint16_t operation = 0, trouble = 1;
  const auto is = [&](uint16_t subclass, uint16_t detail) {
    return record.subclass == subclass && record.detail == detail;
  };
  if (is(operation, 0)) {
    set_event_text(record, "OFA operation is pending: starts in %d minutes", data.data1);
  } else if (is(operation, 1)) {
    set_event_text(record, "OFA operation has been started");
  } else if (is(operation, 2)) {
    set_event_text(record, "OFA operation is complete");
  } else if (is(trouble, 0)) {
    set_event_text(record, "OFA arbiter failed: failure reason 0x%X%08X", data.data1, data.data2);
  } else if (is(trouble, 1)) {
    set_event_text(record, "OFA operation was cancelled by user");
  } else if (is(trouble, 2)) {
    set_event_text(record, "OFA operation failed");
  }
}

}  // namespace

void event_build_text(event_record& record, const event_data& data, event_mode mode) {
  switch (record.event_class) {
    case class_notifier:
      return build_notifier(record);
    case class_hot_plug:
      return event_text_hotplug(record, data, mode);
    case class_status:
      return event_text_status(record, data);
    case class_environment:
      return event_text_environment(record, data);
    case class_physical_drive:
      return event_text_physical_drive(record, data, mode);
    case class_logical_drive:
      return event_text_logical_drive(record, data);
    case class_redundant_controller:
      return build_redundant_controller(record, data);
    case class_log_line:
      return build_log_line(record, data, mode);
    case class_lockup:
      return build_lockup(record, data);
    case class_firmware_lock:
      return build_firmware_lock(record, data, mode);
    case class_encryption:
      return event_text_encryption(record);
    case class_broadcast:
      return build_broadcast(record);
    case class_activation:
      return build_activation(record, data);
    default:
      if (record.event_class <= last_class) return;
      log_error("invalid event C/S/D: %u/%u/%u\n", +record.event_class, +record.subclass,
                +record.detail);
  }
}
