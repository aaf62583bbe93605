// Prints records by their field tables, and memory as hexadecimal lines.
#pragma once

#include <span>

#include "src/cli/print/field_desc.h"

// `depth` is the nesting level, 0 at the top. `swap` reverses the bytes of numbers: the record is a
// big-endian buffer. An element that would end past `length` ends its row.
void cli_print_record(const void* record, uint32_t length, const field_desc* table, uint32_t depth,
                      bool swap);
void cli_print_field(const void* element, uint32_t index, const field_desc* row, uint32_t depth,
                     bool swap, bool show_hidden);
void cli_print_fields_compact(const void* record, uint32_t length, const compact_field* table,
                              uint32_t depth, bool swap);
void cli_print_field_compact(const void* element, uint32_t index, const compact_field* row,
                             uint32_t depth, bool swap, bool is_signed);

template <class Record>
void cli_print_record(const Record& record, uint32_t depth = 0, bool swap = false) {
  static_assert(std::is_array_v<decltype(field_table<Record>::rows)>, "it has no FIELD_TABLE");
  cli_print_record(&record, sizeof(Record), field_table<Record>::rows, depth, swap);
}

void cli_print_field_label(uint32_t index, const char* name, uint32_t count, uint32_t depth);
// One value and the end of its line. Sizes other than 1, 2, 4 and 8 print the bytes.
void cli_print_number(const void* value, uint32_t size, bool swap_allowed, bool swap,
                      const char* suffix, bool is_signed);

// The paths that name = value arguments accept for this table.
void cli_print_field_paths(const field_desc* table, const char* prefix);

// Flags of cli_hex_dump.
constexpr uint64_t dump_address = 0x01;
constexpr uint64_t dump_offset = 0x02;
constexpr uint64_t dump_based_offset = 0x04;  // the base stands in the flags from bit 8 on
constexpr uint64_t dump_no_text = 0x08;
constexpr uint64_t dump_units_of_2 = 0x10;
constexpr uint64_t dump_units_of_4 = 0x20;
constexpr uint64_t dump_units_of_8 = 0x40;
constexpr uint64_t dump_no_line_end = 0x80;  // nor text
constexpr uint64_t dump_no_blanks = 0x100;
void cli_hex_dump(const void* memory, uint32_t length, uint64_t flags);

// Replays text that may be longer than a print and may stand in the log itself.
void cli_print_long_text(const char* text, uint32_t length);

// For the formatters of coded fields: the name of the value, or `other`.
const char* cli_value_name(std::span<const bit_name> names, const void* element, uint32_t size,
                           const char* other = "Unknown");
// The same for a code that is the first byte of its field, however wide; 0xFF for a size that no
// number has.
const char* cli_code_name(std::span<const bit_name> names, const void* element, uint32_t size,
                          const char* other = "Unknown");
// A part of a bit field, on a line of its own.
void cli_print_part(const char* name, uint8_t value, uint32_t depth, const char* suffix = nullptr);

const char* cli_fmt_milliwatts(const void* element, uint32_t size, uint32_t depth);
const char* cli_fmt_connector_type(const void* element, uint32_t size, uint32_t depth);
