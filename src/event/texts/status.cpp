// The controller's own state: cables, memory, cache, cabling, backup power, connector modes.
#include <iterator>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/encl/common/locations.h"
#include "src/event/texts/builders.h"
#include "src/event/texts/places.h"
#include "src/hw/board/board.h"

namespace {

// Values of the record's subclass. 3 has no case below, so such a record is left as it came.
enum subject : uint16_t {
  status_managed_cable = 0,
  status_memory = 1,
  status_fan = 2,
  status_cache = 4,
  status_bus_speed = 5,
  status_phy = 6,
  status_cabling = 7,
  status_pci_link = 8,
  status_enclosure_management = 9,
  status_encryption_test = 10,
  status_backup_power = 11,
  status_connector_mode = 12,
};

// Both checks come before the first write, so a rejected event is logged and its record stays as
// it was.
void build_managed_cable(event_record& record, const event_data& data) {
  constexpr const char* troubles[] = {"is not an authentic KRV cable", "mgmt interface has failed",
                                      "is reporting link errors", "configuration has failed"};
  if (record.detail >= std::size(troubles)) {
    log_error("Invalid Managed Cable async host event (detail=%u)\n", +record.detail);
    return;
  }
  if (data.data1 >= hw_board.external_connector_count) {
    log_error("Invalid Managed Cable async host event (detail=%u, data1=%u)\n", +record.detail,
              data.data1);
    return;
  }
  const board_connector& connector = hw_board.external_connector[data.data1];
  struct {
    le16 number;
    connector_id connector;
  } detail = {.number = static_cast<uint16_t>(data.data1), .connector = no_connector};
  // A connector without a name keeps the question marks of no_connector.
  if (connector.name[0]) detail.connector = {{connector.name[0], connector.name[1]}};
  set_event_detail(record, detail);
  // The two characters have no closing zero, so the precision of 2 has to stop the read.
  // Characters 1 and E give "P1E".
  set_event_text(record, "The cable attached to P%2.2s %s", detail.connector.character,
                 troubles[record.detail]);
}

void build_fan(event_record& record, const event_data& data) {
  constexpr const char* states[] = {"Fan failure", "Fan degraded", "Fan is now operational"};
  box_detail detail = box_detail_of(data.data1, data.data2, data.data3);
  // box_detail_of leaves this byte zero; it has to be set before the detail is copied into the
  // record.
  detail.data4 = static_cast<uint8_t>(data.data4);
  set_event_detail(record, detail);
  // Uses the index as stored in the detail, so the serial number belongs to the box whose port and
  // number are printed.
  set_text_of_box(record, record.detail < std::size(states) ? states[record.detail] : "", detail,
                  serial_of_box(detail.box_index));
}

// Details 0 and 1 print their codes, 2 to 7 take a text from the table, and higher ones fill the
// detail bytes alone.
void build_cache(event_record& record, const event_data& data) {
  constexpr const char* texts[] = {
      "Cache battery/Super cap is missing",
      "",
      "Cache module is missing",
      "Cache module flash memory is missing (but Super cap is attached)",
      "Cache module is incompatible with controller",
      "Cache module power source has connection error",
  };
  constexpr uint16_t first_plain_text = 2;
  struct {
    le16 disable_code;
    le32 status;
  } const detail = {.disable_code = static_cast<uint16_t>(data.data1),
                    .status = static_cast<uint32_t>(data.data2)};
  set_event_detail(record, detail);
  if (record.detail == 0) {
    set_event_text(record, "Cache disabled, disable_code=0x%04X status=0x%08X", data.data1,
                   data.data2);
  } else if (record.detail == 1) {
    set_event_text(record, "Cache enabled, status=0x%08X", data.data2);
  } else if (record.detail < first_plain_text + std::size(texts)) {
    // The table starts at detail 2: detail 4 reads texts[2], the missing cache module.
    set_event_text(record, "%s", texts[record.detail - first_plain_text]);
  }
}

// The detail bytes are filled whatever the detail, the text just for 0. Ports are printed from 1,
// so a data1 of 0 reads as port 1.
void build_bus_speed(event_record& record, const event_data& data) {
  set_event_detail(record, box_detail_of(data.data1, data.data2, data.data3));
  if (record.detail == 0) {
    set_event_text(record, "SCSI bus speed downshifted, SCSI port %u", data.data1 + 1);
  }
}

void build_cabling(event_record& record, const event_data& data) {
  if (record.detail != 0) return;
  struct {
    uint8_t box_index;
    // Looked up with the capped index: 300 is tried as 255, where its low byte 44 could name a
    // different box.
    uint8_t box;
    // Comes from the event, not from the box: a data2 of 0x3145 is port 1E.
    connector_id connector;
    uint8_t data3;
  } const detail = {
      .box_index = static_cast<uint8_t>(data.data1),
      .box = box_detail_of(0, 0, capped(data.data1)).box,
      .connector = connector_in(data.data2),
      .data3 = static_cast<uint8_t>(data.data3),
  };
  set_event_detail(record, detail);
  set_event_text(record, "Unsupported Redundant Cabling detected, Port=%c%c",
                 detail.connector.shown(0), detail.connector.shown(1));
  if (data.data1 <= box_count) add_event_text(record, " Box=%u", detail.box);
}

void build_pci_link(event_record& record, const event_data& data) {
  if (record.detail != 0) return;
  struct {
    le32 count;
    le32 status;
  } const detail = {static_cast<uint32_t>(data.data1), static_cast<uint32_t>(data.data2)};
  set_event_detail(record, detail);
  set_event_text(record, "PCI-E LL correctable errors, count=%u, LLErrStatus=0x%08X", data.data1,
                 data.data2);
}

void build_enclosure_management(event_record& record, const event_data& data) {
  constexpr const char* texts[] = {
      "Enclosure IO management module is now operational Device=%u Port=%c%c Box=%u",
      "Enclosure IO management module failure Device=%u Port=%c%c Box=%u"};
  constexpr uint16_t none_left = 2;
  // Holds the index into texts to 0 and 1 further down, since 2 has a wording of its own.
  if (record.detail > none_left) {
    log_error("Invalid hardware event Sub:%u Det:%u Drv:%u\n", +record.subclass, +record.detail,
              data.data1);
    return;
  }
  const auto device = static_cast<uint32_t>(data.data1);
  // Port and box are looked up by device number when the text is built; the event supplies just
  // that number.
  const connector_id connector = connector_of_device(device);
  // 8 bytes with the connector at both ends, at offsets 0 and 6, and the box at 4.
  struct {
    connector_id connector;
    uint8_t reserved[2];
    le16 box;
    connector_id connector_again;
  } const detail = {.connector = connector,
                    .reserved = {},
                    .box = static_cast<uint16_t>(get_box_on_port(device, the_active_path)),
                    .connector_again = connector};
  set_event_detail(record, detail);
  if (record.detail == none_left) {
    set_event_text(record, "Enclosure IO management failure - no management Box=%u", +detail.box);
  } else {
    // The table's entries serve as formats, so each must take a device, two port characters and a
    // box, in this order.
    set_event_text(record, texts[record.detail], device, connector.shown(0), connector.shown(1),
                   +detail.box);
  }
}

// Codes 0 to 9 index the table; the later ones are sparse, from 0xA0 to 0xF0 in the hexadecimal
// that the text prints. Null means a code without a phrase, which the caller has to test for.
const char* backup_power_phrase(uint16_t detail) {
  constexpr const char* first[] = {"GB is initializing",
                                   "GB is ready",
                                   "GB Learning cycle start",
                                   "GB Learning cycle has passed",
                                   "GB learning cycle has failed",
                                   "GB supercap has exceeded maximum temperature",
                                   "GB supercap has exceeded warning temperature",
                                   "GB supercap temperature is okay",
                                   "GB supercap is over voltage",
                                   "GB supercap voltage is okay"};
  if (detail < std::size(first)) return first[detail];
  switch (detail) {
    case 160:
      return "GB supercap has exceeded max current";
    case 176:
      return "GB supercap current is okay";
    case 192:
      return "GB supercap is nearing EOL";
    case 208:
      return "GB super cap is EOL, replacement required";
    case 240:
      return "GB has failed";
    default:
      return nullptr;
  }
}

void build_backup_power(event_record& record) {
  // The code itself is the detail and is stored even when there is no phrase for it.
  set_event_detail(record, record.detail);
  const char* const phrase = backup_power_phrase(record.detail);
  // Code 160 gives "GB event, 0xA0 GB supercap has exceeded max current".
  if (phrase) set_event_text(record, "GB event, 0x%X %s", +record.detail, phrase);
}

// Sets a text and no detail bytes. The names are looked up by connector index, as the board gives
// them at this moment.
void build_connector_mode(event_record& record, const event_data& data) {
  constexpr const char* texts[] = {"%s mode and %s mode are in conflict",
                                   "%s mode and %s mode changed without user input"};
  if (record.detail >= std::size(texts)) return set_event_text(record, "Invalid Detail");
  connector_id first, second;
  board_get_connector_name(first.character,
                           board_get_connector_by_index(static_cast<uint8_t>(data.data1)));
  board_get_connector_name(second.character,
                           board_get_connector_by_index(static_cast<uint32_t>(data.data2)));
  set_event_text(record, texts[record.detail], first.character, second.character);
}

}  // namespace

// Dispatches on the subclass; the builders look at the detail and answer an unknown one
// differently: with a logged error, an empty phrase, a text that says so or no text at all.
void event_text_status(event_record& record, const event_data& data) {
  switch (record.subclass) {
    case status_managed_cable:
      return build_managed_cable(record, data);
    case status_memory:
      return set_event_text(record, "Controller memory ECC error limit exceeded");
    case status_fan:
      return build_fan(record, data);
    case status_cache:
      return build_cache(record, data);
    case status_bus_speed:
      return build_bus_speed(record, data);
    case status_phy:
      return event_text_phy(record, data);
    case status_cabling:
      return build_cabling(record, data);
    case status_pci_link:
      return build_pci_link(record, data);
    case status_enclosure_management:
      return build_enclosure_management(record, data);
    case status_encryption_test:
      return set_event_text(record, "%s", record.detail ? "" : "Encryption Self-Test failed");
    case status_backup_power:
      return build_backup_power(record);
    case status_connector_mode:
      return build_connector_mode(record, data);
  }
}
