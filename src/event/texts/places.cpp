/*
 * Turns drive and box numbers from events into ports, boxes, bays and serial numbers, and prints
 * them in the wording that the event texts share. place_of_drive reads the tables as they are now,
 * and place_in_word lays the bay and box index of the event over its result. Numbers are checked
 * against the limits of the drive and enclosure tables before they index them; one out of range
 * leaves the looked-up fields at their defaults.
 */
#include "src/event/texts/places.h"

#include <algorithm>

#include "src/core/device_port.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"

connector_id connector_of_device(uint32_t device, uint32_t path) {
  connector_id id;
  board_get_connector_name(id.character, get_device_connector(device, path, false));
  return id;
}

drive_place place_of_drive(uint64_t number) {
  // Compared in 64 bits before the cast: 0x100000003 would otherwise pass as drive 3.
  if (number >= MAX_BMIC_DRIVES || !drive_params) return {.connector = no_connector};
  const auto drive = static_cast<uint32_t>(number);
  const drive_params_entry& entry = drive_params[drive];
  return {.bay = entry.phys_bay_in_box,
          .box_index = entry.box_index,
          .box = static_cast<uint8_t>(get_box_on_port(drive, the_active_path)),
          .connector = connector_of_device(drive)};
}

drive_place place_in_word(uint64_t drive, uint32_t word) {
  drive_place place = place_of_drive(drive);
  // The word 0x0203 gives bay 3 and box index 2; port and box number stay those of the tables.
  place.bay = static_cast<uint8_t>(word);
  place.box_index = static_cast<uint8_t>(word >> 8);
  return place;
}

void set_text_at_place(event_record& record, const char* what, const drive_place& place) {
  set_event_text(record, "%s, Port=%c%c Box=%u Bay=%u", what, place.connector.shown(0),
                 place.connector.shown(1), place.box, place.bay);
}

box_detail box_detail_of(uint64_t data1, uint64_t data2, uint32_t box_index) {
  box_detail detail = {.data1 = static_cast<uint16_t>(data1),
                       .data2 = static_cast<uint16_t>(data2),
                       .box_index = static_cast<uint8_t>(box_index)};
  // Connector and box stay zero for an unknown index, but the data words are kept.
  if (detail.box_index >= box_count) return detail;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[detail.box_index];
  std::copy_n(box.connector_name, sizeof detail.connector.character, detail.connector.character);
  detail.box = box.box_on_port;
  return detail;
}

serial_number_text serial_of_device(uint32_t device) {
  serial_number_text serial = drive_serial_number_trimmed(device);
  // Cuts from the end backwards and stops at the first other character, so blanks inside the
  // number stay.
  for (size_t end = strlen(serial.text); end > 0 && serial.text[end - 1] == ' '; end--) {
    serial.text[end - 1] = 0;
  }
  return serial;
}

serial_number_text serial_of_box(uint32_t box_index) {
  if (box_index >= box_count) return {};
  // A box without a processor of its own names none, or a drive.
  const uint32_t processor = sas_enclosure[box_index].active_sep_index;
  if (processor < PALMGR.MaxDrivesOnCtlr || processor >= device_not_found) return {};
  return serial_of_device(processor);
}

void set_text_of_box(event_record& record, const char* what, const box_detail& box,
                     const serial_number_text& serial) {
  set_event_text(record, "%s, Port=%c%c, storage system %u - %s", what, box.connector.shown(0),
                 box.connector.shown(1), box.box, serial.text);
}
