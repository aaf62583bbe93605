#include "src/cli/state_displays.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/bmic/host_facts.h"
#include "src/cache/cache.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/resource/lpram_record.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/io_path.h"

void cli_show_version(uint32_t, char**) {
  constexpr uint8_t chip_revision = 0;  // there is no chip
  pci_config_info pci;
  hal_get_pci_info(&pci);
  debug_printf(0, "  Board ID                  = 0x%08X\n",
               uint32_t{pci.subsystem_id} << 16 | pci.subsystem_vendor_id);
  debug_printf(0, "  Device ID                 = 0x%08X\n",
               uint32_t{pci.device_id} << 16 | pci.vendor_id);
  debug_printf(0, "  Controller ASIC version   = 0x%02X\n", chip_revision);
  cli_print_firmware_version();
  if (host_driver_version[0]) {
    debug_printf(0, "  Host Driver version       = %.*s\n", sizeof host_driver_version,
                 host_driver_version);
  } else {
    debug_printf(0, "  Host Driver version       = Not Available\n");
  }
}

void cli_show_stacks(uint32_t, char**) {
  debug_printf(0, "show_stacks is only available in RTOS_KERNEL\n");
}

void cli_show_dq_events(uint32_t, char**) {
  debug_printf(0, "RBT_EVENT_DEBUG_SUPPORT is not available\n");
}

void cli_show_adapter_info(uint32_t, char**) {
  stack_lock_guard lock;
  PAL_ROOT* const root = PALMGR.PALRootCount ? PALMGR.PALRootPtr[0] : nullptr;
  if (root && root->DumpAdapterInfo) root->DumpAdapterInfo(root);
}

void cli_show_vol_ids(uint32_t, char**) {
  stack_lock_guard lock;
  if (!global_ris) return;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    const logical_cfg& cfg = ris_unit(unit);
    if (cfg.volume_state == volume_UNUSED) continue;
    debug_printf(0, " Logical unit U%02u unique_ID        = ", unit);
    for (const uint8_t byte : cfg.page_83_data) debug_printf(0, "%02X", byte);
    debug_printf(0, "\n");
  }
}

void cli_show_platform_nvram(uint32_t, char**) {
  constexpr uint32_t header_size = 8;
  if (cli_refused_in_forced_context()) return;
  const uint32_t size = hal_info.bootstrap_length;
  const uint32_t length = size > header_size ? size - header_size : size;
  if (length == 0) return;
  const uint32_t offset = hal_info.bootstrap_offset + header_size;
  auto* const table = static_cast<uint8_t*>(__mem_alloc(LPRAM, false, length));
  if (!table) return;
  if (board_nvram_read(nvram_bootstrap, table, offset, length) == length) {
    bootstrap_blank_carrier_values(offset, table, length);
    cli_hex_dump(table, length, dump_offset);
  }
  __mem_free(LPRAM, table);
}

void cli_show_batt_info(uint32_t, char**) {
  debug_printf(0, "battery_count = %d\n", battery_count);
  constexpr uint32_t charged = 0;  // no module tells
  if (battery_count) debug_printf(0, "batts_charged_map = 0x%08x\n", charged);
}

void cli_show_diags_options(uint32_t, char**) {
  debug_printf(0, "   diags_options=0x%08X\n", IoPathVars.diags_options);
}

void cli_show_ris_priority(uint32_t, char**) {
  stack_lock_guard lock;
  if (!global_ris) {
    debug_printf(0, "No global RIS\n");
    return;
  }
  debug_printf(0, "   rebuild_priority=%u\n", global_ris->ctlr.rebuild_priority);
  debug_printf(0, "   expand_priority=%u\n", global_ris->ctlr.expand_priority);
}

void cli_show_cfg_flags(uint32_t, char**) {
  stack_lock_guard lock;
  if (!global_ris) {
    debug_printf(0, "No RIS\n");
    return;
  }
  const ris_ctlr& ctlr = global_ris->ctlr;
  debug_printf(0, "   drive_cfg_flags=0x%02X\n", ctlr.drive_cfg_flags);
  debug_printf(0, "   cache_cfg_flags = 0x%02X\n", ctlr.cache.cache_cfg_flags);
  debug_printf(0, "   more_cache_cfg_flags = 0x%08X\n", ctlr.cache.more_cache_cfg_flags);
  debug_printf(0, "   misc_cfg_flags=0x%02X\n", ctlr.misc_cfg_flags);
  debug_printf(0, "   more_cfg_flags=0x%02X\n", ctlr.more_cfg_flags);
}

