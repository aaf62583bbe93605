#include "src/bmic/wellness.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <span>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/bkgnd/drivefw/store.h"
#include "src/bmic/host_facts.h"
#include "src/cli/print/debug_print.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/reserved_area.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/xrram.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/ris.h"
#include "src/tasks/runtime/lockup.h"

namespace {

struct wellness_block {
  uint8_t facts[512];
  uint8_t reserved_512[12288];
  char power_on_messages[2048];
  uint8_t reserved_14848[1536];
};
static_assert(offsetof(wellness_block, power_on_messages) == 12800);
static_assert(sizeof(wellness_block) == 16384);

void report_and_clear_last_lockup() {
  {
    stack_lock_guard lock;
    lockup_context& record = local_nvram_image.last_lockup_context;
    if (record.code == 0) return;
    last_cleared_lockup = record;
    record = {};
  }
  const lockup_context& lockup = last_cleared_lockup;
  debug_printf(0, " Last lockup ");
  lockup_print_code(lockup.code);
  debug_printf(0, " Last Lockup registers:\n");
  for (const uint32_t word : std::to_array(lockup.registers)) debug_printf(0, " %08X", word);
  debug_printf(0, "\n Last Lockup call_stack:\n");
  for (const uint32_t word : std::to_array(lockup.call_stack)) debug_printf(0, " %08X", word);
  debug_printf(0, "\nClearing last lockup");
  lockup_print_code(lockup.code);
  save_local_nvram(local_nvram_image);
}

// Prints the text as the host's firmware has written it, but for the carriage returns.
void print_power_on_messages(std::span<const char> text) {
  const auto end = std::ranges::find(text, '\0');
  const without_time_prefix plain;
  debug_printf(0, "\n");
  if (end == text.begin()) return;
  debug_printf(0, "===== Start of Option ROM POST Message Log =====\n");
  char piece[128];
  uint32_t used = 0;
  for (const char character : std::span(text.begin(), end)) {
    if (character == '\r') continue;
    piece[used++] = character;
    if (used < sizeof piece - 1) continue;
    piece[used] = 0;
    debug_print_text(piece);
    used = 0;
  }
  piece[used] = 0;
  debug_print_text(piece);
  if (end == text.end()) debug_printf(0, "\n(log buffer full)\n");
  debug_printf(0, "===== End of Option ROM POST Message Log =====\n\n");
}

bool keeps_wellness(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  const bool sleeps =
      params.drive_spin_state == drive_spun_down && ris_drive_is_spare(drive, any_unit);
  return params.drive_present && !sleeps && ris_drive_is_configured(drive);
}

void store_on_drives(const wellness_block& block) {
  lreq_struct& request = *lreq_alloc();
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    stack_lock_guard lock;
    if (keeps_wellness(drive)) {
      ris_write_drive_region(drive, reserved_wellness, sizeof block, &block, request);
    }
  }
  lreq_free(&request);
}

void use(const wellness_block& block) {
  if (wellness_host_facts(block.facts)) return;
  print_power_on_messages(block.power_on_messages);
  store_on_drives(block);
  ddff_stamp_ended_flashes();
}

}  // namespace

handler_result bmic_write_wellness(lreq_struct& request) {
  constexpr uint32_t sectors = sizeof(wellness_block) / block_size;
  xrram_node* node;
  void* const memory = XRRAM_Alloc_No_Wait(sectors, &node);
  if (!memory) {
    debug_printf(0, "%s: out of memory, requested size=%u\n", "fail_bmic_with_no_memory", sectors);
    mem_show_pool_info();
    return refuse(request, sense_medium_failed);
  }
  uint32_t fetched;
  if (fetch_available(request, memory, sizeof(wellness_block), fetched)) {
    report_and_clear_last_lockup();
    use(*static_cast<const wellness_block*>(memory));
    good(request);
  }
  XRRAM_Free(node);
  return handler_result::done;
}
