#include "src/cli/diagnostics/post_message_test.h"

#include <algorithm>
#include <optional>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/surface/records.h"
#include "src/bmic/identify_controller.h"
#include "src/bmic/identify_drive.h"
#include "src/bmic/subsystem_information.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board.h"
#include "src/ris/commands/unit_replies.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint16_t drives_disabled = 0x1799;

enum row_flag : uint8_t {
  row_listed = 1,
  row_needs_type = 2,
};

struct postmsg_test_row {
  uint16_t code;
  uint8_t error_type;
  const char* text;
  management_code reply;  // the one from which the host derives the message
  uint8_t flags;          // row_flag
};

constexpr uint8_t with_type = row_needs_type, listed = row_listed;

// Nothing alters SENSE_CACHE and SENSE_BUS_PARAMS: tests with these replies are only stored.
constexpr postmsg_test_row postmsg_test_table[] = {
    {0x1703, 0, "Memory Self-Test Error", BMIC_ID_CTLR, listed},
    {0x1705, 0, "Replace Cache Module Backup Power Source", BMIC_SENSE_CACHE, listed},
    {0x1707, 0, "Bootstrap NVRAM checksum failed", BMIC_ID_CTLR, listed},
    {0x1708, 0, "Bootstrap NVRAM restored from backup", BMIC_ID_CTLR, listed},
    {0x1717, 0, "Disk Drive(s) Reporting OVERHEATED ", BMIC_ID_PHYS_DRIVE, listed},
    {0x1718, 0, "Device discovery found to many drives attached", BMIC_ID_CTLR, listed},
    {0x1726, 0, "Cache Memory Size or Battery Presence Has Changed", BMIC_SENSE_CACHE, listed},
    {0x1729, 1, "Disk Performance Optimization Scan in Progress - No Action Needed",
     BMIC_SENSE_SURFACE, with_type | listed},
    {0x1729, 2,
     "Disk Performance Optimization Scan in Progress - Drives moved from another controller",
     BMIC_SENSE_SURFACE, with_type},
    {0x1729, 0, "Disk Performance Optimization Scan in Progress", BMIC_SENSE_UNIT_STATUS, 0},
    {0x1733, 1, "Storage Enclosure Firmware - Upgrade Problem Detected", BMIC_SENSE_BUS_PARAMS,
     with_type | listed},
    {0x1733, 2, "Storage Enclosure Firmware - Unable to read version", BMIC_SENSE_BUS_PARAMS,
     with_type},
    {0x1737, 0, "Redundant Cabling Configuration has excess Device Paths", BMIC_ID_CTLR, listed},
    {0x1738, 0, "Storage Enclosure Redundant Cabling Problem Detected", BMIC_SENSE_UNIT_STATUS,
     listed},
    {0x1739, 1, "Redundant Cabling is not as recommended - Multi path to same controller",
     BMIC_SENSE_BUS_PARAMS, with_type},
    {0x1739, 2, "Redundant Cabling is not as recommended - Not fault tolerant",
     BMIC_SENSE_BUS_PARAMS, with_type},
    {0x1739, 4, "Redundant Cabling is not as recommended - Loopback detected", BMIC_ID_CTLR,
     with_type},
    {0x1739, 8, "Redundant Cabling is not as recommended - Invalid redundant cabling", BMIC_ID_CTLR,
     with_type},
    {0x1749, 0, "Cache Module Flash Memory being erased", BMIC_SENSE_CACHE, listed},
    {0x1762, 0, "Unsupported Cache Module Attached", BMIC_ID_CTLR, listed},
    {0x1774, 0, "Obsolete Data Found in Cache Module", BMIC_SENSE_CACHE, listed},
    {0x1777, 1, "Storage Enclosure Problem Detected - Link Errors Detected by Expander",
     BMIC_SENSE_BUS_PARAMS, with_type | listed},
    {0x1777, 2, "Storage Enclosure Problem Detected - Installed drives not detected",
     BMIC_SENSE_BUS_PARAMS, with_type},
    {0x1777, 4, "Storage Enclosure Problem Detected - Enclosure Processor Not Responding",
     BMIC_SENSE_BUS_PARAMS, with_type},
    {0x1777, 8, "Storage Enclosure Problem Detected - Cooling Fan Malfunction",
     BMIC_SENSE_BUS_PARAMS, with_type},
    {0x1777, 16, "Storage Enclosure Problem Detected - Overheated Condition", BMIC_SENSE_BUS_PARAMS,
     with_type},
    {0x1777, 32, "Storage Enclosure Problem Detected - Redundant Power Supply Malfunction",
     BMIC_SENSE_BUS_PARAMS, with_type},
    {0x1783, 0, "Controller Failure", BMIC_ID_CTLR, listed},
    {0x1792, 0, "Valid Data Found in Write-Back Cache", BMIC_SENSE_CACHE, listed},
    {0x1793, 0, "Data in Write-Back Cache has been lost", BMIC_SENSE_CACHE, listed},
    {0x1795, 0, "Write-Back Cache Configuration Error", BMIC_SENSE_CACHE, listed},
    {0x1796, 0, "Cache Module is Not Responding", BMIC_SENSE_CACHE, listed},
    {0x1797, 1, "Write-Back Cache Backup Failed Previously", BMIC_SENSE_CACHE, with_type | listed},
    {0x1797, 2, "Write-Back Cache Restore Failed Previously", BMIC_SENSE_CACHE, with_type | listed},
    {0x1797, 4, "Write-Back Cache Read Error Occurred", BMIC_SENSE_CACHE, with_type | listed},
    {0x1798, 0, "Cache Module Self-Test Error Occurred", BMIC_SENSE_CACHE, listed},
    {drives_disabled, 0, "Drive(s) Disabled due to Write-Back Cache Data Loss", BMIC_SENSE_CACHE,
     listed},
    {0x1805, 0, "Cache Module Super-Cap is not installed", BMIC_SENSE_CACHE, listed},
    {0x1807, 0, "Cache Module incompatible with this controller", BMIC_SENSE_CACHE, listed},
    {0x1817, 0, "Encryption Failure - Encryption is enabled, but the Master Key name is not set.",
     BMIC_ID_CTLR, listed},
    {0x1818, 0, "Encryption Failure - Key Management Mode mismatch between controller and drives",
     BMIC_ID_CTLR, listed},
    {0x1818, 0, "Encryption Failure - Key Management Mode mismatch between controller and drives",
     BMIC_SENSE_UNIT_STATUS, 0},
    {0x1819, 0, "Encryption Failure - Unsupported System ROM detected", BMIC_ID_CTLR, listed},
    {0x1820, 0, "Encryption Failure - Encrypted logical drives are offline", BMIC_ID_CTLR, listed},
    {0x1820, 0, "Encryption Failure - Encrypted logical drives are offline", BMIC_SENSE_UNIT_STATUS,
     0},
    {0x1821, 0,
     "Encryption Failure - FW version for this controller does not support KR Solent Encryption",
     BMIC_ID_CTLR, listed},
    {0x1821, 0,
     "Encryption Failure - FW version for this controller does not support KR Solent Encryption",
     BMIC_SENSE_UNIT_STATUS, 0},
    {0x1823, 0, "Encryption Failure - Unsupported Kivo FW detected", BMIC_ID_CTLR, listed},
    {0x1824, 0, "One or more storage cables has failed preventing discovery of attached storage",
     BMIC_SENSE_SUBSYS, listed},
    {0x1825, 0, "Encryption Failure - Non-volatile storage corrupted", BMIC_ID_CTLR, listed},
    {0x1826, 0, "Encryption Failure - Encryption engine hardware failure", BMIC_ID_CTLR, listed},
    {0x1833, 0, "Unsupported Array Configuration Detected", BMIC_ID_CTLR, listed},
    {0x1834, 0, "Controller Firmware update pending completion - GBx firmware skew",
     BMIC_SENSE_CACHE, listed},
};
static_assert(std::size(postmsg_test_table) == 53);

