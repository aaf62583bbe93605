#include "src/cli/core_commands.h"

#include <cstring>
#include <string_view>

#include "hal_ostrel/hw/pci_info.h"
#include "project_ostrel/locks.h"
#include "src/cli/command_line.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/globals.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/state_displays.h"
#include "src/core/bypass/bypass.h"
#include "src/core/bypass/bypass_counts.h"
#include "src/resource/memory.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

const uint8_t* bytes_at(uint64_t address) { return reinterpret_cast<const uint8_t*>(address); }

// Longer than any list of the stack: a list that never comes back to its first element ends here.
constexpr uint32_t list_walk_limit = 4096;

void dump_list(uint64_t first, uint64_t pointer_offset, uint32_t length, uint64_t flags) {
  debug_printf(0, "  Transversing linked list using next_ptr at spec'd offset 0x%X\n",
               pointer_offset);
  uint64_t element = first;
  for (uint32_t count = 2; !cli_abort_output && diags_may_go_on(); ++count) {
    uint64_t next = 0;
    if (cli_can_show(element + pointer_offset, sizeof next))
      memcpy(&next, bytes_at(element + pointer_offset), sizeof next);
    if (next == 0 || next == first || next % 4 != 0 || count > list_walk_limit ||
        !cli_can_show(next, length)) {
      debug_printf(0, "   END OF LIST (maybe)\n");
      return;
    }
    debug_printf(0, "   (#%u) NextPtr=0x%p (+0x%X)\n", count, bytes_at(next), next - element);
    cli_hex_dump(bytes_at(next), length, flags);
    element = next;
  }
}

constexpr uint32_t search_limit = 64;  // characters of a word that are compared

// The word of "grep=word" or "grep=\"some words\""; empty when there is none.
std::string_view search_word(const char* argument) {
  std::string_view word = argument;
  if (!word.starts_with("grep=")) return {};
  word.remove_prefix(5);
  if (word.starts_with('"')) {
    word.remove_prefix(1);
    if (!word.empty()) word.remove_suffix(1);
  }
  return word.substr(0, search_limit);
}

bool matches(const uint8_t* memory, std::string_view word) {
  for (size_t i = 0; i < word.size(); ++i)
    if (lower_case(static_cast<char>(memory[i])) != lower_case(word[i])) return false;
  return true;
}

void search(const uint8_t* memory, uint32_t length, std::string_view word) {
  if (length < word.size()) {
    debug_printf(0, "   Search length must be >= grep string length\n");
    return;
  }
  for (uint32_t i = 0; i <= length - word.size() && !cli_abort_output; ++i) {
    if (!matches(memory + i, word)) continue;
    cli_hex_dump(memory + i, static_cast<uint32_t>(word.size()),
                 dump_based_offset | uint64_t{i} << 8);
  }
  debug_printf(0, "Search complete\n");
}

// False when that isn't the stack's memory.
template <class Show>
bool show_memory(uint64_t address, uint64_t length, Show show) {
  if (cli_can_show(address, length)) {
    show();
    return true;
  }
  // Nobody releases the configuration image meanwhile.
  stack_lock_guard lock;
  const ris_metadata* const image = global_ris;
  const uint64_t offset = address - reinterpret_cast<uintptr_t>(image);
  const bool in_image =
      image && offset <= sizeof(ris_metadata) && length <= sizeof(ris_metadata) - offset;
  if (in_image) show();
  return in_image;
}

}  // namespace

bool cli_can_show(uint64_t address, uint64_t length) {
  const auto record = reinterpret_cast<uintptr_t>(&IoPathVars);
  const bool in_record = address >= record && address - record <= sizeof IoPathVars &&
                         length <= sizeof IoPathVars - (address - record);
  return in_record || cli_lies_in_shown_area(address, length) ||
         mem_is_stack_memory(reinterpret_cast<const void*>(address), length);
}

void cli_calc(uint32_t argc, char** argv) {
  if (argc != 3) {
    debug_printf(
        0, "   Usage:  calc <integer1> <operation(+,-,|,&,^,<<,>>,*,/,/!,%%,d*,d/)> <integer2>\n");
    return;
  }
  const uint64_t x = cli_parse_number(argv[0]);
  const uint64_t y = cli_parse_number(argv[2]);
  const char operation = argv[1][0];
  debug_printf(0, "%llu(0x%llX) %s %llu(0x%llX) = ", x, x, argv[1], y, y);
  if ((operation == '/' || operation == '%') && y == 0) {
    debug_printf(0, "Div-by-0\n");
    return;
  }
  uint64_t value;
  switch (operation) {
    case '+':
      value = x + y;
      break;
    case '-':
      value = x - y;
      break;
    case '*':
      value = x * y;
      break;
    case '&':
      value = x & y;
      break;
    case '|':
      value = x | y;
      break;
    case '^':
      value = x ^ y;
      break;
    case '<':
      value = x << y % 64;
      break;
    case '>':
      value = x >> y % 64;
      break;
    case '/':
      value = x / y;
      break;
    case '%':
      value = x % y;
      break;
    default:
      debug_printf(0, "Unrecognized operation\n");
      return;
  }
  debug_printf(0, "%llu(0x%llX)\n", value, value);
  cli_scratch.result = value;
}

