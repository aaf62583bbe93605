// The device layer's debug commands.
#include <algorithm>
#include <cstring>
#include <optional>

#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/display/device_display.h"
#include "src/pal/device_fields.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"
#include "src/pal/event_task.h"
#include "src/tasks/runtime/task_table.h"

namespace {

void show_entry(uint32_t index) {
  debug_printf(0, "  D%03u\n", index);
  cli_print_record(pal_device(index));
}

void show_present_entries() {
  for (uint32_t index = 0; index <= sgpio_device && !cli_abort_output; index++) {
    if (pal_device(index).DevPresStatus) show_entry(index);
  }
}

void pal_attached_device_show(uint32_t argc, char** argv) {
  const uint64_t device = cli_named_number(argc, argv, "device=").value_or(attached_nothing);
  if (device != attached_controller &&
      (device < PALMGR.MgmtDevEndIndex || device > last_management_device)) {
    debug_printf(
        0, "Usage: show attached_device_info device=<dev index, ctlr=0xFFFE> phy=<phy num>\n");
    return;
  }
  const uint64_t phy = cli_named_number(argc, argv, "phy=").value_or(0);
  const uint64_t handle =
      PAL_API_GetAttachedDeviceHandle(device, std::min<uint64_t>(phy, device_phy_limit), 0);
  uint32_t attached;
  const uint32_t path = PAL_API_DevHandleToPath(handle, 0, &attached);
  if (handle == no_handle) {
    debug_printf(0, "  attached device not found\n");
  } else if (handle == handle_of_controller) {
    debug_printf(0, "  device is attached to the controller\n");
  } else if (attached == device_not_found) {
    debug_printf(0, "  invalid handle found (0x%X)\n", handle);
  } else {
    debug_printf(0, "   attached device is ");
    show_device_prefix(attached, column_location);
    debug_printf(0, "handle=0x%X, path=%u\n", handle, path);
  }
}

void pal_device_info_show(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "  Usage: show pal_device_info <device>\n");
  } else if (!PALMGR.PALDeviceInfo) {
    debug_printf(0, "Device info is NULL\n");
  } else if (strcmp(argv[0], "all") == 0) {
    show_present_entries();
  } else if (const uint64_t index = cli_parse_number(argv[0]); index <= device_not_found) {
    show_entry(index);
  } else {
    debug_printf(0, "D%03u is not valid.\n", index);
  }
}

void pal_palmgr_show(uint32_t, char**) {
  cli_print_record(PALMGR);
  if (const PAL_ROOT* const root = PALMGR.PALRootPtr[0]) {
    debug_printf(0, "  R%03u (address:%p)\n", 0, root);
    cli_print_record(*root);
  } else {
    debug_printf(0, "PAL root is NULL\n");
  }
  for (uint32_t index = 0; index < device_count && !cli_abort_output; index++) {
    const PAL_EXP_INFO* const block = PALMGR.ExpInfo[index];
    if (!block || (!block->BoxID && !block->expanders_per_io_module)) continue;
    debug_printf(0, "  E%03u\n", index);
    cli_print_record(*block);
  }
  if (PALMGR.PALDeviceInfo) return show_present_entries();
  debug_printf(0, "PALMGR.PALDeviceInfo is NULL\n");
}

void pal_fei_show(uint32_t, char**) {
  static constexpr failed_expander unused = {};
  for (uint32_t i = 0; i < std::size(PAL_FEI) && !cli_abort_output; i++) {
    if (memcmp(&PAL_FEI[i], &unused, sizeof unused) == 0) continue;
    cli_print_field_label(i, "PAL_FEI", std::size(PAL_FEI), 0);
    debug_printf(0, "\n");
    cli_print_record(PAL_FEI[i], 1);
  }
  debug_printf(0, "Done\n");
}

void pal_test_broadcast_expander(uint32_t argc, char** argv) {
  // A task takes the lock when it needs it; a thread of the host must come with it.
  if (current_task() == task_external && OS_stack_lock_not_held()) {
    debug_printf(0, "This command not allowed in thread context\n");
    return;
  }
  const uint64_t expander = cli_named_number(argc, argv, "exp=").value_or(device_not_found);
  if (expander >= device_not_found) {
    debug_printf(0, "Usage: test broadcast_expander exp=<expander idx> start=<0/1>\n");
  } else if (!is_expander(expander)) {
    log_error("invalid expander index - check 'show devices' output for valid indices.\n");
  } else {
    PALMGR_EVT event = event_of_device(pal_event_rf_mode, expander);
    const bool start = cli_named_number(argc, argv, "start=") == 1u;
    event.detail.phy = {.flags = start ? phy_event_start : uint8_t{0}};
    PAL_MGR_SetEvent(event);
  }
}

constexpr cli_cmd_entry commands[] = {
    {"show", nullptr, "attached_device_info", pal_attached_device_show,
     "Show attached device info"},
    {"show", nullptr, "pal_device_info", pal_device_info_show, "Show PAL device info"},
    {"show", nullptr, "palmgr", pal_palmgr_show, "Show PALMGR"},
    {"show", nullptr, "pal_fei", pal_fei_show, "Show failed expander info"},
    {"test", nullptr, "broadcast_expander", pal_test_broadcast_expander,
     "Cause PALMGR to think an expander has gone into or come out of RF mode."},
};

}  // namespace

void pal_cli_init() { cli_register_commands(commands); }
