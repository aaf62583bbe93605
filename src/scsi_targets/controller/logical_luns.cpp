/*
 * Builds the list of units for the host's LUN reports and prints the same list for the debug
 * command line. Both ways make a lun_list with list_for and fill it with rll_build_reply, which
 * holds the stack lock while it reads the configuration. Printing and replying work on the
 * finished list, after the lock is released. The flags from byte 1 of the CDB decide the size of
 * the entries and which optional fields are filled.
 */
#include "src/scsi_targets/controller/logical_luns.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/drive/common/drive_params.h"
#include "src/resource/lreq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/lun_address.h"
#include "src/scsi_targets/controller/lun_list.h"
#include "src/tasks/io_path.h"

namespace {

// Byte 1 of the CDB.
enum ext_flag : uint8_t {
  ext_identifiers = 0x01,
  ext_older_formats = 0x0E,  // with one of these the upper half doesn't count
  ext_queue_depth = 0x20,
  ext_drive_types = 0x40,
};

struct logical_lun_entry {
  volume_lun_address address;
  uint8_t identifier[16];
};

// A queue depth is told in steps of 16, or with this bit in steps of 256.
constexpr uint8_t coarse_depth = 0x80;
constexpr uint32_t fine_step = 16;
constexpr uint32_t coarse_step = 256;
// The 7 bits below coarse_depth. So fine steps reach 127 * 16 = 2032, and coarse ones 127 * 256 =
// 32512.
constexpr uint32_t most_steps = 0x7F;

interlocked<uint32_t> verbosity;  // of the host's reports; written by the debug command line only

// An older format drops the upper half: 0x62 becomes 0x02, so neither depth nor drive types are
// told, while 0x61 stays as it is.
uint8_t flags_in_effect(uint8_t flags) { return flags & ext_older_formats ? flags & 0x0F : flags; }

// The entry size may use the raw flags, since bit 0 survives flags_in_effect in either case. There
// is room for every unit number once.
lun_list list_for(uint8_t flags, lun_list::memory how) {
  return {flags_in_effect(flags),
          flags & ext_identifiers ? extended_lun_entry_size : short_lun_entry_size, unit_count,
          how};
}

// Adds up what the members can queue, plus 2 for each, and caps the sum at the transport's limit.
// A unit without drives starts from the limit, and a member number outside the drive table adds
// the whole limit. Without a limit function the result is 0. The sum has 64 bits, so that adding
// limits can't overflow it.
uint8_t queue_depth_code(const logical_cfg& unit) {
  const uint32_t limit =
      IoPathVars.transport.max_commands ? IoPathVars.transport.max_commands() : 0;
  uint64_t depth = unit.physical_drive_count ? 0 : limit;
  for (const uint16_t member : unit.members()) {
    depth += member < MAX_BMIC_DRIVES ? drive_params[member].qdepth_limit + 2u : limit;
  }
  const auto in_steps_of = [=](uint32_t step) {
    // Rounds up to a full step before the cap. With a limit of 4096, three drives of 30 make 96
    // and code 6. Ten drives of 254 make 2560, too much for fine steps, so 10 coarse steps give
    // 0x8A.
    return std::min<uint64_t>((depth + step - 1) / step * step, limit);
  };
  if (in_steps_of(fine_step) <= most_steps * fine_step) {
    return static_cast<uint8_t>(in_steps_of(fine_step) / fine_step);
  }
  const uint64_t steps = std::min<uint64_t>(in_steps_of(coarse_step) / coarse_step, most_steps);
  return static_cast<uint8_t>(steps | coarse_depth);
}

uint32_t queue_depth_of(uint8_t code) {
  return (code & most_steps) * (code & coarse_depth ? coarse_step : fine_step);
}

void rll_add_unit(lun_list& list, uint32_t number) {
  // The numbers of the boot volumes come here untested, so one outside the table is dropped before
  // ris_unit is asked for it.
  if (number >= unit_count) return;
  const logical_cfg& unit = ris_unit(number);
  // Taken from the header, where the flags are already reduced to those in effect. Fields that
  // weren't asked for stay zero.
  const uint8_t flags = list.header().ext_flags;
  logical_lun_entry entry = {};
  entry.address.unit = static_cast<uint8_t>(number);
  entry.address.level_1 = mode_on_bus(lun_mode_volume, 0);
  if (flags & ext_queue_depth) entry.address.queue_depth_code = queue_depth_code(unit);
  if (flags & ext_drive_types) entry.address.drive_types = unit.drive_type_mix_allowance;
  // Filled in for short lists too: add copies just the first 8 bytes of the entry there, which
  // leaves the identifier out.
  memcpy(entry.identifier, unit.page_83_data, sizeof entry.identifier);
  list.add(entry);
}

bool is_listed(const logical_cfg& unit) {
  const uint8_t state = unit.volume_state;
  return state != volume_UNUSED && state != volume_RPI_ONGOING && state != volume_RPI_PENDING &&
         !(unit.bios_disable & bios_hides_unit);
}

void rll_build_reply(lun_list& list) {
  stack_lock_guard lock;
  // Without a configuration the list stays as it was made: a valid header with length 0.
  if (!global_ris) return;
  uint16_t primary, secondary;
  boot_vol_find_units(&primary, &secondary);
  // Boot volumes go first and skip the test of is_listed, so neither their state nor the hiding
  // flag keeps them out.
  rll_add_unit(list, primary);
  rll_add_unit(list, secondary);
  // Two passes put the units on the flagged connector before the rest, each group in order of its
  // numbers. The boot volumes are left out here, as they have been added above.
  for (const bool on_boot_connector : {true, false}) {
    for (uint32_t number = 0; number < unit_count; number++) {
      if (number == primary || number == secondary || !is_listed(ris_unit(number))) continue;
      if (ris_unit_on_flagged_connector(number) == on_boot_connector) rll_add_unit(list, number);
    }
  }
}

void print_logical_lun_entry(const lun_list& list, uint32_t index) {
  logical_lun_entry entry;
  memcpy(&entry, list.entry_bytes(index), list.entry_size());
  const volume_lun_address& address = entry.address;
  debug_printf(0, "  Lun:%u\n", index);
  debug_printf(0, "    VolId:%u VolId_VSA:%u Bus_ID:%u Mode:%u\n", address.unit, address.unit_high,
               address.bus_id, uint32_t{address.level_1.mode()});
  debug_printf(0, "    Vol_Bus_Id:%u QD:0x%02X(=%u) MixFlags:%u\n", address.volume_bus_id,
               address.queue_depth_code, queue_depth_of(address.queue_depth_code),
               address.drive_types);
  // A short entry has filled the address alone. The identifier is uninitialized then and must not
  // be read.
  if (list.entry_size() != sizeof entry) return;
  debug_printf(0, "    identifier: 0x");
  for (const uint8_t byte : entry.identifier) debug_printf(0, " %02x", byte);
  debug_printf(0, "\n");
}

void print_in_rows(const lun_list& list) {
  constexpr uint32_t row = 8;
  debug_printf(0, " 0  1  2  3  4  5  6  7\n");
  const auto* bytes = reinterpret_cast<const uint8_t*>(&list.header());
  // The header has 8 bytes and an entry 8 or 24, so the length is a multiple of the row and the
  // last dump doesn't run past the end.
  for (uint32_t at = 0; at < list.length(); at += row) cli_hex_dump(bytes + at, row, dump_no_text);
}

// Level 1 prints the fields, level 2 adds a dump with offsets and level 3 one in rows of 8. Higher
// levels print the same as level 1.
void print_report_logical_luns(const lun_list& list, uint32_t level) {
  if (level == 0) return;
  debug_printf(0, "Report Logical Luns (ExtFlags=0x%02x)\n", list.header().ext_flags);
  debug_printf(0, "  List Length:%u\n", uint32_t{list.header().list_length});
  debug_printf(0, "  Lun Count:%u\n", list.count());
  for (uint32_t i = 0; i < list.count(); i++) print_logical_lun_entry(list, i);
  if (level == 2) cli_hex_dump(&list.header(), list.length(), dump_offset);
  if (level == 3) print_in_rows(list);
  debug_printf(0, "Buffer Length:%u\n", list.length());
}

void show_report(uint8_t flags) {
  // Doesn't wait for memory, so the list may have no buffer and has to be tested before use.
  lun_list list = list_for(flags, lun_list::memory::if_free);
  if (!list) {
    debug_printf(0, "Not enough memory\n");
    return;
  }
  rll_build_reply(list);
  print_report_logical_luns(list, 2);
}

}  // namespace

handler_result scsi_report_luns(lreq_struct& request) {
  lun_list list = list_for(request.CmdCdb[1], lun_list::memory::wait);
  rll_build_reply(list);
  print_report_logical_luns(list, verbosity);
  // The allocation length is in bytes 6 to 9, high byte first. The list is built in full
  // beforehand, so its header tells the length of all entries even if the host's buffer is
  // smaller.
  return reply_allocated(request, &list.header(), list.length(),
                         from_bytes<be32>(&request.CmdCdb[6]));
}

void cli_set_rll_dbg(uint32_t argc, char** argv) {
  if (argc != 1 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "   Usage:set rll_dbg <#>\n");
    return;
  }
  verbosity = static_cast<uint32_t>(cli_parse_number(argv[0]));
  debug_printf(0, "   ReportLogicalLuns debug output verbosity is %d\n", verbosity);
}

void cli_show_report_logical_luns(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "  Usage: show report_logical_luns <ExtFlag>\n");
  } else if (strcmp(argv[0], "all") == 0) {
    show_report(0);
    show_report(ext_identifiers);
  } else {
    show_report(static_cast<uint8_t>(cli_parse_number(argv[0])));
  }
}
