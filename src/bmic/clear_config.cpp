#include "src/bmic/clear_config.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/bmic/cli_bmic.h"
#include "src/cache/cache.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/parameters.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/commands/delete_unit.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/image/save.h"
#include "src/ris/load/kept_drives.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_return.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t known_actions =
    clear_units | clear_metadata | clear_local_nvram | clear_after_look;

bool cache_has_dirty_lines() {
  return std::ranges::any_of(cache.unit,
                             [](const cache_unit& unit) { return unit.dirty_lines() != 0; });
}

void delete_every_unit() {
  stack_lock_guard lock;
  for (const uint32_t unit : existing_units()) {
    if (!ris_delete_unit(unit, 0, after_deletion::leave_unsaved)) {
      log_error("U%02u could not be deleted\n", unit);
    }
  }
}

clear_result wipe_free_drives() {
  clear_result result = clear_result::cleared;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (!drive_params[drive].drive_present || ris_drive_is_configured(drive) ||
        drive_is_hba_exposed(drive)) {
      continue;
    }
    if (!ris_erase_drive_metadata(drive)) result = clear_result::incomplete;
  }
  return result;
}

// A drive that can't tell its size is taken for a plain disk again.
bool carries_configuration(uint32_t drive) {
  const transfer_buffer buffer(drive_round_up_to_block(drive, 1));
  lreq_struct& request = *lreq_alloc();
  const bool size_known =
      drive_params[drive].metadata_start ||
      !command_failed(set_drive_param_read_capacity(drive, &request, buffer.bytes()));
  bool found = false;
  if (size_known) {
    found = drive_has_tessaro_metadata(drive, request, buffer.bytes().data(),
                                       static_cast<uint32_t>(buffer.bytes().size()));
  } else {
    drive_make_usable(drive);
  }
  lreq_free(&request);
  return found;
}

clear_result wipe_drive(uint32_t drive, bool looks_first) {
  if (drive >= PALMGR.MaxDrivesOnCtlr || ris_drive_is_configured(drive) ||
      !drive_counts_as_present(drive)) {
    return clear_result::refused;
  }
  const bool found = looks_first && carries_configuration(drive);
  if (!drive_params[drive].drive_present) return clear_result::refused;
  // What the host itself uses is only wiped of what is surely ours.
  if (drive_is_hba_exposed(drive) && !found) {
    return looks_first ? clear_result::cleared : clear_result::refused;
  }
  return ris_erase_drive_metadata(drive) ? clear_result::cleared : clear_result::incomplete;
}

clear_result clear_drives(uint32_t actions, uint32_t drive) {
  if (!(actions & (clear_units | clear_metadata))) return clear_result::cleared;
  if (drive != clear_every_drive) return wipe_drive(drive, actions & clear_after_look);
  if (actions & clear_units && !IoPathVars.connectors_all_hba && global_ris) {
    delete_every_unit();
    return wipe_free_drives();
  }
  return actions & clear_metadata ? wipe_free_drives() : clear_result::cleared;
}

// A drive that was kept out for its data gives that up when it is plugged in a second time. Not
// every server has bays that open under power, so clearing the drive says the same.
bool take_in_kept_drive(uint32_t drive) {
  return unfail_device(drive) && drive_params[drive].drive_present;
}

// A save in between would write what is about to be cleared.
clear_result clear_without_saves(uint32_t actions, uint32_t drive) {
  constexpr uint32_t longest_wait = 3000;
  if (!ris_suspend_saves(longest_wait)) {
    debug_printf(0, "Abandoning clear_config request - Timed out waiting for save RIS to finish\n");
    return clear_result::refused;
  }
  clear_result result = clear_drives(actions, drive);
  if (actions & clear_local_nvram && result != clear_result::refused) {
    debug_printf(0, "Returning to factory defaults\n");
    if (!local_nvram_factory_defaults(true)) result = clear_result::incomplete;
  }
  ris_resume_saves();
  return result;
}

}  // namespace

clear_result clear_controller_config(const lreq_struct& own, uint32_t actions, uint32_t drive) {
  if (const uint32_t unknown = actions & ~known_actions) {
    log_alert("%s Unsupported action_bits set. Unsupported bits = 0x%08x\n",
              "clear_controller_config", unknown);
  }
  if (!(actions & (clear_units | clear_metadata))) return clear_without_saves(actions, drive);
  if (drive != clear_every_drive && !(actions & clear_metadata)) return clear_result::refused;
  if (actions & clear_units && IoPathVars.abnormal_volume_state && cache_has_dirty_lines()) {
    log_error("clear config abnormal vol state with dirty cache\n");
    return clear_result::refused;
  }
  const units_at_rest rest(&own, any_unit);
  if (!rest.is_reached()) return clear_result::refused;
  IoPathVars.stop_background_bs = 1;
  if (ris_drive_is_kept(drive)) {
    if (!take_in_kept_drive(drive)) return clear_result::refused;
    // A member is rebuilt now, and has got the live configuration.
    if (ris_drive_is_configured(drive)) actions &= ~(clear_units | clear_metadata);
  }
  return clear_without_saves(actions, drive);
}

handler_result bmic_clear_config(lreq_struct& request) {
  clear_parameters parameters;
  if (!fetch(request, parameters, sense_medium_failed)) return handler_result::done;
  switch (clear_controller_config(request, parameters.action_bits, parameters.drive)) {
    case clear_result::cleared:
      return good(request);
    case clear_result::refused:
      return refuse(request, sense_invalid_parameter);
    default:
      return refuse(request, sense_medium_failed);
  }
}

void cli_test_clear_config(uint32_t argc, char** argv) {
  if (current_task() != task_BKGND) {
    debug_printf(0, "Clear config can only be called from bkgnd task\n");
    return;
  }
  const bool every = argc > 0 && strcmp(argv[0], "all") == 0;
  const std::optional<uint64_t> drive =
      every ? clear_every_drive
            : (argc > 0 ? cli_try_parse_number(argv[0]) : std::optional<uint64_t>());
  const std::optional<uint64_t> actions =
      argc > 1 ? cli_try_parse_number(argv[1]) : clear_units | clear_metadata;
  if (!drive || !actions || *actions > UINT32_MAX) {
    debug_printf(0, "Usage: test clear_config <drive> [action_bits(0x03)] \n");
    return;
  }
  const auto index = static_cast<uint32_t>(std::min<uint64_t>(*drive, UINT32_MAX));
  if (!every && !drive_counts_as_present(index) && !ris_drive_is_kept(index)) {
    debug_printf(0, "D%03u is not present\n", index);
    return;
  }
  const clear_parameters parameters = {static_cast<uint32_t>(*actions), index};
  const bool done = cli_bmic_run(BMIC_CLEAR_CONFIG, &parameters, sizeof parameters);
  log_pass_fail(!done, "Clear Config, Drive:%u, Action Bits:0x%x\n", index, *actions);
}
