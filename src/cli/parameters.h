// The arguments of debug commands: numbers, and assignments to the fields of a record.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "src/cli/print/field_desc.h"

struct lreq_struct;  // src/resource/lreq.h

// Decimal, or hexadecimal with the prefix 0x or a trailing h. Anything else prints a message and
// counts as 0.
uint64_t cli_parse_number(const char* text);
// For commands that destroy something: what is no number must not count as 0.
std::optional<uint64_t> cli_try_parse_number(const char* text);
// The same for a number that is always hexadecimal, and has no 0x in front.
std::optional<uint64_t> cli_try_parse_hex(const char* text);
// True when all the words are numbers. Commands that change something do nothing otherwise.
bool cli_are_numbers(uint32_t count, char** words);
// So many of them at once; none when one is no number or needs more than 32 bits.
template <size_t count>
std::optional<std::array<uint32_t, count>> cli_try_parse_numbers(char** words) {
  std::array<uint32_t, count> numbers;
  for (size_t i = 0; i < count; i++) {
    const std::optional<uint64_t> number = cli_try_parse_number(words[i]);
    if (!number || *number > UINT32_MAX) return {};
    numbers[i] = static_cast<uint32_t>(*number);
  }
  return numbers;
}

// The number behind a prefix such as "drive=", in the last argument that has it. None when it is no
// number, and without such an argument.
std::optional<uint64_t> cli_named_number(uint32_t argc, char** argv, const char* prefix);

char lower_case(char character);

// One assignment: name=value, name[index]=value, name.sub=value or name.sub[index]=value.
struct cli_param {
  char field_name[255];
  char subfield_name[255];
  char value_string[255];  // a quoted value with its quotes
  uint64_t index;
  uint64_t value;
  uint8_t index_is_valid;
  uint8_t value_is_string;
};
FIELD_TABLE(cli_param, FIELD(field_name), FIELD(subfield_name), FIELD(value_string), FIELD(index),
            FIELD(value), FIELD(index_is_valid), FIELD(value_is_string));

// The routines below return 0, or -1 after telling what is wrong.

int32_t cli_parse_param(const char* text, cli_param* result);

// Applies assignments in order until one fails; those before it stay applied. With a request the
// names unit, pdrive, block and count address the request.
int32_t cli_parse_params(uint32_t argc, char** argv, lreq_struct* request, void* record,
                         const field_desc* table, bool ignore_unknown);
template <class Record>
int32_t cli_parse_params(uint32_t argc, char** argv, Record& record) {
  return cli_parse_params(argc, argv, nullptr, &record, field_table<Record>::rows, false);
}

// The names that address a request.
void cli_show_request_options();

// "params" and "options".
bool cli_is_help_word(const char* text);

// For a command that fills `record` with its defaults and lets the user change them. A help word
// shows the defaults instead; the command must not run then (-1).
int32_t cli_parse_params_usage(uint32_t argc, char** argv, void* record, uint32_t length,
                               const field_desc* table, const char* usage, bool show_values);
template <class Record>
int32_t cli_parse_params_usage(uint32_t argc, char** argv, Record& record, const char* usage,
                               bool show_values) {
  return cli_parse_params_usage(argc, argv, &record, sizeof record, field_table<Record>::rows,
                                usage, show_values);
}

struct flag_bit {
  const char* name;
  uint32_t mask;
  const char* help;
};
// Sets and clears bits by name, or the whole word with value=#.
int32_t cli_flag_bits_command(uint32_t argc, char** argv, uint32_t* flags, const char* command,
                              std::span<const flag_bit> bits);
