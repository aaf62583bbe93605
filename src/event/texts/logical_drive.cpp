// Units: their states, rebuilds, parity and surface scans. data1 is the unit's number.
#include "src/event/texts/builders.h"
#include "src/event/texts/places.h"
#include "src/ris/image/listings.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

// Turns an event about a logical drive into the packed detail bytes and the text of its record.
// event_text_logical_drive chooses by record.subclass, whose values are listed here, and
// record.detail then selects the exact event within it. Each detail is a local struct filled from
// the data words, which have a different meaning from event to event. Numbers are cut to the width
// of their detail field, while the text mostly prints the data word whole. Values without a case
// leave the record without a text.
enum subject : uint16_t {
  unit_state = 0,
  unit_reads = 1,
  unit_surface = 2,
  unit_metadata = 5,
};

// Five bytes in the order the detail needs them. build_rebuild_abort and build_surface embed it,
// while build_fatal_error stores the bay last and so lists the fields itself.
struct one_place {
  uint8_t bay;
  uint8_t box_index;
  uint8_t box;
  connector_id connector;
};
one_place packed(const drive_place& place) {
  return {place.bay, place.box_index, place.box, place.connector};
}

// The old state, the spare status and data5 reach only the detail. The name in the text comes from
// the whole of data3, not from the byte stored as new_state.
void build_state_change(event_record& record, const event_data& data) {
  struct {
    le16 unit;
    uint8_t old_state;
    uint8_t new_state;
    uint8_t spare_status;
    uint8_t data5;
  } const detail = {.unit = static_cast<uint16_t>(data.data1),
                    .old_state = static_cast<uint8_t>(data.data2),
                    .new_state = static_cast<uint8_t>(data.data3),
                    .spare_status = static_cast<uint8_t>(data.data4),
                    .data5 = static_cast<uint8_t>(data.data5)};
  set_event_detail(record, detail);
  set_event_text(record, "State change, logical drive %u, new state=%s", data.data1,
                 volume_state_name(data.data3));
}

// data2 is the rebuilt drive, data3 the one that failed to read or to write.
void build_rebuild_abort(event_record& record, const event_data& data, const char* operation) {
  // Only the rebuilt drive's place is kept for the text; the place of the other drive goes into
  // the detail alone.
  const drive_place place = place_of_drive(data.data2);
  struct {
    le16 unit;
    uint8_t drive;
    uint8_t other_drive;
    uint8_t drive_again;
    uint8_t other_drive_again;
    uint8_t reserved[4];
    one_place place;
    one_place other_place;
  } const detail = {.unit = static_cast<uint16_t>(data.data1),
                    .drive = capped(data.data2),
                    .other_drive = capped(data.data3),
                    .drive_again = capped(data.data2),
                    .other_drive_again = capped(data.data3),
                    .reserved = {},
                    .place = packed(place),
                    .other_place = packed(place_of_drive(data.data3))};
  // 10 bytes of numbers and two places of 5 make 20. Padding in one_place would break this.
  static_assert(sizeof detail == 0x1E - 0x0A);
  set_event_detail(record, detail);
  set_event_text(record, "Rebuild abort - %s err, LDrv=%u Port=%c%c Box=%u Bay=%u", operation,
                 data.data1, place.connector.shown(0), place.connector.shown(1), place.box,
                 place.bay);
}

// Details 2 and 3 differ only in the word for the failed operation. An unlisted value still stores
// the unit's number but sets no text.
void build_state(event_record& record, const event_data& data) {
  switch (record.detail) {
    case 0:
      return build_state_change(record, data);
    case 1:
      set_event_detail(record, le16(static_cast<uint16_t>(data.data1)));
      return set_event_text(record, "Media exchanged detected, logical drive %u", data.data1);
    case 2:
      return build_rebuild_abort(record, data, "read");
    case 3:
      return build_rebuild_abort(record, data, "write");
    default:
      set_event_detail(record, le16(static_cast<uint16_t>(data.data1)));
  }
}

// data2 and data3 are the high and the low half of the first block, data4 the number of blocks.
void set_text_with_blocks(event_record& record, const char* what, const event_data& data) {
  const auto high = static_cast<uint32_t>(data.data2);
  // The high half is widened before the shift, as shifting a 32-bit value by 32 is undefined. The
  // minus 1 makes the range inclusive: data2 = 1, data3 = 0x10 and data4 = 0x80 print
  // 0x100000010-0x10000008F. Nine digits on the right match the one or more digits of the high
  // half plus eight on the left.
  const uint64_t last = (uint64_t{high} << 32 | data.data3) + data.data4 - 1;
  set_event_text(record, "%s, LDrv=%u LBA=0x%X%08X-0x%09llX", what, data.data1, high, data.data3,
                 last);
}

