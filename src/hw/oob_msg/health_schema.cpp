#include "src/hw/oob_msg/health_schema.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "src/hw/oob_msg/health_log.h"
#include "src/hw/oob_msg/health_records.h"

namespace {

struct record_type {
  health_kind kind;
  uint8_t type;
  uint8_t category;
  uint8_t attribute;
  const char* name;
  std::span<const health_field> fields = {};
  uint8_t byte_4 = 0;
};
template <class Record>
constexpr std::span<const health_field> fields_of = health_fields<Record>::rows;

constexpr auto once = health_kind::once, periodic = health_kind::periodic;
constexpr record_type record_types[] = {
    {once, 1, 5, 1, "Controller Information", fields_of<health_controller_record>},
    {once, 2, 5, 1, "Cache Module Information", fields_of<health_cache_module_record>},
    {once, 3, 5, 1, "Cache Configuration Information", fields_of<health_cache_record>},
    {once, 4, 5, 1, "Encryption Information"},
    {once, 5, 5, 1, "Logical Drive Information", fields_of<health_unit_record>},
    {once, 6, 5, 1, "Physical Drive Information", fields_of<health_drive_record>},
    {once, 7, 5, 1, "Drive Enclosure Information", fields_of<health_box_record>},
    {once, 8, 5, 1, "Managed Cable Information", fields_of<health_cable_record>},
    {once, 9, 3, 1, "Data Backup/Restore Event"},
    {once, 10, 1, 1, "Data Backup/Restore Event"},
    {once, 11, 1, 1, "Critical System Event", fields_of<health_event_record>},
    {once, 12, 2, 1, "Non Critical System Event", fields_of<health_event_record>},
    {once, 13, 3, 1, "Informational System Event", fields_of<health_event_record>},
    {once, 14, 2, 1, "Post Message Event"},
    {once, 15, 1, 1, "Post Message Critical Event"},
    {once, 16, 5, 2, "Configured Power Settings"},
    {once, 18, 21, 2, "Drive Error Log", fields_of<health_drive_error_record>},
    {once, 17, 17, 2, "Last Lockup Stack", fields_of<health_lockup_text>},
    {once, 19, 21, 2, "Serial Output Buffer Data", fields_of<health_log_text>},
    {once, 20, 5, 2, "Crash Dump"},
    {periodic, 1, 4, 1, "Drive Information", fields_of<health_drive_counters>},
    {periodic, 2, 4, 1, "Logical Unit Information", fields_of<health_unit_counters>},
    {periodic, 3, 4, 1, "CPU Information", fields_of<health_processor_load>},
    {periodic, 4, 4, 1, "Cache Information", fields_of<health_cache_temperatures>},
    {periodic, 5, 36, 2, "Memory ECC Errors", fields_of<health_memory_errors>, 4},
    {periodic, 6, 36, 1, "Controller Temperature", fields_of<health_controller_temperature>, 4},
};
constexpr uint32_t first_periodic =
    std::ranges::find(record_types, periodic, &record_type::kind) - record_types;

struct schema_item {
  uint8_t item_type;
  uint8_t kind;
  uint8_t record_type;
  uint8_t field_index;
  uint8_t byte_4;
  uint8_t reserved[3];
  uint8_t category;  // of a field, the type of its data
  uint8_t size;
  uint8_t attribute;
  uint8_t controller;
  char name[32];
};
static_assert(sizeof(schema_item) == 44);

// Further items follow it bare, and are counted in both lengths.
struct schema_item_record {
  uint8_t one;
  uint8_t kind;
  le16 length;
  le32 number_17;
  le32 reserved_8;
  le32 value;
  le32 item_length;
  schema_item item;
};
static_assert(sizeof(schema_item_record) == 64);

// In an item the periodic records have another number than in front of their data.
constexpr uint8_t kind_in_item(health_kind kind) { return kind == periodic ? 0x08 : 0x30; }

void set_name(schema_item& item, const char* name) {
  memset(item.name, 0, sizeof item.name);
  memcpy(item.name, name, strnlen(name, sizeof item.name - 1));
}

schema_item item_of(const record_type& type) {
  constexpr uint8_t describes_record = 134;
  schema_item item = {.item_type = describes_record,
                      .kind = kind_in_item(type.kind),
                      .record_type = type.type,
                      .byte_4 = type.byte_4,
                      .category = type.category,
                      .attribute = type.attribute,
                      .controller = health_controller_byte()};
  set_name(item, type.name);
  return item;
}

schema_item item_of(const record_type& type, uint32_t index) {
  constexpr uint8_t describes_field = 142;
  const health_field& field = type.fields[index];
  schema_item item = item_of(type);
  item.item_type = describes_field;
  item.field_index = static_cast<uint8_t>(index);
  item.byte_4 = 0;
  item.category = field.data;
  item.size = field.size;
  set_name(item, field.name);
  return item;
}

// A group is all of a kind in the list of records, and one record in that of fields.
struct schema_group {
  health_kind kind;
  const record_type* type;
  uint32_t length;
};
schema_group group_of(schema_list list, uint32_t number) {
  if (list == schema_list::fields) {
    const record_type& type = record_types[number];
    return {type.kind, &type, static_cast<uint32_t>(type.fields.size())};
  }
  if (number == 0) return {once, record_types, first_periodic};
  return {periodic, record_types + first_periodic,
          static_cast<uint32_t>(std::size(record_types)) - first_periodic};
}
constexpr uint32_t group_count(schema_list list) {
  return list == schema_list::records ? 2 : std::size(record_types);
}

// `first` is the record in the area that the item joins, or null.
bool quorm_append_item(health_area& area, schema_list list, health_kind kind,
                       const schema_item& item, schema_item_record*& first) {
  constexpr uint32_t least_room = 60;
  if (area.room() <= least_room) return false;
  if (first) {
    if (!quorm_append(area, item)) return false;
    first->length = static_cast<uint16_t>(first->length + sizeof item);
    first->item_length = first->item_length + sizeof item;
    return true;
  }
  auto* const place = reinterpret_cast<schema_item_record*>(area.next());
  const schema_item_record record = {.one = 1,
                                     .kind = static_cast<uint8_t>(kind),
                                     .length = sizeof record - 4,
                                     .number_17 = 17,
                                     .reserved_8 = 0,
                                     .value = list == schema_list::records ? 2u : 3u,
                                     .item_length = sizeof item,
                                     .item = item};
  if (!quorm_append(area, record)) return false;
  first = place;
  return true;
}

}  // namespace

bool quorm_append_item_list(health_area& area, schema_list list, schema_position& position) {
  schema_item_record* first = nullptr;
  for (; position.group < group_count(list); position = {position.group + 1, 0}) {
    const schema_group group = group_of(list, position.group);
    // An area holds items of one kind.
    if (first && first->kind != static_cast<uint8_t>(group.kind)) return false;
    for (; position.entry < group.length; position.entry++) {
      const schema_item item = list == schema_list::records ? item_of(group.type[position.entry])
                                                            : item_of(*group.type, position.entry);
      if (!quorm_append_item(area, list, group.kind, item, first)) return false;
    }
  }
  return true;
}
