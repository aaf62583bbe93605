// From an enclosure processor (SEP) that answers to an IO module that manages its box. Declared in
// ses_boxes.h and sep_setup.h.
#include "src/encl/ses/sep_setup.h"

#include <algorithm>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/core/sense_data.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/display/subcomponents.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/ses/sep_pages.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/encl/ses/ses_buffer.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/scsi_targets/controller/physical_luns.h"

namespace {

// The steps of the setup log under this one name, whichever function they are in.
constexpr const char* setup_name = "ses_initialize";

bool is_in_service(uint32_t sep) {
  return drive_params[sep].non_disk_device_present && pal_device(sep).DevPresStatus == 1 &&
         !device_is(sep, DevState::HOT_REMOVED);
}

// An expander box that was set up without its SEP.
void release_modules_without_sep(uint32_t index, uint32_t sep) {
  // Frees the module that stands for this SEP's own expander, so that claim_module can give it out
  // again with the SEP. Modules of other expanders stay, and so does everything in a box that a
  // SEP manages.
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.protocol != box_unmanaged) return;
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    if (!(box.io_module_present_map >> module & 1) ||
        box.io_module[module].parent_dev_index != parent_of(sep))
      continue;
    free_io_module(index, module);
    debug_printf(0, "Enclosure %u non-working IO module removed\n", index);
  }
}

// Belongs to the calling thread's latest command, so it has to be read before another one is sent.
decoded_sense sense_of_last_command() { return preq_decode_sense(*get_thread_logical()->physical); }

// Tries three times at most, with a pause of 50 ticks between tries. Only a SEP that says it is
// becoming ready is worth the wait; any other sense ends it at once.
bool await_sep(uint32_t sep) {
  constexpr uint32_t most_retries = 2, pause = 50;
  for (uint32_t retries = 0; command_failed(test_unit_ready_after_reset(sep, nullptr)); retries++) {
    const decoded_sense sense = sense_of_last_command();
    if (retries == most_retries || sense.asc != asc_not_ready ||
        sense.ascq != ascq_becoming_ready) {
      log_error("%s: SES D%03u is NOT READY\n", setup_name, sep);
      return false;
    }
    debug_printf(0, "%s: delayed TUR retry on device %d\n", setup_name, sep);
    sleep_ticks(pause);
  }
  return true;
}

// Goes out byte for byte, so the order and size of the fields are fixed. The signature fills its
// ten characters and has no terminating zero.
struct host_mode_page {
  uint8_t page_code;
  uint8_t reserved;
  be16 page_length;
  char signature[10];
  uint8_t host_mode;
  uint8_t reserved_15;
};
static_assert(sizeof(host_mode_page) == 16);

// The maker's newer SEPs number their elements in the usual way once they know their host.
void tell_host_mode(uint32_t index, uint32_t sep) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (!box.kr_ses_2_sep_supported) {
    debug_printf(0, "%s: box index %d does not have a SES-2 Compliant SEP, D%03u\n", setup_name,
                 index, sep);
    return;
  }
  // The length leaves out the first four bytes, the code, the reserved byte and the length itself:
  // 16 - 4 = 12.
  const host_mode_page page = {.page_code = ses_host_mode_page,
                               .page_length = sizeof(host_mode_page) - 4,
                               .signature = {'K', 'R', 'H', 'o', 's', 't', 'M', 'o', 'd', 'e'},
                               .host_mode = 1};
  debug_printf(0, "Setting KRHostMode page to %u on D%03u\n", page.host_mode, sep);
  if (command_failed(encl_ses_send_diagnostic(sep, &page.page_code, sizeof page)))
    log_error("could not set KRHostMode to D%03u\n", sep);
  // Replaces the mode that ses_initialize has chosen from the inquiry, and so must come after that
  // choice.
  box.sep_mode = sep_mode_usual;
}

bool is_unavailable(const decoded_sense& sense) {
  constexpr uint8_t asc_enclosure_services = 0x35, ascq_unavailable = 0x02;
  return sense.key == sense_not_ready && sense.asc == asc_enclosure_services &&
         sense.ascq == ascq_unavailable;
}