// A byte of a reply gets and loses bits.
void change(uint8_t& byte, uint32_t set, uint32_t cleared = 0) {
  byte = static_cast<uint8_t>((byte & ~cleared) | set);
}
template <class Number>
void change(Number& number, uint32_t set, uint32_t cleared = 0) {
  number = static_cast<decltype(+number)>((+number & ~cleared) | set);
}

bool may_claim_encryption() {
  return hw_board.encryption_support &&
         !(local_nvram_image.hal.more_nvram_flags & more_nvram_flag_switch_mode &&
           IoPathVars.connectors_all_hba);
}

void claim_encryption(id_ctlr_reply& data, uint32_t set, uint32_t cleared = UINT32_MAX) {
  constexpr uint8_t has_encryption = 3;
  if (!may_claim_encryption()) return;
  change(data.features_supported[9], has_encryption);
  change(data.encryption_status, set, cleared);
}

void alter_identity(id_ctlr_reply& data, uint32_t code, uint8_t error_type) {
  switch (code) {
    case 0x1703:
      return change(data.PPCtoPCI_bridge_status, 2);
    case 0x1707:
      return change(data.even_more_ctlr_flags, 3);
    case 0x1708:
      return change(data.even_more_ctlr_flags, 2);
    case 0x1718:
    case 0x1737:
      change(data.yet_more_ctlr_flags, 0, 0x40);
      change(data.yet_more_swapped_cables, 0, 7);
      return code == 0x1718 ? change(data.more_swapped_cables, 0x20, 0x40)
                            : change(data.more_swapped_cables, 0x80, 0x60);
    case 0x1739:
      if (error_type == 4) change(data.yet_more_swapped_cables, 2);
      if (error_type == 8) change(data.yet_more_swapped_cables, 1);
      return;
    case 0x1762:
      data.daughterboard_type = 0xFF;
      return;
    case 0x1783:
      return change(data.ctlr_flags, 1);
    case 0x1817:
      return claim_encryption(data, 0x5, 1u << 17 | 1u << 27);
    case 0x1818:
      return claim_encryption(data, 1 | 1u << 17 | 1u << 27, 0);
    case 0x1819:
    case 0x1823:
      return claim_encryption(data, 0x08020001);
    case 0x1820:
      return change(data.features_supported[9], 0, 3);
    case 0x1821:
      change(data.features_supported[9], 1, 2);
      data.encryption_status = 0x08020001;
      return;
    case 0x1825:
      return claim_encryption(data, 0x00100010);
    case 0x1826:
      return claim_encryption(data, 8);
    case 0x1833:
      return change(data.yet_more_swapped_cables, 0x20);
  }
}