// data3 and data4 are the two halves of the block, data5 the command and the number of blocks.
void build_fatal_error(event_record& record, const event_data& data) {
  const drive_place place = place_of_drive(data.data2);
  struct {
    le16 unit;
    le32 block;
    le16 count;
    uint8_t command;
    uint8_t reserved;
    uint8_t drive;
    le32 block_low;
    le32 block_high;
    uint8_t box_index;
    uint8_t box;
    connector_id connector;
    uint8_t bay;
  } const detail = {.unit = static_cast<uint16_t>(data.data1),
                    .block = data.data4,
                    .count = static_cast<uint16_t>(data.data5),
                    .command = static_cast<uint8_t>(data.data5 >> 24),
                    .reserved = 0,
                    .drive = capped(data.data2),
                    .block_low = data.data4,
                    .block_high = data.data3,
                    .box_index = place.box_index,
                    .box = place.box,
                    .connector = place.connector,
                    .bay = place.bay};
  // The 24 bytes leave no room for padding, although block starts at offset 2 and block_low at
  // offset 11.
  static_assert(sizeof detail == 0x22 - 0x0A);
  set_event_detail(record, detail);
  set_text_at_place(record, "Fatal drive error", place);
}

// The words are laid out as set_text_with_blocks expects them, but the detail stores the low half
// first. The initializers go by position, so they have to follow the order of the fields.
void build_unreadable_source(event_record& record, const event_data& data) {
  struct {
    le16 unit;
    le32 block_low;
    le32 block_high;
    le32 count;
  } const detail = {static_cast<uint16_t>(data.data1), data.data3,
                    static_cast<uint32_t>(data.data2), data.data4};
  set_event_detail(record, detail);
  set_text_with_blocks(record, "Rebuild URE", data);
}

// The block words are used only by details 1, 3 and 5, and the place only by 4. For 7 data2 is the
// number of passes instead of half a block number.
void build_surface_text(event_record& record, const event_data& data, const drive_place& place) {
  switch (record.detail) {
    case 0:
      return set_event_text(record, "Parity/consistency initialization complete, logical drive %u",
                            data.data1);
    case 1:
      return set_text_with_blocks(record, "Surface Scan URE", data);
    case 2:
      return set_event_text(record, "Surface Scan completed successful pass, logical drive %u",
                            data.data1);
    case 3:
      return set_text_with_blocks(record, "Inconsistent stripe", data);
    case 4:
      return set_text_at_place(record, "Fixed inconsistent data drive", place);
    case 5:
      return set_text_with_blocks(record, "Fixed inconsistent parity", data);
    case 6:
      return set_event_text(record,
                            "Parity/consistency initialization FORCED complete, logical drive %u",
                            data.data1);
    case 7:
      return set_event_text(record,
                            "Surface Analysis Pass Information, LDrv=%u Number of passes=%u",
                            data.data1, data.data2);
  }
}

void build_surface(event_record& record, const event_data& data) {
  constexpr uint16_t pass_count = 7;
  constexpr uint8_t levels = 9;
  // drive_params may still be null, so it is tested before the drive is looked for.
  const bool has_drive = drive_params && drive_or_non_disk_present(data.data5);
  // With no drive present the lookup gets MAX_BMIC_DRIVES, a number just past the valid ones. The
  // detail still stores data5 as the drive.
  const drive_place place = place_of_drive(has_drive ? data.data5 : MAX_BMIC_DRIVES);
  struct {
    le16 unit;
    le32 block_low;
    le32 block_high;
    le32 count;
    le16 drive;
    one_place place;
    uint8_t level;
  } detail = {
      .unit = static_cast<uint16_t>(data.data1),
      .block_low = record.detail == pass_count ? static_cast<uint32_t>(data.data2) : data.data3,
      .block_high = static_cast<uint32_t>(data.data2),
      .count = data.data4,
      .drive = static_cast<uint16_t>(data.data5),
      .place = packed(place),
      .level = 0};
  static_assert(sizeof detail == 0x20 - 0x0A);
  // Both the configuration and the unit's number are checked before ris_unit is called.
  if (global_ris && data.data1 < unit_count) {
    const uint8_t level = ris_unit(static_cast<uint32_t>(data.data1)).fault_tolerance_mode;
    // Levels from 9 on are stored as 0, the same value a unit that could not be looked up gets.
    if (level < levels) detail.level = level;
  }
  set_event_detail(record, detail);
  build_surface_text(record, data, place);
}

// data1 is the primary volume and data2 the cache volume; the detail keeps 16 bits of each.
void build_metadata(event_record& record, const event_data& data) {
  struct {
    le16 primary;
    le16 cache;
  } const detail = {static_cast<uint16_t>(data.data1), static_cast<uint16_t>(data.data2)};
  set_event_detail(record, detail);
  set_event_text(record, "Quillet metadata restore failure primary volume %u cache volume %u",
                 data.data1, data.data2);
}

}  // namespace

void event_text_logical_drive(event_record& record, const event_data& data) {
  switch (record.subclass) {
    case unit_state:
      return build_state(record, data);
    case unit_reads:
      // Other details of this subclass return with neither detail nor text set.
      if (record.detail == 0) return build_fatal_error(record, data);
      if (record.detail == 1) return build_unreadable_source(record, data);
      return;
    case unit_surface:
      return build_surface(record, data);
    case unit_metadata:
      return build_metadata(record, data);
  }
}
