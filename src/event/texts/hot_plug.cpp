// What was plugged in or pulled.
#include <iterator>

#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/event/texts/builders.h"
#include "src/event/texts/places.h"
#include "src/pal/device_table.h"

namespace {

// Turns a hot-plug event into the packed detail bytes and the message text of its record.
// event_text_hotplug picks a builder by record.subclass, whose values are listed here. The builder
// narrows the data words into a detail struct, stores it with set_event_detail and writes the
// text, in which record.detail mostly tells an insertion from a removal. Serial numbers are not
// part of the event data but are looked up while the text is built, so a replayed event shows
// none.
enum subject : uint16_t {
  hot_drive = 0,
  hot_power_supply = 1,
  hot_fan = 2,
  hot_ups = 3,
  hot_controller = 4,
  hot_non_disk = 5,
  hot_enclosure = 6,
  hot_redundant_path = 7,
};

struct hot_drive_detail {
  le16 drive;
  uint8_t configured;
  uint8_t spare;
  uint8_t drive_in_a_byte;
  uint8_t bay;
  uint8_t box_index;
  uint8_t box;
  connector_id connector;
  uint8_t path;
};

// The casts keep only the low bits: drive 300 stays 300 in drive but becomes 44 in
// drive_in_a_byte. The path is 0 here, and build_redundant_path fills it in afterwards.
hot_drive_detail drive_detail_of(const event_data& data, const drive_place& place) {
  return {.drive = static_cast<uint16_t>(data.data1),
          .configured = static_cast<uint8_t>(data.data2),
          .spare = static_cast<uint8_t>(data.data3),
          .drive_in_a_byte = static_cast<uint8_t>(data.data1),
          .bay = place.bay,
          .box_index = place.box_index,
          .box = place.box,
          .connector = place.connector,
          .path = 0};
}

// Without a bay the drive's number, counted from 1, stands for one. The subtraction puts it into
// the low byte, and no_box into the next.
drive_place place_of_plugged(const event_data& data) {
  constexpr uint32_t no_place = no_box << 8;
  // Drive 4 gives 4 - 255 = 0xFFFFFF05, so the low byte is 5 and the next one 0xFF. This works for
  // numbers up to 254; from 255 on the subtraction no longer borrows.
  const uint32_t word =
      data.data4 == no_place ? static_cast<uint32_t>(data.data1) - 255 : data.data4;
  return place_in_word(data.data1, word);
}

void build_drive(event_record& record, const event_data& data, event_mode mode) {
  const drive_place place = place_of_plugged(data);
  hot_drive_detail detail = drive_detail_of(data, place);
  // Replaces the plain low byte left by drive_detail_of, so it has to come before the detail is
  // stored.
  detail.drive_in_a_byte = capped(data.data1);
  set_event_detail(record, detail);
  set_text_at_place(record, record.detail ? "Hot-plug drive inserted" : "Hot-plug drive removed",
                    place);
  // The serial is found by drive number alone, and during a replay that number may belong to
  // another drive than it did at the time of the event.
  if (mode == event_mode::replay) return;
  const auto drive = static_cast<uint32_t>(data.data1);
  add_event_text(record, " SN=%20s", serial_of_device(drive).text);
}

void build_non_disk(event_record& record, const event_data& data) {
  const drive_place place = place_of_plugged(data);
  set_event_detail(record, drive_detail_of(data, place));
  set_text_at_place(
      record,
      record.detail ? "Hot-plug Non-disk device inserted" : "Hot-plug Non-disk device removed",
      place);
}

// Reads the place from data4 as it stands, without the substitute bay of place_of_plugged. data5
// is the path, and record.detail has no influence on the text.
void build_redundant_path(event_record& record, const event_data& data) {
  drive_place place = place_in_word(data.data1, data.data4);
  const auto device = static_cast<uint32_t>(data.data1);
  // Numbers outside the drive range are not looked up and keep the connector and box from data4.
  // Both fields are replaced before drive_detail_of copies the place, so that detail and text
  // agree.
  if (data.data1 < MAX_BMIC_DRIVES) {
    place.connector = connector_of_device(device, data.data5);
    place.box = static_cast<uint8_t>(get_box_on_port(device, data.data5));
  }
  hot_drive_detail detail = drive_detail_of(data, place);
  detail.path = static_cast<uint8_t>(data.data5);
  set_event_detail(record, detail);
  set_text_at_place(record, "Disk Drive redundant path removed", place);
}

// data3 goes in as the box index, the argument for which build_enclosure passes its own box_index.
void build_part_of_box(event_record& record, const event_data& data, event_mode mode) {
  box_detail detail = box_detail_of(data.data1, data.data2, data.data3);
  const char first = detail.connector.shown(0), second = detail.connector.shown(1);
  switch (record.subclass) {
    case hot_power_supply:
      set_event_text(record, "Power supply %s. Port=%c%c Box=%u",
                     record.detail ? "inserted" : "removed", first, second, detail.box);
      break;
    case hot_ups:
      set_event_text(record, "UPS %s power supply. Port=%c%c Box=%u",
                     record.detail ? "connected to" : "removed from", first, second, detail.box);
      break;
    // Of the three subclasses sent here only hot_fan is left for this branch.
    default:
      detail.data4 = static_cast<uint8_t>(data.data4);
      set_text_of_box(
          record, record.detail ? "Fan inserted" : "Fan removed", detail,
          mode == event_mode::live ? serial_of_box(detail.box_index) : serial_number_text{});
  }
  // Stored after the switch because the fan branch still adds data4 to the detail.
  set_event_detail(record, detail);
}

void build_controller(event_record& record, const event_data& data) {
  // The letter A is 65, so data1 = 1 prints controller A and 2 prints B.
  constexpr char before_a = 64;
  set_event_detail(record, le16(static_cast<uint16_t>(data.data1)));
  set_event_text(record, "Redundant controller %c %s",
                 printable(static_cast<char>(data.data1 + before_a)),
                 record.detail ? "inserted" : "removed");
}

struct enclosure_detail {
  uint8_t box_index;
  uint8_t box;
  connector_id connector;
  uint8_t position;  // of the expander among the box's
  uint8_t module;
  uint8_t link_rates[2];
  le64 address;
  le16 device;
  le16 handle;
  be32 box_on_port;
};
// The fields add up to 24 bytes, so the assertion fails as soon as padding appears or a field
// changes its size.
static_assert(sizeof(enclosure_detail) == 0x22 - 0x0A);

const char* enclosure_phrase(uint16_t detail) {
  // Indexed by record.detail. The two empty strings hold places 6 and 7 so that 8 and 9 line up;
  // values from 10 on give an empty string too.
  constexpr const char* phrases[] = {"Enclosure removed",
                                     "Enclosure added",
                                     "Enclosure IO module removed",
                                     "Enclosure IO module added",
                                     "Enclosure repaired",
                                     "Enclosure IO module repaired",
                                     "",
                                     "",
                                     "External array controller removed",
                                     "External array controller added"};
  return detail < std::size(phrases) ? phrases[detail] : "";
}

// These are the values whose phrase in enclosure_phrase speaks of an IO module, so the two have to
// change together.
constexpr bool concerns_a_module(uint16_t detail) {
  return detail == 2 || detail == 3 || detail == 5;
}

// The device is an expander of the box, reached on the path of data4.
void build_enclosure(event_record& record, const event_data& data, event_mode mode) {
  // Fields not named here start at zero and stay so when the device or its path is out of range.
  enclosure_detail detail = {.position = static_cast<uint8_t>(data.data2),
                             .module = static_cast<uint8_t>(data.data3),
                             .device = static_cast<uint16_t>(data.data1),
                             .box_on_port = data.data5};
  const auto device = static_cast<uint32_t>(data.data1);
  const uint32_t path = data.data4;
  // The number arrives with its bytes reversed: 0x02000000 is box 2. It is printed unless the
  // lookup below finds a better one.
  uint32_t box = __builtin_bswap32(data.data5);
  serial_number_text serial = {};
  // Both numbers index tables, so both are checked first. Otherwise the text has to do with the
  // box from data5 and an empty serial.
  if (data.data1 < device_count && path < device_path_count) {
    const PAL_DEVICE_PATH& way = device_path(device, path);
    detail.handle = static_cast<uint16_t>(way.Handle);
    detail.address = way.WWN;
    detail.link_rates[0] = pal_device(device).NegLinkRate[0];
    detail.link_rates[1] = pal_device(device).NegLinkRate[1];
    detail.box_index = drive_params[device].box_index;
    detail.connector = connector_of_device(device, path);
    // Without a known box the serial is the device's own, and the box number from data5 stays in
    // the text.
    if (detail.box_index > box_count) {
      serial = serial_of_device(device);
    } else {
      serial = serial_of_box(detail.box_index);
      detail.box = static_cast<uint8_t>(get_box_on_port(device, path));
      // A module is reported with the connector and box seen on the expander's path; for an event
      // of the whole enclosure the box's own values from box_detail_of replace them.
      if (!concerns_a_module(record.detail)) {
        const box_detail whole = box_detail_of(0, 0, detail.box_index);
        detail.connector = whole.connector;
        detail.box = whole.box;
      }
      box = detail.box;
    }
  }
  if (mode == event_mode::replay) serial = {};
  set_event_detail(record, detail);
  set_event_text(record, "%s, Port=%c%c, storage system %u - %s", enclosure_phrase(record.detail),
                 detail.connector.shown(0), detail.connector.shown(1), box, serial.text);
}

}  // namespace

// The mode goes only to the builders that can show a serial. A subclass without a case leaves the
// record as it was.
void event_text_hotplug(event_record& record, const event_data& data, event_mode mode) {
  switch (record.subclass) {
    case hot_drive:
      return build_drive(record, data, mode);
    case hot_power_supply:
    case hot_fan:
    case hot_ups:
      return build_part_of_box(record, data, mode);
    case hot_controller:
      return build_controller(record, data);
    case hot_non_disk:
      return build_non_disk(record, data);
    case hot_enclosure:
      return build_enclosure(record, data, mode);
    case hot_redundant_path:
      return build_redundant_path(record, data);
  }
}
