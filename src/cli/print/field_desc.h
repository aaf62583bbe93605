// Field tables describe records to the debug command line: it prints records with them and sets
// fields by name. A table stands below its record, or where it is printed if many read the record,
// and takes position, width, element count, nested tables and the usual display from the record:
//
//   struct drive_led {
//     uint8_t flags;
//     uint16_t on_time;
//   };
//   inline constexpr bit_name led_flags[] = {{"fault", 0x01, "Fault LED is on"}, {"locate", 0x02}};
//   FIELD_TABLE(drive_led, FIELD(flags).bits(led_flags), FIELD(on_time));
//
//   struct drive {
//     char serial_number[40];  // shown as text
//     drive_led led[2];        // through its own table
//     drive* next;             // as a pointer
//     int32_t temperature;     // signed
//     uint8_t spares[32];
//     uint32_t private_;
//   };
//   FIELD_TABLE(drive, FIELD(serial_number), FIELD(led), FIELD(next), FIELD(temperature),
//               FIELD(spares).drives_except(0xFF), FIELD_AS(private_, "private"));
//
// field_table<drive>::rows is the table; cli_print_record(a_drive) prints it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

enum class field_display : uint32_t {
  unsigned_number = 0,
  signed_number = 1,
  text = 2,  // at most the element's size
  pointer = 3,
  formatter_only = 4,  // the formatter prints the whole field
  // The rest are unsigned numbers. All above leave out the elements of an array that are 0, these
  // others instead:
  except_value = 5,         // those equal to hide_value
  except_index = 6,         // those equal to their own index
  drives_except_value = 7,  // and those from the controller's drive limit on
  drives_except_index = 8,
  drives = 9,   // only those from the drive limit on
  always = 10,  // none
};

// A plain field's bits are named by mask, those of an array by number, counted across the array.
struct bit_name {
  const char* name;
  uint64_t value;
  const char* description = nullptr;  // shown in place of the name
};

// Returns a text to print behind the number, or null.
using field_formatter = const char* (*)(const void* element, uint32_t size, uint32_t depth);

// A row of a table that has only plain numbers. A null name ends the table.
struct compact_field {
  const char* name = nullptr;
  uint16_t count = 0;
  uint32_t size = 0;
  uint32_t offset = 0;
  const compact_field* compact_table = nullptr;
};
static_assert(sizeof(compact_field) == 32);

// A null name ends the table.
struct field_desc {
  const char* name = nullptr;
  uint16_t count = 0;
  uint32_t size = 0;  // of one element
  uint32_t offset = 0;
  const compact_field* compact_table = nullptr;
  const field_desc* nested_table = nullptr;
  field_display display = field_display::unsigned_number;
  uint8_t hidden = 0;
  field_formatter formatter = nullptr;
  const bit_name* bit_names = nullptr;
  uint32_t bit_count = 0;
  uint32_t hide_value = 0;

  // What the declaration can't tell is added behind FIELD(name).

  template <size_t N>
  constexpr field_desc bits(const bit_name (&names)[N]) const {
    field_desc row = *this;
    row.bit_names = names;
    row.bit_count = N;
    return row;
  }
  // `text` gives the text behind the number.
  constexpr field_desc suffix(field_formatter text) const {
    field_desc row = *this;
    row.formatter = text;
    return row;
  }
  // `print` prints the whole field, also one that has a table.
  constexpr field_desc printed_by(field_formatter print) const {
    field_desc row = suffix(print).shown_as(field_display::formatter_only);
    row.nested_table = nullptr;
    return row;
  }
  constexpr field_desc shown_as(field_display how) const {
    field_desc row = *this;
    row.display = how;
    return row;
  }
  constexpr field_desc except(uint32_t value) const {
    field_desc row = shown_as(field_display::except_value);
    row.hide_value = value;
    return row;
  }
  constexpr field_desc drives_except(uint32_t value) const {
    field_desc row = shown_as(field_display::drives_except_value);
    row.hide_value = value;
    return row;
  }
  // Left out of listings, printed only on request.
  constexpr field_desc hide() const {
    field_desc row = *this;
    row.hidden = 1;
    return row;
  }
  // A byte array as one block: hexadecimal lines, or text.
  constexpr field_desc as_block() const {
    field_desc row = *this;
    row.size *= row.count;
    row.count = 1;
    return row;
  }
  // Through a compact table; the field is left out when it is all zero.
  constexpr field_desc through(const compact_field* table) const {
    field_desc row = *this;
    row.compact_table = table;
    row.nested_table = nullptr;
    return row;
  }

  constexpr operator compact_field() const { return {name, count, size, offset, compact_table}; }
};
static_assert(sizeof(field_desc) == 72);

// Specialised by FIELD_TABLE; other records are shown as plain bytes.
template <class Record>
struct field_table {
  static constexpr const field_desc* rows = nullptr;
};

template <class Element>
constexpr field_desc describe_element(const char* name, uint32_t offset, uint16_t count) {
  field_desc row;
  row.name = name;
  row.count = count;
  row.size = sizeof(Element);
  row.offset = offset;
  if constexpr (std::is_class_v<Element>)
    row.nested_table = field_table<std::remove_cv_t<Element>>::rows;
  else if constexpr (std::is_same_v<std::remove_cv_t<std::remove_extent_t<Element>>, char>)
    row.display = field_display::text;
  else if constexpr (std::is_pointer_v<Element>)
    row.display = field_display::pointer;
  else if constexpr (std::is_integral_v<Element> && std::is_signed_v<Element>)
    row.display = field_display::signed_number;
  return row;
}

template <class Member>
constexpr field_desc describe_field(const char* name, uint32_t offset) {
  using element = std::remove_extent_t<Member>;
  if constexpr (std::is_array_v<Member> && !std::is_same_v<element, char>)
    return describe_element<element>(name, offset, uint16_t{std::extent_v<Member>});
  else
    return describe_element<Member>(name, offset, 1);
}

// The rows of a table are written where `record` names its record.
#define FIELD(member) FIELD_AS(member, #member)
// For a member whose name in the code differs: one that ends in an underscore because the plain
// name is a keyword, or one inside a nested record.
#define FIELD_AS(member, name) \
  describe_field<decltype(std::declval<record&>().member)>(name, offsetof(record, member))

#define FIELD_TABLE(type, ...) \
  template <> \
  struct field_table<type> { \
    using record = type; \
    static const field_desc rows[]; \
  }; \
  inline constexpr field_desc field_table<type>::rows[] = {__VA_ARGS__, {}}

// A further table of a record, with a name of its own: title::rows.
#define NAMED_FIELD_TABLE(title, type, ...) \
  struct title { \
    using record = type; \
    static const field_desc rows[]; \
  }; \
  inline constexpr field_desc title::rows[] = {__VA_ARGS__, {}}

#define COMPACT_FIELD_TABLE(title, type, ...) \
  struct title { \
    using record = type; \
    static const compact_field rows[]; \
  }; \
  inline constexpr compact_field title::rows[] = {__VA_ARGS__, {}}
