#include "src/cli/print/field_printer.h"

#include <bit>
#include <cstring>

#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/device_table.h"

namespace {

constexpr uint32_t line_bytes = 16;  // of a hexadecimal line

// All ones for a size that no number has.
uint64_t read_number(const void* element, uint32_t size) {
  uint64_t value = UINT64_MAX;
  if (size == 1 || size == 2 || size == 4 || size == 8) {
    value = 0;
    memcpy(&value, element, size);
  }
  return value;
}

bool all_zero(const void* element, uint32_t size) {
  const auto* bytes = static_cast<const uint8_t*>(element);
  for (uint32_t i = 0; i < size; ++i)
    if (bytes[i] != 0) return false;
  return size != 0;
}

const bit_name* find_bit(const field_desc& row, uint64_t value) {
  for (uint32_t i = 0; i < row.bit_count; ++i)
    if (row.bit_names[i].value == value) return &row.bit_names[i];
  return nullptr;
}

void print_bit_names(const void* element, uint32_t index, const field_desc& row, uint32_t depth) {
  if (row.size > sizeof(uint64_t)) {
    debug_printf(0, "Unable to decode large field\n");
    return;
  }
  uint64_t value = 0;
  memcpy(&value, element, row.size);
  const bool plain = row.count == 1;
  for (uint32_t bit = 0; bit < row.size * 8; ++bit) {
    if ((value >> bit & 1) == 0) continue;
    const uint64_t wanted = plain ? uint64_t{1} << bit : uint64_t{index} * row.size * 8 + bit;
    debug_printf(0, "%*s", 2 * (depth + 2), "");
    if (const bit_name* found = find_bit(row, wanted)) {
      debug_printf(0, "%s\n", found->description ? found->description : found->name);
    } else {
      debug_printf(0, plain ? "Unknown (flag:0x%llx)\n" : "Unknown (bit:%llu)\n", wanted);
    }
  }
}

// Rows of both kinds end alike, and what doesn't fit into the record is told once a row.
template <class Row, class Print>
void for_each_element(const void* record, uint32_t length, const Row* row, Print print) {
  if (record == nullptr || row == nullptr) return;
  for (; row->name != nullptr && row->size != 0; ++row) {
    for (uint32_t i = 0; i < row->count && !cli_abort_output; ++i) {
      const uint64_t start = row->offset + uint64_t{i} * row->size;
      if (start + row->size > length) {
        debug_printf(0, "**End of buffer**\n");
        break;
      }
      print(static_cast<const uint8_t*>(record) + start, i, row);
    }
  }
}

const char* name_of(uint64_t value, std::span<const bit_name> names, const char* other) {
  for (const bit_name& row : names)
    if (row.value == value) return row.name;
  return other;
}

char printable(uint8_t byte) {
  return byte >= 0x20 && byte <= 0x7E ? static_cast<char>(byte) : '.';
}

bool cli_field_is_skipped(const void* element, uint32_t index, const field_desc* row) {
  if (row->compact_table) return all_zero(element, row->size);

  const auto value = static_cast<uint32_t>(read_number(element, row->size));
  const auto no_drive = [&] { return index >= PALMGR.MaxDrivesOnCtlr; };
  switch (row->display) {
    case field_display::except_value:
      return value == row->hide_value;
    case field_display::except_index:
      return value == index;
    case field_display::drives_except_value:
      return no_drive() || value == row->hide_value;
    case field_display::drives_except_index:
      return no_drive() || value == index;
    case field_display::drives:
      return no_drive();
    case field_display::always:
      return false;
    default:
      return row->count > 1 && all_zero(element, row->size);
  }
}

void cli_print_struct_header(uint32_t index, const field_desc* row, uint32_t depth) {
  const uint32_t indent = 2 * (depth + 1);
  if (row->count > 1) {
    debug_printf(0, "%*s%s index 0x%X (%u):\n", indent, "", row->name, index, index);
  } else {
    debug_printf(0, "%*s%s:\n", indent, "", row->name);
  }
}

}  // namespace

void cli_print_record(const void* record, uint32_t length, const field_desc* table, uint32_t depth,
                      bool swap) {
  for_each_element(record, length, table,
                   [&](const void* element, uint32_t index, const field_desc* row) {
                     cli_print_field(element, index, row, depth, swap, false);
                   });
}

void cli_print_fields_compact(const void* record, uint32_t length, const compact_field* table,
                              uint32_t depth, bool swap) {
  for_each_element(record, length, table,
                   [&](const void* element, uint32_t index, const compact_field* row) {
                     cli_print_field_compact(element, index, row, depth, swap, false);
                   });
}