void cli_show_ciss_cfg_space(uint32_t, char**) {
  constexpr uint32_t shown_bytes = 60;
  pci_config_info info;
  hal_get_pci_info(&info);
  cli_hex_dump(&info, shown_bytes, dump_offset);
}

void cli_mem_dump(uint32_t argc, char** argv) {
  const uint64_t address = argc < 3 ? 0 : cli_parse_number(argv[1]);
  const uint64_t length = argc < 3 ? 0 : cli_parse_number(argv[2]);
  const bool words = strcmp(argv[0], "mem_dump_dw") == 0;
  const uint64_t flags = dump_address | (words ? dump_units_of_4 : 0);
  const auto size = static_cast<uint32_t>(length);
  const auto dump = [&] { cli_hex_dump(bytes_at(address), size, flags); };
  if (argc < 3 || length > UINT32_MAX || !show_memory(address, length, dump)) {
    debug_printf(0,
                 "   Usage:  %s <addr> <len> [next_ptr_offset]\n  (use next_ptr_offset to dump an "
                 "entire linked list)\n",
                 argv[0]);
  } else if (argc > 3) {
    dump_list(address, cli_parse_number(argv[3]), size, flags);
  }
}

void cli_host_mem_dump(uint32_t argc, char** argv) {
  const auto usage = [&] {
    debug_printf(0, "   Usage:  %s <addr64> <len> [grep=word]\n", argv[0]);
  };
  const std::string_view word = argc == 4 ? search_word(argv[3]) : std::string_view();
  if (argc < 3 || (argc == 4 && word.empty())) return usage();

  const bool words = strcmp(argv[0], "host_mem_dump_dw") == 0;
  uint64_t address = cli_parse_number(argv[1]);
  if (words) address &= ~uint64_t{3};
  const auto length = static_cast<uint32_t>(cli_parse_number(argv[2]));
  const auto dump = [&] {
    if (argc == 4) return search(bytes_at(address), length, word);
    cli_hex_dump(bytes_at(address), length, dump_offset | (words ? dump_units_of_4 : 0));
  };
  if (!show_memory(address, length, dump)) usage();
}

void cli_swraid(uint32_t argc, char** argv) {
  if (argc < 2) return;
  const std::string_view action =
      argc > 2 && strcmp(argv[1], "bypass") == 0 ? argv[2] : std::string_view();
  if (action == "enable" || action == "disable") {
    const bool on = action == "enable";
    debug_printf(0, "Turning SW Bypass from %s to %s\n", sw_bypass_enabled ? "on" : "off",
                 on ? "on" : "off");
    sw_bypass_enabled = on;
  } else if (action == "print") {
    print_bypass_counts(argc > 3 && strcmp(argv[3], "clear") == 0);
  } else {
    debug_printf(0, "   Syntax:  %s bypass enable\n", argv[0]);
    debug_printf(0, "   Syntax:  %s bypass disable\n", argv[0]);
    debug_printf(0, "   Syntax:  %s bypass print [clear]\n", argv[0]);
  }
}

void cli_ahci(uint32_t argc, char** argv) {
  if (argc > 1 && strcmp(argv[1], "stats") == 0) {
    debug_printf(0, "AHCI stats not enabled!\n");
    return;
  }
  const std::string_view action = argc > 2 ? argv[1] : std::string_view();
  if (action == "add" || action == "remove") {
    cli_parse_number(argv[2]);  // only to complain about a bad drive number
  } else if (action == "debug") {
    cli_parse_number(argv[2]);
    debug_printf(0, "AHCI_DEBUG option not compiled in for this build\n");
  } else {
    debug_printf(0, "   Syntax:  %s stats [detail] [reset]\n", argv[0]);
    debug_printf(0, "   Syntax:  %s add <drive>\n", argv[0]);
    debug_printf(0, "   Syntax:  %s remove <drive>\n", argv[0]);
    debug_printf(0, "   Syntax:  %s debug <value>\n", argv[0]);
  }
}

void cli_nvme(uint32_t argc, char** argv) {
  const std::string_view action = argc > 2 ? argv[1] : std::string_view();
  if (action == "add") return;
  if (action == "remove") {
    cli_parse_number(argv[2]);
    return;
  }
  debug_printf(0, "   Syntax:  %s add <drive>\n", argv[0]);
  debug_printf(0, "   Syntax:  %s remove <drive>\n", argv[0]);
}
