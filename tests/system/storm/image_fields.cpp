#include "tests/system/storm/image_fields.h"

// The stack's own tables, so that a field that it gets is lied about from its first day on.
#include "src/ris/image/ris_metadata.h"

namespace {

// What the image's own table leaves out.
NAMED_FIELD_TABLE(unlisted_fields, ris_metadata, FIELD_AS(events.count, "events.count"),
                  FIELD_AS(events.write_index, "events.write_index"),
                  FIELD_AS(events.entries, "events.entries"),
                  FIELD_AS(drive_ids.header, "drive_ids.header"),
                  FIELD_AS(drive_ids.slot, "drive_ids.slot"),
                  FIELD_AS(disk.data_holders, "disk.data_holders"),
                  FIELD_AS(disk.data_holders_saved_at, "disk.data_holders_saved_at"),
                  FIELD_AS(disk.earlier_images, "disk.earlier_images"));

void add_fields(std::vector<image_field>& all, const field_desc* rows, const image_field& record) {
  for (const field_desc* row = rows; row->name; row++) {
    image_field inner = record;
    inner.name += (inner.name.empty() ? "" : ".") + std::string(row->name);
    inner.offset += row->offset;
    inner.size = row->size;
    if (row->count > 1) inner.arrays.push_back({row->count, row->size});
    row->nested_table ? add_fields(all, row->nested_table, inner) : all.push_back(inner);
  }
}

}  // namespace

const std::vector<image_field>& image_fields() {
  static const std::vector<image_field> fields = [] {
    std::vector<image_field> all;
    add_fields(all, field_table<ris_metadata>::rows, {});
    add_fields(all, unlisted_fields::rows, {});
    return all;
  }();
  return fields;
}
