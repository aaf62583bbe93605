#include "src/raid/common/layout_map.h"

#include <cstddef>

#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/device_table.h"
#include "src/raid/common/geometry.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

struct layout_header {
  le32 total_length;
  le32 block_bytes;
  le64 blocks_on_volume;
  uint8_t blk_size_shift_factor;
  uint8_t parity_shift_factor;
  le16 strip_size;
  le64 offset_to_data;
  le64 blocks_per_drive;
  le16 data_drives;
  le16 parity_drives;
  le16 layout_rows;
  le16 layout_groups;
  le16 encrypted;
  uint8_t reserved[18];
};
static_assert(offsetof(layout_header, offset_to_data) == 20);
static_assert(offsetof(layout_header, data_drives) == 36);
static_assert(sizeof(layout_header) == 64);

struct layout_entry {
  le32 device_handle;
  uint8_t reserved[4];
};
static_assert(sizeof(layout_entry) == 8);

struct layout_counts {
  uint16_t data_drives;
  uint16_t parity_drives;
  uint16_t rows;
  uint16_t groups;  // or the copies of a mirror

  uint32_t width() const { return data_drives + parity_drives; }
  uint32_t entries() const { return width() * rows * groups; }
};

layout_counts counts_of(const logical_cfg& unit) {
  const uint16_t columns = unit.primary_drive_count;
  switch (unit.fault_tolerance_mode) {
    case raid_0:
      return {columns, 0, 1, 1};
    case raid_4:
      return {columns, unit.parity_drive_count, 1, 1};
    case raid_mirror:
      return {columns, 0, 1, 2};
    case raid_5_1:
      return {columns, 1, static_cast<uint16_t>(columns + 1), 2};
    case raid_n_way_mirror:
      return {columns, 0, 1, unit.raid1};
    case raid_vram:
      return {1, 0, 1, 1};
    default:
      return {columns, unit.parity_drive_count, unit.drives_per_parity_group,
              unit.num_parity_groups};
  }
}

// Within its group. A row lists its data columns first, then its parity strips.
uint32_t position_of(const logical_cfg& unit, const layout_counts& counts, uint32_t row,
                     uint32_t place) {
  if (!is_parity_level(unit.fault_tolerance_mode)) return place;
  const uint8_t shift = unit.parity_shift_factor;
  const uint32_t parity = get_parity_drive_index(unit, shift < 64 ? uint64_t{row} << shift : 0);
  if (place < counts.data_drives) return raid5_data_member_index(unit, place, parity);
  return (parity + place - counts.data_drives) % counts.width();
}

void fill_entries(const logical_cfg& unit, const layout_counts& counts, layout_entry* entry) {
  for (uint32_t group = 0; group < counts.groups; group++) {
    for (uint32_t row = 0; row < counts.rows; row++) {
      for (uint32_t place = 0; place < counts.width(); place++, entry++) {
        *entry = {};
        const uint32_t position = group * counts.width() + position_of(unit, counts, row, place);
        if (unit.fault_tolerance_mode == raid_vram || position >= unit.physical_drive_count) {
          continue;
        }
        const uint32_t drive = ris_drive_for(unit.drive_map[position]);
        entry->device_handle = static_cast<uint32_t>(device_path(drive).Handle);
      }
    }
  }
}

handler_result reply_with_layout(lreq_struct& request, const logical_cfg& unit) {
  const layout_counts counts = counts_of(unit);
  if (counts.entries() == 0) return reply(request, layout_header{});
  const auto length =
      static_cast<uint32_t>(sizeof(layout_header) + counts.entries() * sizeof(layout_entry));
  auto* const header = static_cast<layout_header*>(__mem_alloc(LPRAM, true, length));
  *header = {.total_length = length,
             .block_bytes = block_size,
             .blocks_on_volume = unit.blocks_on_volume,
             .blk_size_shift_factor = unit.blk_size_shift_factor,
             .parity_shift_factor = unit.parity_shift_factor,
             .strip_size = unit.strip_size,
             .offset_to_data = unit.offset_to_data,
             .blocks_per_drive = unit.blocks_per_drive,
             .data_drives = counts.data_drives,
             .parity_drives = counts.parity_drives,
             .layout_rows = counts.rows,
             .layout_groups = counts.groups,
             .encrypted = static_cast<uint16_t>(unit.unit_encryption_flags & unit_encrypted)};
  fill_entries(unit, counts, reinterpret_cast<layout_entry*>(header + 1));
  const handler_result result = reply(request, header, length);
  __mem_free(LPRAM, header);
  return result;
}

}  // namespace

handler_result get_raid_layout_map(lreq_struct& request) {
  if (!global_ris || request.unit >= unit_count) return reply(request, layout_header{});
  const logical_cfg& unit = ris_unit(request.unit);
  if (unit.volume_state == volume_UNUSED) return reply(request, layout_header{});
  if (unit.fault_tolerance_mode > raid_vram) {
    debug_printf(0, "FAILED: CISS get_raid_layout_map unsupported fault tolerance mode (%d)\n",
                 unit.fault_tolerance_mode);
    return reply(request, layout_header{});
  }
  return reply_with_layout(request, unit);
}