void cli_show_bios_flags(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  stack_lock_guard lock;
  if (!global_ris) return;
  if (argc != 1) {
    debug_printf(0, "Usage: show bios_flags <vol>\n");
    return;
  }
  const uint64_t number = cli_try_parse_number(argv[0]).value_or(unit_count);
  const auto unit = static_cast<uint32_t>(std::min<uint64_t>(number, UINT32_MAX));
  if (unit >= unit_count || ris_unit(unit).volume_state == volume_UNUSED) {
    debug_printf(0, "  Invalid volume number, %u\n", unit);
    return;
  }
  debug_printf(0, "  Volume %u bios_flags = 0x%X\n", unit, ris_unit(unit).bios_disable);
}

namespace {

constexpr uint32_t fewest_block_fetches = 4;

void dump_words(const void* words, uint32_t size) {
  cli_hex_dump(words, size, dump_offset | dump_units_of_4 | dump_no_text);
}

void check_fetch_count(uint32_t index, uint32_t count, uint32_t most) {
  if (count >= fewest_block_fetches && count <= most) return;
  log_error("**Invalid block_fetch_count[%u]=%u (min=%u, max=%u)!\n", index, count,
            fewest_block_fetches, most);
}

// The offset is the host's: only what lies within the table is there.
void show_transport_table(const ciss_cfg_table& table) {
  constexpr uint32_t most_block_fetches = 68, fetch_counts = 8, fixed_size = 48;
  const uint32_t offset = table.transport_table_offset;
  debug_printf(0, "Performant Mode Transport Table:\n");
  if (offset < sizeof table) {
    log_error("**Transport Table overlaps other fields! (0x%X < 0x%X)!\n", offset, sizeof table);
  }
  const uint32_t room = offset < sizeof table ? sizeof table - offset : 0;
  const uint64_t wanted = uint64_t{8} * table.word_36 + fixed_size;
  const auto length = static_cast<uint32_t>(std::min<uint64_t>(wanted, room));
  const auto* const transport = reinterpret_cast<const uint8_t*>(&table) + offset;
  if (length) cli_hex_dump(transport, length, dump_offset | dump_units_of_4);
  for (uint32_t i = 0; i < fetch_counts && (i + 1) * sizeof(uint32_t) <= length; i++) {
    uint32_t count;
    memcpy(&count, transport + i * sizeof count, sizeof count);
    check_fetch_count(i, count, most_block_fetches);
  }
}

}  // namespace

void cli_show_ciss_cfg_table(uint32_t, char**) {
  if (!cfg_table) {
    debug_printf(0, "HAL_cfg_table is NULL\n");
    return;
  }
  const ciss_cfg_table table = *cfg_table;
  debug_printf(0, "CISS Config Table\n");
  dump_words(&table, sizeof table);
  debug_printf(0, "Server Name:\n");
  cli_hex_dump(table.server_name, sizeof table.server_name, dump_offset);
  debug_printf(0, "Driver Version:\n");
  cli_hex_dump(table.driver_version, sizeof table.driver_version, dump_offset);
  if (performant_mode) show_transport_table(table);
}

namespace {

struct shown_area {
  const char* name;
  const void* address;
  uint32_t length;
  bool indirect;  // a pointer of that name leads there
  bool may_be_released = false;
};

template <class Record>
shown_area pointed_area(const char* name, const Record* record) {
  return {name, record, sizeof(Record), true};
}

auto shown_areas() {
  return std::to_array<shown_area>({
      {"global_ris", global_ris, sizeof *global_ris, true, true},
      {"system_memory", nullptr, 0, false},
      {"shared_memory", &shared_memory, sizeof shared_memory, false},
      {"palmgr", &PALMGR, sizeof PALMGR, false},
      {"cache", &cache, sizeof cache, false},
      pointed_area("drive_params", &drive_params[0]),
      pointed_area("physical_pool", IoPathVars.physical_pool),
      pointed_area<preq_struct>("last_failed_request", nullptr),
      pointed_area("cfg_table", cfg_table),
  });
}

}  // namespace

bool cli_lies_in_shown_area(uint64_t address, uint64_t length) {
  return std::ranges::any_of(shown_areas(), [=](const shown_area& area) {
    const uint64_t offset = address - reinterpret_cast<uintptr_t>(area.address);
    return area.address && !area.may_be_released && offset <= area.length &&
           length <= area.length - offset;
  });
}

void cli_show_pointers(uint32_t argc, char** argv) {
  const bool all = argc == 1 && strcmp(argv[0], "all") == 0;
  for (const shown_area& area : shown_areas()) {
    debug_printf(0, "  %c%20s = 0x%08p, len=0x%X\n", area.indirect ? ' ' : '&', area.name,
                 area.address, area.length);
    if (all && area.address) cli_hex_dump(area.address, area.length, dump_offset);
    if (cli_abort_output) return;
  }
}
