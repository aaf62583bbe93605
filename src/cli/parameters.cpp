#include "src/cli/parameters.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/resource/lreq.h"

namespace {

using std::string_view;

// A request that addresses a drive carries the drive's number inside its block field.
constexpr uint32_t drive_offset = offsetof(lreq_struct, block) + 3;

NAMED_FIELD_TABLE(common_request_fields, lreq_struct, FIELD(unit),
                  field_desc{.name = "pdrive", .count = 1, .size = 2, .offset = drive_offset},
                  FIELD(block), FIELD_AS(block_count, "count"));

uint64_t parse_hex(string_view text) {
  uint64_t value = 0;
  for (const char c : text) {
    if (c == 'h') break;
    uint32_t digit;
    if (c >= '0' && c <= '9') {
      digit = static_cast<uint32_t>(c - '0');
    } else if (c >= 'a' && c <= 'f') {
      digit = static_cast<uint32_t>(c - 'a' + 10);
    } else if (c >= 'A' && c <= 'F') {
      digit = static_cast<uint32_t>(c - 'A' + 10);
    } else {
      debug_printf(0, "(hex value '%.*s' treated as 0)\n", text.size(), text.data());
      return 0;
    }
    if (value >> 60 != 0) {
      debug_printf(0, "(hex value '%.*s' too large, treating as 0)\n", text.size(), text.data());
      return 0;
    }
    value = value << 4 | digit;
  }
  return value;
}

uint64_t parse_decimal(string_view text) {
  uint64_t value = 0;
  for (const char c : text) {
    if (c < '0' || c > '9') {
      debug_printf(0, "(invalid numeric value '%.*s' treated as 0, caller=0x%x\n)", text.size(),
                   text.data(), 0);
      return 0;
    }
    const auto digit = static_cast<uint32_t>(c - '0');
    if (value > (UINT64_MAX - digit) / 10) {
      debug_printf(0, "(decimal value '%.*s' too large, treating as 0, caller=0x%x)\n", text.size(),
                   text.data(), 0);
      return 0;
    }
    value = value * 10 + digit;
  }
  return value;
}

uint64_t parse_number(string_view text) {
  if (text.ends_with('h')) return parse_hex(text);
  if (text.size() > 2 && text.starts_with("0x")) return parse_hex(text.substr(2));
  return parse_decimal(text);
}

// A word that is no number has been parsed as 0.
std::optional<uint64_t> number_unless_zero_is_wrong(uint64_t number, string_view digits) {
  if (number) return number;
  if (digits.starts_with("0x")) digits.remove_prefix(2);
  if (digits.ends_with('h')) digits.remove_suffix(1);
  if (digits.empty() || digits.find_first_not_of('0') != digits.npos) return {};
  return 0;
}

// False when the text is no number.
bool decode_number(string_view text, uint64_t& number) {
  const std::optional<uint64_t> parsed = number_unless_zero_is_wrong(parse_number(text), text);
  number = parsed.value_or(0);
  return parsed.has_value();
}

// Takes the text before the first of the stop characters off the front of `rest`.
string_view take_until(string_view& rest, const char* stops) {
  size_t length = 0;
  while (length < rest.size() && strchr(stops, rest[length]) == nullptr) ++length;
  const string_view part = rest.substr(0, length);
  rest.remove_prefix(length);
  return part;
}

// False when there is nothing to keep or no room for it. `text` is all zero before.
template <size_t size>
bool keep(char (&text)[size], string_view part) {
  if (part.empty() || part.size() >= size) return false;
  memcpy(text, part.data(), part.size());
  return true;
}

bool decode(string_view rest, cli_param& result) {
  if (!keep(result.field_name, take_until(rest, ".=["))) return false;
  if (rest.starts_with('.')) {
    rest.remove_prefix(1);
    if (!keep(result.subfield_name, take_until(rest, ".=["))) return false;
  }
  if (rest.starts_with('[')) {
    rest.remove_prefix(1);
    const string_view index = take_until(rest, "]");
    if (index.empty() || rest.empty()) return false;
    rest.remove_prefix(1);
    if (!rest.starts_with('=')) return false;
    if (!decode_number(index, result.index)) return false;
    result.index_is_valid = 1;
  }
  if (!rest.starts_with('=')) return false;
  const string_view value = rest.substr(1);
  if (value.empty()) return false;
  if (value.starts_with('"') && value.ends_with('"')) {
    result.value_is_string = 1;
    return keep(result.value_string, value);
  }
  return decode_number(value, result.value);
}

const field_desc* find_row(const field_desc* table, const char* name) {
  if (table == nullptr) return nullptr;
  for (; table->name != nullptr; ++table)
    if (strcmp(table->name, name) == 0) return table;
  return nullptr;
}

int32_t refuse(const cli_param& param, const char* reason) {
  debug_printf(0, reason);
  cli_print_record(param);
  return -1;
}

int32_t store(const cli_param& param, const field_desc& row, uint8_t* target) {
  if (param.value_is_string) {
    const uint32_t length =
        row.size < sizeof param.value_string ? row.size : sizeof param.value_string;
    memcpy(target, param.value_string, length);
    return 0;
  }
  if (row.size != 1 && row.size != 2 && row.size != 4 && row.size != 8) {
    log_alert("   Unsupported field length\n");
    return refuse(param, "");
  }
  memcpy(target, &param.value, row.size);
  return 0;
}

int32_t apply(const cli_param& param, lreq_struct* request, void* record, const field_desc* table,
              bool ignore_unknown) {
  const field_desc* const common =
      request ? find_row(common_request_fields::rows, param.field_name) : nullptr;
  const field_desc* const own = record ? find_row(table, param.field_name) : nullptr;
  if (common && own) return refuse(param, "   Ambiguous field name\n");
  const field_desc* row = common ? common : own;
  if (row == nullptr) {
    // A command that works on a request reads its CDB itself.
    if (ignore_unknown || (request && strcmp(param.field_name, "cdb") == 0)) return 0;
    return refuse(param, "   Field name is not defined\n");
  }
  auto* target = static_cast<uint8_t*>(common ? request : record) + row->offset;

  if (param.subfield_name[0] != 0) {
    row = find_row(row->nested_table, param.subfield_name);
    if (row == nullptr) return refuse(param, "subfield_name is not defined\n");
    target += row->offset;
  }
  if (param.index_is_valid) {
    if (param.index >= row->count) return refuse(param, "   Index out of bounds\n");
    target += param.index * row->size;
  }
  return store(param, *row, target);
}

}  // namespace