void alter_unit_status(unit_status_reply& data, uint32_t code) {
  switch (code) {
    case 0x1729:
      data.unit_status = volume_OK;
      data.failed_map = 0;
      return;
    case 0x1738:
      data.unit_status = volume_NOT_AVAILABLE;
      change(data.redundant_path_flags, 2);
      change(data.legacy_single_path_map[0], 1, 0xFFFF);
      return;
    case 0x1818:
      return change(data.unit_encryption_flags, 1);
    case 0x1820:
      data.unit_status = 0x18;
      return;
  }
}

void alter_subsystem(subsystem_reply& data) {
  constexpr uint32_t failed_cable = 0x00010001;
  const uint32_t cables =
      std::min<uint32_t>(hw_board.external_connector_count, std::size(data.mancab_info));
  for (uint32_t i = 0; i < cables; i++) data.mancab_info[i].cable_state = failed_cable;
}

const postmsg_test_row* active_row(uint8_t reply) {
  stack_lock_guard lock;
  const uint32_t code = local_nvram_image.postmsg_test_code;
  if (code == 0) return nullptr;
  const auto row = std::ranges::find_if(postmsg_test_table, [&](const postmsg_test_row& each) {
    return each.code == code && each.reply == reply;
  });
  return row == std::end(postmsg_test_table) ? nullptr : row;
}

void store_test(uint32_t code, uint8_t error_type) {
  local_nvram& image = local_nvram_image;
  {
    stack_lock_guard lock;
    image.postmsg_test_code = code;
    image.postmsg_test_error_type = error_type;
  }
  save_local_nvram(image);
}

