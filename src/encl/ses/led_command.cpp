// The debug command "test ses_led". Declared in ses_boxes.h.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/encl/ses/ses_pages.h"
#include "src/pal/device_table.h"

namespace {

struct led_parameters {
  uint32_t drive;
  uint8_t send_cmd_direct = 1;
  uint8_t rebuild;
  uint8_t ok;
  uint8_t active;
  uint8_t fault;
  uint8_t predictive_fail;
  uint8_t identify;
  uint8_t do_not_remove;
  uint8_t offline;
};

}  // namespace

FIELD_TABLE(led_parameters, FIELD(drive), FIELD(send_cmd_direct), FIELD(rebuild), FIELD(ok),
            FIELD(active), FIELD(fault), FIELD(predictive_fail), FIELD(identify),
            FIELD(do_not_remove), FIELD(offline));

namespace {

void light(const led_parameters& wanted, uint8_t* element) {
  slot_selected.set(element, true);
  slot_rebuilding.set(element, wanted.rebuild);
  slot_ok.set(element, wanted.ok);
  slot_active.set(element, wanted.active);
  slot_fault.set(element, wanted.fault);
  slot_predicted_failure.set(element, wanted.predictive_fail);
  slot_identify.set(element, wanted.identify);
  slot_do_not_remove.set(element, wanted.do_not_remove);
  slot_off.set(element, wanted.offline);
}

}  // namespace

void cli_test_ses_led(uint32_t argc, char** argv) {
  led_parameters wanted = {};
  if (cli_parse_params_usage(argc, argv, wanted, "test ses_led", false) != 0) return;
  if (cli_refused_in_forced_context()) return;
  const uint32_t drive = wanted.drive;
  if (drive >= drive_index_end()) {
    debug_printf(0, "Invaild D%03u\n", drive);
    return;
  }
  stack_lock_guard lock;
  const drive_params_entry& entry = drive_params[drive];
  debug_printf(0, "D%03u, box=%u, bay=%u, ses_index=%u:\n", drive, entry.box_index,
               entry.phys_bay_in_box, entry.ses_array_elem_index_1based);
  if (drive_is_direct_attached(drive)) {
    debug_printf(0, "Direct LEDs commands are not supported for direct-attached drives\n");
    return;
  }
  const bool known = encl_is_drive_known(drive);
  uint8_t* const held = encl_ses_get_drive_control_element(drive);
  if (!held) {
    debug_printf(0, known ? "D%03u: Could not find SES control page\n" : "D%03u: Not Present\n",
                 drive);
    return;
  }
  if (!known) debug_printf(0, "D%03u is not present but attempting to light LED anyways\n", drive);

  uint8_t shown_only[ses_element_size] = {};
  uint8_t* const element = wanted.send_cmd_direct ? held : shown_only;
  light(wanted, element);
  ses_dump_slot_control(entry.ses_array_elem_index_1based, element);
  if (!wanted.send_cmd_direct) {
    debug_printf(0, "Sending using the host method is not supported\n");
    return;
  }
  debug_printf(0, "Sending SES page (using direct method)...\n");
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[entry.box_index];
  const ses_page_set& pages = box.io_module[box.active_io_module].ses_pages;
  const uint32_t status = encl_ses_send_diagnostic(box.active_sep_index, pages.ses_control_page,
                                                   pages.ses_control_page_size);
  log_pass_fail(command_failed(status), "SES page send\n");
}