// False leaves `pages` empty.
bool read_pages(uint32_t index, uint32_t sep, ses_page_set& pages) {
  // One try and up to 20 more, each after 300 ticks, so a SEP may take 6000 ticks of pauses before
  // it is given up. Only the sense for unavailable enclosure services leads to another try.
  constexpr uint32_t most_retries = 20, pause = 300;
  uint32_t status;
  for (uint32_t left = most_retries; (status = get_ses_config_pages(index, sep, pages)) != 0;
       left--) {
    const decoded_sense sense = sense_of_last_command();
    debug_printf(0, " KCQ=%1X:%02X:%02X\n", sense.key, sense.asc, sense.ascq);
    if (left == 0 || !is_unavailable(sense)) break;
    debug_printf(
        0, "%s: SEP %d Enclosure Service Unavailable. Wait before retrying. %d retries left\n",
        setup_name, sep, left);
    sleep_ticks(pause);
    // A new try writes fresh pointers into the set, so the buffers of the failed one must be freed
    // first or they would be lost.
    encl_ses_free_pages(pages);
  }
  // The loop also ends on a status that is neither 0 nor a failure. The pages are complete then
  // and are kept.
  if (!command_failed(status)) return true;
  debug_printf(0, "%s: Failed reading config pages from box %u, status = %u\n", setup_name, index,
               status);
  encl_ses_free_pages(pages);
  return false;
}

// The SEP knows which of the box's modules is its own.
uint32_t claim_module(uint32_t index, uint32_t sep, const ses_page_set& pages) {
  // Bits 4 to 6 hold the SEP's own number, counted from 1. A process byte of 0x22 gives 2 and so
  // module 1.
  constexpr uint32_t process_shift = 4, process_mask = 7;
  const uint32_t process = ses_descriptor(pages)->processes >> process_shift & process_mask;
  // A SEP that can't tell says 0. That becomes a number too large for a module: any will do.
  const uint32_t own = process - 1;
  const uint32_t module = get_io_module(index, own);
  // Another module is tried only when the SEP named a valid one that couldn't be had. For a number
  // that is too large, the first call has already looked for any.
  if (module != no_io_module || own >= io_modules_per_box) return module;
  const uint32_t other = get_io_module(index, no_io_module);
  if (other != no_io_module) {
    debug_printf(0,
                 "Box=%u SEP D%03u does not support the enclosure_id determining the IO module "
                 "index, so grabbing any index\n",
                 index, sep);
  }
  return other;
}

void take_capabilities(SAS_ENCLOSURE_DATA& box, const drive_inquiry& inquiry) {
  const uint8_t more_features = inquiry.vendor_specific[19];
  const auto take = [&](bool on, box_flag flag) {
    // Sets or clears, so that nothing remains from a SEP that managed the box before.
    box.flags = static_cast<uint16_t>(on ? box.flags | flag : box.flags & ~flag);
  };
  take(inquiry.sep_features() & sep_has_io_modules, box_has_io_modules);
  take(more_features & 0x02, box_sep_capability_1);
  take(more_features & 0x04, box_sep_capability_2);
}

// The module takes over the buffers in the set, so the caller must not free them after this.
// Presence and protocol are set as well, because ses_active_pages gives no pages without them.
void fill_module(uint32_t index, uint32_t number, uint32_t sep, const ses_page_set& pages) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  io_module_record& module = box.io_module[number];
  module.wwn_id = device_path(sep).WWN;
  module.state = module_in_service;
  module.fatal_cmd_errors = 0;
  module.parent_dev_index = static_cast<uint16_t>(parent_of(sep));
  module.sep_index = static_cast<uint16_t>(sep);
  module.ses_pages = pages;
  box.present = 1;
  box.protocol = box_SES;
  if (drive_params[sep].krv_vendor_id) take_capabilities(box, drive_params[sep].inquiry);

  // The other one may have failed.
  if (box.active_io_module == no_io_module) encl_select_active_io_module(index, number);
  if (box.num_io_module == io_modules_per_box) {
    debug_printf(0, "Enclosure %u dual IO modules detected with SEP D%03u active\n", index,
                 box.active_sep_index);
  } else {
    debug_printf(0, "Enclosure %u 1st IO module(# %u) with SEP D%03u detected\n", index, number + 1,
                 sep);
  }
}

