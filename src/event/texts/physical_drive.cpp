// Drives that fail, wear out or can't be trusted.
#include <iterator>

#include "src/event/texts/builders.h"
#include "src/event/texts/places.h"

namespace {

enum subject : uint16_t {
  drive_state = 0,
  drive_service = 1,
  drive_authentication = 2,
  drive_temperature = 3,
};
enum service : uint16_t { error_log_updated = 0, firmware_is_required = 1, wear_threshold = 3 };

struct drive_detail {
  le16 drive;
  uint8_t reason;
  uint8_t configured;
  uint8_t spare;
  // The drive's number again, but 255 when it doesn't fit: drive 300 is 300 in the first field and
  // 255 here.
  uint8_t drive_in_a_byte;
  uint8_t bay;
  uint8_t box_index;
  connector_id connector;
  uint8_t box;
};
// 11 bytes: 2 for the drive, 6 single ones, 2 for the connector and 1 for the box. Padding between
// the members would shift what follows it in the record.
static_assert(sizeof(drive_detail) == 0x15 - 0x0A);

// Without a bay the drive's number, from 1, stands for one.
uint32_t location_of(const event_data& data, uint32_t word) {
  // A box index of no_box together with bay 0. Drive 7 with this word gets 8, which place_in_word
  // splits into bay 8 and box index 0.
  constexpr uint32_t no_place = no_box << 8;
  return word == no_place ? static_cast<uint32_t>(data.data1) + 1 : word;
}

// Fills the detail and returns the same place, so that the caller's text names the bay and box
// that the bytes hold.
drive_place build_drive_detail(event_record& record, const event_data& data, uint32_t location) {
  const drive_place place = place_in_word(data.data1, location);
  set_event_detail(record, drive_detail{.drive = static_cast<uint16_t>(data.data1),
                                        .reason = static_cast<uint8_t>(data.data2),
                                        .configured = static_cast<uint8_t>(data.data3),
                                        .spare = static_cast<uint8_t>(data.data4),
                                        .drive_in_a_byte = capped(data.data1),
                                        .bay = place.bay,
                                        .box_index = place.box_index,
                                        .connector = place.connector,
                                        .box = place.box});
  return place;
}

// Details 0 to 2 are followed by a reason and, unless replayed, a serial number; 3 and 4 end with
// the place. A detail past the table gets an empty phrase, but its detail bytes are still filled.
void build_state(event_record& record, const event_data& data, event_mode mode) {
  constexpr const char* phrases[] = {"Physical drive failure", "Drive failure imminent",
                                     "Drive is offline/disabled", "Drive is re-enabled",
                                     "SSD Drive is reporting wear-out conditions"};
  constexpr uint16_t last_with_reason = 2;
  const drive_place place = build_drive_detail(record, data, location_of(data, data.data5));
  set_text_at_place(record, record.detail < std::size(phrases) ? phrases[record.detail] : "",
                    place);
  if (record.detail > last_with_reason) return;
  // Cut to a byte so that the text shows the same reason as the detail: 0x1A3 becomes 0xA3 in
  // both.
  add_event_text(record, " reason=0x%02X", static_cast<uint8_t>(data.data2));
  // The serial number is looked up by drive number at this moment and isn't part of the event's
  // data, so a replay could show that of a different drive.
  if (mode == event_mode::replay) return;
  const serial_number_text serial = serial_of_device(static_cast<uint32_t>(data.data1));
  if (serial.text[0]) add_event_text(record, " SN=%s", serial.text);
}

// The place comes in data3 and is used as it stands, without the fallback of location_of. Reason,
// configured, spare and drive_in_a_byte aren't named here, so they are zero.
void build_error_log(event_record& record, const event_data& data) {
  const drive_place place = place_in_word(data.data1, data.data3);
  set_event_detail(record, drive_detail{.drive = static_cast<uint16_t>(data.data1),
                                        .bay = place.bay,
                                        .box_index = place.box_index,
                                        .connector = place.connector,
                                        .box = place.box});
  set_text_at_place(record, "Drive error log updated", place);
}

// Its data are the addresses of two texts, which are gone when the event is replayed.
void build_firmware_request(event_record& record, const event_data& data, event_mode mode) {
  if (mode == event_mode::replay) return;
  const auto* const model = reinterpret_cast<const char*>(data.data1);
  const auto* const version = reinterpret_cast<const char*>(data.data2);
  struct {
    char model[16];
    char version[4];
  } detail = {};
  // A model of 16 characters or more fills its field without a closing zero; a shorter one is
  // followed by the zeros of the initialiser.
  memcpy(detail.model, model, strnlen(model, sizeof detail.model));
  memcpy(detail.version, version, strnlen(version, sizeof detail.version));
  set_event_detail(record, detail);
  // Printed from the texts themselves, since the fields of the detail may lack a closing zero.
  set_event_text(record, "Drive firmware update req., model %s (min. ver=%s)", model, version);
}

void build_wear(event_record& record, const event_data& data) {
  const drive_place place = place_in_word(data.data1, location_of(data, data.data4));
  struct {
    le16 drive;
    uint8_t bay;
    uint8_t box_index;
    connector_id connector;
    uint8_t box;
    uint8_t left;
    uint8_t in_percent;
  } const detail = {.drive = static_cast<uint16_t>(data.data1),
                    .bay = place.bay,
                    .box_index = place.box_index,
                    .connector = place.connector,
                    .box = place.box,
                    .left = static_cast<uint8_t>(data.data2),
                    .in_percent = static_cast<uint8_t>(data.data3)};
  set_event_detail(record, detail);
  // data3 picks the unit: 5 in data2 reads "5 percent" when data3 is nonzero and "5 days" when it
  // is zero.
  set_event_text(record, "SSD Wear Status: %u %s threshold passed, Port=%c%c Box=%u Bay=%u",
                 detail.left, data.data3 ? "percent" : "days", place.connector.shown(0),
                 place.connector.shown(1), place.box, place.bay);
}

void build_temperature(event_record& record, const event_data& data) {
  struct {
    le32 drive;
    uint8_t current;
    uint8_t threshold;
    uint8_t maximum;
  } const detail = {.drive = static_cast<uint32_t>(data.data1),
                    .current = static_cast<uint8_t>(data.data2),
                    .threshold = static_cast<uint8_t>(data.data3),
                    .maximum = static_cast<uint8_t>(data.data4)};
  set_event_detail(record, detail);
  // Drive 7 is shown as D007. The readings are printed for a nonzero detail too, just with a
  // different ending.
  set_event_text(record, "D%03u (current:%u/threshold:%u/max:%u): %s", +detail.drive,
                 +detail.current, detail.threshold, detail.maximum,
                 record.detail ? "Invalid Detail" : "Could not read temperature");
}

}  // namespace

// A subclass or service detail without a case, such as service detail 2, leaves the record
// untouched. The mode matters to two builders, which use something that a stored event doesn't
// hold.
void event_text_physical_drive(event_record& record, const event_data& data, event_mode mode) {
  switch (record.subclass) {
    case drive_state:
      return build_state(record, data, mode);
    case drive_service:
      if (record.detail == error_log_updated) return build_error_log(record, data);
      if (record.detail == firmware_is_required) return build_firmware_request(record, data, mode);
      if (record.detail == wear_threshold) return build_wear(record, data);
      return;
    case drive_authentication:
      // The argument is built first, so the detail is filled before the text. data5 is taken as it
      // stands, without location_of.
      return set_text_at_place(record, "Drive could not be authenticated",
                               build_drive_detail(record, data, data.data5));
    case drive_temperature:
      return build_temperature(record, data);
  }
}
