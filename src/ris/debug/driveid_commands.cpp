#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/ris/debug/debug_commands.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"

namespace {

constexpr field_desc drive_to_offset_table[] = {
    describe_field<decltype(dot_drive_to_offset)>("drive to offset map", 0).except(0), {}};
constexpr field_desc offset_to_drive_table[] = {
    describe_field<decltype(dot_offset_to_drive)>("offset to drive map", 0).except(no_such_drive),
    {}};

void print_identity(const char* label, uint32_t index, const driveid& identity) {
  debug_printf(0, "%s[%u]: driveid = 0x%08X 0x%08X 0x%08X 0x%08X\n", label, index, identity.word[0],
               identity.word[1], identity.word[2], identity.word[3]);
}

void show_dot_maps(uint32_t, char**) {
  debug_printf(0, "Drive index to DOT offset map: (not printing if offset==0)\n");
  cli_print_record(dot_drive_to_offset, sizeof dot_drive_to_offset, drive_to_offset_table, 0,
                   false);
  debug_printf(0, "DOT offset to drive index map: (not printing if drive==MAX_DRIVES)\n");
  cli_print_record(dot_offset_to_drive, sizeof dot_offset_to_drive, offset_to_drive_table, 0,
                   false);
}

void show(uint32_t, char**) {
  if (!global_ris) {
    debug_printf(0, "Can't print driveid RIS - no global RIS\n");
    return;
  }
  const ris_driveid& section = global_ris->drive_ids;
  debug_printf(0, "DriveID RIS Header:\n");
  cli_print_record(section.header);
  debug_printf(0, "\nDriveID Offset Table (DOT):\n");
  uint32_t left = section.header.id_count;
  for (uint32_t slot = 1; slot < driveid_slot_count && left && !cli_abort_output; slot++) {
    if (section.slot[slot] == driveid{}) continue;
    print_identity("offset", slot, section.slot[slot]);
    left--;
  }
  show_dot_maps(0, nullptr);
}

void clear(uint32_t, char**) {
  stack_lock_guard lock;
  driveid_reset_maps();
  if (global_ris) std::memset(&global_ris->drive_ids, 0, sizeof(ris_driveid));
  save_ris();
  debug_printf(0, "DriveID RIS was cleared!\n");
}

void show_ids(uint32_t, char**) {
  if (!global_ris) return;
  debug_printf(0, "Printing the DriveIDs:\n");
  for (const uint32_t drive : set_bits(present_drives())) {
    print_identity("drive", drive, driveid_of_drive(drive));
  }
}

constexpr cli_cmd_entry commands[] = {
    {"ris", "driveid", "show", show, "Print the global RIS driveid section"},
    {"ris", "driveid", "clear", clear, "Clear the global RIS driveid offset section"},
    {"ris", "driveid", "show_ids", show_ids, "Prints all drive and unit ids"},
    {"ris", "driveid", "show_dot_maps", show_dot_maps, "Prints the driveID RIS maps"},
};

}  // namespace

void ris_register_driveid_commands() { cli_register_commands(commands); }