// From now on every slot's element is heeded, with zoning only those of slots that we see.
void start_control_page(uint32_t index, uint32_t sep) {
  const ses_page_set* const pages = ses_active_pages(index);
  if (!pages || !pages->ses_status_page || !pages->ses_control_page) return;
  const uint32_t size = pages->ses_control_page_size;
  // The status serves as the starting point for the control page. In switch mode it goes no
  // further: nothing is changed or sent.
  memcpy(pages->ses_control_page, pages->ses_status_page, size);
  if (in_switch_mode()) return;
  const bool is_ours_alone = rpl_lun_address_mode(sep) != lun_mode_peripheral;
  // Starts at 1, because element 0 is the overall one and stays as copied.
  for (uint32_t slot = 1; slot <= sas_enclosure[index].bay_count; slot++) {
    uint8_t* const element = ses_element(pages->ses_control_page, size, slot);
    if (!element) break;
    // Replaces the status byte by the select bit, as the SEP ignores control elements without it.
    // The other bytes are cleared only if no one else may have set them; otherwise they repeat
    // what the SEP reported.
    element[0] = slot_selected.mask;
    if (is_ours_alone) memset(element + 1, 0, ses_element_size - 1);
  }
  // Has to come before the page is sent, since it narrows the selection made by the loop.
  if (PALMGR.Flags & manager_zoning_reported) encl_ses_select_present_slots(index);
  encl_ses_send_diagnostic(sep, pages->ses_control_page, size);
}

bool set_up_active_module(uint32_t index, uint32_t module, uint32_t sep) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const bool is_card = is_expander_card(drive_params[sep].inquiry);
  box.flags = static_cast<uint16_t>(is_card ? box.flags | box_is_expander_card
                                            : box.flags & ~box_is_expander_card);
  const uint32_t parent = parent_of(sep);
  box.external = parent <= last_management_device && pal_device(parent).External;
  box.alarm_data = {};
  // A refused configuration undoes the claim. The box is cleared too, unless another module is
  // active.
  if (!encl_ses_take_configuration(index)) {
    free_io_module(index, module);
    if (box.active_io_module == no_io_module) encl_clear_box(index);
    return false;
  }
  encl_ses_map_box(index);
  // Asked again after the mapping, so that only the SEP of the module that is still active is sent
  // a control page.
  if (box.active_io_module == module && box.io_module[module].sep_index == sep)
    start_control_page(index, sep);
  return true;
}

// True means that the SEP has a module, be it active, in reserve or claimed earlier by another
// task. The box index is written into the SEP's entry before anything can fail, so it stays there
// even after false.
bool ses_initialize(uint32_t index, uint32_t sep) {
  if (index >= box_count) {
    log_error("%s: Box index %u is invalid, D%03u\n", setup_name, index, sep);
    return false;
  }
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const drive_params_entry& entry = drive_params[sep];
  drive_params[sep].box_index = static_cast<uint8_t>(index);
  box.is_krv_branded = entry.krv_vendor_id;
  release_modules_without_sep(index, sep);
  if (!await_sep(sep)) return false;
  // The order up to the reading of the pages matters: this call needs the brand set above, and
  // tell_host_mode needs its result. The pages come last, as the host mode changes how the SEP
  // numbers its elements.
  get_ses_supported_diagnostic_pages(index, sep);
  box.sep_mode = entry.krv_vendor_id && describes_its_components(entry.inquiry)
                     ? sep_mode_counts_from_1
                     : sep_mode_usual;
  if (!in_switch_mode()) tell_host_mode(index, sep);

  ses_page_set pages = {};
  if (!read_pages(index, sep, pages)) return false;
  // The processor may have been pulled meanwhile, or set up by the other task that does so.
  const bool is_set_up = ses_module_of_sep(index, sep) != no_io_module;
  const uint32_t module =
      is_set_up || !is_in_service(sep) ? no_io_module : claim_module(index, sep, pages);
  // The pages were not handed to a module, so they are freed here, also when the other task was
  // first.
  if (module == no_io_module) {
    encl_ses_free_pages(pages);
    return is_set_up;
  }
  fill_module(index, module, sep, pages);
  // Only the active module's configuration is taken over. One in reserve just adds its connections
  // to the map; its own configuration is checked at a failover.
  if (box.active_io_module == module) return set_up_active_module(index, module, sep);
  encl_ses_map_box(index);
  return true;
}