char lower_case(char character) {
  return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A'))
                                              : character;
}

uint64_t cli_parse_number(const char* text) { return parse_number(text); }

std::optional<uint64_t> cli_try_parse_number(const char* text) {
  return number_unless_zero_is_wrong(parse_number(text), text);
}

std::optional<uint64_t> cli_try_parse_hex(const char* text) {
  return number_unless_zero_is_wrong(parse_hex(text), text);
}

bool cli_are_numbers(uint32_t count, char** words) {
  return std::all_of(words, words + count,
                     [](const char* word) { return cli_try_parse_number(word).has_value(); });
}

int32_t cli_parse_param(const char* text, cli_param* result) {
  if (text == nullptr || result == nullptr) return -1;
  *result = {};
  if (decode(text, *result)) return 0;
  debug_printf(0,
               "   Parameter format is: field_name=value, or field.subfield=value, or "
               "field.subfield[index]=value, or array[index]=value\n");
  return -1;
}

int32_t cli_parse_params(uint32_t argc, char** argv, lreq_struct* request, void* record,
                         const field_desc* table, bool ignore_unknown) {
  for (uint32_t i = 0; i < argc; ++i) {
    cli_param param;
    if (cli_parse_param(argv[i], &param) != 0) return -1;
    if (apply(param, request, record, table, ignore_unknown) != 0) return -1;
  }
  return 0;
}

void cli_show_request_options() {
  debug_printf(0, "Logical Request Options:\n");
  cli_print_field_paths(common_request_fields::rows, "  ");
}

bool cli_is_help_word(const char* text) {
  return strcmp(text, "params") == 0 || strcmp(text, "options") == 0;
}

int32_t cli_parse_params_usage(uint32_t argc, char** argv, void* record, uint32_t length,
                               const field_desc* table, const char* usage, bool show_values) {
  const bool help = argc != 0 && cli_is_help_word(argv[0]);
  if (record == nullptr || length == 0 || table == nullptr) {
    if (argc == 0) return 0;
    debug_printf(0, "  Usage: %s\n", usage);
    debug_printf(0, "  No extra parameters\n");
    return -1;
  }
  const auto show = [&](const char* title) {
    debug_printf(0, title);
    cli_print_record(record, length, table, 1, false);
  };
  if (help) {
    debug_printf(0, "  Usage: %s\n", usage);
    show("  Default Values:\n");
    return -1;
  }
  if (cli_parse_params(argc, argv, nullptr, record, table, false) != 0) {
    debug_printf(0, "  Usage: %s\n", usage);
    show("  Current Values before the parsing error:\n");
    return -1;
  }
  if (show_values) show("  Values Used:\n");
  return 0;
}

int32_t cli_flag_bits_command(uint32_t argc, char** argv, uint32_t* flags, const char* command,
                              std::span<const flag_bit> bits) {
  uint32_t used = 0;
  for (; used < argc; ++used) {
    cli_param param;
    if (cli_parse_param(argv[used], &param) != 0 || param.value_is_string || param.index_is_valid ||
        param.subfield_name[0] != 0) {
      debug_printf(0,
                   "Argument was not in the correct format.  field_name=value, arg:%s\nDecoded:\n",
                   argv[used]);
      cli_print_record(param);
      break;
    }
    if (strcmp(param.field_name, "value") == 0) {
      *flags = static_cast<uint32_t>(param.value);
      return 0;
    }
    const flag_bit* found = nullptr;
    for (const flag_bit& bit : bits)
      if (found == nullptr && strcmp(bit.name, param.field_name) == 0) found = &bit;
    if (found == nullptr) break;
    if (param.value == 1) {
      *flags |= found->mask;
    } else {
      *flags &= ~found->mask;
    }
  }
  if (argc != 0 && used == argc) return 0;

  debug_printf(0, "   Usage: %s [value=#]", command);
  for (const flag_bit& bit : bits) debug_printf(0, "[%s=1|0]", bit.name);
  debug_printf(0, "\n");
  debug_printf(0, "     value - sets the whole flags (should be the only parameter)\n");
  for (const flag_bit& bit : bits) debug_printf(0, "     %s - %s\n", bit.name, bit.help);
  return -1;
}

std::optional<uint64_t> cli_named_number(uint32_t argc, char** argv, const char* prefix) {
  const size_t length = strlen(prefix);
  while (argc-- > 0) {
    if (strncmp(argv[argc], prefix, length) == 0) return cli_try_parse_number(argv[argc] + length);
  }
  return {};
}