void list_codes() {
  for (const postmsg_test_row& row : postmsg_test_table) {
    if (row.flags & row_listed) debug_printf(0, "       (0x%02X) %s\n", row.code, row.text);
  }
}

void list_types() {
  debug_printf(0, "   Usage:  %s <post msg code>< error type value>]...\n", "postmsg test");
  debug_printf(0, "   msg codes that require error type value:\n");
  for (const postmsg_test_row& row : postmsg_test_table) {
    if (!(row.flags & row_needs_type)) continue;
    debug_printf(0, "       (0x%02X) error type 0x%x %s\n", row.code, row.error_type, row.text);
  }
}

void cli_postmsg_test(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  if (argc == 0) {
    debug_printf(0, "   Usage:  %s <post msg code> <error type value>...\n", "postmsg test");
    debug_printf(0, "   msg codes format is  0x####\n");
    debug_printf(0, "   Supported post msg test codes:\n");
    return list_codes();
  }
  const uint64_t code = cli_try_parse_number(argv[0]).value_or(0);
  const auto row = std::ranges::find(postmsg_test_table, code, &postmsg_test_row::code);
  if (row == std::end(postmsg_test_table)) {
    debug_printf(0, "    Post msg code test not supported (0x%x)\n", code);
    debug_printf(0, "    Supported post msg test codes:\n");
    return list_codes();
  }
  std::optional<uint64_t> error_type = 0;
  if (row->flags & row_needs_type) {
    error_type = argc > 1 ? cli_try_parse_number(argv[1]) : std::optional<uint64_t>();
    if (!error_type) return list_types();
  }
  store_test(row->code, static_cast<uint8_t>(*error_type));
  debug_printf(0, "   postmsg test set successfully.\n");
}

void cli_postmsg_clear_test(uint32_t, char**) {
  if (cli_refused_in_forced_context()) return;
  if (local_nvram_image.postmsg_test_code == drives_disabled) {
    stack_lock_guard lock;
    if (global_ris) {
      global_ris->ctlr.cache.cache_failure_map[0] &= ~1u;
      save_ris();
    }
  }
  store_test(0, 0);
  debug_printf(0, "   postmsg test cleared successfully.\n");
}

constexpr cli_cmd_entry postmsg_commands[] = {
    {"postmsg", nullptr, "test", cli_postmsg_test, "Post message test"},
    {"postmsg", nullptr, "clear_test", cli_postmsg_clear_test, "Clears the Post message test"},
};

}  // namespace

void cli_postmsg_register() { cli_register_commands(postmsg_commands); }

void cli_postmsg_test_check(uint8_t command, void* reply) {
  const postmsg_test_row* const row = active_row(command);
  if (!row) return;
  switch (command) {
    case BMIC_ID_CTLR:
      return alter_identity(*static_cast<id_ctlr_reply*>(reply), row->code,
                            local_nvram_image.postmsg_test_error_type);
    case BMIC_ID_PHYS_DRIVE:
      return change(static_cast<id_phys_drive_reply*>(reply)->even_more_flags, id_overheated);
    case BMIC_SENSE_UNIT_STATUS:
      return alter_unit_status(*static_cast<unit_status_reply*>(reply), row->code);
    case BMIC_SENSE_SUBSYS:
      return alter_subsystem(*static_cast<subsystem_reply*>(reply));
  }
}

void cli_postmsg_test_check_surface(uint32_t unit, void* reply) {
  if (!active_row(BMIC_SENSE_SURFACE) || unit >= unit_count) return;
  constexpr uint32_t initialised = 0x01, moved = 0x40, shown_delay = 60;
  auto& data = *static_cast<surface_reply*>(reply);
  const uint8_t error_type = local_nvram_image.postmsg_test_error_type;
  const auto alter = [&](auto& status) {
    if (error_type == 1) change(status, 0, initialised | moved);
    if (error_type == 2) change(status, moved, initialised);
  };
  alter(data.extended_status[unit]);
  if (unit < std::size(data.old_status)) alter(data.old_status[unit]);
  data.surface_delay = shown_delay;
}