// The SEP whose parent has this expander's SAS address.
uint32_t sep_beside(uint32_t expander) {
  // Runs from the last management device down to MgmtDevEndIndex, both included, because the
  // comparison sees the value before it is lowered. The addresses are compared and not the device
  // numbers, so an expander known under two numbers still finds its SEP.
  for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
    if (pal_device(device).DeviceType != device_SES || pal_device(device).DevPresStatus != 1)
      continue;
    const uint32_t parent = parent_of(device);
    if (parent <= last_management_device && device_path(parent).WWN == device_path(expander).WWN)
      return device;
  }
  return device_not_found;
}

// A plugged expander gets its box at once, one that a rescan has found only here.
void give_expanders_their_boxes() {
  for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
    if (is_expander(device) && pal_device(device).DevPresStatus == 1 &&
        expander_info(device).DefaultBoxIndex == expander_without_box)
      PAL_API_AssignExpanderBoxIndex(device);
  }
}

// Returns the first one, or device_not_found.
uint32_t list_expanders_of(uint32_t index) {
  // The search goes downwards, so the first one is the expander with the highest device number. It
  // ends early when the box's list takes no more.
  uint32_t first = device_not_found;
  for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
    if (!is_expander(device) || pal_device(device).DevPresStatus != 1 ||
        pal_device(device).Flags & device_on_board_expander ||
        expander_info(device).DefaultBoxIndex != index)
      continue;
    if (!add_expander_to_enclosure_list(device, expander_set::unchecked)) break;
    if (first == device_not_found) first = device;
  }
  return first;
}

void init_ses_enclosure(uint32_t index) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const uint32_t first = list_expanders_of(index);
  if (first == device_not_found) return;
  const bool takes_seps = !(pal_device(first).Flags & device_unsupported_upstream);
  bool managed = false;
  for (const uint32_t expander : box.expanders()) {
    const uint32_t sep = takes_seps ? sep_beside(expander) : device_not_found;
    // Every expander's SEP is set up, even after one has worked, so that the box gets its reserve
    // module as well.
    if (sep != device_not_found) managed |= ses_initialize(index, sep);  // one is enough
  }
  // A SEP can have been set up and lost again by now, hence the second condition. The box then
  // works through its expander, without a SEP.
  if (!managed || box.active_io_module == no_io_module) {
    debug_printf(0, "%s: enclosure %u has non operational SEP\n", "init_ses_enclosures", index);
    encl_init_expander_box(first);
    if (!managed && takes_seps) encl_ses_map_box(index);
  }
  if (box.present && box.protocol == box_SES)
    encl_ses_process_status_changes(index, status_pass::initial);
}

}  // namespace

void init_ses_enclosures() {
  stack_lock_guard lock;
  // Must run first, because list_expanders_of finds a box's expanders by the index that is
  // assigned here.
  give_expanders_their_boxes();
  // Boxes that are already present are left alone, so a further call only looks at the empty
  // places.
  for (uint32_t index = 0; index < box_count; index++)
    if (!sas_enclosure[index].present) init_ses_enclosure(index);
}

uint32_t ses_set_up_sep(uint32_t sep) {
  stack_lock_guard lock;
  const uint32_t index = drive_params[sep].box_index;
  // The module is looked up anew, since true may also mean that another task has set up the SEP.
  // An index out of range ends in ses_initialize.
  return ses_initialize(index, sep) ? ses_module_of_sep(index, sep) : no_io_module;
}