void cli_print_field(const void* element, uint32_t index, const field_desc* row, uint32_t depth,
                     bool swap, bool show_hidden) {
  if (element == nullptr || row == nullptr) return;
  if (row->hidden && !show_hidden) return;
  if (cli_field_is_skipped(element, index, row)) return;

  if (row->compact_table || row->nested_table) {
    cli_print_struct_header(index, row, depth);
    cli_print_record(element, row->size, row->nested_table, depth + 1, swap);
    cli_print_fields_compact(element, row->size, row->compact_table, depth + 1, swap);
    return;
  }
  if (row->display == field_display::formatter_only && row->formatter) {
    const bool array = row->count > 1;
    if (array) {
      cli_print_field_label(index, row->name, row->count, depth);
      debug_printf(0, "\n");
    }
    row->formatter(element, row->size, array ? depth + 1 : depth);
    return;
  }

  cli_print_field_label(index, row->name, row->count, depth);
  const char* const suffix = row->formatter ? row->formatter(element, row->size, depth) : nullptr;
  if (row->display == field_display::text) {
    // In two prints: a long text would push the line's end out of the first.
    debug_printf(0, "%.*s", row->size, static_cast<const char*>(element));
    debug_printf(0, "\n");
  } else if (row->display == field_display::pointer) {
    const void* pointer;
    memcpy(&pointer, element, sizeof pointer);
    debug_printf(0, "%.*p\n", 8, pointer);
  } else {
    cli_print_number(element, row->size, true, swap, suffix,
                     row->display == field_display::signed_number);
  }
  if (row->bit_names && row->bit_count) print_bit_names(element, index, *row, depth);
}

void cli_print_field_compact(const void* element, uint32_t index, const compact_field* row,
                             uint32_t depth, bool swap, bool is_signed) {
  if (row == nullptr) return;
  field_desc plain;
  plain.name = row->name;
  plain.count = row->count;
  plain.size = row->size;
  plain.compact_table = row->compact_table;
  plain.display = is_signed ? field_display::signed_number : field_display::unsigned_number;
  cli_print_field(element, index, &plain, depth, swap, false);
}

void cli_print_field_label(uint32_t index, const char* name, uint32_t count, uint32_t depth) {
  if (name == nullptr) return;
  const uint32_t indent = 2 * (depth + 1);
  if (count > 1) {
    debug_printf(0, "%*s%-27s[%3u] = ", indent, "", name, index);
  } else {
    debug_printf(0, "%*s%-33s= ", indent, "", name);
  }
}

void cli_print_number(const void* value, uint32_t size, bool swap_allowed, bool swap,
                      const char* suffix, bool is_signed) {
  const bool number = size == 1 || size == 2 || size == 4 || size == 8;
  if (value == nullptr || !number) {
    if (size > line_bytes) debug_printf(0, "\n");
    cli_hex_dump(value, size, 0);
    return;
  }
  uint64_t bits = read_number(value, size);
  if (swap_allowed && swap) bits = __builtin_bswap64(bits) >> (64 - size * 8);
  const int64_t with_sign = static_cast<int64_t>(bits << (64 - size * 8)) >> (64 - size * 8);

  static constexpr const char* formats[][2] = {
      {"0x%02X       = %-8u", "0x%02X       = %-8d"},
      {"0x%04X     = %-8u", "0x%04X     = %-8d"},
      {"0x%08X = %-8u", "0x%08X = %-8d"},
      {"0x%016llX = %-16llu", "0x%016llX = %-16lld"},
  };
  debug_printf(0, formats[std::countr_zero(size)][is_signed], bits, is_signed ? with_sign : bits);
  if (suffix) debug_printf(0, " %s", suffix);
  debug_printf(0, "\n");
}

