// The reply to KIVO_INIT in the debug log.
#include <algorithm>
#include <cstring>

#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/hw/oob_msg/kivo_status.h"
#include "src/resource/lreq.h"

namespace {

// A place in the buffer, whose sections follow each other. Each begins with its length.
struct status_reader {
  const uint8_t* start;
  uint32_t offset;
  uint32_t length;

  uint32_t left() const { return length - offset; }
  const uint8_t* position() const { return start + offset; }
};

struct shown_section {
  const char* name;
  const field_desc* record;
  uint32_t record_size;
  bool is_list;
};
template <class Record>
constexpr shown_section section(const char* name, bool is_list = true) {
  return {name, field_table<Record>::rows, sizeof(Record), is_list};
}
constexpr shown_section sections[] = {
    section<kivo_controller_record>("controller", false), section<kivo_unit_record>("logical"),
    section<kivo_box_record>("enclosure"), section<kivo_drive_record>("physical")};

void show_records(const shown_section& shown, const uint8_t* data, uint32_t length) {
  uint32_t offset = 0;
  if (shown.is_list && length >= sizeof(kivo_list_header)) {
    cli_print_record(data, sizeof(kivo_list_header), field_table<kivo_list_header>::rows, 1, false);
    offset = sizeof(kivo_list_header);
  }
  for (; offset + shown.record_size <= length && !cli_abort_output; offset += shown.record_size) {
    cli_print_record(data + offset, shown.record_size, shown.record, 1, false);
  }
}

// False: the rest can't be read.
bool show_section(const shown_section& shown, status_reader& from) {
  if (from.left() < sizeof(le32)) return false;
  const uint32_t length = from_bytes<le32>(from.position());
  debug_printf(0, "%s, offset=0x%x(%u), length=%u\n", shown.name, from.offset, from.offset, length);
  if (length > from.left()) {
    debug_printf(0, "Not long enough\n");
    return false;
  }
  if (length <= sizeof(le32)) {
    debug_printf(0, "  Nothing in %s\n", shown.name);
  } else {
    show_records(shown, from.position(), length);
  }
  from.offset += std::max<uint32_t>(length, sizeof(le32));
  return true;
}

}  // namespace

void kivo_status_buffer_show(const lreq_struct& request, const void* data, uint32_t size) {
  debug_printf(0, "  Logical Request block=0x%08llX\n", request.block);
  const auto* const start = static_cast<const uint8_t*>(data);
  if (size < sizeof(kivo_header)) {
    debug_printf(0, "**End of buffer**\n");
    return;
  }
  kivo_header header;
  memcpy(&header, start, sizeof header);
  cli_print_record(header);
  if (size < header.total_structure_length) {
    debug_printf(0, "Not long enough\n");
    return;
  }
  status_reader from = {start, sizeof header, header.total_structure_length};
  if (from.length < from.offset) return;
  if (header.structure_version != 10) {
    debug_printf(0, " Legacy format\n");
    return cli_hex_dump(from.position(), from.left(), dump_offset);
  }
  for (const shown_section& shown : sections) {
    if (cli_abort_output || !show_section(shown, from)) return;
  }
  debug_printf(0, "black box data, offset=0x%x(%u), length=%u\n", from.offset, from.offset,
               from.left());
  cli_hex_dump(from.position(), from.left(), dump_offset);
}
