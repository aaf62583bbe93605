// Where an event happened, in the words and the bytes that all events share.
#pragma once

#include <cstdint>
#include <cstring>

#include "src/cli/print/format.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_log.h"
#include "src/pal/device_info.h"

// Texts are cut to their room.
template <class... Arguments>
void set_event_text(event_record& record, const char* format, const Arguments&... arguments) {
  bounded_snprintf(record.text, sizeof record.text, format, arguments...);
}
template <class... Arguments>
void add_event_text(event_record& record, const char* format, const Arguments&... arguments) {
  const size_t length = strnlen(record.text, sizeof record.text - 1);
  bounded_snprintf(record.text + length, sizeof record.text - length, format, arguments...);
}

template <class Detail>
void set_event_detail(event_record& record, const Detail& detail) {
  static_assert(sizeof detail <= sizeof record.class_detail && alignof(Detail) == 1);
  memcpy(record.class_detail, &detail, sizeof detail);
}

// 255 stands for every number that doesn't fit into its byte.
constexpr uint8_t capped(uint64_t number) {
  return number < 255 ? static_cast<uint8_t>(number) : uint8_t{255};
}

// The data words of a stored event can hold anything.
constexpr char printable(char character) {
  return character > ' ' && character <= '~' ? character : '?';
}

// The two characters of a connector's name: `??` for a device without one, zeros for a box that
// isn't known.
struct connector_id {
  char character[2];
  char shown(uint32_t index) const { return printable(character[index]); }
};
inline constexpr connector_id no_connector = {{'?', '?'}};
connector_id connector_of_device(uint32_t device, uint32_t path = the_active_path);
// From the high and the low byte of a data word.
constexpr connector_id connector_in(uint64_t word) {
  return {{static_cast<char>(word >> 8), static_cast<char>(word)}};
}

struct drive_place {
  uint8_t bay;
  uint8_t box_index;
  uint8_t box;  // as counted on the connector
  connector_id connector;
};
// All zeros, with no_connector, for a number that isn't a drive's.
drive_place place_of_drive(uint64_t drive);
// The drive's place, but with the bay and the box index of an event's data word: the raiser took
// those before the drive went.
drive_place place_in_word(uint64_t drive, uint32_t word);

// "<what>, Port=1I Box=1 Bay=3".
void set_text_at_place(event_record& record, const char* what, const drive_place& place);

// Everything that concerns a box begins its detail so.
struct box_detail {
  le16 data1;
  le16 data2;
  le16 box_index;
  connector_id connector;
  uint8_t box;
  uint8_t data4;
};
box_detail box_detail_of(uint64_t data1, uint64_t data2, uint32_t box_index);

// Without blanks on either side.
serial_number_text serial_of_device(uint32_t device);
// Of the box's enclosure processor; empty when there is none.
serial_number_text serial_of_box(uint32_t box_index);
// "<what>, Port=1E, storage system 1 - <serial>".
void set_text_of_box(event_record& record, const char* what, const box_detail& box,
                     const serial_number_text& serial);
