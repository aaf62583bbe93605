#include <cstring>

#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/resource/memory.h"
#include "src/resource/xrram.h"
#include "src/ris/debug/debug_commands.h"
#include "src/ris/image/copies.h"
#include "src/ris/image/listings.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/drive_ris_data.h"
#include "src/ris/ris.h"

namespace {

template <void (*show)(const ris_metadata& image)>
void with_image(uint32_t, char**) {
  if (global_ris) return show(*global_ris);
  debug_printf(0, "RIS is not present\n");
}

void print_address(const ris_metadata& image) {
  debug_printf(0, "global_ris ptr = 0x%p\n", &image);
}

void cli_ris_show_all(const ris_metadata& image) {
  print_address(image);
  ris_print_units(print_all_units);
}

void cli_ris_show_structure(const ris_metadata& image) {
  cli_ris_show_all(image);
  ris_print_structure(image);
}

void cli_ris_show_hex(const ris_metadata& image) {
  print_address(image);
  constexpr uint32_t per_line = 16;
  const auto* bytes = reinterpret_cast<const uint8_t*>(&image);
  for (uint32_t offset = 0; offset < ris_image_bytes && !cli_abort_output; offset += per_line) {
    char numbers[3 * per_line + 1];
    char text[per_line + 1] = {};
    for (uint32_t i = 0; i < per_line; i++) {
      const uint8_t byte = bytes[offset + i];
      bounded_snprintf(&numbers[3 * i], 4, "%02X ", byte);
      text[i] = byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
    }
    debug_printf(0, " 0x%04X:%s %s\n", offset, numbers, text);
  }
}

void cli_ris_show_header(const ris_metadata& image) { cli_print_record(image.header); }
void cli_ris_show_disk(const ris_metadata& image) { cli_print_record(image.disk); }

void cli_ris_show_surface_info(const ris_metadata& image) {
  for (uint32_t unit = 0; unit < ris_logical_entries && !cli_abort_output; unit++) {
    const logical_cfg& layout = image.array.logical[unit].cfg;
    if (layout.volume_state == volume_UNUSED) continue;
    debug_printf(0, "ris->array.logical[U%03u].cfg.surface:\n", unit);
    cli_print_record(layout.surface);
  }
}

void cli_ris_show_gsm(uint32_t, char**) {
  if (!global_ris) {
    debug_printf(0, "no global RIS\n");
    return;
  }
  bool any = false;
  for (uint32_t drive = 0; drive < image_drive_slots; drive++) {
    if (ris_drive_for(drive) == drive) continue;
    debug_printf(0, "D%03u is spare for D%03u\n", ris_drive_for(drive), drive);
    any = true;
  }
  if (!any) debug_printf(0, "No spares assigned\n");
}

void read_and_print(uint32_t drive, ris_metadata& copy, bool all) {
  xrram_node* node;
  void* scratch = XRRAM_Alloc_No_Wait(ris_image_sectors, &node);
  if (!scratch) {
    debug_printf(0, "%s not enough memory\n", "cli_read_ris");
    return;
  }
  drive_ris_data record = {.ris = &copy};
  ris_read_drive_copy(drive, record, scratch);
  XRRAM_Free(node);
  cli_print_record(record);
  if (!record.ris_valid && !record.ris_inactive_spare) {
    std::memset(static_cast<void*>(&copy), 0, sizeof copy);
    copy.array.logical[0].cfg.volume_state = volume_UNUSED;
    ris_clear_unused_units(copy);
  }
  if (all) ris_print_structure(copy);
}

void cli_read_ris(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "Usage: ris read [drive] <all>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const uint64_t drive = cli_parse_number(argv[0]);
  if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present) {
    debug_printf(0, "D%03u is not a valid drive\n", drive);
    return;
  }
  auto* copy = static_cast<ris_metadata*>(__mem_alloc(LPRAM, false, ris_image_bytes));
  if (!copy) {
    debug_printf(0, "not enough memory\n");
    return;
  }
  read_and_print(static_cast<uint32_t>(drive), *copy, argc > 1 && std::strcmp(argv[1], "all") == 0);
  __mem_free(LPRAM, copy);
}

void cli_show_events(uint32_t, char**) { ris_print_event_log(); }

constexpr cli_cmd_entry commands[] = {
    {"ris", nullptr, "show_all", with_image<cli_ris_show_all>, "Print all of the RIS"},
    {"show", nullptr, "ris", with_image<cli_ris_show_all>,
     "Print all of the RIS (same as 'ris show_all')"},
    {"ris", nullptr, "show_gsm", cli_ris_show_gsm, "Print RIS global spare map"},
    {"ris", nullptr, "show_hex", with_image<cli_ris_show_hex>, "Print all of the RIS in hex"},
    {"ris", nullptr, "show_structure", with_image<cli_ris_show_structure>,
     "Print all of the RIS in structure format"},
    {"ris", nullptr, "show_header", with_image<cli_ris_show_header>, "Print the global RIS header"},
    {"ris", nullptr, "show_disk", with_image<cli_ris_show_disk>,
     "Print the global RIS disk section"},
    {"ris", nullptr, "show_logicals", with_image<ris_print_logicals>,
     "Print the global RIS logicals"},
    {"ris", nullptr, "read", cli_read_ris, "Read RIS from drive"},
    {"ris", nullptr, "show_surface_info", with_image<cli_ris_show_surface_info>,
     "Print all surface information from the RIS structure"},
    {"ris", nullptr, "show_logical_data_old_cfg", with_image<ris_print_old_cfgs>,
     "Print the global RIS logical data old cfg"},
    {"show", nullptr, "events", cli_show_events, "Show events"},
};

}  // namespace

void ris_cli_init() {
  cli_register_commands(commands);
  ris_register_driveid_commands();
  ris_register_setting_commands();
  ris_register_drive_commands();
}