void cli_hex_dump(const void* memory, uint32_t length, uint64_t flags) {
  if (memory == nullptr) {
    debug_printf(0, "buffer is NULL\n");
    return;
  }
  // Behind the based offset's flag the upper bits are its base, not flags.
  const bool based = (flags & dump_based_offset) && !(flags & dump_address);
  const bool blanks = (flags & dump_based_offset) || !(flags & dump_no_blanks);
  const uint32_t unit = flags & dump_units_of_8   ? 8
                        : flags & dump_units_of_4 ? 4
                        : flags & dump_units_of_2 ? 2
                                                  : 1;
  const auto* bytes = static_cast<const uint8_t*>(memory);
  for (uint32_t position = 0; position < length && !cli_abort_output;) {
    char line[128];
    uint32_t used = 0;
    const auto add = [&](const char* format, const auto&... arguments) {
      used += bounded_snprintf(line + used, sizeof line - used, format, arguments...);
    };
    if (flags & (dump_address | dump_offset | dump_based_offset)) {
      const uint64_t start = flags & dump_address ? reinterpret_cast<uintptr_t>(bytes)
                             : based              ? flags >> 8
                                                  : 0;
      add(" 0x%04X:", start + position);
    }
    const uint8_t* const first = bytes + position;
    const uint32_t count = length - position < line_bytes ? length - position : line_bytes;
    for (uint32_t i = 0; i < count; i += unit) {
      uint64_t value = 0;  // the last unit may be cut
      memcpy(&value, first + i, count - i < unit ? count - i : unit);
      add("%0*llX", 2 * unit, value);
      if (blanks) add(" ");
    }
    if (!(flags & dump_no_line_end)) {
      if (!(flags & dump_no_text) && unit == 1) {
        add("%*s ", 3 * (line_bytes - count), "");
        for (uint32_t i = 0; i < count; ++i) line[used++] = printable(first[i]);
      }
      line[used++] = '\n';
    }
    line[used] = 0;
    debug_printf(0, "%s", line);
    position += count;
  }
}

void cli_print_field_paths(const field_desc* table, const char* prefix) {
  if (table == nullptr) return;
  for (const field_desc* row = table; row->name != nullptr; ++row) {
    char index[32] = "";
    if (row->count > 1) bounded_snprintf(index, sizeof index, "[index (max %u)]", row->count - 1);
    if (row->nested_table) {
      char path[255];
      bounded_snprintf(path, sizeof path, "  %s%s%s.", prefix ? prefix : "", row->name, index);
      cli_print_field_paths(row->nested_table, path);
    } else {
      debug_printf(0, "%s%s%s\n", prefix ? prefix : "    ", row->name, index);
    }
  }
}

void cli_print_long_text(const char* text, uint32_t length) {
  char piece[1025];
  while (length != 0 && !cli_abort_output) {
    const auto count = length < sizeof piece ? length : static_cast<uint32_t>(sizeof piece - 1);
    memcpy(piece, text, count);
    piece[count] = 0;
    debug_print_text(piece);
    text += count;
    length -= count;
  }
}

const char* cli_value_name(std::span<const bit_name> names, const void* element, uint32_t size,
                           const char* other) {
  return name_of(read_number(element, size), names, other);
}

const char* cli_code_name(std::span<const bit_name> names, const void* element, uint32_t size,
                          const char* other) {
  return name_of(static_cast<uint8_t>(read_number(element, size)), names, other);
}

void cli_print_part(const char* name, uint8_t value, uint32_t depth, const char* suffix) {
  cli_print_field_label(0, name, 1, depth);
  cli_print_number(&value, sizeof value, false, false, suffix, false);
}

const char* cli_fmt_milliwatts(const void*, uint32_t, uint32_t) { return "mW"; }

const char* cli_fmt_connector_type(const void* element, uint32_t size, uint32_t) {
  static constexpr struct {
    uint8_t last_code;
    const char* name;
  } types[] = {
      {0x00, "No Info"},
      {0x01, "Ext end device SAS x4"},
      {0x02, "Ext end device Mini SAS x4"},
      {0x03, "Ext end device QSFP Plus"},
      {0x04, "Ext end device Mini SAS x4 Active"},
      {0x05, "Ext end device Mini SAS HD x4"},
      {0x06, "Ext end device Mini SAS HD x8"},
      {0x07, "Ext end device Mini SAS HD x16"},
      {0x0E, "External Connector"},
      {0x0F, "Vendor Specific"},
      {0x10, "SAS 4i"},
      {0x11, "Mini SAS 4i"},
      {0x12, "Mini SAS HD 4i"},
      {0x13, "Mini SAS HD 8i"},
      {0x1F, "Internal Wide Connector"},
      {0x20, "Int end device SAS Backplane"},
      {0x21, "Int end device SATA Host Plug"},
      {0x22, "Int end device SAS Drive Plug"},
      {0x23, "Int end device SATA Device Plug"},
      {0x24, "Int end device Micro SAS"},
      {0x25, "Int end device Micro SATA Device"},
      {0x26, "Int end device Micro SAS Plug"},
      {0x27, "Int end device Micro SAS SATA Plug"},
      {0x2E, "Internal End Device"},
      {0x2F, "Virtual Connector"},
      {0xFE, "Unknown"},
      {0xFF, "Invalid"},
  };
  const auto code = static_cast<uint8_t>(read_number(element, size));
  const auto* type = types;
  while (code > type->last_code) ++type;
  return type->name;
}
